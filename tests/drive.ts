/**
 * The green wave of a saved plan, found by driving it: cars leave at every tenth of a second and watch the lamps
 * on their way. Shares nothing with the program but the records.
 */
import type { Direction, Phase, SavedPlan } from '../app/core/model/line.ts';

const STEP = 0.1;
/** The side that a heading's traffic comes from, and its road. */
const HEADING = { 东: ['w', 'ew'], 西: ['e', 'ew'], 南: ['n', 'ns'], 北: ['s', 'ns'] } as const;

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

/**
 * What cars meet on average that leave at any second of their first junction's green within an hour. A junction's
 * first phase begins at its offset, and again whenever its phases are over.
 */
export function drivenHour(
  junctions: readonly { phases: readonly Phase[]; metres: number; offset: number }[],
  heading: keyof typeof HEADING,
  speed: number,
): { time: number; stops: number; wait: number } {
  const [from, axis] = HEADING[heading];
  const lamps = junctions.map(({ phases, offset }) => {
    const C = phases.reduce((sum, p) => sum + p.time, 0);
    return (time: number) => showsGreen(phases, C, time - offset, from, axis);
  });
  const sum = { time: 0, stops: 0, wait: 0 };
  let cars = 0;
  for (let departure = 0.5; departure < 3600; departure++) {
    if (!lamps[0](departure)) continue;
    cars++;
    let time = departure;
    junctions.slice(1).forEach(({ metres }, n) => {
      time += metres / (speed / 3.6);
      const arrival = time;
      while (!lamps[n + 1](time)) time += STEP;
      sum.wait += time - arrival;
      if (time - arrival > 0.5) sum.stops++;
    });
    sum.time += time - departure;
  }
  return { time: sum.time / cars, stops: sum.stops / cars, wait: sum.wait / cars };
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
