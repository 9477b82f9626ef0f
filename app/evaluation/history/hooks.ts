/**
 * Keeps the plan history of every arterial without the user's help: what an optimisation brings is stored at once, a
 * burst of edits once it has ended.
 */
import { settleLine } from '../../arterial/solve/optimise.ts';
import { enteredPhases, solutionFits, solvedWithOffsets, soundCycle } from '../../core/engine/index.ts';
import { define, type OpName, qv, tolerate, wrap } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import { debounce } from '../../core/kit/time.ts';
import { heed } from '../../core/kit/views.ts';
import type { Line, SavedPlan, Solution } from '../../core/model/line.ts';
import { whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import {
  BURST_MS,
  FORMER,
  type HistorySnapshot,
  planOfSnapshot,
  type SnapshotPlan,
  type SnapshotTag,
  snapshotsOf,
  storedSnapshots,
  takeSnapshot,
  withFormer,
  withSnapshot,
} from './snapshot.ts';

type Hook = readonly [name: OpName, tag: SnapshotTag, note: string];

/**
 * The plan history notices every change of a line's plan by itself. An operation that is named here gives the snapshot a name of
 * its own; one that hasn't said `changed` counts as refused.
 */
const HOOKS: readonly Hook[] = [
  ['optimizeNow', 'opt', '绿波优化'],
  ['onCommonCycleChange', 'opt', '公共周期调整'],
  ['recomputeAfterOverlapChoice', 'opt', '搭接相位调整'],
  ['toggleItOverlap', 'opt', '搭接相位调整'],
  ['unifyAllCycles', 'opt', '统一周期'],
  ['qvSeekCycle', 'opt', '周期寻优'],
  ['applyPlan', 'edit', '载入方案'],
  ['qvJunctionMoved', 'edit', '路口移动'],
  ['ldSetIt', 'edit', '路口参数修改'],
  ['ldAddIt', 'edit', '新增路口'],
  ['ldDelIt', 'edit', '删除路口'],
  ['ldRecalcDist', 'edit', '间距重算'],
  ['ldPhaseAdd', 'edit', '新增相位'],
  ['ldPhaseDel', 'edit', '删除相位'],
  ['ldPhaseMove', 'edit', '相位顺序调整'],
  ['ldPhaseType', 'edit', '相位类型调整'],
  ['ldPhaseTime', 'edit', '相位时间调整'],
  ['ldPhaseCoord', 'edit', '协调相位标记'],
  ['ldCycleToCommon', 'edit', '周期归一到公共周期'],
  ['ldSetSpeed', 'edit', '设计速度调整'],
  ['ldSetUpDir', 'edit', '上行方向调整'],
  ['ldSetDownDir', 'edit', '下行方向调整'],
  ['ldSetPhaseMode', 'edit', '相位模式调整'],
  ['ldSetItAllDay', 'edit', '运行时段调整'],
  ['ldSetItSchedule', 'edit', '运行时段调整'],
  ['clearArrangements', 'edit', '清除搭接组合'],
  ['applyLineDetail', 'edit', '保存路口配置'],
];

interface Request {
  line: Line;
  tag: SnapshotTag;
  note: string;
}
let waiting: Request | null = null;

/** Counts what has been changed here: an operation that was refused has said nothing of that kind. */
let changes = 0;

/** What the user has entered of each line, as seen last: solving it changes the rest. */
const seen = new Map<string, string>();
function entered(line: Line): string {
  const { upDir, upSpeed, downSpeed, intersections } = line;
  const junctions = intersections.map((it) => [
    it.distance,
    it.outSpeed,
    it.inSpeed,
    ...enteredPhases(it).flatMap(({ k, time, coord }) => [k, time, coord]),
  ]);
  return [soundCycle(line.commonCycle, line), upDir, upSpeed, downSpeed, ...junctions].join();
}

function storeWaiting(): void {
  const request = waiting;
  waiting = null;
  due.cancel();
  if (!request || !state.lines.includes(request.line)) return;
  tolerate('qvHistSave', () => qv.qvHistSave(request.tag, request.note, false, request.line));
}
const due = debounce(BURST_MS, storeWaiting);

function ask(request: Request): void {
  // An edit belongs to the line on which it was made, whichever is current when its snapshot is due.
  if (waiting && waiting.line !== request.line) storeWaiting();
  waiting = request;
  due();
}

/** The note of a change until the operation that made it gives its own. */
const NOTICED = '方案调整';

/**
 * Whatever has changed a plan, on the list or not: the assistant, another tab, an imported file. What has `arrived` from
 * another machine brings its own history.
 */
function noticeChange(lines: readonly Line[], arrived = false): void {
  if (isOnTheWay()) return;
  for (const line of lines) {
    const now = entered(line);
    const before = seen.get(line.id);
    seen.set(line.id, now);
    if (!arrived && before !== undefined && before !== now && waiting?.line !== line)
      ask({ line, tag: 'edit', note: NOTICED });
  }
}

/** An edit may have come since the last picture, with which lines are settled: a copy is then. */
function planAsEdited(line: Line): Solution | null {
  if (line.intersections.length < 2) return null;
  return solutionFits(line) ? line.solution! : settleLine(structuredClone({ ...line, history: undefined }));
}

/** 配置向导 leads to one plan: what its line is on the way there is none. */
const isOnTheWay = (): boolean => qv.qvWizState.open;

const operations = {
  /** Before the first change of a line: keeps what it runs, to be compared with. */
  qvHistFormer(line: Line = qv.qvCurLine()): void {
    if (line.intersections.length < 2 || storedSnapshots(line).length) return;
    const { solution } = line;
    const plan = solution?.ok && solutionFits(line) ? solution : null;
    const about = { tag: 'edit', note: FORMER, city: line.city || state.city || '' } as const;
    const snapshot = takeSnapshot(line, plan, { ...about, now: serviceTime() });
    if (snapshot) line.history = [snapshot];
  },

  /** Keeps a saved plan that another one has replaced. */
  qvHistReplaced(saved: SavedPlan): void {
    const line = state.lines.find(({ id }) => id === saved.lineId);
    if (!line) return;
    const { intersections, upDir, downDir, cycleTime } = saved;
    const was: Line = {
      ...line,
      ...structuredClone({ intersections, upDir, downDir }),
      commonCycle: cycleTime,
      solution: null,
    };
    const { direction, outWeight, inWeight, phaseScheme, minOverlapTime } = saved;
    const plan = solvedWithOffsets(was, saved.offsets, {
      ...state,
      direction,
      outWeight,
      inWeight,
      phaseScheme,
      minOverlapTime,
    });
    const about = { tag: 'opt', note: `被替换的方案「${saved.name}」`, city: saved.city } as const;
    const snapshot = takeSnapshot(was, plan.ok ? plan : null, { ...about, now: serviceTime() });
    if (snapshot) line.history = withFormer(storedSnapshots(line), snapshot);
  },

  /** Stores the plan that a line has now; nothing when it is the one stored last. */
  qvHistSave(
    tag: SnapshotTag = 'edit',
    note = '',
    force = false,
    line: Line = qv.qvCurLine(),
  ): HistorySnapshot | null {
    const city = line.city || state.city || '';
    const snapshot = takeSnapshot(line, planAsEdited(line), { tag, note, city, now: serviceTime() });
    if (!snapshot) return null;
    const history = withSnapshot(storedSnapshots(line), snapshot, force);
    line.history = history;
    seen.set(line.id, entered(line));
    if (waiting?.line === line && waiting.note === NOTICED) waiting = null;
    return history.includes(snapshot) ? snapshot : null;
  },

  qvHistTouch(tag: SnapshotTag = 'edit', note = ''): void {
    if (tag === 'opt') tolerate('qvHistSave', () => qv.qvHistSave(tag, note));
    else ask({ line: qv.qvCurLine(), tag, note });
  },

  /** Stores what still waits for the end of a burst of edits: whoever comes next has changed nothing of it. */
  qvHistStore(): void {
    storeWaiting();
    // Also on the way to a plan, where no change is noticed.
    for (const line of state.lines) seen.set(line.id, entered(line));
  },

  qvHistFind(line: Line | null | undefined, id: string | null | undefined): HistorySnapshot | null {
    return (line && snapshotsOf(line).find((snapshot) => snapshot.id === id)) ?? null;
  },

  qvHistToSol(snapshot: HistorySnapshot | null | undefined): SnapshotPlan | null {
    return snapshot?.rows?.length ? planOfSnapshot(snapshot) : null;
  },
};
type HistoryOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HistoryOperations {}
}

export function install(): void {
  define(operations);
  whenReady('history', () => {
    noticeChange(state.lines);
    heed((topics, arrived) => {
      if (!arrived) changes++;
      if (topics.includes('lines')) noticeChange(state.lines, arrived);
      else if (topics.includes('line')) noticeChange([qv.qvCurLine()], arrived);
    });
  });
}

/** Outermost: a call runs the history first, then the guard of the accounts, then the operation itself. */
export function wrapOperations(): void {
  for (const [name, tag, note] of HOOKS) {
    wrap(name, 'history', (next: (...args: never[]) => unknown) => (...args: never[]) => {
      const line = qv.qvCurLine();
      const { history } = line;
      const before = changes;
      // An arterial that is still being put together has run nothing yet.
      if (tag === 'opt' || line.solutionAt) tolerate('qvHistFormer', () => qv.qvHistFormer(line));
      const result = next(...args);
      if (changes === before) {
        if (history) line.history = history;
        else delete line.history;
      } else if (tag === 'opt' || !isOnTheWay()) {
        if (tag === 'edit' && waiting?.note === NOTICED) Object.assign(waiting, { note });
        else qv.qvHistTouch(tag, note);
      }
      return result as never;
    });
  }
}
