/** Writes the timing of single-intersection designs into the arterial junctions of the same name. */

import {
  bandStat,
  MAX_CYCLE,
  phaseTime,
  qvScaleTimesToC,
  sameTimes,
  solutionFits,
} from '../../core/engine/index.ts';
import { renumbering } from '../../core/junction/approaches.ts';
import { openPhases } from '../../core/junction/open-turns.ts';
import { type GivenPhase, isForPeople, whyUnfit, whyUnfitFromLine } from '../../core/junction/phases-fit.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { attempt, define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchivePeriod } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { itCycle } from '../../core/model/line-model.ts';
import { sum } from '../../core/model/numbers.ts';
import { autoCoordFlags } from '../../core/model/phase-serve.ts';
import { same } from '../../core/model/same.ts';
import type { SpotDesign, SpotPhase, SpotSolveResult } from '../../core/model/spot.ts';
import { solvedDesign } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { designOf } from '../entries/entry-design.ts';
import { isForeign } from '../entries/own-entries.ts';
import { isRedrawn } from '../periods/common-timing.ts';
import { phasesOfPeriod } from '../periods/period-plan.ts';
import { isOwnScheme, isTimed, qvPlanFlowTotal, whyUntimed } from '../schemes/period-schemes.ts';
import { openedFor } from '../schemes/scheme-design.ts';
import { qvPeriodWindow } from '../schemes/schemes.ts';
import { hoursOf, qvDateOverlap } from '../schemes/windows.ts';
import { ownWindow } from './arterial-scheme.ts';
import { phasesOnLine, tellHurried } from './fitting-phases.ts';
import { isOpenDesignOf } from './line-push.ts';
import { completeRecord, lineRecords, namesLine, usesLineTimes } from './line-timing.ts';
import { hoursSet, schemesOnceSaved } from './plans-beside.ts';
import { entryOfJunction, isSameJunction, type NamedPlace } from './same-junction.ts';

/** Whether an arterial's junction would do anything else with a design's phases, in the cycle that it has. */
export function retimes(it: Intersection, line: Line, given: readonly SpotPhase[]): boolean {
  const phases = phasesOnLine(it, line, given);
  qvScaleTimesToC(phases, sum(it.phases.map(phaseTime)));
  return !sameTimes(phases, it.phases);
}

/** The committed overlap belongs to the phases that go. Those that are there already stay, with their order and overlap. */
function writePhases(it: Intersection, line: Line, given: readonly SpotPhase[]): void {
  if (!retimes(it, line, given)) return;
  // An arterial that is still being put together has run nothing yet. Where the same save has moved the junction, nobody has
  // solved it since, and it would pass for one without coordination.
  if (line.solutionAt && solutionFits(line)) tolerate('qvHistFormer', () => qv.qvHistFormer(line));
  it.phases = phasesOnLine(it, line, given);
  autoCoordFlags(it, line);
  delete it.overlapArrangement;
}

/** The widths of a line's bands through all its junctions, s. */
const widthsOf = ({ solution }: Line): [up: number, down: number] | null =>
  solution?.ok
    ? [Math.round(bandStat(solution.bandUp).full), Math.round(bandStat(solution.bandDown).full)]
    : null;

/** How wide the bands of lines were before the running act, which may solve them several times. */
const formerWidths = new Map<Line, ReturnType<typeof widthsOf>>();

/** How the act has changed them, in words; empty when it hasn't. */
function bandNews(): string {
  const news = [...formerWidths].flatMap(([line, before]) => {
    const now = widthsOf(line);
    const changes = ['上行', '下行'].flatMap((way, i) =>
      before && now && before[i] !== now[i] ? `${way} ${before[i]}s → ${now[i]}s` : [],
    );
    return changes.length ? `「${line.name}」绿波带宽 ${changes.join('、')}` : [];
  });
  formerWidths.clear();
  return news.join('；');
}

