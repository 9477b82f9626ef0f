/** The dialog 档案配时: the periods of an entry. Every control writes into the entry at once. */
import './timing.css';
import { tellGone } from '../../core/kit/events.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { attempt, define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed, shows } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { isForeign, noteSave } from '../entries/own-entries.ts';
import { archPeriodHasFlow } from '../periods/flows.ts';
import { addPeriod, removePeriod, renamePeriod, separatePeriods } from '../periods/period-edits.ts';
import { archiveEntryPeriods, archTimingSeed } from '../periods/periods.ts';
import { refusedTime, settleTimes, timeOfDay, timesProblem } from '../periods/times.ts';
import { notingPeriods } from '../periods/typed-traffic.ts';
import { outdatedNote } from '../schemes/period-schemes.ts';
import { tiePlans } from '../sync/filed-plans.ts';
import { isOpenJunction } from '../sync/junction-change.ts';
import { savePeriods } from '../sync/period-write-back.ts';
import { open, openEntry, periodAt, periodNow, TIMING_DIALOG, VIEW_DIALOG } from './open-periods.ts';
import { periodView, timingDialog } from './period-cards.ts';
import { beginEdits, hasEdits, hasTyped, noteEdit, noteOthers, takeBack } from './taken-back.ts';

const SCHEDULE = ['days', 'startDate', 'endDate', 'start', 'end'] as const;

/** Whether the user may change the entry; else tells why not. */
function isOwn(entry: ArchiveEntry): boolean {
  if (!isForeign(entry)) return allowed('archive', 'edit', '编辑档案配时');
  qv.showToast('他人档案只读，请先「另存为我的路口」', 'error');
  return false;
}

const isOpenDesign = (entry: ArchiveEntry): boolean => !!state.spot && isOpenJunction(state.spot, entry);

/** The period that the open design was for when the dialog opened. */
let designedFor: Pick<ArchivePeriod, 'id' | 'name'> | undefined;

/** The open design goes on with the period that it was opened for. */
function rename(entry: ArchiveEntry, period: ArchivePeriod, name: string): void {
  const before = period.name;
  if (!renamePeriod(entry, period, name)) {
    qv.showToast(`已有名为「${name.trim()}」的时段，请换一个名称`, 'error');
    return;
  }
  if (isOpenDesign(entry) && state.spot!.__period === before) state.spot!.__period = name;
}

/** Lets the open design follow what has changed of its entry since the dialog opened. */
let followInDesign: () => void;

/** Flows and plans are work; an empty period goes without a question. */
function mayRemove(entry: ArchiveEntry, period: ArchivePeriod): boolean {
  const planned = entry.schemes?.some((s) => s.fromPeriod && s.name?.trim() === period.name.trim());
  const work = [archPeriodHasFlow(entry, period) && '流量', planned && '配时方案'].filter(Boolean).join('和');
  return !work || confirm(`时段「${period.name}」已有${work}，确定删除吗？`);
}

