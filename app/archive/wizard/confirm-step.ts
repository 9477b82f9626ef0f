/** The last step: the day's periods once more, what they leave uncovered, and the way into the archive. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { type ArchWizCoverage, archWizDaysLabel, coverageOf } from '../periods/coverage.ts';
import { editWizard, openWizard } from './open-wizard.ts';
import { fillGaps, periodById, periodTotal, timedBy } from './wizard-periods.ts';
import type { ArchWizState } from './wizard-state.ts';

/**
 * Shows the periods a last time and leads through the dialogs before the archive is written. The
 * step and the final dialog share one table. archWizSave measures the coverage: a full day goes to
 * the final dialog, gaps go to the cover dialog. Filling them there ends in archWizSave again, so
 * the coverage is measured anew before the final question. The operations call each other through
 * qv and fetch the wizard with openWizard or editWizard; no state is held here.
 */
const COVER = 'awCoverModal';
const FINAL = 'awFinalModal';

export function periodTable(w: ArchWizState): Markup {
  const rows = w.periods.map(
    (p, i) =>
      html`<tr><td>${i + 1}</td><td class="name">${p.name}${p.refFrom && html` <span class="tag">参考：${p.refFrom}</span>`}</td><td>${archWizDaysLabel(p)}</td><td>${p.start}–${p.end}</td><td class="num">Σ ${Math.round(periodTotal(w, p.id))} pcu/h</td><td>${
        p.phaseMode === 'custom' ? `自定义 ${p.customPhases.length} 相位` : `自适应 · ${timedBy(w, p)}`
      }</td></tr>`,
  );
  return html`<table class="table"><thead><tr><th>序</th><th>时段</th><th>适用日期</th><th>时间</th><th class="num">流量</th><th>相位</th></tr></thead><tbody>${rows}</tbody></table>`;
}

/**
 * The final dialog shows this without measuring again, so it may be opened only once coverageOf
 * has found no gaps, as archWizSave does.
 */
const covered = html`<p class="banner ok">✅ 已覆盖全天 24 小时与全部日期类型</p>`;

export function confirmStep(w: ArchWizState): Markup {
  const { ok, gaps } = coverageOf(w.periods);
  // Names eight gaps at most, while the count beside them gives the full number. A single period
  // 07:00–09:00 on all dates makes four: 00:00–07:00 and 09:00–24:00, once for workdays and once
  // for holidays.
  const named = gaps.slice(0, 8).map(({ group, start, end }) => `${group} ${start}–${end}`);
  return html`<h4 class="section-title clamp">${w.name || '未命名路口'} · 共 ${w.periods.length} 个时段</h4>${periodTable(w)}
    ${
      ok
        ? covered
        : html`<p class="banner warn">⚠️ 有 ${gaps.length} 处未覆盖（生成前需指定参考方案）：${named.join('、')}${gaps.length > 8 && ' 等'}</p>`
    }`;
}

/**
 * The gaps are only listed here; archWizCoverApply measures them again and reads the chosen
 * period's id from `awCoverRef`, so that id must stay the same in both places.
 */
function coverDialog(w: ArchWizState, { gaps }: ArchWizCoverage): Markup {
  return html`<p class="banner warn"><span>当前时段方案<b>没有覆盖全部时间或全部日期</b>，共 ${gaps.length} 处缺口。请选择「参考方案」，系统会把这些未覆盖时间全部同步到该方案的流量与相位。</span></p>
    <table class="table dense"><thead><tr><th>序</th><th>未覆盖日期</th><th class="num">未覆盖时间</th></tr></thead><tbody>${gaps.map(
      ({ group, start, end }, i) =>
        html`<tr><td>${i + 1}</td><td class="name">${group}</td><td class="num">${start}–${end}</td></tr>`,
    )}</tbody></table>
    <label class="field">未覆盖的时间 / 日期参考哪个方案<select id="awCoverRef">${w.periods.map(
      (p) =>
        html`<option value="${p.id}">${p.name}（${p.start}–${p.end}，Σ ${Math.round(periodTotal(w, p.id))} pcu/h）</option>`,
    )}</select></label>
    <p class="hint">确认后会自动新建「补齐·<参考方案>」时段，流量、周期与相位全部复制该参考方案；补齐后还需再确认一次才会写入档案。</p>
    <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', COVER)}>返回修改</button>
      <button type="button" class="btn main"${on('click', 'archWizCoverApply')}>同步补齐并继续 →</button></div>`;
}

const operations = {
  /** Asks for the last time, or first how the gaps of the day are to be filled. */
  archWizSave(): void {
    const w = openWizard();
    if (!w) return;
    const coverage = coverageOf(w.periods);
    if (coverage.ok) qv.archWizFinalModal();
    else qv.archWizCoverModal(coverage);
  },

  archWizCoverModal(coverage: ArchWizCoverage): void {
    const w = openWizard();
    if (w) qv.qvModal(COVER, '时段未完全覆盖 · 请选择参考方案', coverDialog(w, coverage));
  },

  archWizFinalModal(): void {
    const w = openWizard();
    if (!w) return;
    const verb = w.editId ? '更新' : '生成';
    qv.qvModal(
      FINAL,
      `再次确认 · ${verb}档案`,
      html`<p>即将${verb}路口档案「<b>${w.name || '未命名路口'}</b>」，共 ${w.periods.length} 个时段方案：</p>${periodTable(w)}${covered}
        <p class="hint">这是最后一次确认：确认后会写入 / 更新路口档案、时段流量与配时方案，并自动同步到云端。</p>
        <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', FINAL)}>返回修改</button>
          <button type="button" class="btn main"${on('click', 'archWizFinalAsk')}>确认${verb}档案</button></div>`,
      { width: 'wide' },
    );
  },

  archWizCoverApply(): void {
    const w = openWizard();
    // Empty both when the wizard is closed and when the choice matches no period; only the second
    // case gets a message.
    const reference = w && periodById(w, byId<HTMLSelectElement>('awCoverRef')?.value ?? '');
    if (!reference) {
      if (w) qv.showToast('请先选择参考方案', 'error');
      return;
    }
    let filled = 0;
    editWizard(() => {
      // Measured inside the edit, so the filling follows the periods as they are now and not as
      // they were when the dialog was drawn. The count leaves the callback through `filled`.
      filled = fillGaps(w, reference, coverageOf(w.periods));
      w.openPeriod = w.curPeriod;
    });
    // Has to come before archWizSave, which opens the cover dialog anew if a gap is left; closing
    // afterwards would take that one away.
    qv.qvCloseModal(COVER);
    if (filled) qv.showToast(`已按「${reference.name}」同步补齐 ${filled} 处未覆盖时间`);
    qv.archWizSave();
  },

  archWizFinalGo(): void {
    qv.qvCloseModal(FINAL);
    qv.archWizSaveDo();
  },
};
type ConfirmStepOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ConfirmStepOperations {}
}

export function install(): void {
  define(operations);
}