/** Edits lines. The message of the running act tells what that does to their bands. */
function editLines(lines: readonly Line[], change: (line: Line) => void): void {
  for (const line of lines) if (!formerWidths.has(line)) formerWidths.set(line, widthsOf(line));
  lines.forEach(change);
  qv.qvSettleLines();
  qv.toastAlso(bandNews);
  changed('line', 'lines');
}

/** Changes lines from outside their editor: those that were saved stay saved. */
export function changeLines(lines: readonly Line[], change: (line: Line) => void): void {
  const saved = lines.filter((line) => !qv.qvLineDirty(line));
  editLines(lines, change);
  for (const line of saved) qv.qvLineMarkSaved(line);
}

/** The entries that know the line's timing of a junction get the one that it has been given. */
function tellEntries(line: Line, isIt: (it: Intersection) => boolean): void {
  const records = lineRecords(line);
  line.intersections.forEach((it, i) => {
    const entry = isIt(it) ? entryOfJunction(state.spotLedger, it) : null;
    if (!entry?.linePhases || entry.linePhases.line !== line.name) return;
    if (entry.standalone || isForeign(entry)) return;
    entry.linePhases = completeRecord(records[i], entry.linePhases);
    changed('archive');
    if (!isOpenDesignOf(it)) return;
    qv.spotEnsure().linePhases = structuredClone(entry.linePhases);
    attempt('spotLineSyncBanner');
    attempt('spotShow');
  });
}

/** Tells how many junctions were written. Those of the same name that lie elsewhere are left alone. */
export function writeJunctions(junction: NamedPlace, phases: readonly SpotPhase[]): number {
  // Designs that can't be timed have phases of no length.
  if (phases.some(({ time }) => !(time > 0))) return 0;
  const isIt = (it: Intersection): boolean => isSameJunction(it, junction);
  const lines = state.lines.filter((line) => line.intersections.some(isIt));
  let written = 0;
  if (!lines.length) return 0;
  changeLines(lines, (line) => {
    for (const it of line.intersections.filter(isIt)) {
      writePhases(it, line, phases);
      written++;
    }
  });
  for (const line of lines) tellEntries(line, isIt);
  return written;
}

/**
 * The period whose phases arterials get in place of the design's own: the first for which somebody has set one by hand in which
 * only people go, since no design has such a phase by itself. All vehicles need their green beside it, and to be known: without
 * traffic, every phase would be one for people.
 */
export function periodForLines<P extends ArchivePeriod>(
  plan: SpotDesign,
  periods: readonly P[] = [],
): P | undefined {
  if (plan.type === 'custom' || !qvPlanFlowTotal(plan)) return undefined;
  const isWalk = (phase: GivenPhase) => isForPeople(plan, phase);
  const period = periods.find((own) => {
    const phases = phasesOfPeriod(own);
    return phases?.some(isWalk) && !whyUnfit(plan, phases);
  });
  if (!period) return undefined;
  // Across a missing road nobody goes straight on, and arterials drop phases for that.
  const phases = phasesOfPeriod(period)!;
  const open = openPhases(plan.type, phases);
  const customPhases = phases.map((phase) =>
    isWalk(phase) && !open.includes(phase)
      ? { ...phase, k: /^[ew]/.test(phase.k) ? 'ew_perm' : 'ns_perm' }
      : phase,
  );
  return { ...period, customPhases };
}

/** Whether a junction runs with a line in its hours, and a save of the line's plan would take it out of no other one's wave. */
function mayRenewPlan(line: Line, it: Intersection): boolean {
  const entry = entryOfJunction(state.spotLedger, it);
  const schemes = schemesOnceSaved(line)?.get(it) ?? entry?.schemes;
  const isWith = (at: Date, own = entry): boolean => qv.qvGoverningPlace(it, line, at, own).line === line;
  const moments = qv.qvRunMoments(line);
  const others = moments.filter((at) => !isWith(at));
  return others.length < moments.length && !others.some((at) => isWith(at, { ...entry!, schemes }));
}

/**
 * An arterial has one timing, which takes over that of any period: tells when it runs in other hours than those, else which
 * saved plan lacks what was sent.
 */
