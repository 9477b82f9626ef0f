/**
 * Keeps every open dialog in reach: above the dock, stacked in the order of opening, fitted into the window and
 * movable by its title bar. It watches the page, so dialogs only open and close and never call it.
 *
 * A dialog is an element of the class `modal` (open while it carries `open`) or one made by `qvModal`, of the
 * class `qv-modal-mask` (open while displayed).
 */

import { define, qv, tolerate } from '../core/kit/registry.ts';
import { after, type Timer } from '../core/kit/time.ts';
import { whenReady } from '../core/work/page.ts';

const MASKS = '.modal, .qv-modal-mask';
const TITLE_BAR = '.modal-header, .qv-modal-h';
const CLOSE = '.qv-modal-x, .close-btn';
const CONTROLS = 'button, a, input, select, textarea';

/** A panel that the user has moved, the style that it had before, and the room that it last took and had. */
interface Panel extends HTMLElement {
  __qvFree?: boolean;
  __qvOrigStyle?: string;
  lastRoom?: Room;
}
interface Room {
  width: number;
  height: number;
  right: number;
  bottom: number;
}

const masks = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>(MASKS)];
const panelOf = (mask: Element): Panel | null =>
  mask.querySelector('.modal-content') ?? mask.querySelector('.qv-modal');

function visible(el: Element): boolean {
  const style = getComputedStyle(el);
  if (style.display === 'none' || style.visibility === 'hidden' || style.opacity === '0') return false;
  const box = el.getBoundingClientRect();
  return box.width > 0 && box.height > 0;
}

const isOpen = (mask: HTMLElement): boolean =>
  mask.classList.contains('modal') ? mask.classList.contains('open') : visible(mask);

/** The line that no dialog may cross: the upper edge of whatever lies over the window's foot. */
function dockTop(): number {
  let top = innerHeight;
  for (const bar of document.querySelectorAll('.tab-bar, .qv-guest-bar')) {
    if (!visible(bar)) continue;
    const edge = bar.getBoundingClientRect().top;
    if (edge > innerHeight * 0.55 && edge < top) top = edge;
  }
  return top;
}

/** Styles are written only where they change: each write is seen by the observer. */
function style(el: HTMLElement, name: string, value: string): void {
  if (el.style.getPropertyValue(name) !== value) el.style.setProperty(name, value);
}

function gateShown(): boolean {
  const gate = document.getElementById('qvGate');
  if (!gate || gate.classList.contains('hide')) return false;
  return getComputedStyle(gate).visibility !== 'hidden' && gate.getBoundingClientRect().width > 0;
}

function raise(mask: HTMLElement, all: readonly HTMLElement[]): void {
  const base = mask.id === 'amapKeyModal' ? 1520 : mask.classList.contains('qv-modal-mask') ? 1460 : 1400;
  const others = all.filter((other) => other !== mask && visible(other)).length;
  const level = mask.dataset.qvTop === '1' && gateShown() ? 100020 : base + 10 * Math.min(20, others);
  style(mask, 'z-index', String(level));
}

/** Where a moved panel may stand: its title bar stays within reach. */
function place(panel: Panel, left: number, top: number): void {
  const x = Math.min(Math.max(left, 152 - panel.offsetWidth), innerWidth - 140);
  const y = Math.min(Math.max(top, 4), innerHeight - 44);
  style(panel, 'left', `${x}px`);
  style(panel, 'top', `${y}px`);
}

const EDGE = 8;

const roomOf = (panel: Panel): Room => ({
  width: panel.offsetWidth,
  height: panel.offsetHeight,
  right: innerWidth,
  bottom: dockTop(),
});

/** A moved panel stays where the user has left it until it grows or the window shrinks: then it comes back whole. */
function keepWhole(panel: Panel): void {
  let { left, top } = panel.getBoundingClientRect();
  const [before, now] = [panel.lastRoom!, roomOf(panel)];
  panel.lastRoom = now;
  const takesMore = now.width > before.width || now.height > before.height;
  if (takesMore || now.right < before.right || now.bottom < before.bottom) {
    left = Math.max(EDGE, Math.min(left, now.right - now.width - EDGE));
    top = Math.max(EDGE, Math.min(top, now.bottom - now.height - EDGE));
  }
  place(panel, left, top);
}

let sizes: ResizeObserver;

/** Lets a panel be moved, from where it stands. */
function setFree(panel: Panel): void {
  const { left, top, width } = panel.getBoundingClientRect();
  panel.__qvOrigStyle = panel.getAttribute('style') ?? '';
  panel.__qvFree = true;
  Object.assign(panel.style, {
    position: 'fixed',
    margin: '0',
    width: `${width}px`,
    maxWidth: `calc(100vw - ${2 * EDGE}px)`,
    left: `${left}px`,
    top: `${top}px`,
    right: 'auto',
    bottom: 'auto',
  });
  panel.lastRoom = roomOf(panel);
  sizes.observe(panel);
}

