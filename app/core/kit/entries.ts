/** What the user is doing in the fields of a region, kept while the region is drawn anew. */

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** Fields whose change has not reached an operation yet. */
const unfinished = new WeakSet<EventTarget>();

export function typing({ target }: Event): void {
  if (target) unfinished.add(target);
}
export const isUnfinished = ({ target }: Event): boolean => !!target && unfinished.has(target);
export function typed({ target }: Pick<Event, 'target'>): void {
  if (target) unfinished.delete(target);
}

export const isTick = (field: Field): field is HTMLInputElement =>
  field.type === 'checkbox' || field.type === 'radio';

/** What a field shows, and what its markup says. */
function entryOf(field: Field): string {
  return isTick(field) ? String(field.checked) : field.value;
}
function markupOf(field: Field): string {
  if (field instanceof HTMLSelectElement)
    return (field.querySelector<HTMLOptionElement>('option[selected]') ?? field.options[0])?.value ?? '';
  return isTick(field) ? String(field.defaultChecked) : field.defaultValue;
}
function enter(field: Field, entry: string): void {
  if (field.type === 'file' || entryOf(field) === entry) return;
  if (isTick(field)) field.checked = entry === 'true';
  else field.value = entry;
}

/** How a control is known again: by its id, else by its name and the operations it calls. */
function addressOf(el: Element): string {
  if (el.id) return `#${CSS.escape(el.id)}`;
  const marks = [...el.attributes].filter(({ name }) => name === 'name' || name.startsWith('data-'));
  return marks.map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`).join('');
}

/**
 * A field that calls an operation shows what its markup says as soon as that has run. All others are the user's as
 * long as they are in sight and their markup says the same.
 */
const isUsers = (field: Field): boolean =>
  unfinished.has(field) ||
  !(field.closest('[data-change], [data-input]') || (isTick(field) && field.hasAttribute('data-click')));

/** Returns what brings focus and entries back after the redraw. */
export function keepEntries(region: Element): () => void {
  const isOwn = (field: Field) => field.closest('[data-live]')?.contains(region) ?? true;
  const fields = () => [...region.querySelectorAll<Field>('input, textarea, select')].filter(isOwn);
  const changed = fields().filter((field) => entryOf(field) !== markupOf(field) && isUsers(field));
  const entries = (changed.length && region.checkVisibility() ? changed : []).map((field) => {
    return { field, address: addressOf(field), entry: entryOf(field), markup: markupOf(field) };
  });
  const { activeElement: active } = document;
  const focus = active !== region && region.contains(active) ? (active as HTMLInputElement) : null;
  const address = focus ? addressOf(focus) : '';
  const [from, to] = [focus?.selectionStart, focus?.selectionEnd];
  const hasChosen = focus instanceof HTMLSelectElement && entryOf(focus) !== markupOf(focus);

  const find = <T extends Element>(before: T, address: string): T | null => {
    if (before.isConnected && addressOf(before) === address) return before;
    return address ? region.querySelector<T>(address) : null;
  };

  return () => {
    const kept = new Map<Field, string>();
    for (const { field, address, entry, markup } of entries) {
      const now = find(field, address);
      // What was typed into a field that has been closed since will never be taken over.
      const isClosed = now?.matches(':disabled') && now.closest('[data-change], [data-input]');
      if (!now || isClosed || markupOf(now) !== markup) continue;
      kept.set(now, entry);
      if (unfinished.delete(field)) unfinished.add(now);
    }
    for (const field of fields()) enter(field, kept.get(field) ?? markupOf(field));

    if (!focus) return;
    // A button may say something else after it was pressed, and so may a list in which something was chosen: both stay
    // the same. Other fields may not.
    const isSame = hasChosen || !focus.matches('input, textarea, select') || addressOf(focus) === address;
    if (isSame && document.activeElement === focus) return;
    const again = hasChosen && focus.isConnected ? focus : find(focus, address);
    again?.focus({ preventScroll: true });
    if (typeof from === 'number') again?.setSelectionRange(from, to ?? from);
  };
}
