/** One solve and one default cycle search of lines of growing length, with all overlap candidates tried. */
import type { Intersection, Line } from '../model/line.ts';
import { ensureLineShape, type SolveSettings, searchAdaptiveCycle, solveArterial } from './index.ts';

const RUNS = 25;
const LENGTHS = [5, 10, 20, 40];
const settings: SolveSettings = {
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'auto',
  minOverlapTime: 15,
  minBandWidth: 5,
};

/** Unlike neighbours: every junction offers other candidates, and the way between two is never the same. */
function arterial(count: number): Line {
  const junction = (i: number): Partial<Intersection> => ({
    name: `路口${i + 1}`,
    distance: i && 250 + ((i * 137) % 400),
    overlap: true,
    phases: [
      { k: 'ew_str', coord: true, time: 30 + ((i * 7) % 15) },
      { k: 'ew_left', coord: false, time: 14 + ((i * 5) % 8) },
      { k: 'ns_str', coord: false, time: 28 },
      { k: 'ns_left', coord: false, time: 15 },
    ],
  });
  const intersections = Array.from({ length: count }, (_, i) => junction(i) as Intersection);
  return ensureLineShape({ upDir: '东', intersections } as Line);
}

/** The middle of several runs, ms. Work that is over too soon to be timed is done `repeat` times a run. */
function time(work: () => void, repeat = 1): number {
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now();
    for (let n = 0; n < repeat; n++) work();
    return (performance.now() - start) / repeat;
  });
  return times.sort((a, b) => a - b)[RUNS >> 1];
}

const lines = LENGTHS.map(arterial);
// Both are measured as they run in a page that has been in use for a while.
for (const line of lines) {
  time(() => solveArterial(line, settings), 20);
  searchAdaptiveCycle(line, settings);
}
const solve = lines.map((line) => time(() => solveArterial(line, settings), 20));
const search = lines.map((line) => time(() => searchAdaptiveCycle(line, settings)));

const growth = (times: number[], i: number): string => (i ? `× ${(times[i] / times[i - 1]).toFixed(1)}` : '');
console.table(
  Object.fromEntries(
    LENGTHS.map((count, i) => [
      `${count} junctions`,
      {
        'one solve': `${solve[i].toFixed(2)} ms`,
        'its growth': growth(solve, i),
        'cycle search': `${search[i].toFixed(1)} ms`,
        'growth of the search': growth(search, i),
      },
    ]),
  ),
);
