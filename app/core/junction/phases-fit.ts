/** Whether phases that a junction was given still serve it as it is drawn. */

import { isCustomRef } from '../model/lone-approach.ts';
import { num } from '../model/numbers.ts';
import { phaseType } from '../model/phase-types.ts';
import type { ArmRef, Compass, LaneType, SpotDesign, SpotLane } from '../model/spot.ts';
import { type Movement, releasedBy } from '../phases/phase-key.ts';
import { armRefs, compassOf, spotArmLabel, spotArmRef, withoutArterial } from './design.ts';
import { openLane, openPhases } from './open-turns.ts';
import { solveAsSet } from './suggested-greens.ts';

export interface GivenPhase {
  k: string;
  /** The one approach that it releases, at a custom junction. */
  dir?: string;
}

/** What lets the traffic of a lane go; any one of these is enough. Right turns need no green. */
const GOES_WITH: Readonly<Partial<Record<LaneType, readonly Movement[]>>> = {
  left: ['L'],
  leftU: ['L'],
  usturn: ['L'],
  lr: ['L'],
  straight: ['T'],
  sr: ['T'],
  sl: ['L', 'T'],
  variable: ['L', 'T'],
};
const turnsOf = ({ t, ltMode }: SpotLane): readonly Movement[] => {
  const turns = GOES_WITH[t] ?? [];
  return turns.length && ltMode === 'perm' ? ['L', 'T'] : turns;
};

/** How far two approaches may be from lying straight across from each other, in degrees. */
const SLANT = 45;

function areOpposite(s: SpotDesign, a: ArmRef, b: ArmRef): boolean {
  const angleOf = (ref: ArmRef) => num(s.carms?.[Number(ref.slice(1))]?.ang);
  const apart = Math.abs(angleOf(a) - angleOf(b)) % 360;
  return Math.abs(apart - 180) <= SLANT;
}

/**
 * Why phases don't fit a junction, in words; nothing when they do. They don't if an approach with traffic other than right
 * turns never gets green, or if one phase of a custom junction releases two approaches that aren't opposite each other.
 * Which turns have a phase of their own is the user's choice; where there are no phases, nothing was given.
 *
 * To be asked where a user saves, sends, loads, renames or optimises, never while lines are settled, at the start, or of what
 * arrives from elsewhere: that would rewrite waves which nobody has touched.
 */
export function whyUnfit(s: SpotDesign, phases: readonly GivenPhase[]): string {
  const refs = armRefs(s);
  const name = (ref: ArmRef) => `「${spotArmLabel(s, ref)}」`;
  const lanesOf = (ref: ArmRef) => spotArmRef(s, ref)?.lanes ?? [];
  const releases = ({ k, dir }: GivenPhase, ref: ArmRef, lane: SpotLane): boolean => {
    const turns = turnsOf(lane);
    if (isCustomRef(dir)) return dir === ref && turns.length > 0;
    return releasedBy(k).some(({ from, mov }) => from === compassOf(s, ref) && turns.includes(mov));
  };
  const open = openPhases(s.type, phases);

  for (const phase of s.type === 'custom' ? open : []) {
    const green = refs.filter((ref) => lanesOf(ref).some((lane) => releases(phase, ref, lane)));
    for (const [i, one] of green.entries()) {
      const other = green.slice(i + 1).find((ref) => !areOpposite(s, one, ref));
      if (other) return `${name(one)}与${name(other)}同时放行`;
    }
  }

  const waits = (ref: ArmRef): boolean => {
    const waiting = lanesOf(ref).flatMap((given) => {
      const { lane, share } =
        s.type === 'custom' ? { lane: given, share: 1 } : openLane(s.type, ref as Compass, given);
      return num(lane.q) > 0 && share > 0 && turnsOf(lane).length ? [lane] : [];
    });
    return waiting.length > 0 && !waiting.some((lane) => open.some((phase) => releases(phase, ref, lane)));
  };
  const red = phases.length ? refs.find(waits) : undefined;
  return red ? `${name(red)}没有绿灯` : '';
}

/** A phase that lets nobody go in its direction, for want of a road there: an approach may have been turned away. */
function idlePhase(s: SpotDesign, phases: readonly GivenPhase[]): GivenPhase | undefined {
  const open = openPhases(s.type, phases);
  const isFor = ({ k, dir }: GivenPhase, ref: ArmRef): boolean =>
    (!isCustomRef(dir) || dir === ref) && releasedBy(k).some(({ from }) => from === compassOf(s, ref));
  return phases.find((phase) => !open.includes(phase) || !armRefs(s).some((ref) => isFor(phase, ref)));
}

/** Whether only people go in a phase, since it releases no vehicles. They wait in left-turn phases. Not for custom junctions. */
export const isForPeople = (s: SpotDesign, { k }: GivenPhase): boolean =>
  !phaseType(k).left &&
  !releasedBy(k).some(
    ({ from, mov }) =>
      armRefs(s).includes(from) &&
      s.arms[from]?.lanes.some((lane) => num(lane.q) > 0 && turnsOf(lane).includes(mov)),
  );

/**
 * Why phases that an arterial gives a junction don't fit it. Its green wave would count on one that lets nobody go, so such a
 * phase doesn't fit either, unless the junction's own phases have one as well, or it is among those that are `meant` so.
 */
export function whyUnfitFromLine(
  s: SpotDesign,
  phases: readonly GivenPhase[],
  meant: readonly GivenPhase[] = [],
): string {
  const why = whyUnfit(s, phases);
  const others = phases.filter(({ k, dir }) => !meant.some((phase) => phase.k === k && phase.dir === dir));
  const idle = why ? undefined : idlePhase(s, others);
  if (!idle || idlePhase(s, solveAsSet(structuredClone(withoutArterial(s))).phases)) return why;
  const turned = isCustomRef(idle.dir) && spotArmRef(s, idle.dir) ? idle.dir : null;
  return turned ? `「${spotArmLabel(s, turned)}」已改变方向` : `「${phaseType(idle.k).n}」已没有车可放行`;
}

/** Takes phases of the user's own out of a design that has outgrown them. Tells why; empty where they stay. */
export function dropUnfit(s: SpotDesign): string {
  const own = s.__archCustomPhases ?? [];
  const why = whyUnfit(s, own);
  if (why) delete s.__archCustomPhases;
  return why && `自定义相位不适合现在的路口（${why}），已改为自动配时`;
}
