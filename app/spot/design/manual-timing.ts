/** Greens set by hand, for junctions whose demand is beyond every cycle formula. */

import { suggestedGreens } from '../../core/junction/suggested-greens.ts';
import { byId } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { page } from '../../core/work/page.ts';
import { edited } from './design-edit.ts';

/**
 * The inputs of the phase table that carry a phase key, or an empty list when the table is absent.
 * An empty list is how applying tells that no manual greens are called for.
 */
function greenInputs(): HTMLInputElement[] {
  return [...(byId('spotPhaseTable')?.querySelectorAll<HTMLInputElement>('input[data-phase]') ?? [])];
}

const operations = {
  spotApplyManualTiming(): void {
    const inputs = greenInputs();
    if (!inputs.length) {
      qv.showToast('当前无需人工配时（Y<1 时自动分配）', 'error');
      return;
    }
    // An empty field becomes NaN on purpose, since Number('') is 0 and would pass as a green of
    // zero. Other entries are rounded, so 12.6 counts as 13.
    const greens = inputs.map((input) => [
      input.dataset.phase!,
      input.value.trim() === '' ? Number.NaN : Math.round(Number(input.value)),
    ]);
    // Written as a negated comparison so that NaN fails too. Zero passes. One bad entry rejects
    // them all before the design is touched.
    if (greens.some(([, seconds]) => !((seconds as number) >= 0))) {
      qv.showToast('有效绿灯必须为非负整数', 'error');
      return;
    }
    const s = qv.spotEnsure();
    // Replaces the earlier greens as a whole, so phases no longer in the table do not linger.
    s.__manualGreen = Object.fromEntries(greens) as Record<string, number>;
    delete s.__greensProposed;
    const count = Object.keys(s.__manualGreen).length;
    qv.qvAudit(
      '单点',
      '应用人工配时',
      `路口「${s.name || '未命名'}」人工设定 ${count} 个相位有效绿灯（Y≥1 过饱和）`,
    );
    qv.showToast('已应用人工配时，周期 = Σ相位时间');
    edited();
  },

  /** Back to computed timing, also from the phases of an archive period. */
  spotClearManualTiming(): void {
    const s = qv.spotEnsure();
    delete s.__manualGreen;
    delete s.__greensProposed;
    // Looks at the result on display, so it has to run before edited() solves again.
    if (page.__spotRes?.archPhases) delete s.__archCustomPhases;
    qv.qvAudit('单点', '清除人工配时', `路口「${s.name || '未命名'}」恢复自动/公式分配`);
    qv.showToast('已清除人工配时');
    edited();
  },

  // Fills the fields without changing the design; the greens count once they are applied. A phase
  // without a suggestion keeps its entry, while a suggested 0 is written.
  spotFillSuggest(): void {
    const greens = page.__spotRes ? suggestedGreens(page.__spotRes) : {};
    for (const input of greenInputs()) input.value = String(greens[input.dataset.phase!] ?? input.value);
  },
};
type ManualTimingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ManualTimingOperations {}
}

export function install(): void {
  define(operations);
}
