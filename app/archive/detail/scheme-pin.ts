/** Lets the user say which of an entry's plans runs, in place of the clock. */
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { allowed } from '../../shell/rights.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { isForeign } from '../entries/own-entries.ts';
import { whyUntimed } from '../schemes/period-schemes.ts';
import { archSchemeCoversAllDay, hasTiming, pinOf } from '../schemes/running.ts';

/** The entry, if the user may change it; else tells why not. */
function editable(id: string, refusal: string, label: string): ArchiveEntry | null {
  // The tests run from missing to foreign to forbidden, and the first that fails decides what the
  // user is told. Callers must stop at null before they write anything.
  const entry = entryById(id);
  if (!entry) qv.showToast('路口档案不存在', 'error');
  else if (isForeign(entry)) qv.showToast(refusal, 'error');
  else if (allowed('archive', 'edit', label)) return entry;
  return null;
}

const operations = {
  archEnableScheme(id: string, index: number): void {
    const entry = editable(id, '共享 / 示范档案只读，请先「另存为我的路口」再启用计划', '启用配时计划');
    if (!entry) return;
    const scheme = entry.schemes?.[index];
    if (!scheme) {
      qv.showToast('该配时计划不存在', 'error');
      return;
    }
    if (!hasTiming(scheme)) {
      const { name = '', snapshot } = scheme;
      // A snapshot with arms is solved, as a copy, to learn the reason; without arms there is
      // nothing to solve and a fixed text serves.
      const why = snapshot?.arms
        ? whyUntimed(solveAsSet({ ...snapshot }))
        : '尚未配时，请先在「单点优化」中载入该方案并保存';
      qv.showToast(`「${name}」无法启用：${why}`, 'error');
      return;
    }
    // The running plan is asked for without the present pin. If A runs by the clock and B is
    // pinned, pinning C thus names A as the plan replaced, not B.
    const clock = { ...entry, manualScheme: undefined };
    const pin = pinOf(scheme, qv.archRunningScheme(clock)?.name ?? '');
    entry.manualScheme = pin;
    // `controlOf` reports a standalone entry as 单点优化 even where its mode is 干线绿波, so the mark has
    // to go when an arterial's plan is to run.
    if (scheme.source === 'arterial') delete entry.standalone;
    changed('archive');
    // A plan that the clock would run anyway replaces nothing, so no stopped plan is named.
    const stopped = pin.replaced && pin.replaced !== pin.name ? `，原自动计划「${pin.replaced}」停用` : '';
    const detail = `路口「${entry.name}」：手动启用「${pin.name}」${stopped}，全天执行`;
    qv.qvAudit('档案', '启用配时计划', detail);
    const span = archSchemeCoversAllDay(scheme) ? '（原为全天方案）' : '；时段未覆盖全天，已全天执行';
    qv.showToast(`已启用「${pin.name}」：置顶运行，原计划自动停用${span}`);
    qv.archiveOpenDetail(id);
  },

  archDisableScheme(id: string): void {
    const entry = editable(id, '共享 / 示范档案只读，无法修改', '恢复自动计划');
    if (!entry) return;
    // Read before the pin is deleted, for the audit text below.
    const name = entry.manualScheme?.name;
    delete entry.manualScheme;
    changed('archive');
    const detail = `路口「${entry.name}」：取消手动启用${name ? `「${name}」` : ''}，恢复按时间自动判定`;
    qv.qvAudit('档案', '恢复自动计划', detail);
    qv.showToast('已恢复按时间自动判定生效计划');
    qv.archiveOpenDetail(id);
  },
};
type PinOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PinOperations {}
}

export function install(): void {
  define(operations);
}
