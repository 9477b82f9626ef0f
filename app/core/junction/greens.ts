/** The greens of a junction's phases: whole seconds that fill its cycle, long enough to cross in, or those of an arterial. */
import { isCustomRef } from '../model/lone-approach.ts';
import { num, sum } from '../model/numbers.ts';
import type { Axis, SpotDesign, SpotPhase } from '../model/spot.ts';
import { plainPhaseName, spotArmsOf } from './design.ts';
import { AXIS_ARMS } from './movements.ts';
import { pedestrianText } from './solver-notes.ts';

const MIN_GREEN = 5;
const WALKING_SPEED = 1;

/** Sums of fractional seconds without their binary dust. */
export const seconds = (value: number): number => Math.round(value * 1000) / 1000;
/** What is lost of each phase, and the lengths that an arterial asks for by the phases' keys; s. */
export interface GreenSettings {
  lost: number;
  allRed: number;
  yellow: number;
  lineTimes: Record<string, number>;
}

/** What an arterial gives a phase, s; 0 for nothing. Its time for one approach alone is that of the design's overlap. */
export const lineTimeOf = (
  lineTimes: Record<string, number>,
  { key, dir, overlap }: Pick<SpotPhase, 'key' | 'dir' | 'overlap'>,
): number => Math.max(0, num(lineTimes[overlap ? `one_${dir}` : key]));

/** Whether an arterial gives some time to each of the two approaches of an axis alone. */
export const sidesAlone = (lineTimes: Record<string, number>, axis: Axis): boolean[] =>
  AXIS_ARMS[axis].map((dir) => num(lineTimes[`one_${dir}`]) > 0);

/** The left turns with a phase of their own that an arterial lets go only beside the through traffic. */
export const onlyPermitted = <T extends SpotPhase>(
  phases: readonly T[],
  lineTimes: Record<string, number>,
): T[] =>
  phases.filter(
    (p) =>
      p.mov === 'L' &&
      p.dir in AXIS_ARMS &&
      !lineTimeOf(lineTimes, p) &&
      !sidesAlone(lineTimes, p.dir as Axis).some(Boolean),
  );

/** Derives the displayed green and the phase time from the effective green. */
export function setTimes(p: SpotPhase, set: GreenSettings): void {
  p.green = Math.max(1, Math.round(p.g + set.lost - set.yellow));
  p.disp = seconds(p.green + set.yellow);
  p.time = seconds(p.g + set.lost + set.allRed);
}

/** The manual greens if they give every phase one. Phases of one name once shared theirs. */
export function manualGreensOf(s: SpotDesign, phases: readonly SpotPhase[]): number[] | null {
  const stored = s.__manualGreen ?? {};
  const greens = phases.map(
    (p) => stored[p.name] ?? (isCustomRef(p.dir) && stored[plainPhaseName(s, p.dir)]),
  );
  return greens.every((g): g is number => Number.isFinite(g)) ? greens : null;
}

/** What people need who walk while an axis has green: they cross the roads of the other one. */
export function pedestrianGreen(s: SpotDesign, axis: Axis): number {
  const roads = spotArmsOf(s.type);
  const crossed = AXIS_ARMS[axis === 'ew' ? 'ns' : 'ew'].filter((dir) => s.arms[dir] && roads.includes(dir));
  return Math.round(Math.max(0, ...crossed.map((dir) => num(s.arms[dir].crossLen))) / WALKING_SPEED);
}

/** Raises greens that are too short to cross in. */
export function protectPedestrians(s: SpotDesign, phases: readonly SpotPhase[]): void {
  for (const p of phases) {
    p.gMin = p.ped ? pedestrianGreen(s, p.dir as Axis) : 0;
    if (p.g >= p.gMin) continue;
    p.forcedPed = pedestrianText(p.name, p.g, p.gMin);
    p.g = p.gMin;
  }
}

/** Hands out whole seconds, the busiest phase first. */
function giveSeconds(phases: readonly SpotPhase[], spare: number): void {
  const order = [...phases].sort((a, b) => b.y - a.y);
  for (let i = 0; i < Math.min(400, Math.floor(spare)); i++) order[i % order.length].g++;
}

