/** The banner about the timing that an arterial has sent to the open design, and what can be done with it. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { designTimes, timedAt } from './line-timing.ts';

const timingText = (phases: readonly { k: string; time: number }[], offset: number): string =>
  [Math.round(offset), ...phases.map(({ k, time }) => `${k} ${Math.round(time)}`)].join();

/** Whether the junction runs the arterial's timing at this moment, and what it runs instead. */
function inForce(s: SpotDesign): Markup {
  const entry = qv.spotOpenEntry();
  const { by, name, C, phases, offset, place, scheme } = qv.qvRunsNow(entry ?? s);
  if (by === 'arterial') {
    const sent = s.linePhases;
    const line = place?.line.name ?? scheme?.fromLine;
    // Where arterials cross, each has its hours.
    if (line && sent && ![sent.line, sent.lineName].includes(line))
      return html`<b class="text-warn">（路口现随「${line}」运行，周期 ${Math.round(C)}s，该配时未生效）</b>`;
    // The arterial may have been given another plan since it sent this one.
    const isOther = sent && timingText(phases.list, offset) !== timingText(sent.phases, sent.offset);
    const now = Math.round(C) === Math.round(sent?.C ?? C) ? '另一套配时' : `周期 ${Math.round(C)}s `;
    if (isOther) return html`<b class="text-warn">（干线现按${now}运行，该配时未生效）</b>`;
    return html`<b class="text-ok">（生效中）</b>`;
  }
  const instead = entry?.standalone ? '当前为单点独立运行' : `当前运行「${name || '路口自身配时'}」`;
  return html`<b class="text-warn">（${instead}，该配时未生效）</b>`;
}

const operations = {
  spotLineSyncBanner(): void {
    const banner = byId('spotLineSyncTip');
    const s = qv.spotEnsure();
    const { linePhases, __syncHidden } = s;
    const shown = !!linePhases?.phases?.length && !__syncHidden;
    show(banner, shown);
    if (!shown) {
      put(banner, html``);
      return;
    }
    const { line, lineName, C, phases, offset } = linePhases;
    put(
      banner,
      html`<span>⇄ 干线同步配时：来自「${line || lineName || '干线'}」 · 保存于 ${timedAt(linePhases)} · 周期 ${C}s · ${phases.length} 相位${
        !!Math.round(offset) && ` · 相位差 ${Math.round(offset)}s`
      }${inForce(s)}</span>
      <button type="button" class="text-btn"${on('click', 'spotApplyLinePhases')}>采用干线配时</button>
      <button type="button" class="text-btn"${on('click', 'spotClearLinePhases')}>忽略</button>
      <button type="button" class="text-btn" title="关闭提示（保留同步数据）" aria-label="关闭提示"${on('click', 'spotDismissSyncBanner')}>×</button>`,
    );
  },

  /** The design takes over the arterial's phase times and follows it from now on. */
  spotApplyLinePhases(): void {
    const s = qv.spotEnsure();
    if (!s.linePhases?.phases?.length) {
      qv.showToast('暂无干线同步配时', 'error');
      return;
    }
    const { times, unmapped } = designTimes(s.linePhases.phases);
    const count = Object.keys(times).length;
    if (!count) {
      qv.showToast('干线相位无法映射到当前单点相位模式', 'error');
      return;
    }
    Object.assign(s, { lineTimeMap: times, ctrlMode: 'arterial' });
    qv.spotFollowLine(true);
    qv.spotCtrlSyncSelect();
    qv.spotCalc();
    qv.spotLineSyncBanner();
    const { C } = s.linePhases;
    const detail = `路口「${s.name || '未命名'}」按干线方案覆写 ${count} 个相位（周期 ${C}s）`;
    qv.qvAudit('单点', '采用干线配时', detail);
    const left = unmapped.length ? `；未映射相位：${unmapped.join('、')}` : '';
    qv.showToast(`已采用干线配时（${C}s 方案覆写相位时间，控制模式转为干线协调控制）${left}`);
  },

  /** Drops the arterial timing that the open design holds. */
  spotClearLinePhases(): void {
    const s = qv.spotEnsure();
    delete s.linePhases;
    delete s.lineTimeMap;
    qv.spotLineSyncBanner();
    qv.spotShow();
    qv.showToast('已忽略干线同步配时');
  },

  spotDismissSyncBanner(): void {
    qv.spotEnsure().__syncHidden = true;
    qv.spotLineSyncBanner();
    qv.showToast('已关闭提示（干线同步配时仍保留，可在「采用干线配时」中再次启用）');
  },
};
type LineBannerOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineBannerOperations {}
}

export function install(): void {
  define(operations);
  shows(['moment', 'archive', 'line'], 'spotLineSyncTip', 'spotLineSyncBanner');
}
