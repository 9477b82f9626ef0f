/** The panel 时段方案 of the open design: saving its timing as schemes, and editing the design of one of them. */
import './panel.css';
import { spotDefault, withoutArterial } from '../../core/junction/design.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { tellGone } from '../../core/kit/events.ts';
import { byId, put, setText, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { changed, shows } from '../../core/kit/views.ts';
import type { ArchivePeriod, DayRule, TimingScheme } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { optimisePeriod, page, solvedDesign } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { amendDesign, leaveDesign, openedAs } from '../../shell/unsaved.ts';
import { designOf } from '../entries/entry-design.ts';
import { noteSave, ownEntry } from '../entries/own-entries.ts';
import { savePart } from '../entries/save-part.ts';
import { timesProblem } from '../periods/times.ts';
import { isRetyped, notingPlans, trafficIn } from '../periods/typed-traffic.ts';
import {
  isTimed,
  madeFor,
  outdatedNote,
  removeScheme,
  schemeTiming,
  takeSchemes,
  whyUntimed,
} from '../schemes/period-schemes.ts';
import { archSchemeKey, isIssuedBy, pinOf } from '../schemes/running.ts';
import { designOfScheme, designToEdit, takeTiming } from '../schemes/scheme-design.ts';
import { issueTime } from '../schemes/schemes.ts';
import { clockText, midnightNote, spotSchemeDayLabel } from '../schemes/windows.ts';
import { standingOf } from '../sync/catch-up.ts';
import { asOpened } from '../sync/design-arrival.ts';
import { tiePlans } from '../sync/filed-plans.ts';
import { usesLineTimes } from '../sync/line-timing.ts';
import { takeLanes } from '../sync/period-write-back.ts';
import { followRoads, leaveLineTimes, mayRedraw, questionBeside, whyOutgrown } from '../sync/redrawn.ts';
import { dayPercent, listOf, statusOf, timelineOf } from './panel-view.ts';

/** The period that the open design is optimised for. */
function optimised(s: SpotDesign): ArchivePeriod | null {
  const { __qvOptFromPeriod: period, __qvOptFromLedgerName: owner } = page;
  return period?.name && (!owner || owner === openedAs(s).name || owner === s.name.trim()) ? period : null;
}

const hoursText = (scheme: TimingScheme): string =>
  `${spotSchemeDayLabel(scheme)} ${scheme.start}–${scheme.end}`;

const schemeOf = (s: SpotDesign, id: string | undefined): TimingScheme | undefined =>
  id ? s.schemes.find((scheme) => archSchemeKey(scheme) === id) : undefined;

/** What the junction runs by a plan that an arterial has issued to it, in words: only the arterial changes that. */
function issuedText(scheme: TimingScheme): string {
  const junction = qv.spotOpenEntry() ?? qv.spotEnsure();
  const { pinned, C, phases } = qv.qvRunsNow({
    ...junction,
    schemes: [scheme],
    manualScheme: pinOf(scheme, ''),
  });
  const greens = phases.list.map((phase) => `${spotPhaseLabel(phase)} ${phase.time}s`).join('、');
  // Nothing runs by it while its arterial has no timing.
  const timing = pinned ? `${C}s（${greens}）` : `${qv.qvSchemeCycle(scheme)}s`;
  const isOwn = standingOf(junction).some(({ line }) => isIssuedBy(line)(scheme));
  return `${scheme.name}：周期 ${timing}${isOwn ? '，请在「干线优化」中修改' : ''}`;
}

/** The present timing as a scheme keeps it, which runs only without the arterial; and what the user has to know of it. */
function newTiming(s: SpotDesign): { timing: Partial<TimingScheme>; note: string } {
  const isGiven = s.ctrlMode === 'arterial';
  const design = isGiven ? withoutArterial(s) : s;
  const res = isGiven ? solveAsSet(design) : solvedDesign(s);
  const timing = schemeTiming(design, res);
  if (!isTimed(res)) return { timing, note: `${whyUntimed(res)}，暂不运行` };
  return { timing, note: isGiven ? `只在不随干线时运行，按单点配时保存，周期 ${timing.C}s` : '' };
}

/** Ends what the design was opened for: its timing is from now on that of the scheme, or the junction's own. */
function leavePeriod(s: SpotDesign): void {
  optimisePeriod();
  delete s.__period;
}

/** The timing as it stands counts as saved. A new name or place does not. */
function markTimingSaved(s: SpotDesign): void {
  amendDesign((design) => takeTiming(design, s));
}

/** The open design is that of a scheme from now on. */
function editScheme(s: SpotDesign, scheme: TimingScheme, design: SpotDesign): void {
  takeTiming(s, design);
  s.__scheme = archSchemeKey(scheme);
  qv.spotOpenCalc();
  markTimingSaved(s);
}

/** Gives the junction its own timing back. False for one that the archive doesn't know, which has no other timing. */
function leaveScheme(s: SpotDesign): boolean {
  const entry = qv.spotOpenEntry();
  const design = entry && designOf(entry);
  if (design) takeTiming(s, design);
  delete s.__scheme;
  leavePeriod(s);
  qv.spotOpenCalc();
  if (design) markTimingSaved(s);
  return !!design;
}

const field = (id: string): HTMLInputElement => byId<HTMLInputElement>(id)!;

const operations = {
  /** The scheme that runs now in the open design. */
  spotSchemeActive(): TimingScheme | null {
    return qv.archiveActiveScheme(qv.spotOpenEntry() ?? qv.spotEnsure());
  },

  spotSchemeSnapshot(): SpotDesign {
    return qv.spotLedgerSnapshot();
  },

  spotSchemeAddOpen(): void {
    const s = qv.spotEnsure();
    const period = optimised(s);
    const days = period?.days ?? 'all';
    field('schStart').value = period?.start || field('schStart').value || '00:00';
    const end = period?.end || field('schEnd').value || '23:59';
    field('schEnd').value = end === '24:00' ? '23:59' : end;
    field('schName').value = `新时段方案${s.schemes.length + 1}`;
    field('schDays').value = days;
    if (period) {
      field('schStartDate').value = period.startDate ?? '';
      field('schEndDate').value = period.endDate ?? '';
    }
    field('schAllDay').checked = false;
    qv.spotSchemeDaysChange();
    show(byId('spotSchemeForm'), true);
    // It opens below the edge of most screens.
    byId('spotSchemeForm')?.scrollIntoView({ block: 'nearest' });
    field('schName').select();
  },

  spotSchemeAddClose(): void {
    show(byId('spotSchemeForm'), false);
  },

  spotSchemeDaysChange(): void {
    const days = field('schDays').value as DayRule['days'];
    show(byId('schDateRange'), days === 'custom');
    const late = midnightNote({ start: field('schStart').value, end: field('schEnd').value, days });
    setText('schLate', late);
    show(byId('schLate'), !!late);
  },

  spotSchemeAllDay(on: boolean): void {
    if (on) [field('schStart').value, field('schEnd').value] = ['00:00', '23:59'];
    qv.spotSchemeDaysChange();
  },

  /** Adds the present timing as a scheme of its own. */
  spotSchemeSave(): void {
    const s = qv.spotEnsure();
    const window = {
      name: field('schName').value.trim() || `新时段方案${s.schemes.length + 1}`,
      start: field('schStart').value || '00:00',
      end: field('schEnd').value || '23:59',
      days: (field('schDays').value || 'all') as DayRule['days'],
      startDate: field('schStartDate').value,
      endDate: field('schEndDate').value,
    };
    const problem = timesProblem(window);
    if (problem) {
      qv.showToast(problem, 'error');
      return;
    }
    const found = qv.spotOpenEntry();
    if (found && !mayRedraw(s, found)) return;
    const now = issueTime([s]);
    const { timing, note } = newTiming(s);
    const scheme: TimingScheme = {
      id: `SC${now}_N`,
      ...window,
      ...timing,
      fromNew: true,
      fromPeriod: false,
      source: 'self',
      issuedAt: now,
    };
    s.schemes.push(scheme);
    const notes = [note];
    if (found) {
      const entry = ownEntry(found);
      const former = entry.plan;
      const opened = asOpened(entry, s);
      // The times that it has adopted go with the phases that they belong to.
      const isFreed = usesLineTimes(s) && !!whyOutgrown(entry, entry, s);
      takeLanes(entry, s);
      if (isFreed) leaveLineTimes(s);
      const ask = questionBeside(entry, entry.plan!, former, [s]);
      notes.push(...followRoads(entry, former, ask).notes, outdatedNote(entry));
      qv.spotSchemeLedgerUpsert(scheme);
      if (!opened || isRetyped(entry, opened, s)) notingPlans(entry, () => tiePlans(entry));
      else tiePlans(entry);
      noteSave(entry);
      takeSchemes(s, entry);
      if (isFreed) qv.spotShow();
      // What was typed belongs to the new plan alone. Who was optimising a period goes on with that of the plan.
      const period = optimised(s) && madeFor(entry, scheme);
      leavePeriod(s);
      if (period) {
        optimisePeriod(period, entry.id, entry.name);
        s.__period = period.name;
      }
      editScheme(s, scheme, withoutArterial(s));
    }
    qv.spotSchemeAddClose();
    // It stands at the end of the list.
    byId('spotSchemeList')?.querySelector('.on')?.scrollIntoView({ block: 'nearest' });
    changed('design');
    // Another period may bear the name that was typed.
    const name = schemeOf(s, scheme.id)?.name;
    if (found) {
      const entry = qv.spotOpenEntry()!;
      const runs = scheme.phaseCount ? `周期 ${scheme.C}s` : '暂不运行';
      const detail = `路口「${entry.name}」新增时段方案「${name}」（${hoursText(scheme)} · ${runs}）`;
      qv.qvAudit('台账', '保存单点配时', detail);
      qv.qvTellFollows(entry);
    }
    const saved = `已新增时段方案：${name}（${hoursText(scheme)} · 现共 ${s.schemes.length} 套）`;
    qv.showToast([saved, ...notes].filter(Boolean).join('；'));
  },

  /**
   * The control 删. Without a plan that an arterial has issued, the junction leaves its wave; and with a plan goes what was saved
   * for its period since it was filed, and traffic that was typed for it alone.
   */
  spotSchemeAskDelete(id: string): void {
    if (!allowed('spot', 'edit', '删除时段方案')) return;
    const scheme = schemeOf(qv.spotEnsure(), id);
    const entry = qv.spotOpenEntry();
    const name = `时段方案「${scheme?.name}」（${scheme?.start}–${scheme?.end}）`;
    const issued = `${name}由干线「${scheme?.fromLine}」下发。\n删除后路口在此时段不再按它运行，影响干线绿波通行，是否继续？`;
    const saved = `${name}的流量会从「编辑配时」中一并删除，是否继续？`;
    const period = entry && scheme && madeFor(entry, scheme);
    // Too much traffic to be timed is saved as well.
    const isSaved = !!period?.optPhases || !!period?.outdated;
    const left = trafficIn({ ...entry, periods: entry?.periods?.filter((own) => own !== period) });
    const isLost = !!period && trafficIn(entry).some((flows) => !left.includes(flows));
    const question = scheme?.source === 'arterial' ? issued : (isSaved || isLost) && saved;
    if (!question || confirm(question)) qv.spotSchemeDelete(id);
  },

  spotSchemeDelete(id: string): void {
    const s = qv.spotEnsure();
    const entry = qv.spotOpenEntry();
    const scheme = entry?.schemes?.find((own) => archSchemeKey(own) === id);
    // What was typed for its period goes with it.
    const isOfIt = !!scheme && !!s.__period && madeFor(entry!, scheme)?.name === s.__period;
    const edited = s.__scheme === id || isOfIt;
    s.schemes = s.schemes.filter((scheme) => archSchemeKey(scheme) !== id);
    qv.spotSchemeLedgerRemove(id);
    if (scheme) {
      const detail = `路口「${entry!.name}」时段方案「${scheme.name}」（${hoursText(scheme)}）`;
      qv.qvAudit('台账', '删除时段方案', detail);
    }
    if (edited) leaveScheme(s);
    changed('design');
  },

  /** Opens the design of a scheme for editing, or tells what an arterial has issued. */
  spotSchemeLoad(id: string): void {
    const clicked = schemeOf(qv.spotEnsure(), id);
    if (!clicked) {
      qv.showToast('未找到该时段', 'error');
      return;
    }
    if (clicked.source === 'arterial') {
      qv.showToast(issuedText(clicked));
      return;
    }
    const load = (): void => {
      const s = qv.spotEnsure();
      // Saving first may have renewed the schemes.
      const scheme = schemeOf(s, id);
      if (!scheme) {
        tellGone('该时段方案');
        return;
      }
      const entry = qv.spotOpenEntry();
      const design = entry ? designToEdit(scheme, entry) : designOfScheme(scheme, null);
      if (optimised(s)?.name.trim() !== scheme.name?.trim()) leavePeriod(s);
      editScheme(s, scheme, design ?? spotDefault());
      changed('design');
      qv.showToast(`已载入时段：${scheme.name}（编辑后点「保存该时段」即存回该时段并同步台账）`);
    };
    leaveDesign('载入时段方案后', load, true);
  },

  /** Saves the design into the scheme that is being edited, and into the archive period that this scheme follows. */
  spotSchemeSaveThis(): boolean {
    const s = qv.spotEnsure();
    const scheme = schemeOf(s, s.__scheme);
    if (!scheme) {
      qv.showToast(s.__scheme ? '未找到该时段' : '请先点选一个时段', 'error');
      return false;
    }
    // Earlier versions opened it.
    if (scheme.source === 'arterial') {
      qv.showToast(issuedText(scheme), 'error');
      return false;
    }
    if (!allowed('spot', 'edit', '保存时段方案')) return false;
    const res = solvedDesign(s);
    const entry = qv.spotOpenEntry();
    const part = entry && savePart(s, entry, res);
    if (part === false) return false;
    let notes = part?.notes ?? [];
    if (!part) {
      // A junction that the archive doesn't know keeps its schemes in its design.
      const { timing, note } = newTiming(s);
      Object.assign(scheme, timing);
      notes = [note];
      markTimingSaved(s);
      changed('design');
    } else qv.qvTellFollows(part.entry);
    const saved = `已保存时段方案：${scheme.name}${part ? '（已同步路口台账）' : ''}`;
    qv.showToast(
      [saved, ...notes, part && outdatedNote(part.entry)].filter(Boolean).join('；'),
      part?.refused ? 'error' : undefined,
    );
    return !part?.refused;
  },

  spotSchemeExit(): void {
    const isBack = leaveScheme(qv.spotEnsure());
    changed('design');
    qv.showToast(
      isBack
        ? '已退出时段编辑，恢复路口基础配时（未保存的时段修改已丢弃）'
        : '已退出时段编辑；路口还没有台账，保留当前配时',
    );
  },

  /** Puts a scheme into the design's archive entry. False when there is none. */
  spotSchemeLedgerUpsert(scheme: TimingScheme): boolean {
    const found = qv.spotOpenEntry();
    if (!found) return false;
    const entry = ownEntry(found);
    entry.schemes ??= [];
    const known = entry.schemes.find((own) => archSchemeKey(own) === archSchemeKey(scheme));
    if (known) Object.assign(known, structuredClone(scheme));
    else entry.schemes.push(structuredClone(scheme));
    changed('archive');
    return true;
  },

  spotSchemeLedgerRemove(id: string): boolean {
    const found = qv.spotOpenEntry();
    if (!found?.schemes) return false;
    const entry = ownEntry(found);
    const scheme = entry.schemes!.find((own) => archSchemeKey(own) === id);
    if (scheme) removeScheme(entry, scheme);
    changed('archive');
    return true;
  },

  spotRenderSchemes(): void {
    const s = qv.spotEnsure();
    const edited = schemeOf(s, s.__scheme) && s.__scheme;
    const entry = qv.spotOpenEntry();
    put(byId('spotSchemeTimeline'), timelineOf(s.schemes, entry));
    put(byId('spotSchemeList'), listOf(s.schemes, { edited, period: optimised(s), entry }));
    show(byId('spotSchemeSaveThisBtn'), !!edited);
    // Also where somebody else has deleted it.
    show(byId('spotSchemeExitBtn'), !!s.__scheme);
    qv.spotSchemeClockTick();
  },

  /** Names the scheme that runs now, and moves the timeline's mark. */
  spotSchemeClockTick(): void {
    put(byId('spotLiveStatus'), statusOf(qv.qvRunsNow(qv.spotOpenEntry() ?? qv.spotEnsure())));
    const mark = byId('spotSchNow');
    if (mark) mark.style.left = `${dayPercent(clockText())}%`;
  },
};
type SchemePanelOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SchemePanelOperations {
    readonly __spotSchemeActiveId: string | null;
  }
}

export function install(): void {
  define(operations);
  expose('__spotSchemeActiveId', () => state.spot?.__scheme ?? null);
  shows(['design', 'archive'], 'spotSchemeList', 'spotRenderSchemes');
}
