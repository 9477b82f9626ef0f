/** The strip of periods over the lanes. Where it has more than it can show it scrolls: by arrows, wheel or dragging. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { archWizDaysLabel } from '../periods/coverage.ts';
import { editWizard } from './open-wizard.ts';
import { addWizPeriod, removeWizPeriod } from './wizard-periods.ts';
import type { ArchWizState } from './wizard-state.ts';

/**
 * Looked up on each use, so that no handler holds on to a strip that has since been replaced. Null
 * while the lanes aren't shown.
 */
const strip = (): HTMLElement | null => byId('awTabWrap');

export function periodTabs(w: ArchWizState): Markup {
  const tabs = w.periods.map((p, i) => {
    const current = p.id === w.curPeriod;
    const hours = `${p.start}–${p.end}`;
    return html`<span data-key="${p.id}" class="aw-tab${current && ' on'}"><button type="button" aria-pressed="${String(current)}" title="${hours} · ${archWizDaysLabel(p)}"${on('click', 'archWizPeriodTabPick', p.id)}>${i + 1} <b>${p.name}</b> ${hours}</button>${
      w.periods.length > 1 &&
      html`<button type="button" title="删除该时段" aria-label="删除时段 ${p.name}"${on('click', 'archWizPeriodTabDel', p.id)}>×</button>`
    }</span>`;
  });
  return html`${tabs}<button type="button" class="btn tiny text" title="新增时段"${on('click', 'archWizPeriodTabAdd')}>＋ 时段</button>`;
}

/**
 * Arrows and hint start hidden; archWizTabSync shows them once the strip can be measured.
 */
export function tabBar(w: ArchWizState): Markup {
  const arrow = (id: string, sign: string, title: string, way: -1 | 1) =>
    html`<button type="button" id="${id}" class="btn tiny quiet icon-only" title="${title}" aria-label="${title}" hidden${on('click', 'archWizTabScroll', way)}>${sign}</button>`;
  return html`<div id="awTabBar">${arrow('awTabLeft', '‹', '向左查看更多时段', -1)}
    <div id="awTabWrap">${periodTabs(w)}</div>
    ${arrow('awTabRight', '›', '向右查看更多时段（也可按住左右拖动）', 1)}</div>
    <p id="awTabHint" class="hint" hidden>↔ 可按住左右拖动 / 点箭头 / Shift+滚轮查看更多时段</p>`;
}

const operations = {
  archWizTabSync(): void {
    const el = strip();
    if (!el) return;
    // The width out of sight. With 900 px of tabs in a strip of 600 it is 300: at 0 only the right
    // arrow shows, at 299 only the left one. The 2 px allow for a scroll position with fractions,
    // which may stop just short of the end.
    const hidden = el.scrollWidth - el.clientWidth;
    show(byId('awTabHint'), hidden > 2);
    show(byId('awTabLeft'), hidden > 2 && el.scrollLeft > 2);
    show(byId('awTabRight'), hidden > 2 && el.scrollLeft < hidden - 2);
  },

  archWizTabScroll(way: -1 | 1): void {
    const el = strip();
    // Moves by 70% of the visible width, so some tabs stay in view, but by at least 140 px: 420
    // for a strip of 600, 140 for one of 150.
    el?.scrollBy({ left: way * Math.max(140, Math.round(el.clientWidth * 0.7)), behavior: 'smooth' });
  },

  archWizPeriodTabPick(id: string): void {
    editWizard((w) => {
      // Leaves `openPeriod` alone, so picking a tab unfolds no card in the period step.
      w.curPeriod = id;
    });
  },

  archWizPeriodTabAdd(): void {
    editWizard((w) => addWizPeriod(w));
    // Comes after the edit, so that the new tab counts in the width. The browser cuts the large
    // number down to the strip's end.
    strip()?.scrollTo({ left: 99_999 });
    qv.showToast('已新增时段，请在右侧录入该时段的流量分布');
  },

  archWizPeriodTabDel(id: string): void {
    editWizard((w) => removeWizPeriod(w, id) || qv.showToast('至少保留一个时段', 'error'));
  },
};
type PeriodTabOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PeriodTabOperations {}
}

/** Scrolls with the wheel until the strip's end; then the page goes on. */
function turnWheel(e: WheelEvent): void {
  const el = strip();
  const sideways = Math.abs(e.deltaX) > Math.abs(e.deltaY);
  // A plain vertical wheel is left to the page.
  if (!el?.contains(e.target as Node) || !(e.shiftKey || sideways)) return;
  const before = el.scrollLeft;
  // With Shift some browsers still report the turn as vertical, hence the fallback to `deltaY`.
  el.scrollLeft += e.deltaX || e.deltaY;
  if (el.scrollLeft !== before) e.preventDefault();
}

/** Drags the strip along with the pointer. The click that ends a drag picks nothing. */
function drag(press: PointerEvent): void {
  const el = strip();
  // Touch is left out because the browser scrolls the strip by itself there.
  if (press.button !== 0 || press.pointerType === 'touch' || !el?.contains(press.target as Node)) return;
  const from = el.scrollLeft;
  let moved = false;
  const move = (e: PointerEvent) => {
    // Stays true once 5 px are passed, so a drag may return to its start. Pressed at 200 with the
    // strip at 50, the pointer at 180 gives 50 + 200 - 180 = 70.
    moved ||= Math.abs(e.clientX - press.clientX) > 5;
    if (moved) el.scrollLeft = from + press.clientX - e.clientX;
  };
  const swallow = (e: MouseEvent) => {
    e.stopPropagation();
    e.preventDefault();
  };
  addEventListener('pointermove', move);
  addEventListener(
    'pointerup',
    () => {
      removeEventListener('pointermove', move);
      // Where the strip hasn't moved in the end, the click still picks its tab.
      if (!moved || el.scrollLeft === from) return;
      addEventListener('click', swallow, true);
      // The click follows `pointerup` at once, if it comes at all. The timer takes the listener
      // away again, so that a later click isn't swallowed.
      setTimeout(() => removeEventListener('click', swallow, true));
    },
    { once: true },
  );
}

export function install(): void {
  define(operations);
  // Scroll events of an element don't bubble, so they are caught in the capture phase.
  document.addEventListener('scroll', (e) => e.target === strip() && qv.archWizTabSync(), true);
  // turnWheel could not hold the page back from a passive listener.
  document.addEventListener('wheel', turnWheel, { passive: false });
  document.addEventListener('pointerdown', drag);
  addEventListener('resize', () => qv.archWizTabSync());
}
