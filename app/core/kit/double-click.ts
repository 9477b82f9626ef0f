/**
 * A dialog or a view may close at the first click of a double click. The second one then hits whatever lay beneath, which
 * nobody has meant.
 */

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
}

const isRepeated = (e: Event): boolean => e instanceof MouseEvent && e.detail > 1;

/** Whether a click on a control repeats one on another that has gone since. One that was drawn anew goes on counting. */
export function meantAnother(e: Event, control: Element): boolean {
  const [pressed] = path;
  const hasGone = pressed instanceof Element && !pressed.checkVisibility();
  return isRepeated(e) && hasGone && called !== operationAt(control);
}

/** Keeps from an element, like a map, the clicks that began elsewhere. */
export function onlyOwnClicks(el: Element): void {
  const guard = (e: Event): void => {
    if (isRepeated(e) && !path.includes(el)) e.stopImmediatePropagation();
  };
  for (const type of ['click', 'dblclick']) el.addEventListener(type, guard, true);
}