const operations = {
  archiveOpenTiming(id: string): void {
    const entry = entryById(id);
    if (!entry || !isOwn(entry)) return;
    tiePlans(entry);
    for (const period of archiveEntryPeriods(entry)) archTimingSeed(period, entry.plan);
    separatePeriods(entry);
    for (const period of entry.periods!) settleTimes(period);
    beginEdits(entry);
    followInDesign = qv.spotAwaitArrival();
    const name = state.spot?.__period;
    designedFor = name ? { id: entry.periods!.find((period) => period.name === name)?.id, name } : undefined;
    open.entry = id;
    open.worked.clear();
    qv.archiveReopenTiming();
    changed('archive');
  },

  /** The entry that the dialog shows or has shown last. */
  archiveCur(): ArchiveEntry | null {
    return byId(TIMING_DIALOG) && openEntry();
  },

  /** Shows all periods of the entry. */
  archiveReopenTiming(): void {
    open.edited = null;
    qv.archTimingRender();
  },

  archTimingRender(): void {
    const entry = openEntry();
    if (!entry) {
      if (byId(TIMING_DIALOG)?.checkVisibility()) tellGone('该路口档案');
      qv.qvCloseModal(TIMING_DIALOG);
      return;
    }
    noteOthers(entry);
    const own = periodNow(open.edited);
    if (open.edited && !own) {
      tellGone(`时段「${open.edited.name}」`);
      open.edited = null;
    }
    const title = `档案配时 · ${entry.name}`;
    qv.qvModal(TIMING_DIALOG, title, timingDialog(entry, own?.i ?? -1), {
      width: 'wide',
      onClose: () => qv.archTimingLeave(),
    });
    if (own) qv.archStagePaint({ ...own, flowsOnly: false });
  },

  archPeriodSet(i: number, field: 'name' | (typeof SCHEDULE)[number], text: string): void {
    const own = periodAt(i);
    if (!own) return;
    const time = field === 'start' || field === 'end' ? timeOfDay(text, field) : text;
    if (field === 'name') rename(own.e, own.pr, text);
    else if (time === null) qv.showToast(refusedTime(text, field as 'start' | 'end'), 'error');
    else {
      const set = (): void => {
        Object.assign(own.pr, { [field]: time } satisfies Partial<ArchivePeriod>);
      };
      // Its flows may have been typed before its hours, when another period for the same hours counted.
      if (own.pr.outdated) notingPeriods(own.e, set);
      else set();
    }
    noteEdit(own.e);
    changed('archive');
  },

  /** Closes the dialog and takes back what was changed in it. */
  archTimingCancel(): void {
    const entry = openEntry();
    qv.qvCloseModal(TIMING_DIALOG);
    if (!entry || !hasEdits()) return;
    takeBack(entry);
    if (isOpenDesign(entry)) {
      // The period that the page goes on with is the one that was put back.
      const key = designedFor && periodKey(designedFor);
      const period = entry.periods?.find((own) => periodKey(own) === key);
      state.spot!.__period = period?.name ?? designedFor?.name;
      if (period && page.__qvOptFromPeriod) optimisePeriod(period, entry.id, entry.name);
    }
    changed('archive');
  },

  /** Before "×" or Escape closes the dialog; false keeps it open. */
  archTimingLeave(): boolean {
    const entry = openEntry();
    if (!entry || !hasEdits()) return true;
    qv.qvAskSave({
      title: '档案配时未保存',
      msg: html`路口「${entry.name}」的时段改动还没保存。<br>是否先保存档案配时？`,
      okText: '保存并关闭',
      discardText: '不保存关闭',
      onSave: () => qv.archiveTimingSave(entry.id),
      onDiscard: qv.archTimingCancel,
    });
    return false;
  },

  archPeriodAdd(): void {
    const entry = openEntry();
    if (!entry) return;
    addPeriod(entry);
    noteEdit(entry);
    qv.archiveReopenTiming();
    changed('archive');
  },

  archPeriodDel(i: number): void {
    const own = periodAt(i);
    if (!own || !mayRemove(own.e, own.pr) || !removePeriod(own.e, i)) return;
    noteEdit(own.e);
    qv.archiveReopenTiming();
    changed('archive');
  },

  /** Opens the period for editing, or closes it again. */
  archPeriodEdit(i: number): void {
    const own = periodAt(i);
    if (!own) return;
    const isOpen = periodNow(open.edited)?.pr === own.pr;
    qv.archPeriodEditBack();
    if (isOpen) return;
    archTimingSeed(own.pr, own.e.plan);
    open.edited = own.pr;
    open.worked.add(periodKey(own.pr));
    qv.archTimingRender();
  },

  archPeriodEditBack(): void {
    qv.archPhasePopClose();
    qv.archLaneClose();
    qv.archiveReopenTiming();
  },

  archPeriodView(i: number): void {
    open.viewed = periodAt(i)?.pr ?? null;
    qv.archPeriodViewRender();
  },

  archPeriodViewRender(): void {
    const own = periodNow(open.viewed);
    if (!own) {
      if (open.viewed) tellGone(`时段「${open.viewed.name}」`);
      qv.archViewClose();
      return;
    }
    const { e, pr, i } = own;
    qv.qvModal(VIEW_DIALOG, `查看时段 · ${pr.name}`, periodView(e, pr, i), { width: 'wide' });
    qv.archStagePaint({ ...own, flowsOnly: true });
  },

  archViewEditFrom(): void {
    const own = periodNow(open.viewed);
    qv.archViewClose();
    if (own && periodNow(open.edited)?.pr !== own.pr) qv.archPeriodEdit(own.i);
  },

  archViewClose(): void {
    qv.qvCloseModal(VIEW_DIALOG);
  },

  /** Everything is in the entry already; what runs by the clock follows with the save. */
  archiveTimingSave(id: string): void {
    const entry = entryById(id);
    if (!entry) {
      qv.showToast('路口档案不存在（可能已被删除），请关闭弹窗后刷新列表重试', 'error');
      return;
    }
    if (!isOwn(entry)) return;
    const problem = entry.periods?.map(timesProblem).find(Boolean);
    if (problem) {
      qv.showToast(problem, 'error');
      return;
    }
    entry.periodFlow ??= {};
    const { planned, untimed } = savePeriods(entry, open.worked);
    // One that everybody begins with hides what colleagues share of it once it is saved: merely looked at, it doesn't.
    if (hasEdits()) noteSave(entry);
    const plans = entry.schemes?.filter(({ fromPeriod }) => fromPeriod) ?? [];
    const day = plans.map(({ name, start, end, C }) => `${name} ${start}–${end}${C ? ` ${C}s` : ''}`);
    qv.qvAudit('台账', '保存单点配时', `路口「${entry.name}」档案配时：${day.join('、') || '无时段方案'}`);
    tolerate('spotAwaitArrival', followInDesign);
    attempt('spotRenderSchemes');
    qv.qvCloseModal(TIMING_DIALOG);
    changed('archive');
    const notes = [
      `已保存路口档案配时：${entry.name}${planned ? `（${planned} 个时段已同步到时段方案）` : ''}`,
      ...untimed,
      outdatedNote(entry),
    ];
    qv.qvTellFollows(entry, hasTyped());
    qv.showToast(notes.filter(Boolean).join('；'));
  },
};
type TimingDialogOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends TimingDialogOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive'], 'archPeriods', 'archTimingRender');
  shows(['archive'], 'archViewTags', 'archPeriodViewRender');
}
