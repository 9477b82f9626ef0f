/** Line-wide settings: batch values, directions, design speeds, phase order with its undo, cycle alignment. */

import {
  beginTyping,
  countAsShown,
  editTable,
  enteredTime,
  MIN_PHASE,
  phaseTime,
  qvScaleTimesToC,
  shareCycle,
  solutionFits,
  solvedTurned,
  soundCycle,
} from '../../core/engine/index.ts';
import { element, on } from '../../core/kit/events.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { byId, flag, html, type Markup } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { changed, outdated } from '../../core/kit/views.ts';
import { courseOf } from '../../core/model/course.ts';
import { junctionName, reverseJunctions } from '../../core/model/junction-list.ts';
import { DESIGN_SPEED, FIELD_MAX, toDesignSpeed } from '../../core/model/limits.ts';
import {
  DIRECTIONS,
  type Heading,
  type Intersection,
  type Line,
  type OverlapArrangement,
  type Phase,
} from '../../core/model/line.ts';
import { sum } from '../../core/model/numbers.ts';
import { phaseServe } from '../../core/model/phase-serve.ts';
import { DIR_OPPOSITE } from '../../core/model/phase-types.ts';
import { settingsOf } from '../solve/optimise.ts';

/** Brings phases into the order that others of their types have. One that is new stays behind the one before it. */
function orderedLike(phases: readonly Phase[], former: readonly Phase[]): Phase[] {
  // A key is blanked once it is matched, so two phases of the same type take two places in turn
  // instead of sharing the first.
  const keys: (string | null)[] = former.map((p) => p.k);
  let last = -1;
  const ranked = phases.map((phase) => {
    const found = keys.indexOf(phase.k);
    if (found >= 0) {
      keys[found] = null;
      last = found;
    }
    // An unknown type takes the rank of the phase before it, or -1 at the front. With A, B, C as
    // the former order, the phases C, X, A get the ranks 2, 2, 0 and come out as A, C, X.
    return { phase, rank: last };
  });
  // The sort is stable, which keeps a new phase behind its neighbour of equal rank. The phase
  // objects are today's, so their times survive the reordering.
  return ranked.sort((a, b) => a.rank - b.rank).map(({ phase }) => phase);
}

/** The phase order of one junction before it was ordered automatically. */
interface PhaseOrder {
  phases: Phase[];
  arrangement: OverlapArrangement | null;
}

/**
 * Each row ties a value and its tick to the input ids. The panel writes those ids and readBatch
 * looks them up, so both must go on building them from this table.
 */
const BATCH = [
  { key: 'rw', ticked: 'cr', id: 'RoadWidth', label: '路口宽度', unit: 'm', max: FIELD_MAX.width },
  { key: 'os', ticked: 'co', id: 'OutSpeed', label: '正向速度', unit: 'km/h', max: DESIGN_SPEED.most },
  { key: 'is', ticked: 'ci', id: 'InSpeed', label: '反向速度', unit: 'km/h', max: DESIGN_SPEED.most },
  { key: 'gt', ticked: 'cg', id: 'GreenTime', label: '绿灯时间', unit: 's', max: FIELD_MAX.seconds },
] as const;
type Batch = Record<(typeof BATCH)[number]['key'], number> &
  Record<(typeof BATCH)[number]['ticked'], boolean>;

/** What the batch panel last applied; none until then. Its ticks stay, its values are the line's business. */
let lastBatch: Batch | null = null;

const lasting = (phases: readonly Phase[]): number => sum(phases.map(phaseTime));

/** The coordinated phases in which a direction has green; of both directions those that last longer. */
function longerGreen({ phases }: Intersection, line: Line): Phase[] {
  // A phase that serves both directions counts in both sums. With e_thru 10, ew_str 21 and w_thru
  // 10, each direction has 31 s, and the tie goes to the up direction. If no marked phase serves
  // either one, all marked phases are returned.
  const marked = phases.filter((p) => p.coord);
  const [up, down] = DIRECTIONS.map((dir) => marked.filter((p) => phaseServe(p.k, line, true)[dir]));
  const longer = lasting(down) > lasting(up) ? down : up;
  return longer.length ? longer : marked;
}

/** What all junctions have in common, as the panel shows it: applying what nobody has typed must change nothing. */
function sharedValues(line: Line): Record<(typeof BATCH)[number]['key'], number | undefined> {
  const { intersections: all } = line;
  // Differing values give undefined, which leaves the field blank; the second argument is used
  // only where there is no junction to ask.
  const shared = (values: (number | undefined)[], without: number) =>
    values.length ? (values.every((v) => v === values[0]) ? values[0] : undefined) : without;
  // The last junction's exit speed and the first one's entry speed are left out, as no section of
  // the line follows there. With a single junction both lists are empty, and the line's own speeds
  // are shown.
  return {
    rw: shared(
      all.map((it) => it.roadWidth),
      30,
    ),
    os: shared(
      all.slice(0, -1).map((it) => it.outSpeed),
      line.upSpeed,
    ),
    is: shared(
      all.slice(1).map((it) => it.inSpeed),
      line.downSpeed,
    ),
    gt: shared(
      all.map((it) => lasting(longerGreen(it, line)) || undefined),
      35,
    ),
  };
}

