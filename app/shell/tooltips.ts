/**
 * Shows titles in the page's own look, without the browser's long delay, and texts that are cut off as a whole. While
 * the pointer rests on an element, its title is kept here, so that the browser doesn't show it as well. Where something
 * beside an element already tells of it, that bears `data-told`.
 */
import { after, type Timer } from '../core/kit/time.ts';
import { whenReady } from '../core/work/page.ts';

const DELAY_MS = 300;
/** Distance from the window's edges, and from what the pointer covers. */
const GAP = 8;
const POINTER = 24;
/** Characters. */
const MOST = 400;

let bubble: HTMLElement;
let held: { host: Element; text: string } | null = null;
let waiting: Timer | null = null;
let pointer = { x: 0, y: 0 };

/** In drawings a title is an element of its own. */
const titleElement = (host: Element): Element | null =>
  host instanceof SVGElement ? host.querySelector(':scope > title') : null;

function titledAt(el: Element | null): Element | null {
  for (; el; el = el.parentElement) if (el.hasAttribute('title') || titleElement(el)) return el;
  return null;
}

function take(host: Element): string {
  const drawn = titleElement(host);
  const text = drawn?.textContent ?? host.getAttribute('title') ?? '';
  drawn?.remove();
  host.removeAttribute('title');
  return text.trim();
}

function giveBack({ host, text }: { host: Element; text: string }): void {
  if (titledAt(host) === host) return;
  if (host instanceof SVGElement) {
    const title = document.createElementNS('http://www.w3.org/2000/svg', 'title');
    title.textContent = text;
    host.prepend(title);
  } else host.setAttribute('title', text);
}

let ruler: CanvasRenderingContext2D | null = null;

/** A list box doesn't tell whether its choice fits. */
function isCut(select: HTMLSelectElement, text: string): boolean {
  const { font, paddingLeft, paddingRight } = getComputedStyle(select);
  ruler ??= document.createElement('canvas').getContext('2d')!;
  ruler.font = font;
  const room = select.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  return ruler.measureText(text).width > room;
}

/** What an element under the pointer has no room for: a long name in a list, or in a field. */
function cutText(): string {
  let el = document.elementFromPoint(pointer.x, pointer.y);
  if (el instanceof HTMLSelectElement) {
    const choice = el.selectedOptions[0]?.text ?? '';
    return isCut(el, choice) ? choice : '';
  }
  for (let up = 0; up < 3 && el instanceof HTMLElement; up++, el = el.parentElement) {
    const style = getComputedStyle(el);
    if (style.webkitLineClamp !== 'none' && el.scrollHeight > el.clientHeight + 1)
      return el.textContent.trim();
    if (el.scrollWidth <= el.clientWidth) continue;
    if (el instanceof HTMLInputElement)
      return /^(text|search)$/.test(el.type) ? el.value || el.placeholder : '';
    if (style.textOverflow === 'ellipsis') return el.textContent.trim();
  }
  return '';
}

function show(): void {
  if (!held?.host.isConnected || held.host.closest('[data-told]')) return;
  const whole = cutText();
  const text = [!held.text.includes(whole) && whole, held.text].filter(Boolean).join('\n');
  if (!text) return;
  bubble.textContent = text.length > MOST ? `${text.slice(0, MOST)}…` : text;
  bubble.hidden = false;
  const box = held.host.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = bubble;
  const left = Math.max(GAP, Math.min(pointer.x - width / 2, innerWidth - width - GAP));
  // Beside small elements; over large ones it follows the pointer.
  const above = Math.max(box.top, pointer.y - POINTER) - height - GAP;
  const below = Math.min(box.bottom, pointer.y + POINTER) + GAP;
  Object.assign(bubble.style, { left: `${left}px`, top: `${above < GAP ? below : above}px` });
}

/** A redraw brings the title back, perhaps with another text. */
const redrawn = new MutationObserver(() => {
  if (!held || titledAt(held.host) !== held.host) return;
  held.text = take(held.host);
  if (!bubble.hidden) show();
});

function end(): void {
  waiting?.stop();
  redrawn.disconnect();
  bubble.hidden = true;
  if (held?.text) giveBack(held);
  held = null;
}

function enter(e: PointerEvent): void {
  pointer = e;
  const at = e.target instanceof Element ? e.target : null;
  const host = titledAt(at);
  // Its own title is taken, so that only one further in would be found.
  if (held?.text && held.host.contains(at) && !(host && held.host.contains(host))) return;
  end();
  if (!at || e.pointerType === 'touch') return;
  held = { host: host ?? at, text: host ? take(host) : '' };
  redrawn.observe(held.host, { attributeFilter: ['title'], childList: true });
  waiting = after(DELAY_MS, show);
}

function start(): void {
  bubble = document.createElement('div');
  bubble.className = 'tooltip';
  bubble.hidden = true;
  document.body.append(bubble);
  document.addEventListener('pointerover', enter);
  document.addEventListener('pointermove', (e) => {
    pointer = e;
  });
  document.documentElement.addEventListener('pointerleave', end);
  for (const type of ['pointerdown', 'keydown', 'wheel'])
    addEventListener(type, end, { capture: true, passive: true });
}

export function install(): void {
  whenReady('tooltips', start);
}
