/** The arterial record: its defaults, its normal form, and the small quantities that every view reads. */
import type { Direction, Intersection, Line, Phase } from './line.ts';
import { num } from './numbers.ts';
import { itEffPhases, phaseServe } from './phase-serve.ts';
import { DIR_OPPOSITE, lineAxis, phaseType } from './phase-types.ts';

const DESIGN_SPEED = 40;

/** They fit a line that runs north to south; other lines flag them anew. */
export function defaultPhases(): Phase[] {
  return [
    { k: 'ew_str', coord: false, time: 25 },
    { k: 'ew_left', coord: false, time: 25 },
    { k: 'ns_str', coord: true, time: 25 },
    { k: 'ns_left', coord: false, time: 25 },
  ];
}

function phasesFor(line: Line): Phase[] {
  const axis = lineAxis(line);
  return defaultPhases().map((phase) => {
    const type = phaseType(phase.k);
    return { ...phase, coord: (type.axis === axis && !type.left) || type.thru };
  });
}

function shapeJunction(it: Intersection, line: Line): void {
  it.outSpeed ??= it.upSpeed ?? DESIGN_SPEED;
  it.inSpeed ??= it.downSpeed ?? DESIGN_SPEED;
  if (!Array.isArray(it.phases) || !it.phases.length) it.phases = phasesFor(line);
  // Older versions kept overlap phases among a junction's own.
  if (it.phases.some((phase) => phase.overlap)) {
    it.phases = it.phases.filter((phase) => !phase.overlap);
    delete it.overlapArrangement;
  }
  for (const phase of it.phases) {
    if (!Number.isFinite(phase.time)) phase.time = num(phase.time, 25);
    phase.coord ??= phaseServe(phase.k, line).kind !== 'none';
  }
}

/** km/h along the line, for whatever has no speed of its own. */
export const lineSpeed = (line: Pick<Line, 'upSpeed' | 'downSpeed'>, dir: Direction): number =>
  num(dir === 'up' ? line.upSpeed : line.downSpeed) || DESIGN_SPEED;

/** km/h from junction `i - 1` to `i` ("up") or back. */
export function segSpeed(line: Line, i: number, dir: Direction): number {
  const set = dir === 'up' ? line.intersections[i - 1]?.outSpeed : line.intersections[i]?.inSpeed;
  const speed = num(set, lineSpeed(line, dir));
  return speed > 0 ? speed : DESIGN_SPEED;
}

/** Seconds for the same way. */
export function segTravel(line: Line, i: number, dir: Direction): number {
  return num(line.intersections[i]?.distance, 0) / (segSpeed(line, i, dir) / 3.6);
}

/** Its length by its travel time, km/h; none of a line without a way. */
function speedOf(line: Line, dir: Direction): number | undefined {
  let metres = 0;
  let seconds = 0;
  for (let i = 1; i < line.intersections.length; i++) {
    metres += num(line.intersections[i].distance, 0);
    seconds += segTravel(line, i, dir);
  }
  return metres > 0 ? Math.round((metres / seconds) * 36) / 10 : undefined;
}

/** Brings a line into its normal form, in place. */
export function ensureLineShape<T extends Line | null | undefined>(line: T): T {
  if (!line) return line;
  line.upDir ||= '南';
  line.downDir = DIR_OPPOSITE[line.upDir] ?? '北';
  line.upSpeed ||= DESIGN_SPEED;
  line.downSpeed ||= DESIGN_SPEED;
  if (!Array.isArray(line.intersections)) line.intersections = [];
  for (const it of line.intersections) shapeJunction(it, line);
  // The segments have the speeds; the line's own are for those to come.
  line.upSpeed = speedOf(line, 'up') ?? line.upSpeed;
  line.downSpeed = speedOf(line, 'down') ?? line.downSpeed;
  return line;
}

const total = (phases: readonly Phase[]): number => phases.reduce((sum, p) => sum + num(p.time, 0), 0);

/** A junction's cycle: the sum of its own phases. */
/** A line that nobody has saved or optimised is only being laid out, and solved for its picture alone. */
export const isInUse = ({ savedAt, solutionAt }: Partial<Pick<Line, 'savedAt' | 'solutionAt'>>): boolean =>
  !!(savedAt || solutionAt);

export function itCycle(it: Pick<Intersection, 'phases'>): number {
  return Math.round(total(it.phases ?? []));
}

export function lineCycle(line: Pick<Line, 'intersections'>): number {
  return Math.max(0, ...line.intersections.map(itCycle));
}

export function greenRatio(it: Intersection, phase: Phase): number {
  const sum = total(itEffPhases(it));
  return sum ? num(phase.time, 0) / sum : 0;
}

export function lineTotalDist(line: Pick<Line, 'intersections'>): number {
  return line.intersections.reduce((sum, it) => sum + num(it.distance, 0), 0);
}

export function itArrangementLabel(it: Intersection | null | undefined): string {
  return it?.overlapArrangement?.label || '不搭接';
}