/**
 * Scales a junction's coordinated phases together, until the longer of both directions has this green. The other phases fill
 * the line's cycle in the proportion that they had. Tells whether it could have all that was asked for.
 */
export function setGreen(it: Intersection, line: Line, seconds: number): boolean {
  const longer = longerGreen(it, line);
  const former = lasting(longer);
  const wanted = Math.round(seconds);
  // A green that already stands counts as met, even at a junction without any other phase to take
  // time from.
  if (wanted === former) return true;
  const others = it.phases.filter((p) => !p.coord);
  if (!former || !others.length) return false;
  const beside = it.phases.filter((p) => p.coord && !longer.includes(p));
  const C = soundCycle(line.commonCycle, line);
  // Each uncoordinated phase must keep its minimum, so only the rest of the cycle is free for
  // coordinated green.
  const most = C - MIN_PHASE * others.length;
  // The phases beside the longer direction grow in the same proportion and need room as well. With
  // 40 and 40 coordinated, two others at a minimum of 5 and a cycle of 120, 110 s are free: 90 is
  // cut to floor(40 × 110 / 80) = 55.
  const green = Math.min(wanted, Math.floor((former * most) / (former + lasting(beside))));
  const scaled = (p: Phase) => Math.max(MIN_PHASE, Math.floor((phaseTime(p) * green) / former));
  const times = [...shareCycle(longer.map(phaseTime), green), ...beside.map(scaled)];
  const coordinated = [...longer, ...beside];
  if (coordinated.some((p, i) => p.time !== times[i])) {
    editTable(it, () => {
      beginTyping(it);
      // This has to be asked before the new times are written. If the table was showing scaled
      // times, only the coordinated phases are taken over as typed, and the others keep what the
      // user once entered for them.
      const wasScaled = it.phases.some((p) => enteredTime(p) !== phaseTime(p));
      for (const [i, p] of coordinated.entries()) p.time = times[i];
      qvScaleTimesToC(others, C - sum(times));
      countAsShown(wasScaled ? coordinated : it.phases);
    });
    qv.ldTouchBase(it);
  }
  // Measured on the phases after the change, so a green that was cut, such as 55 for 90, gives
  // false.
  return lasting(longer) === wanted;
}

export const greenLimits = (short: number): string =>
  short ? `；其中 ${short} 个路口受周期或相位所限，绿灯时间未能完全采用` : '';

function readBatch(): Batch {
  const batch = {} as Batch;
  for (const { key, ticked, id } of BATCH) {
    // An empty or absent field gives NaN, which applyBatchSettingsV2 passes over; an absent tick
    // counts as not ticked.
    batch[key] = Number.parseFloat(byId<HTMLInputElement>(`ldBatch${id}`)?.value ?? '');
    batch[ticked] = !!byId<HTMLInputElement>(`ldBatchChk${id}`)?.checked;
  }
  return batch;
}

function orderPhases(line: Line): void {
  // The backup has to come first, because autoOrderLine changes the order that it is meant to
  // keep.
  qv.qvBackupPhaseOrder(line);
  if (!line.upDir && line.intersections.length >= 2) qv.autoDetectDirs(line, true);
  qv.autoOrderLine(line);
  line.__autoOrdered = true;
}

/** Somebody has chosen the line's directions: which phases are coordinated, and their order, follow from them. */
function followDirections(line: Line): void {
  line.dirManuallySet = true;
  for (const it of line.intersections) qv.autoCoordFlags(it, line);
  // The flags are set before the ordering. This call works on the current line, not on the
  // argument, so followDirections may only be given the current line.
  qv.ldAutoOrderSilent();
}

/** Shares `C` among phases in the proportion of their times: whole seconds, none below 5, the longest takes the rest. */
function alignTimes(times: number[], C: number): number[] {
  const total = sum(times);
  // Rounds to the nearest second. Times of 30, 30, 30 for a cycle of 100 give 33 each, and the
  // first of the longest takes the missing second: 34, 33, 33. Times of 50 and 3 for a cycle of 40
  // give 38 and 5, and the longest falls to 35. The total must be above 0, which ldCycleToCommon
  // checks before it calls.
  const aligned = times.map((t) => Math.max(5, Math.floor((t / total) * C + 0.5)));
  const longest = aligned.indexOf(Math.max(...aligned));
  aligned[longest] = Math.max(5, aligned[longest] + C - sum(aligned));
  return aligned;
}

