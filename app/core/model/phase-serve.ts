/** Which direction of a line a phase releases, and the coordination that follows from it. */
import { DIRECTIONS, type Direction, type Intersection, type Line, type Phase } from './line.ts';
import { coordinatedOf, isCustomRef } from './lone-approach.ts';
import { entrySide, lineAxis, phaseType } from './phase-types.ts';

interface PhaseServe {
  up: boolean;
  down: boolean;
  kind: 'both' | 'up' | 'down' | 'none';
}
/** What the rules read of a line. */
export type Headed = Pick<Line, 'upDir' | 'downDir'>;

const NONE: PhaseServe = { up: false, down: false, kind: 'none' };
const BOTH: PhaseServe = { up: true, down: true, kind: 'both' };

/** A left turn of the line's road that is marked as coordinated serves whoever enters there. */
export function phaseServe(k: string, line: Headed, isMarked = false): PhaseServe {
  const type = phaseType(k);
  if ((type.left && !isMarked) || (!type.thru && type.axis !== lineAxis(line))) return NONE;
  if (!type.thru && !type.dir) return BOTH;
  const up = type.dir === entrySide(line.upDir);
  const down = type.dir === entrySide(line.downDir);
  return { up, down, kind: up ? 'up' : down ? 'down' : 'none' };
}

const SERVE_TEXT = { both: '上下行', up: '上行', down: '下行', none: '非协调' } as const;

export function serveText(k: string, line: Headed, isMarked = false): string {
  return SERVE_TEXT[phaseServe(k, line, isMarked).kind];
}

export function axisLabel(line: Headed): string {
  return lineAxis(line) === 'ns' ? '南北向' : '东西向';
}

/** The phases that a junction runs: of its committed overlap arrangement, else its own. */
export function itEffPhases(it: Intersection | null | undefined): Phase[] {
  return it?.overlapArrangement?.phases ?? it?.phases ?? [];
}

/**
 * The directions in which a line is driven: against a one-way street nobody does. Whether it is one, the junctions between its
 * ends tell, coordinated or not: at the ends it may lead into a street for both directions.
 */
export function waysOf(line: Headed & Pick<Line, 'intersections'>): readonly Direction[] {
  const its = line.intersections;
  const phases = (its.length > 2 ? its.slice(1, -1) : its).flatMap(itEffPhases);
  const serving = phases.filter(({ k, coord }) => phaseServe(k, line, coord).kind !== 'none');
  const ways = DIRECTIONS.filter((dir) => serving.some(({ k, coord }) => phaseServe(k, line, coord)[dir]));
  // Approaches of a custom junction may lie beside the line's own direction.
  return serving.every(({ dir }) => isCustomRef(dir)) ? DIRECTIONS : ways;
}

/** Whether the effective phase at an index is coordinated: its own flag, else the rule for its type. */
export function isCoordPhase(it: Intersection, index: number, line: Headed): boolean {
  const phase = itEffPhases(it)[index];
  if (phase?.coord !== undefined) return !!phase.coord;
  const k = phase?.k ?? '';
  return !/left|_tl|_ol|turn/i.test(k) && !k.endsWith('_L') && phaseServe(k, line).kind !== 'none';
}

type WithJunctions = Headed & Partial<Pick<Line, 'intersections'>>;

export const isEnd = (it: Intersection, { intersections: its = [] }: Partial<Line>): boolean =>
  it === its[0] || it === its.at(-1);

/**
 * Where a line ends at a cross road, all of its traffic turns: the wave goes by the left turns of its road, by all of them
 * where nobody has marked some.
 */
function turnsAtEnd(phases: readonly Phase[], line: WithJunctions): Phase[] {
  if (phases.some((p) => phaseServe(p.k, line).kind !== 'none')) return [];
  const lefts = phases.filter(({ k }) => phaseType(k).left && phaseType(k).axis === lineAxis(line));
  const marked = lefts.filter(({ coord }) => coord);
  return marked.length ? marked : lefts;
}

/** Flags a junction's own phases, and those typed for it, by the directions that they serve; flags set by hand are replaced. */
export function autoCoordFlags(it: Intersection, line: WithJunctions): void {
  for (const phases of [it.phases ?? [], it.typed ?? []]) {
    const turns = isEnd(it, line) ? turnsAtEnd(phases, line) : [];
    const leading = phases.map((phase) => coordinatedOf(phases.filter((p) => p.dir && p.k === phase.k)));
    phases.forEach((phase, i) => {
      const serves = phaseServe(phase.k, line).kind !== 'none' && (!phase.dir || phase === leading[i]);
      phase.coord = serves || turns.includes(phase);
    });
  }
}

/** Where a user's removal has made a junction the end of its line: what it releases for the line may never have been marked. */
export function markEnd(it: Intersection | undefined, line: WithJunctions): void {
  if (it && !it.phases.some(({ coord }) => coord)) autoCoordFlags(it, line);
}
