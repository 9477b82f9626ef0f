/**
 * A dialog or a view may open or close at the first click of a double click. The second one then hits whatever lies there
 * now, which nobody has meant. A key that is held does the same to whatever gets the focus.
 */
import { NO_DOUBLE_CLICK } from './no-double-click.ts';

/** What the first press of a double click hit, from the innermost element outwards, and what that called. */
let path: readonly EventTarget[] = [];
let called: string | null = null;

const operationAt = (target: EventTarget | null | undefined): string | null =>
  (target instanceof Element && target.closest('[data-click]')?.getAttribute('data-click')) || null;

export function followPresses(root: Document): void {
  const note = (e: MouseEvent): void => {
    if (e.detail > 1) return;
    path = e.composedPath();
    called = operationAt(path[0]);
  };
  root.addEventListener('mousedown', note, true);
  // Otherwise the second press marks the text that the first click has brought there.
  root.addEventListener('mousedown', (e) => {
    const isElsewhere = e.detail > 1 && called && operationAt(e.target) !== called;
    if (isElsewhere && !(e.target as Element).closest('input, select, textarea')) e.preventDefault();
  });
  holdKeys(root);
}

/** Lets a held key press only the control on which it went down. One that was drawn anew goes on counting. */
function holdKeys(root: Document): void {
  let held: { at: EventTarget | null; calls: string | null } | null = null;
  const note = (e: KeyboardEvent): void => {
    if (e.key !== 'Enter' && e.key !== ' ') return;
    const calls = operationAt(e.target);
    if (!e.repeat) held = { at: e.target, calls };
    else if (calls ? calls !== held?.calls || NO_DOUBLE_CLICK.has(calls) : e.target !== held?.at) {
      e.preventDefault();
      e.stopImmediatePropagation();
    }
  };
  root.addEventListener('keydown', note, true);
}

const isRepeated = (e: Event): boolean => e instanceof MouseEvent && e.detail > 1;

const dialogOf = (el: Element): Element | null => el.closest('[aria-modal]');

/**
 * Whether a click on a control repeats one on another that has gone since, or lies under a dialog now. One that was drawn
 * anew goes on counting.
 */
export function meantAnother(e: Event, control: Element): boolean {
  const [pressed] = path;
  if (!isRepeated(e) || !(pressed instanceof Element) || called === operationAt(control)) return false;
  const dialog = dialogOf(control);
  return !pressed.checkVisibility() || (!!dialog && dialog !== dialogOf(pressed));
}

/** Keeps from an element, like a map, the clicks that began elsewhere. */
export function onlyOwnClicks(el: Element): void {
  const guard = (e: Event): void => {
    if (isRepeated(e) && !path.includes(el)) e.stopImmediatePropagation();
  };
  for (const type of ['click', 'dblclick']) el.addEventListener(type, guard, true);
}
