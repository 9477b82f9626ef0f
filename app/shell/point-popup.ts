/** Small panels that open beside the clicked point of a drawing, or at the control that they belong to. */
import './point-popup.css';
import { byId } from '../core/kit/markup.ts';
import { endEntry } from './overlays.ts';

const EDGE = 8;

/** What a popup belongs to, in the window, with the distance that it keeps. */
interface Anchor {
  x: number;
  top: number;
  bottom: number;
}

/** How each panel that is open, or was, finds its place. */
const places = new Map<Element, () => void>();
let sizes: ResizeObserver | null = null;

function placeAnew(): void {
  for (const [panel, findPlace] of places) {
    if (!panel.isConnected) places.delete(panel);
    else if (panel.checkVisibility()) findPlace();
  }
}

/** Places a panel now, and anew whenever its size or the window changes. */
export function keepPlaced(panel: HTMLElement | null, findPlace: () => void): void {
  if (!panel) return;
  places.set(panel, findPlace);
  findPlace();
  if (!sizes) {
    sizes = new ResizeObserver(placeAnew);
    addEventListener('resize', placeAnew);
  }
  sizes.observe(panel);
}

/**
 * Puts a shown popup above or below its anchor, centred on it, and on the other side where there is no room. One that
 * is too high for either stands beside the anchor, so that this stays in sight.
 */
function place(popup: HTMLElement, { x, top, bottom }: Anchor, preferred: 'above' | 'below'): void {
  const { offsetWidth: width, offsetHeight: height } = popup;
  const within = (from: number, size: number, room: number) =>
    Math.max(EDGE, Math.min(from, room - size - EDGE));
  const above = top - height >= EDGE;
  const below = bottom + height <= innerHeight - EDGE;
  const isAbove = above && (preferred === 'above' || !below);
  let left = x - width / 2;
  if (!above && !below) {
    const gap = bottom - top;
    left = x + gap + width <= innerWidth - EDGE ? x + gap : x - gap - width;
  }
  popup.style.left = `${within(left, width, innerWidth)}px`;
  popup.style.top = `${within(isAbove ? top - height : bottom, height, innerHeight)}px`;
}

/** A popup that was opened by key from a part of a drawing takes the focus, and gives it back once it is closed. */
function takeFocus(popup: HTMLElement): void {
  const { activeElement: from } = document;
  if (!(from instanceof SVGElement) || !from.matches(':focus-visible')) return;
  const first = popup.querySelector('input') ?? popup.querySelector<HTMLElement>('button:not(.close-btn)');
  first?.focus({ preventScroll: true });
  popup.addEventListener('focusout', function giveBack() {
    if (popup.checkVisibility()) return;
    popup.removeEventListener('focusout', giveBack);
    from.focus({ preventScroll: true });
  });
}

/** Beside a point of a junction drawing. */
export function placeBesidePoint(
  popup: HTMLElement,
  drawing: SVGSVGElement | null,
  x: number,
  y: number,
  gap: number,
): void {
  keepPlaced(popup, () => {
    const at = new DOMPoint(x, y).matrixTransform(drawing?.getScreenCTM() ?? undefined);
    place(popup, { x: at.x, top: at.y - gap, bottom: at.y + gap }, 'above');
  });
  takeFocus(popup);
}

/** Under the control that has opened it. */
export function placeUnder(popup: HTMLElement, control: Element): void {
  keepPlaced(popup, () => {
    const { left, width, top, bottom } = control.getBoundingClientRect();
    place(popup, { x: left + width / 2, top: top - EDGE, bottom: bottom + EDGE }, 'below');
  });
}

/** The popup with this id, made on first use inside `home`: with a dialog it closes whenever that does. */
export function pointPopup(id: string, home: Element = document.body): HTMLElement {
  const made = byId(id);
  if (made) return made;
  const el = document.createElement('div');
  el.id = id;
  el.className = 'point-popup';
  el.tabIndex = -1;
  home.append(el);
  return el;
}

/**
 * Closes a popup by a click outside it or by Escape, with what was typed there taken over. It hears both before the
 * page does, so that the click that opens a popup anew closes the old one first, and Escape leaves the dialog below alone.
 */
export function closeFromOutside(id: string, close: () => void): void {
  const shown = (): HTMLElement | null => {
    const el = byId(id);
    return el?.checkVisibility() ? el : null;
  };
  const end = (popup: HTMLElement): void => {
    if (popup.contains(document.activeElement)) endEntry();
    close();
  };
  document.addEventListener(
    'click',
    (e) => {
      const el = shown();
      if (el && !e.composedPath().includes(el)) end(el);
    },
    true,
  );
  document.addEventListener(
    'keydown',
    (e) => {
      const el = shown();
      if (e.key !== 'Escape' || e.isComposing || !el) return;
      e.preventDefault();
      end(el);
    },
    true,
  );
}
