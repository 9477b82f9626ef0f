/** What the parts of the channelisation drawing share about one approach, and its measures. */

import { armRefs, spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { OpName } from '../../core/kit/registry.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { ArmRef, SpotArm, SpotCustomArm, SpotDesign, SpotLane } from '../../core/model/spot.ts';
import { CENTRE, cornersOf, meeting, type Road } from './kerbs.ts';
import type { DiagramPalette } from './palette.ts';
import type { LaneLoad } from './result-loads.ts';

/** A figure that a view shows at a lane in place of the lane's load. */
export interface SpotLaneMark {
  txt?: string;
  col?: string;
  tip?: string;
  /** The figure stands in a filled disc. */
  badge?: boolean;
}

export interface SpotDiagramOptions {
  /** Operation that a click on a lane calls with approach, lane index and the arrow's place in the drawing. */
  clickFn?: OpName;
  /** Operation that the add-lane button calls with the approach. */
  addFn?: OpName;
  /** Operation that a click on a name calls with the approach, or `J` for the junction's, and its place. */
  nameFn?: OpName;
  /** Colours the lanes by their flow. */
  flowMode?: boolean;
  laneMap?: Record<ArmRef, (SpotLaneMark | undefined)[]>;
}

/**
 * Every approach is drawn as if it came from the north, vehicles heading down, its entry half at x below 280,
 * and then turned about the centre.
 */
export interface Approach extends Road {
  ref: ArmRef;
  /** Index among the custom approaches, else -1. */
  custom: number;
  /** The road's name as the user gave it. */
  name: string;
  label: string;
  lanes: SpotLane[];
  /** How far out the kerbs end at the corners, on the entry and on the exit side; 0 without a corner. */
  kerbsFrom: [entry: number, exit: number];
}

export interface Drawing {
  s: SpotDesign;
  palette: DiagramPalette;
  options: SpotDiagramOptions;
  /** The open design's own drawing: the approaches of a custom junction can be added, turned and deleted here. */
  editable: boolean;
  loadOf: LaneLoad;
  approaches: Approach[];
}

/** What a part of the drawing calls unless the view names an operation of its own. */
const USUAL = { clickFn: 'qvLaneClick', addFn: 'qvLaneAdd', nameFn: 'qvNameClick' } as const;

/** Whether a part can be edited: some drawings are only there to look at. */
export const isControl = ({ options, editable }: Drawing, part: keyof typeof USUAL): boolean =>
  editable || !!options[part];

/** Makes a part a control. The keyboard reaches it where something can be edited, and passes by the drawings to look at. */
export function control(drawing: Drawing, part: keyof typeof USUAL, ...args: (string | number)[]): Markup {
  const click = on(
    'click',
    (drawing.options[part] ?? USUAL[part]) as 'qvLaneClick',
    ...(args as [ArmRef, number, number, number]),
  );
  return isControl(drawing, part) ? html`${click} tabindex="0" role="button"` : click;
}

export const LANE = 24;
const COMPASS_ANGLE: Record<ArmRef, number> = { N: 0, E: 90, S: 180, W: 270 };

/** Half the carriageway of an approach: room for at least three lanes each way. */
const halfWidth = (lanes: number): number => LANE * Math.max(3, lanes) + 14;

/** The edge of a lane nearer to the centre line; lane 0 lies beside it. */
export const laneEdge = (i: number): number => 276 - LANE * i;
export const laneMiddle = (i: number): number => laneEdge(i + 0.5);

export function approachesOf(s: SpotDesign): Approach[] {
  const custom = s.type === 'custom';
  const approaches = armRefs(s).flatMap((ref, i): Approach[] => {
    const arm: SpotArm | SpotCustomArm | null = spotArmRef(s, ref);
    if (!arm) return [];
    const lanes = arm.lanes ?? [];
    return [
      {
        ref,
        custom: custom ? i : -1,
        angle: custom ? num((arm as SpotCustomArm).ang) : COMPASS_ANGLE[ref],
        half: halfWidth(lanes.length),
        name: arm.name ?? '',
        label: spotArmLabel(s, ref),
        lanes,
        kerbsFrom: [0, 0],
      },
    ];
  });
  for (const corner of cornersOf(approaches)) {
    const [along, alongNext] = meeting(corner) ?? [0, 0];
    corner.from.kerbsFrom[1] = along;
    corner.to.kerbsFrom[0] = alongNext;
  }
  return approaches;
}

/** The half carriageway that an approach has for itself at a distance from the centre: inside a corner, a share. */
export function room({ half, kerbsFrom }: Approach, side: 0 | 1, distance: number): number {
  return distance < kerbsFrom[side] ? (half * distance) / kerbsFrom[side] : half;
}

export interface Crossing {
  /** Distance of the inner edge from the centre. */
  from: number;
  depth: number;
  /** The stop line's edge towards the junction, as a y in the north frame. */
  stopLine: number;
}

/** Where pedestrians cross an approach. It stands back where a wide road crosses, as far as the arrows let it. */
export function crossingOf({ kerbsFrom }: Approach): Crossing {
  const setback = clamp(Math.max(...kerbsFrom) - 111, 0, 42);
  const from = 115 + setback;
  const depth = Math.min(30, 58 - setback);
  return { from, depth, stopLine: CENTRE - from - depth - 4 };
}