/** Takes whole seconds back, from the idlest phase first, as far as the minimum greens allow. */
function takeSeconds(phases: readonly SpotPhase[], excess: number): void {
  const order = [...phases].sort((a, b) => a.y - b.y);
  let refusals = 0;
  for (let i = 0; excess > 0 && refusals < order.length && i < 2000; i++) {
    const p = order[i % order.length];
    if (p.g <= leastGreen(p)) refusals++;
    else {
      p.g--;
      excess--;
      refusals = 0;
    }
  }
}

const leastGreen = (p: SpotPhase): number => Math.max(MIN_GREEN, p.gMin);

/**
 * Gives phases that pedestrians have left too short for their traffic what others have to spare. Where nobody has, the
 * cycle grows up to `maxCycle`. Overlap phases only give: where their traffic needs more, the phases before them serve it, too.
 */
export function serveFlows(phases: readonly SpotPhase[], L: number, maxCycle = 0): void {
  const asking = phases.filter((p) => !p.overlap);
  for (;;) {
    const C = seconds(sum(phases, 'g') + L);
    /** Green beyond what the traffic needs. */
    const over = (p: SpotPhase): number => p.g - p.y * C;
    const [neediest] = [...asking].sort((a, b) => over(a) - over(b));
    if (!neediest || over(neediest) > -0.5) return;
    const [giver] = phases
      .filter((p) => over(p) >= 1 && p.g > leastGreen(p))
      .sort((a, b) => over(b) - over(a));
    if (!giver && C + 1 > maxCycle) return;
    if (giver) giver.g--;
    neediest.g++;
  }
}

/** Shares whole seconds of green by the phases' flows. */
export function shareGreen(s: SpotDesign, phases: readonly SpotPhase[], green: number): void {
  const Y = sum(phases, 'y');
  const shareOf = (p: SpotPhase) => (Y ? p.y / Y : 1 / phases.length);
  for (const p of phases) p.g = Math.max(MIN_GREEN, Math.round(Math.max(0, green) * shareOf(p)));
  protectPedestrians(s, phases);
  const spare = seconds(green - sum(phases, 'g'));
  if (spare > 0) giveSeconds(phases, spare);
  else takeSeconds(phases, -spare);
}

/** Gives phases the times that the arterial asks for; tells how many have one. */
export function adoptLineTimes(phases: readonly SpotPhase[], set: GreenSettings): number {
  const adopted = phases.filter((p) => lineTimeOf(set.lineTimes, p) > 0);
  for (const p of adopted) {
    const time = lineTimeOf(set.lineTimes, p);
    p.g = Math.max(MIN_GREEN, Math.round(time - set.lost - set.allRed));
    setTimes(p, set);
    p.time = Math.max(5, Math.round(time));
    delete p.forcedPed;
  }
  return adopted.length;
}

/**
 * A junction that follows an arterial has to run its cycle, whatever phases the two have in common: those without a
 * time from the arterial share what the others leave. True when others than they had to change for it.
 */
export function fillLineCycle(phases: readonly SpotPhase[], set: GreenSettings, C: number): boolean {
  const open = phases.filter((p) => !lineTimeOf(set.lineTimes, p));
  const given = new Map(phases.filter((p) => !open.includes(p)).map((p) => [p, p.g]));
  const spare = () => seconds(C - phases.length * (set.lost + set.allRed) - sum(phases, 'g'));
  for (const p of open) p.g = 0;
  const rest = spare();
  for (const p of open) p.g = Math.max(MIN_GREEN, p.gMin, Math.floor((rest * p.y) / sum(open, 'y')));
  if (spare() > 0) giveSeconds(open.length ? open : phases, spare());
  takeSeconds(open, -spare());
  takeSeconds(phases, -spare());
  for (const p of phases) if (given.get(p) !== p.g) setTimes(p, set);
  return [...given].some(([p, g]) => p.g !== g);
}