function tellPlans(junction: SpotDesign, lines: readonly Line[]): void {
  const entry = qv.spotOpenEntry();
  const opened = entry && openedFor(junction, entry);
  const isWhole = opened?.scheme && (isOwnScheme(opened.scheme) || opened.scheme.fromTemplate);
  const part = isWhole ? null : opened;
  const sent = part && (part.scheme ?? qvPeriodWindow(part.period));
  for (const line of lines) {
    const it = line.intersections.find((own) => isSameJunction(own, junction))!;
    const { start, end, mode, dates } = qv.qvLineSchedule(line);
    const runs = start && end ? { start, end, dateMode: mode, dates } : ownWindow(it.schedule ?? {});
    if (!sent || (same(hoursOf(runs), hoursOf(sent)) && qvDateOverlap(runs, sent))) {
      if (mayRenewPlan(line, it)) qv.qvTellKeptRecord(line);
    } else if (start && end)
      qv.toastAlso(`「${line.name}」当前方案的运行时段是 ${start}–${end}，不是「${part.name}」的时段`);
  }
}

/**
 * The shortest cycle in which a junction serves its traffic where its phases keep their shares. No cycle helps those that have
 * too small a share; what an overlap can't serve, the phases before it do.
 */
function neededCycle({ phases, L, Y }: SpotSolveResult): number {
  const C = sum(phases, 'time');
  const cycles = phases
    .filter(({ overlap }) => !overlap)
    .map(({ time, g, y }) => (time - g) / (time / C - y))
    .filter((cycle) => cycle > 0 && cycle <= MAX_CYCLE);
  return Math.ceil(Math.max(L / (1 - Y), ...cycles));
}

/** An arterial's junctions run in its cycle, which may have been chosen for less traffic. */
function tellShortCycles(res: SpotSolveResult, lines: readonly Line[]): void {
  const needed = neededCycle(res);
  const way = needed > MAX_CYCLE ? '加长周期也不够' : `至少需要 ${needed}s`;
  for (const line of lines) {
    const C = qv.qvLineLiveC(line);
    if (res.Y < 1 && C < needed) qv.toastAlso(`「${line.name}」的公共周期 ${C}s 放不完该路口的流量，${way}`);
  }
}

/**
 * What the open design may send to arterials, by the numbers that its approaches have in the archive. Arterials run what is
 * saved: phases of a drawing that isn't have to fit that as well, or `why` tells why they don't.
 */
function toSend(s: SpotDesign, phases: readonly SpotPhase[]): { phases: readonly SpotPhase[]; why: string } {
  const plan = entryOfJunction(state.spotLedger, s)?.plan;
  if (!plan) return { phases, why: '' };
  const known = renumbering(s, plan)?.phases([...phases]) ?? phases;
  const why = known.length < phases.length ? '进口与档案中的不同' : whyUnfitFromLine(plan, known);
  const first = isRedrawn(plan, s) ? '，请先保存路口' : '';
  return { phases: known, why: why && `相位不适合档案中的路口（${why}）${first}` };
}