/** Puts a moved panel back into the middle. */
function resetFree(mask: HTMLElement): void {
  const panel = panelOf(mask);
  if (!panel?.__qvFree) return;
  sizes.unobserve(panel);
  panel.setAttribute('style', panel.__qvOrigStyle ?? '');
  panel.__qvFree = false;
  qv.qvFitModal(mask);
}

/** While the login gate is shown, only its own dialogs are in reach. */
const inReach = (mask: HTMLElement): boolean => mask.dataset.qvTop === '1' || !gateShown();

/** What can have the focus: controls, and parts of drawings. */
type Focusable = HTMLElement | SVGElement;
const isFocusable = (target: unknown): target is Focusable =>
  target instanceof HTMLElement || target instanceof SVGElement;

/** Open dialogs, and where the focus goes back to when they close. */
const returnTo = new Map<HTMLElement, Focusable>();

/** A dialog takes the focus when it opens, and again when the control that had it is gone. */
function takeFocus(mask: HTMLElement): void {
  const now = document.activeElement;
  const panel = panelOf(mask);
  if (!panel || !isFocusable(now) || (returnTo.has(mask) && now !== document.body)) return;
  if (!returnTo.has(mask)) returnTo.set(mask, now);
  if (mask.contains(now)) return;
  panel.tabIndex = -1;
  panel.focus({ preventScroll: true });
}

/** Some dialogs give the focus to a field of theirs at once. */
function rememberFocus({ target, relatedTarget: before }: FocusEvent): void {
  const mask = (target as Element).closest<HTMLElement>(MASKS);
  if (mask && !returnTo.has(mask) && isFocusable(before) && !mask.contains(before))
    returnTo.set(mask, before);
}

function giveFocusBack(mask: HTMLElement): void {
  const before = returnTo.get(mask);
  returnTo.delete(mask);
  const now = document.activeElement;
  if (before && (!now || now === document.body || mask.contains(now))) before.focus({ preventScroll: true });
}

function scan(): void {
  watch();
  const all = masks();
  const open = all.filter(isOpen);
  const reached = open.filter(inReach);
  // The dialog below has its focus back before it would take it anew.
  for (const mask of all) {
    if (open.includes(mask)) continue;
    resetFree(mask);
    giveFocusBack(mask);
  }
  for (const mask of open) {
    if (mask.parentElement !== document.body) document.body.append(mask);
    raise(mask, all);
    qv.qvFitModal(mask);
    if (reached.includes(mask) && (!returnTo.has(mask) || mask === reached.at(-1))) takeFocus(mask);
  }
}

let pending: Timer | null = null;
function schedule(): void {
  if (pending) return;
  pending = after(40, () => {
    pending = null;
    scan();
  });
}

/** Dialogs, dock and gate are all that matters here; maps and tables change the page all the time. */
const WATCHED = `${MASKS}, .tab-bar, .qv-guest-bar, #qvGate`;
const watched = new WeakSet<Element>();
let observer: MutationObserver;
function watch(): void {
  for (const el of document.querySelectorAll(WATCHED)) {
    if (watched.has(el)) continue;
    watched.add(el);
    observer.observe(el, { attributes: true, attributeFilter: ['class', 'style', 'hidden', 'data-qv-top'] });
  }
}

function startDrag(e: MouseEvent): void {
  const at = e.target instanceof Element ? e.target : null;
  const bar = at?.closest<HTMLElement>(TITLE_BAR);
  const mask = bar?.closest<HTMLElement>(MASKS);
  const panel = mask && panelOf(mask);
  if (e.button !== 0 || at?.closest(`${CONTROLS}, ${CLOSE}`) || !bar || !mask || !panel) return;
  e.preventDefault();
  const box = panel.getBoundingClientRect();
  const grip = { x: e.clientX - box.left, y: e.clientY - box.top };
  let moved = false;
  const move = (to: MouseEvent): void => {
    // Browsers also tell of a pointer that rests.
    moved ||= to.clientX !== e.clientX || to.clientY !== e.clientY;
    if (!moved) return;
    if (!panel.__qvFree) setFree(panel);
    place(panel, to.clientX - grip.x, to.clientY - grip.y);
  };
  const end = (): void => {
    document.removeEventListener('mousemove', move, true);
    document.removeEventListener('mouseup', end, true);
    document.body.style.userSelect = '';
    bar.style.cursor = '';
    if (moved) tolerate('qvFitModal', () => qv.qvFitModal(mask));
  };
  document.body.style.userSelect = 'none';
  bar.style.cursor = 'grabbing';
  document.addEventListener('mousemove', move, true);
  document.addEventListener('mouseup', end, true);
}