const timesOf = (phases: Phase[]): number[] => phases.map((p) => qv.num(p.time, 25));

const operations = {
  ldBatchPanelHTML(line: Line): Markup {
    // The values are read from the line at each drawing; only the ticks come from the last batch,
    // and all are set before the first one.
    const shown = sharedValues(line);
    const rows = BATCH.map(({ key, ticked, id, label, unit, max }) => {
      return html`<span class="ld-batch-row">
        <label class="check"><input type="checkbox" id="ldBatchChk${id}"${flag('checked', lastBatch?.[ticked] ?? true)} />${label}</label>
        <input type="number" class="small" min="0" max="${max}" id="ldBatch${id}" aria-label="${label}" value="${shown[key] ?? ''}" placeholder="${shown[key] === undefined && '各不相同'}" />
        <span class="unit">${unit}</span>
      </span>`;
    });
    return html`<section class="ld-batch param-group">
      <button type="button" class="fold-head" title="勾选后对所有路口统一生效" aria-expanded="true"${on('click', 'qvToggleLdBatch', element)}>
        <i>▾</i> 批量设置参数
      </button>
      <div class="ld-batch-body">${rows}
        <button type="button" class="btn small"${on('click', 'applyBatchSettingsV2')}>应用批量设置</button>
        <small class="hint" title="正向 = 上行方向各路口出口速度；反向 = 下行方向各路口入口速度">对所有路口统一生效 ⓘ</small>
      </div>
    </section>`;
  },

  qvToggleLdBatch(head: HTMLElement): void {
    const body = head.nextElementSibling as HTMLElement | null;
    if (!body) return;
    // The button's label and arrow are set from the new state, so the flip comes first. The body
    // is found as the button's next sibling, which ties this to the markup of the panel.
    body.hidden = !body.hidden;
    head.setAttribute('aria-expanded', String(!body.hidden));
    const arrow = head.querySelector('i');
    if (arrow) arrow.textContent = body.hidden ? '▸' : '▾';
  },

  applyBatchSettingsV2(): void {
    const line = qv.qvCurLine();
    const batch = readBatch();
    // A ticked field without a number is skipped without a message: that is how a value on which
    // the junctions differ stays as it is.
    const typed = BATCH.filter(({ key, ticked }) => batch[ticked] && Number.isFinite(batch[key]));
    // Zero and negative numbers are named in the message, while the other ticked values still
    // apply.
    const refused = typed.filter(({ key }) => batch[key] <= 0).map(({ label }) => label);
    const uses = new Set(typed.filter(({ key }) => batch[key] > 0).map(({ key }) => key));
    let short = 0;
    for (const it of line.intersections) {
      if (uses.has('rw')) it.roadWidth = batch.rw;
      if (uses.has('os')) it.outSpeed = batch.os;
      if (uses.has('is')) it.inSpeed = batch.is;
      if (uses.has('gt') && !setGreen(it, line, batch.gt)) short++;
    }
    // The line's own speeds follow those of its junctions, since the panel falls back on them
    // where no junction has a speed to show.
    if (uses.has('os')) line.upSpeed = batch.os;
    if (uses.has('is')) line.downSpeed = batch.is;
    // Stored before the change is announced, so that a panel drawn in answer to it finds these
    // ticks.
    lastBatch = batch;
    changed('line');
    const done = uses.size
      ? `批量设置已应用到 ${line.intersections.length} 个路口${greenLimits(short)}`
      : '批量设置未改动任何路口：请勾选并填写要统一的参数';
    const why = refused.length ? `；${refused.join('、')}须大于 0，未采用` : '';
    qv.showToast(done + why, uses.size && !why ? undefined : 'error');
  },

  ldSetUpDir(dir: Heading): void {
    const line = qv.qvCurLine();
    // 上行 leads from the first junction to the last.
    const isAgainst = courseOf(line) === DIR_OPPOSITE[dir];
    // Whether the solution fits is asked while the junctions still have their old order. If
    // courseOf gives 东 and 西 is chosen, the list is reversed below and a fitting solution is
    // turned with it instead of being lost.
    const former = isAgainst && solutionFits(line) && line.solution;
    if (isAgainst) reverseJunctions(line);
    line.upDir = dir;
    line.downDir = DIR_OPPOSITE[dir];
    followDirections(line);
    if (former) {
      // Comes after followDirections, so the solution is turned for the line with its new
      // directions, flags and phase order.
      line.solution = solvedTurned(line, former, settingsOf(line));
      if (line.solutionAt) line.solutionAt = localDateTime();
    }
    changed('line');
    const order = isAgainst ? '，路口已按新的上行方向排列' : '';
    qv.showToast(`上行方向：${line.upDir}，下行方向：${line.downDir}（相位已自动排序${order}）`);
  },

  /** The down direction follows from the up direction; this only confirms it. */
  ldSetDownDir(dir: Heading): void {
    const line = qv.qvCurLine();
    // A direction that isn't opposite is refused and the line stays as it was, hence outdated
    // instead of changed.
    if (dir !== DIR_OPPOSITE[line.upDir]) {
      qv.showToast('下行方向应与上行方向相反，已自动纠正', 'error');
      outdated('line');
      return;
    }
    line.downDir = dir;
    followDirections(line);
    changed('line');
  },

  ldSetSpeed(which: string, text: string): void {
    const line = qv.qvCurLine();
    const up = which === 'up';
    const typed = Number.parseFloat(text);
    // Written as a negation so that NaN, from an empty or unreadable text, is refused together
    // with zero and negative speeds.
    if (!(typed > 0)) {
      outdated('line');
      return;
    }
    const speed = toDesignSpeed(typed);
    line[up ? 'upSpeed' : 'downSpeed'] = speed;
    for (const it of line.intersections) it[up ? 'outSpeed' : 'inSpeed'] = speed;
    changed('line');
  },

  /** Keeps the phase order for undoing. The oldest order survives repeated orderings. */
  qvBackupPhaseOrder(line: Line | null): void {
    // An existing backup is never overwritten: a second ordering would otherwise store the result
    // of the first as the original.
    if (!line || line.__phaseOrderBackup) return;
    // The phases and the arrangement are copied, so later edits of the junctions don't reach the
    // backup.
    line.__phaseOrderBackup = line.intersections.map(
      (it): PhaseOrder => ({
        phases: it.phases.map((p) => ({ ...p })),
        arrangement: it.overlapArrangement ? structuredClone(it.overlapArrangement) : null,
      }),
    );
  },

  qvRestorePhaseOrder(line: Line | null): void {
    const backup = line?.__phaseOrderBackup as (PhaseOrder | null)[] | undefined;
    if (!line || !backup) return;
    backup.forEach((order, i) => {
      const it = line.intersections[i];
      if (!it || !order) return;
      editTable(it, () => {
        // Only the order returns. Times that were edited since the backup stay, and so do phases
        // that were added.
        it.phases = orderedLike(it.phases, order.phases);
      });
    });
    // Whether a backup exists is what ldAutoOrderAll switches on: without it the next click orders
    // again and keeps a new one.
    delete line.__phaseOrderBackup;
    // It stays when the editor opens again.
    line.__autoOrdered = true;
    changed('line');
    qv.showToast('已恢复路口档案原有相位排序');
  },

  ldAutoOrderAll(): void {
    const line = qv.qvCurLine();
    if (line.__phaseOrderBackup) {
      qv.qvRestorePhaseOrder(line);
      return;
    }
    orderPhases(line);
    changed('line');
    qv.showToast('已按上下行规则自动排序；再点一次「恢复原有排序」可回到路口档案顺序');
  },

  ldAutoOrderSilent(): void {
    // Announces no change itself; the operations that set a direction do that once their own work
    // is complete.
    tolerate('ldAutoOrderSilent', () => orderPhases(qv.qvCurLine()));
  },

  ldCycleToCommon(index: number): void {
    const line = qv.qvCurLine();
    // A cycle that is absent or not a number becomes 0 and is refused, as there is nothing to
    // align to yet.
    const C = Math.round(Number(line.commonCycle) || 0);
    if (C <= 0) {
      qv.showToast('请先生成绿波方案以确定公共周期', 'error');
      return;
    }
    const it = line.intersections[index];
    if (!it) return;
    const times = timesOf(qv.itEffPhases(it));
    // alignTimes divides by this sum, so phases without any time have to stop here.
    if (sum(times) <= 0) {
      qv.showToast('该路口暂无有效相位时间', 'error');
      return;
    }
    qv.itSetEffectiveTimes(it, alignTimes(times, C));
    // The base phases come back into force with the next edit: they must fit the same cycle.
    if (it.overlapArrangement) qv.qvScaleTimesToC(it.phases, C);
    qv.showToast(`已把「${junctionName(it, index)}」相位时间归一到公共周期 ${C}s`);
    changed('line');
  },
};
type LineSettingsOperations = typeof operations;
/**
 * Merges the signatures of these operations into the registry's type, so that calls through qv are
 * checked. It has no effect at run time: install must have run before the first such call.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineSettingsOperations {}
}

export function install(): void {
  define(operations);
  // Handed out as a function because lastBatch is replaced at each batch; the bare value would
  // stay at the null of the start.
  expose('ldBatchLast', () => lastBatch);
}
