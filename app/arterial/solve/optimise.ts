/**
 * The drivers behind the card 优化参数: each changes a setting of the current line, runs the green-wave engine
 * and shows the new solution.
 */
import { fitRoads } from '../../archive/sync/fitting-phases.ts';
import {
  bandStat,
  commitSolution,
  cycleRange,
  ensureLineShape,
  greenWindowOfPhases,
  itEffPhases,
  judgedBy,
  MAX_CYCLE,
  MIN_CYCLE,
  phasesChanged,
  type Searched,
  type SolveSettings,
  searchMark,
  solutionFits,
  solveArterial,
  solveRunning,
  soundCycle,
} from '../../core/engine/index.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { byId, setText, show } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { arrived, changed } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { type Band, type CoordMode, DIRECTIONS, type Line, type Solution } from '../../core/model/line.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { AppState, BandMirror } from '../../core/model/state.ts';
import { isAsLeft } from '../../core/work/other-window.ts';
import { state } from '../../core/work/state.ts';
import { bandVerdict, effectiveWidth } from './band-verdict.ts';

const TOO_FEW = '生成方案需要至少 2 个路口';

/** Writes a field that the user has just left or confirmed, also when the caret is still in it. */
export function answerField(id: string, value: number): void {
  const field = byId<HTMLInputElement>(id);
  if (field) field.value = String(value);
}

const fieldValue = (id: string): string | undefined => byId<HTMLInputElement>(id)?.value;

/** The line's common cycle, or that of its slowest junction. */
function cycleOf(line: Line): number {
  return soundCycle(line.commonCycle, line);
}

type Choice = Pick<SolveSettings, 'direction' | 'outWeight' | 'inWeight'>;

/** Of a line that nobody has chosen anything for. */
const FRESH: Choice = { direction: 'two-way', outWeight: 0.5, inWeight: 0.5 };

/** What a line was last solved with. */
const lastOf = ({ solution }: Line): Choice =>
  solution?.C
    ? { direction: solution.mode as CoordMode, outWeight: solution.wUp, inWeight: solution.wDn }
    : FRESH;

/** What was chosen on the panel for lines that have not been solved with it yet. */
let chosen = new WeakMap<Line, Choice>();
export const forgetChoice = (line: Line): boolean => chosen.delete(line);

/** The panel shows what was chosen for a line, unless that was last solved with the same. */
export function keepChoice(line: Line): void {
  const { direction, outWeight, inWeight } = state;
  const last = lastOf(line);
  const isWeighed = direction === 'two-way' && Math.abs(outWeight - last.outWeight) > 0.001;
  if (direction !== last.direction || isWeighed) chosen.set(line, { direction, outWeight, inWeight });
  else forgetChoice(line);
}

/** What the panel shows of a line. */
export const shownSettings = (line: Line): Choice => ({ ...lastOf(line), ...chosen.get(line) });

/**
 * Those that a line was last solved with. What the user changes on the panel counts with the next search; a line that
 * was never solved has only the panel.
 */
export const settingsOf = (line: Line): SolveSettings => ({
  ...state,
  ...(line.solution?.C ? lastOf(line) : shownSettings(line)),
});

/**
 * Chooses the phases of all junctions, or of some, and makes that choice the junctions' own. Offsets and bands belong to
 * the phases that will run.
 */
export function solveAndCommit(line: Line, settings: SolveSettings = state, searched?: Searched): Solution {
  ensureLineShape(line);
  commitSolution(line, solveArterial(line, settings, searched));
  return solveAsStored(line, settings);
}

/** Solves a line for the phases that its junctions run. */
export function solveAsStored(line: Line, settings = settingsOf(line)): Solution {
  line.solution = solveRunning(line, settings);
  // From now on the solution tells them.
  const { direction, outWeight } = chosen.get(line) ?? {};
  if (line.solution.ok && direction === settings.direction && outWeight === settings.outWeight)
    forgetChoice(line);
  if (line.solutionAt) line.solutionAt = localDateTime();
  return line.solution;
}