const operations = {
  /**
   * What saving a junction brings its arterials: nothing when it runs on its own, or uses the times that it was given.
   * Tells how many junctions were written. With `place`, those of the same name that lie elsewhere are left alone.
   */
  qvSpotPhasesToLineByName(
    name: string,
    phases: readonly SpotPhase[] | null | undefined,
    place: Omit<NamedPlace, 'name'> & Partial<SpotDesign> = {},
  ): number {
    const junction = { ...place, name };
    if (!phases?.length || usesLineTimes(place) || entryOfJunction(state.spotLedger, junction)?.standalone)
      return 0;
    return writeJunctions(junction, phases);
  },

  /** Writes the open design's phases into the arterial junctions of its name. */
  spotToLineSync(): void {
    const s = qv.spotPullParams();
    // Saving needs no right to calculate, and never stores the timing of other lanes.
    qv.spotShow();
    const name = s.name.trim();
    if (!name) {
      qv.showToast('请先填写路口名称，再同步到干线', 'error');
      return;
    }
    const res = solvedDesign(s);
    if (res.noCalc) {
      qv.showToast('当前配时无法计算（Y≥1 且未指定周期），不能同步', 'error');
      return;
    }
    if (!res.phases.length) {
      qv.showToast('当前路口暂无可用相位，无法同步', 'error');
      return;
    }
    if (usesLineTimes(s)) {
      qv.qvAudit('干线', '单点同步干线', `路口「${name}」沿用干线配时，未写入干线`);
      qv.showToast(`「${name}」沿用干线配时，未写入干线；要写入单点配时，请先解除干线配时`, 'error');
      return;
    }
    const lines = state.lines.filter((line) => line.intersections.some((it) => isSameJunction(it, s)));
    const { phases, why } = toSend(s, res.phases);
    if (lines.length && why) {
      qv.showToast(`「${name}」未同步到干线：${why}`, 'error');
      return;
    }
    const written = writeJunctions(s, phases);
    if (!written) {
      qv.showToast(`干线中没有同名路口「${name}」，未同步（可先在干线详情中把路口改为同名）`, 'error');
      return;
    }
    for (const line of lines) line.sentFor = hoursSet(line);
    // Arterials run all their junctions in one cycle.
    const cycles = [...new Set(lines.map((line) => `${qv.qvLineLiveC(line)}s`))];
    const detail = `路口「${name}」的单点配时写入 ${written} 个干线路口（周期 ${cycles.join('、')}）`;
    qv.qvAudit('干线', '单点同步干线', detail);
    tellPlans(s, lines);
    if (entryOfJunction(state.spotLedger, s)?.standalone)
      qv.toastAlso('路口现为单点独立运行，恢复干线协调后才按此运行');
    tellShortCycles(res, lines);
    for (const line of lines) tellHurried(line.intersections.filter((it) => isSameJunction(it, s)));
    qv.showToast(`已把「${name}」的单点配时同步到 ${written} 个干线路口`);
  },

  /** Gives an arterial's junction the timing of its archive entry; no id means the current line. */
  spotLedgerApplyToLine(lineId: string, index: number): void {
    if (!allowed('config', 'edit', '应用台账配时')) return;
    const line = qv.lineById(lineId) ?? qv.qvCurLine();
    const it = line.intersections[index];
    if (!it) return;
    const name = it.name.trim();
    const entry = name ? entryOfJunction(state.spotLedger, it) : null;
    if (!entry?.plan) {
      qv.showToast(`路口台账中没有「${name || '未命名'}」的配时方案`, 'error');
      return;
    }
    const period = periodForLines(entry.plan, entry.periods);
    // Adopted times are the arterial's: nothing to compare plans with.
    const hasOwn = !!period || !usesLineTimes(entry.plan);
    if (!hasOwn && entry.linePhases && namesLine(entry.linePhases, line)) {
      // Without periods, 去优化 opens the design that has adopted the arterial's times.
      const first = entry.periods?.length ? '' : '解除干线配时后';
      const how = `要用时段的流量配时，请在「路口档案」点「去优化」，${first}再点「⇄ 同步到干线」`;
      qv.showToast(`「${name}」沿用本干线的配时，未改动；${how}`, 'error');
      return;
    }
    const res = solveAsSet(designOf(entry, period)!);
    if (!isTimed(res)) {
      qv.showToast(`台账方案无法应用：${whyUntimed(res)}`, 'error');
      return;
    }
    const { phases } = res;
    editLines([line], () => {
      if (!line.upDir && line.intersections.length > 1) qv.autoDetectDirs(line, true);
      if (hasOwn) delete it.typed;
      writePhases(it, line, phases);
      qv.autoOrderPhases(it, line);
    });
    const timing = `${period ? `${period.name} · ` : ''}周期 ${itCycle(it)}s`;
    const detail = `路口「${name}」台账方案应用到干线，${timing}、${it.phases.length} 相位`;
    qv.qvAudit('干线', '台账配时写入干线', detail);
    qv.showToast(`已应用台账配时：${name}（${timing} · ${it.phases.length} 相位）`);
  },
};
type DesignToLineOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DesignToLineOperations {}
}

export function install(): void {
  define(operations);
}
