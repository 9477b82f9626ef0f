/**
 * The green wave of a saved plan, found by driving it: cars leave at every tenth of a second and watch the lamps
 * on their way. Shares nothing with the program but the records.
 */
import type { Direction, Phase, SavedPlan } from '../app/core/model/line.ts';

const STEP = 0.1;
const HEADING = { 东: ['e', 'ew'], 西: ['w', 'ew'], 南: ['s', 'ns'], 北: ['n', 'ns'] } as const;

/** Whether a heading may go straight on, `time` seconds after the first phase began. */
function showsGreen(phases: readonly Phase[], C: number, time: number, from: string, axis: string): boolean {
  let left = ((time % C) + C) % C;
  const now = phases.find((p) => {
    left -= p.time;
    return left < 0;
  });
  return (
    !!now?.coord &&
    [`${axis}_str`, `${axis}_perm`].concat(['str', 'thru', 'tl'].map((k) => `${from}_${k}`)).includes(now.k)
  );
}

/** A car that leaves as its first junction turns green, where every junction runs its own phases from 0. */
export function drivenAlone(
  junctions: readonly { phases: readonly Phase[]; metres: number }[],
  heading: keyof typeof HEADING,
  speed: number,
): { time: number; stops: number } {
  const [from, axis] = HEADING[heading];
  let time = 0;
  let begin = 0;
  let stops = 0;
  junctions.forEach(({ phases, metres }, n) => {
    const C = phases.reduce((sum, p) => sum + p.time, 0);
    if (n) time += metres / (speed / 3.6);
    const arrival = time;
    while (!showsGreen(phases, C, time, from, axis)) time += STEP;
    if (!n) begin = time;
    else if (time - arrival > 0.5) stops++;
  });
  return { time: time - begin, stops };
}

/** How many seconds in a row a car can leave and meet no red. */
export function drivenBand(plan: SavedPlan, dir: Direction): number {
  const [from, axis] = HEADING[dir === 'up' ? plan.upDir : plan.downDir];
  const its = plan.intersections.map((it, i) => ({ ...it, i }));
  let way = 0;
  const stops = (dir === 'up' ? its : its.toReversed()).map((it, n, order) => {
    if (n) {
      const [metres, speed] =
        dir === 'up' ? [it.distance, order[n - 1].outSpeed] : [order[n - 1].distance, order[n - 1].inSpeed];
      way += metres / (speed / 3.6);
    }
    const phases = it.overlapArrangement?.phases ?? it.phases;
    return { arrives: way - plan.offsets[it.i], phases };
  });

  const C = plan.cycleTime;
  const isGreen = (time: number, phases: readonly Phase[]) => showsGreen(phases, C, time, from, axis);
  const departures = Array.from({ length: Math.round(C / STEP) }, (_, n) =>
    stops.every(({ arrives, phases }) => isGreen(n * STEP + arrives, phases)),
  );
  let best = 0;
  let run = 0;
  // Twice round: a band may run through the end of the cycle.
  for (const free of [...departures, ...departures]) {
    run = free ? run + 1 : 0;
    best = Math.max(best, run);
  }
  return Math.min(best, departures.length) * STEP;
}