/**
 * Solves a line anew when it has changed since it was solved, and gives its solution. What runs stays, but at junctions
 * that got other phases of their own.
 */
export function settleLine(line: Line): Solution {
  if (line.solution && solutionFits(line)) return line.solution;
  const changed = phasesChanged(line);
  line.intersections.forEach((it, i) => {
    if (changed[i]) delete it.overlapArrangement;
  });
  return solveAndCommit(line, settingsOf(line), (i) => changed[i]);
}

/** Phases are typed one after the other: until the editor closes, here or in another window, they add up to no cycle. */
const isEdited = (line: Line): boolean =>
  line.solution?.rows.length === line.intersections.length &&
  (isAsLeft(line) ||
    (line.id === state.currentLineId && !!byId('lineDetailModal')?.classList.contains('open')));

/** Gives every junction the common cycle, decides where overlaps are tried, and solves. */
export function optimise(line: Line, cycle = cycleOf(line)): Solution {
  fitRoads(line, line.intersections, cycle);
  line.commonCycle = cycle;
  qv.unifyCycle(line, cycle);
  qv.applyOverlapPolicy(line);
  const solution = solveAndCommit(line);
  line.solutionAt = localDateTime();
  return solution;
}

function showResult(): void {
  qv.calculate();
  changed('line');
}

/** What `state` tells of the current line's solution. */
function mirror(line: Line, solution: Solution): void {
  const band = (data: Band | undefined): BandMirror => {
    const width = effectiveWidth(bandStat(data));
    return { bandwidth: width, bandStart: 0, bandEnd: width, segBw: [] };
  };
  const offsets = () => solution.rows.map((row) => Math.round(row.offsetRel));
  Object.assign(state, {
    cycleTime: solution.C,
    cycleMin: line.cycleMin || 60,
    cycleMax: line.cycleMax || 180,
    offsets: offsets(),
    outOffsets: offsets(),
    inOffsets: offsets(),
    outBand: band(solution.bandUp),
    inBand: band(solution.bandDown),
    outSegBw: solution.bandUp?.pairs ?? [],
    inSegBw: solution.bandDown?.pairs ?? [],
  } satisfies Partial<AppState>);
  for (const it of line.intersections) {
    const phases = itEffPhases(it);
    const [up, down] = DIRECTIONS.map((dir) => greenWindowOfPhases(phases, line, dir).len);
    const cycle = phases.reduce((sum, p) => sum + num(p.time, 25), 0);
    it.greenTime = Math.round((up + down) / 2) || Math.round(cycle * 0.4);
  }
}

