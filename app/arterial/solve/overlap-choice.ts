/** Which phase arrangement each junction uses: by the system, at least cost, or by hand. */
import { byId } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { changed, drawNow } from '../../core/kit/views.ts';
import type { Intersection, Line, Solution, SolutionRow } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { settingsOf, solveAndCommit } from './optimise.ts';
import { candidateTrials, cheapest } from './overlap-trials.ts';

/** Adopts an arrangement at a junction. An overlap needs the junction's trial; "none" leaves the trial as it is. */
function adopt(it: Intersection, key: string): void {
  it.overlapChoice = key;
  if (key === 'none') return;
  const { overlap, overlapTouched } = it;
  it.trialBefore ??= { overlap, overlapTouched };
  it.overlap = true;
  it.overlapTouched = true;
}

/** Leaves the arrangement to the system again, and the trial as it was before the choice. */
function release(it: Intersection): void {
  delete it.overlapChoice;
  Object.assign(it, it.trialBefore);
  delete it.trialBefore;
}

/** Takes back every adopted arrangement; tells how many there were. */
function releaseAll(line: Line): number {
  const chosen = line.intersections.filter((it) => it.overlapChoice);
  for (const it of chosen) release(it);
  return chosen.length;
}

/** Runs `work` and leaves panel, detail view and page where the user had scrolled them. */
function keepingScroll(work: () => void): void {
  const panel = byId('cfgSolOverlap') ?? byId('solOverlap');
  const places = panel ? [panel, byId('cfgViewDetail'), document.scrollingElement] : [];
  const tops = places.map((el) => el?.scrollTop ?? 0);
  work();
  places.forEach((el, i) => {
    if (el) el.scrollTop = tops[i];
  });
}

const offeredAt = (line: Line, solution: Solution, row: SolutionRow): string[] =>
  candidateTrials(line, solution, row, state.minOverlapTime).map(({ cand }) => cand.key);

const operations = {
  /** Solves the line after another choice: everywhere, or at these junctions alone. All others run what they ran. */
  recomputeAfterOverlapChoice(line: Line, message: string, at?: readonly number[]): void {
    keepingScroll(() => {
      const solution = solveAndCommit(line, settingsOf(line), at && ((i) => at.includes(i)));
      changed('line');
      drawNow();
      attempt('lineToSpotSync', line, solution);
    });
    if (message) qv.showToast(message);
  },

  setOverlapMode(mode: 'sys' | 'best' | 'manual'): void {
    const line = qv.qvCurLine();
    line.overlapMode = mode;
    if (mode === 'best') {
      qv.applyBestOverlapAll();
      return;
    }
    const released = mode === 'sys' ? releaseAll(line) : 0;
    const message =
      mode === 'manual'
        ? '已切换为「手动选择」：请在各路口表格中点击「选用」指定组合'
        : released
          ? `已恢复 ${released} 个路口的系统推荐组合`
          : '已切换为「系统推荐（默认）」';
    qv.recomputeAfterOverlapChoice(line, message, mode === 'manual' ? [] : undefined);
  },

  /** The least-cost arrangement of a junction; `withinTrial` leaves out overlaps where the trial is off. */
  olBestKeyOf(
    it: Intersection,
    line: Line,
    solution: Solution,
    row: SolutionRow,
    withinTrial = false,
  ): string | undefined {
    const trials = candidateTrials(line, solution, row, state.minOverlapTime);
    return cheapest(withinTrial && !it.overlap ? trials.slice(0, 1) : trials)?.cand.key;
  },

  applyBestOverlapAll(): void {
    const line = qv.qvCurLine();
    const solution = qv.calculate();
    if (!solution.ok) {
      qv.showToast('请先生成绿波方案', 'error');
      return;
    }
    const keys = solution.rows.map((row) => {
      const it = line.intersections[row.i];
      const key = it && qv.olBestKeyOf(it, line, solution, row);
      if (key) adopt(it, key);
      return key;
    });
    const adopted = keys.filter(Boolean);
    if (!adopted.length) {
      qv.showToast('无可采用的最优组合', 'error');
      return;
    }
    line.overlapMode = 'best';
    const overlaps = adopted.filter((key) => key !== 'none').length;
    qv.recomputeAfterOverlapChoice(
      line,
      `已按「最优」为 ${adopted.length} 个路口采用代价最小的相位组合${overlaps ? `（其中 ${overlaps} 个启用搭接）` : ''}`,
    );
  },

  setOverlapChoice(index: number, key: string): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    const solution = qv.calculate();
    const row = solution.rows[index];
    // The panel follows a new cycle a frame later: what that no longer offers may still be clicked.
    if (!row || !offeredAt(line, solution, row).includes(key)) return;
    adopt(it, key);
    line.overlapMode = 'manual';
    qv.recomputeAfterOverlapChoice(
      line,
      `已采用${key === 'none' ? '「不搭接」' : '搭接组合'}，左侧方案与时距图已同步`,
      [index],
    );
  },

  clearOverlapChoice(index: number): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    if (!it) return;
    release(it);
    qv.recomputeAfterOverlapChoice(line, '已恢复系统推荐组合', [index]);
  },

  clearAllOverlapChoices(): void {
    const line = qv.qvCurLine();
    line.overlapMode = 'sys';
    const released = releaseAll(line);
    qv.recomputeAfterOverlapChoice(
      line,
      released ? `已恢复 ${released} 个路口的系统推荐组合` : '当前均为系统推荐组合，无需恢复',
    );
  },
};
type OverlapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends OverlapOperations {}
}

export function install(): void {
  define(operations);
}