function centerAgain(e: MouseEvent): void {
  const at = e.target instanceof Element ? e.target : null;
  const mask = at?.closest(CONTROLS) ? null : at?.closest(TITLE_BAR)?.closest<HTMLElement>(MASKS);
  if (mask) resetFree(mask);
}

function uppermost(): HTMLElement | null {
  const level = (mask: HTMLElement): number => Number(mask.style.zIndex) || 0;
  return masks()
    .filter((mask) => isOpen(mask) && inReach(mask))
    .reduce<HTMLElement | null>((a, b) => (a && level(a) > level(b) ? a : b), null);
}

const REACHED_BY_TAB =
  ':is(a[href], button, input, select, textarea, [tabindex]):not(:disabled, [tabindex="-1"])';

/** From the last control of a dialog, or of the gate, Tab goes on to its first, not into the page behind it. */
function goRound(e: KeyboardEvent): void {
  const at = document.activeElement;
  if (e.key !== 'Tab' || e.defaultPrevented) return;
  const gate = gateShown() ? document.getElementById('qvGate') : null;
  const dialog = uppermost() ?? gate;
  if (!dialog || !at || (dialog !== gate && !dialog.contains(at))) return;
  const controls = [...dialog.querySelectorAll<HTMLElement>(REACHED_BY_TAB)].filter((el) =>
    el.checkVisibility(),
  );
  const [first, last] = [controls[0], controls.at(-1)];
  const ends = e.shiftKey ? [first, panelOf(dialog)] : [last];
  if (dialog.contains(at) && !ends.includes(at as HTMLElement)) return;
  e.preventDefault();
  (e.shiftKey ? last : first)?.focus();
}

/**
 * What ends a panel that is no dialog is marked `data-escape`. Who writes beside it means something else by the key.
 */
function endOfPanel(): HTMLElement | undefined {
  if (gateShown()) return undefined;
  const ends = [...document.querySelectorAll<HTMLElement>('[data-escape]')].filter((el) =>
    el.checkVisibility(),
  );
  const at = document.activeElement;
  const own = ends.find((el) => el.closest('[id]')?.contains(at));
  return own ?? (at?.matches('input, select, textarea') ? undefined : ends.at(-1));
}

/** Ends what is being typed, as a click elsewhere does, and leaves the focus there. */
export function endEntry(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  field.blur();
  field.focus({ preventScroll: true });
}

/** Escape is the "×" of the uppermost dialog, with whatever that asks first, else that of a panel. */
function closeUppermost(e: KeyboardEvent): void {
  if (e.key !== 'Escape' || e.isComposing || e.defaultPrevented) return;
  const dialog = uppermost();
  const close = dialog ? dialog.querySelector<HTMLElement>(CLOSE) : endOfPanel();
  if (!close) return;
  e.preventDefault();
  endEntry();
  close.click();
}

function start(): void {
  observer = new MutationObserver(schedule);
  sizes = new ResizeObserver((panels) => {
    for (const { target } of panels) {
      const mask = target.closest<HTMLElement>(MASKS);
      if (mask) qv.qvFitModal(mask);
    }
  });
  observer.observe(document.body, { childList: true });
  document.addEventListener('mousedown', startDrag, true);
  document.addEventListener('dblclick', centerAgain, true);
  document.addEventListener('click', schedule, true);
  document.addEventListener('focusin', rememberFocus);
  document.addEventListener('keydown', closeUppermost);
  addEventListener('resize', () => tolerate('qvFitOpenOverlays', scan));
  qv.qvLiftOverlays();
  scan();
}

const operations = {
  /** Moves every dialog to the end of the body, where no element of the page limits its stacking. */
  qvLiftOverlays(): void {
    for (const mask of masks()) if (mask.parentElement !== document.body) document.body.append(mask);
  },
  /** Stacks and fits all open dialogs at once instead of a moment later. */
  qvFitOpenOverlays(): void {
    scan();
  },
  /** Keeps an open dialog's panel inside the window and its foot above the dock. */
  qvFitModal(mask: HTMLElement): void {
    const panel = panelOf(mask);
    if (!panel || getComputedStyle(mask).display === 'none') return;
    // The style sheet leaves room for the usual dock; only a higher one needs more.
    const [room, around] = mask.classList.contains('qv-modal-mask') ? [92, 32] : [96, 40];
    const needed = Math.round(innerHeight - dockTop() + 12);
    if (needed > room || mask.style.paddingBottom) {
      style(mask, 'padding-bottom', needed > room ? `${needed}px` : '');
      style(panel, 'max-height', needed > room ? `${innerHeight - needed - around}px` : '');
    }
    if (panel.__qvFree) keepWhole(panel);
  },
};
type OverlayOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends OverlayOperations {}
}

export function install(): void {
  define(operations);
  // Also while the page is still being made behind the gate.
  document.addEventListener('keydown', goRound);
  whenReady('overlays', start);
}