const operations = {
  /** Somebody else begins to work here, and may have an arterial of the same id. */
  forgetChoices(): void {
    chosen = new WeakMap();
    arrived('line');
  },

  optimizeNow(): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) {
      qv.showToast(TOO_FEW, 'error');
      return;
    }
    const solution = optimise(line);
    const archived = attempt('lineToSpotSync', line, solution) ?? 0;
    showResult();

    const stays = qv.configIsDetail() === true;
    if (!stays) qv.switchTab('solution');
    const overlaps = solution.rows.filter((row) => row.overlapApplied).length;
    const verdict = qv.qvWaveNow(line).brief || `绿波带 ${bandVerdict(solution)}`;
    qv.qvAudit(
      '干线',
      '绿波优化',
      `「${line.name}」周期 ${solution.C}s、${verdict}${overlaps ? `、${overlaps} 个路口启用搭接` : ''}${archived ? `、${archived} 个路口配时写入台账` : ''}`,
    );
    qv.showToast(
      `已生成方案：周期 ${solution.C}s · ${verdict}${overlaps ? ` · ${overlaps} 个路口启用搭接` : ''}${archived ? ` · 已同步 ${archived} 个单点路口配时` : ''}${stays ? '（点「看绿波带」看时距图 · 「优化前后对比」看效果）' : ''}`,
    );
  },

  onCommonCycleChange(value: string | number): void {
    const line = qv.qvCurLine();
    const cycle = clamp(Math.round(num(value, qv.lineCycle(line) || 100)), MIN_CYCLE, MAX_CYCLE);
    answerField('cycleSingle', cycle);
    optimise(line, cycle);
    showResult();
  },

  qvSyncAdaptiveBtn(on: boolean): void {
    const button = byId('adaptiveBtn');
    button?.classList.toggle('on', on);
    button?.setAttribute('aria-checked', String(on));
    setText('adaptiveBtnTxt', on ? '已开启' : '已关闭');
  },

  toggleAdaptive(): void {
    const line = qv.qvCurLine();
    line.adaptive = !line.adaptive;
    show(byId('cycleGroup'), line.adaptive);
    qv.qvSyncAdaptiveBtn(line.adaptive);
    if (line.adaptive) {
      line.cycleMin = num(line.cycleMin, 60) || 60;
      line.cycleMax = num(line.cycleMax, 180) || 180;
      answerField('cycleMin', line.cycleMin);
      answerField('cycleMax', line.cycleMax);
      qv.showToast('已开启周期自适应：可设置公共周期范围，点击「周期寻优」自动优选');
    } else qv.showToast('已关闭周期自适应');
    changed('line');
  },

  applyAdaptive(): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) {
      qv.showToast(TOO_FEW, 'error');
      return;
    }
    const typed = { cycleMin: fieldValue('cycleMin'), cycleMax: fieldValue('cycleMax') };
    [line.cycleMin, line.cycleMax] = cycleRange(typed);
    answerField('cycleMin', line.cycleMin);
    answerField('cycleMax', line.cycleMax);
    qv.showToast('正在搜索最优公共周期...');
    // The search holds the page for a moment: the message is drawn first.
    after(30, () => qv.qvCurLine() === line && qv.qvSeekCycle());
  },

  /** Searches the common cycle within the current line's range. */
  qvSeekCycle(): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) return;
    const found = line.searched === searchMark(line, state);
    const solution = found ? settleLine(line) : optimise(line, qv.searchAdaptiveCycle(line));
    line.searched = searchMark(line, state);
    showResult();
    attempt('lineToSpotSync', line, solution);
    qv.showToast(`自适应完成：公共周期 ${solution.C}s，已统一所有路口周期`);
  },

  unifyAllCycles(): void {
    const line = qv.qvCurLine();
    const cycle = cycleOf(line);
    answerField('cycleSingle', cycle);
    const solution = optimise(line, cycle);
    showResult();
    attempt('lineToSpotSync', line, solution);
    qv.showToast(`已统一所有路口周期为 ${cycle}s（相位时间按原绿信比重算）`);
  },

  onMinBandChange(value: string | number): void {
    const width = clamp(Math.round(num(value, 5)), 0, 60);
    state.minBandWidth = width;
    answerField('minBandWidth', width);
    for (const line of state.lines) if (line.solution?.ok) line.solution = judgedBy(line.solution, state);
    showResult();
    changed('lines');
    qv.showToast(`最小绿波带宽：${width}s（低于该值不视为全长贯通）`);
  },

  toggleItOverlap(index: number, on?: boolean): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    if (!it) return;
    it.overlap = on ?? !it.overlap;
    it.overlapTouched = true;
    delete it.trialBefore;
    if (!it.overlap) delete it.overlapChoice;
    solveAndCommit(line, settingsOf(line), (i) => i === index);
    showResult();
    qv.showToast(
      `${junctionName(it, index)} 搭接相位：${it.overlap ? '开启（试算后将采用更优相位组合）' : '关闭'}`,
    );
  },

  /**
   * Solves anew whatever line has changed since it was solved, so that all that follows (plans, lamps, diagrams,
   * reports) is true of the junctions as they stand.
   */
  qvSettleLines(): void {
    for (const line of state.lines) if (line.solution && !isEdited(line)) settleLine(line);
  },

  /** The current line's solution, solved only when none fits it. Refills the result fields of `state`. */
  calculate(): Solution {
    const line = qv.qvCurLine();
    const solution = isEdited(line) ? line.solution! : settleLine(line);
    mirror(line, solution);
    return solution;
  },
};
type OptimiseOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends OptimiseOperations {}
}

export function install(): void {
  define(operations);
}
