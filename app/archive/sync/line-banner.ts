/** The banner about the timing that an arterial has sent to the open design, and what can be done with it. */

import { renumbering } from '../../core/junction/approaches.ts';
import { lineTimeOf, onlyPermitted } from '../../core/junction/greens.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { permittedText } from '../../core/junction/solver-notes.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { SpotDesign, SpotPhase } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { openedAs } from '../../shell/unsaved.ts';
import { openedAlone } from '../schemes/scheme-design.ts';
import { type PhaseTimes, timedAt, timesToAdopt } from './line-timing.ts';

const timingText = (phases: readonly { k: string; time: number }[], offset: number): string =>
  [Math.round(offset), ...phases.map(({ k, time }) => `${k} ${Math.round(time)}`)].join();

interface Offer extends PhaseTimes {
  /** The design's phases that get a time. */
  given: SpotPhase[];
  /** Its left turns that the arterial lets go only beside the through traffic. */
  permitted: SpotPhase[];
}

/** What the open design can adopt of its arterial's timing; else why it can't. */
function offerOf(s: SpotDesign): Offer | string {
  const { linePhases } = s;
  if (!linePhases?.phases?.length) return '暂无干线同步配时';
  const part = openedAlone(s, qv.spotOpenEntry());
  if (part)
    return `「${part}」按单点配时，只在不随干线时运行；请重新打开路口，选时段时点「直接打开」，再采用干线配时`;
  const opened = openedAs(s);
  const found = timesToAdopt(opened.name ? opened : s, linePhases, state.lines);
  if (!found) return `干线「${linePhases.line || linePhases.lineName}」不在当前工作区，无法采用其配时`;
  const plan = qv.spotOpenEntry()?.plan;
  const times = (plan && renumbering(plan, s)?.keys(found.times)) ?? found.times;
  const { phases } = spotSolveOf({ ...s, lineTimeMap: times, ctrlMode: 'arterial' });
  const given = phases.filter((phase) => lineTimeOf(times, phase) > 0);
  if (!given.length) return '干线相位无法映射到当前单点相位模式';
  return { ...found, times, given, permitted: onlyPermitted(phases, times) };
}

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
    const offer = offerOf(s);
    if (typeof offer === 'string') {
      qv.showToast(offer, 'error');
      return;
    }
    const { times, unmapped, given, permitted } = offer;
    Object.assign(s, { lineTimeMap: times, ctrlMode: 'arterial' });
    qv.spotFollowLine(true);
    qv.spotCtrlSyncSelect();
    qv.spotCalc();
    qv.spotLineSyncBanner();
    const { C } = s.linePhases!;
    const detail = `路口「${s.name || '未命名'}」按干线方案覆写 ${given.length} 个相位（周期 ${C}s）`;
    qv.qvAudit('单点', '采用干线配时', detail);
    const text = [
      `已采用干线配时（${C}s 方案覆写相位时间，控制模式转为干线协调控制）`,
      unmapped.length > 0 && `未映射相位：${unmapped.join('、')}`,
      permittedText(permitted),
    ];
    qv.showToast(text.filter(Boolean).join('；'));
  },

  /** Gives the open design its own timing back. Its junction goes on following the arterial. */
  spotClearLinePhases(): void {
    const s = qv.spotEnsure();
    delete s.linePhases;
    delete s.lineTimeMap;
    if (s.ctrlMode === 'arterial') {
      s.ctrlMode = 'standalone';
      qv.spotLedgerTakeMode('standalone');
    }
    qv.spotLineSyncBanner();
    qv.spotShow();
    qv.showToast('已忽略干线同步配时');
  },

  spotDismissSyncBanner(): void {
    qv.spotEnsure().__syncHidden = true;
    qv.spotLineSyncBanner();
    qv.showToast('已关闭提示（干线同步配时仍保留，可在「控制模式」中选用干线协调控制）');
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
