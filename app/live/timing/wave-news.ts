/** Says with an act's message which arterials lose their green wave by it: the user may look at another one. */
import { qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { heed, prepares, type Topic } from '../../core/kit/views.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';

/** Where the wave of each line ended when it was last looked at. */
let known = new Map<Line, { solution: Solution; ends: readonly string[] }>();
let hasArrived = false;

/** What is found is no doing of the next act. */
export function noteWaves(): readonly [line: Line, fresh: readonly string[]][] {
  const former = known;
  known = new Map();
  return state.lines.flatMap((line): [Line, string[]][] => {
    const { solution, solutionAt } = line;
    // Nobody misses the wave of a line that is only being laid out.
    if (!solution?.ok || !solutionAt) return [];
    const ends = qv.qvWaveNow(line).ends.map(({ name }) => name);
    known.set(line, { solution, ends });
    const before = former.get(line);
    // A new plan of the current line is told with what becomes of its own wave.
    if (!before || (line === qv.qvCurLine() && before.solution !== solution)) return [];
    const fresh = ends.filter((name) => !before.ends.includes(name));
    return fresh.length ? [[line, fresh]] : [];
  });
}

function tell(): void {
  const lost = noteWaves().map(([{ name }, fresh]) => `「${name}」（${fresh.join('、')}）`);
  if (lost.length && !hasArrived) qv.toastAlso(`绿波因此中断：${lost.join('、')}`);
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
