/** Says with an act's message which arterials lose their green wave by it: the user may look at another one. */
import { groupBy } from '../../core/kit/groups.ts';
import { qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { heed, prepares, type Topic } from '../../core/kit/views.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import type { WaveEnd } from './wave.ts';

/** Where the wave of each line ended when it was last looked at. */
let known = new Map<Line, { solution: Solution; ends: readonly WaveEnd[] }>();
let hasArrived = false;

/** A wave that ends at a junction, and in which hours; nothing where it always does. */
export interface Ended {
  line: Line;
  name: string;
  hours?: string;
}

/** What a save has told of the whole day is no news of this moment. */
let told: readonly Ended[] = [];

/** What is found is no doing of the next act. */
export function noteWaves(): readonly [line: Line, fresh: readonly string[]][] {
  const former = known;
  known = new Map();
  const shown = document.querySelector('#tab-config.active, #tab-solution.active') && qv.qvCurLine();
  return state.lines.flatMap((line): [Line, string[]][] => {
    const { solution, solutionAt } = line;
    // Nobody misses the wave of a line that is only being laid out.
    if (!solution?.ok || !solutionAt) return [];
    const { ends } = qv.qvWaveNow(line);
    known.set(line, { solution, ends });
    const before = former.get(line);
    // A new plan of the current line is told with what becomes of its own wave, where it is in sight.
    if (!before || (line === shown && before.solution !== solution)) return [];
    const wasEnded = ({ name, dirs }: WaveEnd): boolean =>
      dirs.every((dir) => before.ends.some((end) => end.name === name && end.dirs.includes(dir)));
    const fresh = ends.filter((end) => !wasEnded(end)).map(({ name }) => name);
    return fresh.length ? [[line, fresh]] : [];
  });
}

/** In which hours the waves of a line end, and where, in words. */
export const hoursEnded = (ended: readonly Ended[]): string =>
  [...groupBy(ended, ({ hours = '' }) => hours)]
    .map(([hours, at]) => `${hours}（${at.map(({ name }) => name).join('、')}）`)
    .join('、');

export function tellEnded(ended: readonly Ended[]): void {
  const texts = [...groupBy(ended, ({ line }) => line)].map(
    ([line, its]) => `「${line.name}」${hoursEnded(its)}`,
  );
  if (texts.length) qv.toastAlso(`绿波因此中断：${texts.join('、')}`);
  told = ended;
}

function tell(): void {
  const isNew = (ended: Ended) => !told.some(({ line, name }) => line === ended.line && name === ended.name);
  const fresh = noteWaves().flatMap(([line, names]) => names.map((name) => ({ line, name })));
  tellEnded(hasArrived ? [] : fresh.filter(isNew));
  told = [];
  hasArrived = false;
}

const ENDING: readonly Topic[] = ['line', 'archive'];

export function install(): void {
  heed((topics, arrived) => {
    if (arrived && topics.some((topic) => ENDING.includes(topic))) hasArrived = true;
  });
  prepares(ENDING, tell);
  // What a whole city runs takes a moment to tell, which the start doesn't wait for.
  whenReady('waves', () => void after(0, noteWaves));
}
