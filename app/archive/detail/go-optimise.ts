/** From an entry to its design, for one of its periods where it has several. */
import { lookedUp, on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { isForeign } from '../entries/own-entries.ts';
import { coverageOf } from '../periods/coverage.ts';
import { archPeriodHasFlow, archPeriodSum } from '../periods/flows.ts';
import { separatePeriods } from '../periods/period-edits.ts';
import { isOfPlan, isOwnScheme } from '../schemes/period-schemes.ts';
import { tieWaiting } from '../sync/filed-plans.ts';
import { followEntryIn } from './follow-entry.ts';

const DIALOG = 'archOptPeriodModal';

const namedPeriods = (entry: ArchiveEntry): ArchivePeriod[] => (entry.periods ?? []).filter((p) => p.name);

function dayTag({ days, startDate, endDate }: ArchivePeriod): string {
  if (days === 'workday') return '工作日';
  if (days === 'holiday') return '节假日';
  if (days !== 'custom') return '全部日期';
  return startDate && endDate ? `${startDate}~${endDate}` : '自定义日期';
}

/** The entry with its periods as they are chosen from. Nobody writes into others' entries. */
function toChooseFrom(entry: ArchiveEntry): ArchiveEntry {
  const own = isForeign(entry) ? structuredClone(entry) : entry;
  tieWaiting(own);
  separatePeriods(own);
  return own;
}
const periodsOf = (entry: ArchiveEntry): ArchivePeriod[] => namedPeriods(toChooseFrom(entry));

const periodNow = lookedUp('该时段', (id: string, key: string) => {
  const entry = entryById(id);
  return entry ? periodsOf(entry).findIndex((period) => periodKey(period) === key) : -1;
});

function row(entry: ArchiveEntry, period: ArchivePeriod, index: number): Markup {
  const hasFlow = archPeriodHasFlow(entry, period);
  const flow = hasFlow
    ? html`<span>Σ ${Math.round(archPeriodSum(entry, period))} pcu/h</span>`
    : html`<span class="text-bad">未录入流量 · 沿用档案车道</span>`;
  return html`<button type="button" class="op-row${!hasFlow && ' dim'}"${on('click', 'archOptPeriodPick', entry.id, periodNow(entry.id, periodKey(period)))}>
    <i>${index + 1}</i><b>${period.name}</b><span class="tag">${dayTag(period)}</span><span>${period.start || '00:00'}–${period.end || '23:59'}</span>${flow}<span class="go">去优化 →</span></button>`;
}

/** The entry that the user has asked for; tells him when there is none. */
function asked(id: string): ArchiveEntry | undefined {
  const entry = entryById(id);
  if (!entry) qv.showToast('路口档案不存在', 'error');
  return entry;
}

const operations = {
  archiveGoOptimize(id: string): void {
    // The periods to choose from are those of the entry that opens.
    const entry = asked(qv.qvDataSync.ownToOptimise(id));
    if (!entry) return;
    const periods = periodsOf(entry);
    // Beside a plan that was filed for some hours, the junction's own design has the others; one that was saved may run in all.
    const hasRest = !coverageOf(periods).ok || !!entry.schemes?.some(isOwnScheme);
    if (periods.length > 1 || (periods.some(isOfPlan) && hasRest))
      qv.archOptPeriodPickOpen(entry.id, periods);
    else qv.archOptPeriodPick(entry.id, 0);
  },

  archOptPeriodPickOpen(id: string, periods: readonly ArchivePeriod[]): void {
    const entry = asked(id);
    if (!entry) return;
    const shown = toChooseFrom(entry);
    qv.qvModal(
      DIALOG,
      '选择优化时段',
      html`<p class="hint">路口「${entry.name || '未命名路口'}」共有 ${periods.length} 个时段方案，请先选择要优化的时间段；确认后该时段的<b>流量与车道信息</b>会自动同步到单点优化界面。</p>
        <div class="op-rows">${periods.map((period, i) => row(shown, period, i))}</div>
        <p class="hint">不按某个时段优化？<button type="button" class="text-btn"${on('click', 'archOptPeriodPick', id, -1)}>直接打开（沿用档案当前车道流量）</button></p>`,
      { width: 'mid' },
    );
    followEntryIn(DIALOG, entry, () => qv.archOptPeriodPickOpen(id, periodsOf(entryById(id)!)));
  },

  /** What others share becomes the user's own now: until here it was only looked at. */
  archOptPeriodPick(id: string, index: number): void {
    qv.qvCloseModal(DIALOG);
    const entry = asked(qv.qvDataSync.copyToOptimise(id));
    if (!entry) return;
    const periods = isForeign(entry) ? namedPeriods(entry) : periodsOf(entry);
    qv.openSpotFromLedger(entry.id, periods[index] ?? null);
  },
};
type GoOptimiseOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends GoOptimiseOperations {}
}

export function install(): void {
  define(operations);
}
