/** What a junction's lamps show, and why, in words. */
import './status.css';
import { html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { LiveContext, LiveState } from '../../core/model/live.ts';
import { type ClockSec, clockAt } from '../../core/model/moments.ts';
import { qvClockSec, qvClockText } from '../signal/clock.ts';
import { qvLiveOffsetAt, qvLiveTrProg } from '../signal/glide.ts';
import { SEGMENT_WORD } from '../signal/segments.ts';
import { qvLiveState } from '../signal/signal.ts';

/**
 * Puts the running state of a junction into words. `qvLiveExplain` gives one line that leads from
 * the clock to the lamp, and `qvLiveStatusHTML` gives a block of markup that ends with that line.
 * Both say in words when there is no timing to go by.
 */
const operations = {
  qvLiveExplain(context: LiveContext | null | undefined, second: ClockSec = qvClockSec()): string {
    // A second that isn't a finite number is replaced by `clockAt(0)`, so the sentence never shows
    // NaN.
    const now = Number.isFinite(second) ? second : clockAt(0);
    const state = qvLiveState(context, now);
    if (!context || !state) return '无可用配时方案，图标为灰灯（不参与实时运行）';
    const glide = qvLiveTrProg(context, now);
    const moving = glide && !glide.done ? `（过渡中 第${glide.cycleIdx}/${glide.cycles}周期）` : '';
    // With second 100, offset 20 and C=90 the line reads 100 s, less 20 s, second 80 of the cycle.
    // Phases are counted from 1 here, while `state.i` begins at 0.
    return `0:00 起算第 ${Math.round(now)}s → 减相位差 ${Math.round(state.off)}s → 周期内第 ${Math.round(state.pos)}s / C=${context.C}s → 第 ${state.i + 1} 相位「${state.phase.label}」${SEGMENT_WORD[state.seg]}，剩余 ${state.remain}s${moving}`;
  },

  qvLiveStatusHTML(context: LiveContext | null | undefined, state: LiveState | null): Markup {
    if (!context) return html`<p class="lv-none">无配时方案（灰灯·不参与实时运行）</p>`;
    // One second serves the offset, the glide and the explanation; `state` is the caller's and may
    // be null, which shows as dashes.
    const now = qvClockSec();
    const offset = Math.round(qvLiveOffsetAt(context, now));
    // Only for a junction with a line plan: the planned offset stands beside the one that holds
    // now, as they can differ during a glide.
    const planned = context.linePlan && ` · 方案相位差 ${qv.qvLiveShownOffset(context, context.offset)}s`;
    const glide = qvLiveTrProg(context, now);
    const lamp = state
      ? html`<b class="lamp-${state.seg}">${SEGMENT_WORD[state.seg]}</b>`
      : html`<b class="lv-none">无方案</b>`;
    return html`<p class="lv-src">${context.src || '实时运行'} · C=${context.C}s · 相位差 ${offset}s${planned} · ${qvClockText()}</p>
      <p class="lv-now">当前：<b>${state?.phase.label ?? '—'}</b> ${lamp} 剩余 <b>${state?.remain ?? '—'}</b>s</p>
      ${glide && !glide.done && html`<p class="lv-glide">⤳ 相位差过渡中：第 ${glide.cycleIdx}/${glide.cycles} 周期 · ${glide.note}</p>`}
      <p class="lv-why">${qv.qvLiveExplain(context, now)}</p>`;
  },
};
type StatusOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends StatusOperations {}
}

export function install(): void {
  define(operations);
}
