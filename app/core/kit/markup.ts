/**
 * Markup as a type of its own. The `html` tag escapes every insertion that is not markup itself, and
 * whatever writes into the page takes `Markup` only, so that unescaped text is a type error.
 */
export class Markup {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
  toString(): string {
    return this.text;
  }
}

export type Insertion = Markup | string | number | false | null | undefined | readonly Insertion[];

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

export function escapeHtml(value: unknown): string {
  if (value === null || value === undefined) return '';
  return String(value).replace(/[&<>"']/g, (c) => ENTITIES[c]);
}

function render(value: Insertion): string {
  if (typeof value === 'number') return String(value);
  if (value instanceof Markup) return value.text;
  if (Array.isArray(value)) return value.map(render).join('');
  if (value === false || value === null || value === undefined) return '';
  return escapeHtml(value);
}

/** Markup of HTML or SVG. `false`, `null` and `undefined` insert nothing, lists insert their items. */
export function html(parts: TemplateStringsArray, ...values: Insertion[]): Markup {
  let text = parts[0];
  for (let i = 0; i < values.length; i++) text += render(values[i]) + parts[i + 1];
  return new Markup(text);
}

/** Takes a text as markup unchecked. Only for constants of the program (icons), never for data. */
export function trusted(constant: string): Markup {
  return new Markup(constant);
}

export function join(items: readonly Insertion[], separator: Insertion = ''): Markup {
  return new Markup(items.map(render).join(render(separator)));
}

export const nothing = new Markup('');

/** Boolean attributes: `html\`<input type="checkbox"${flag('checked', on)}>\``. */
export function flag(
  name: 'checked' | 'disabled' | 'selected' | 'hidden' | 'readonly' | 'open',
  on: unknown,
): Markup {
  return on ? new Markup(` ${name}`) : nothing;
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

function pathTo(root: Element, target: Element): number[] {
  const path: number[] = [];
  for (let el: Element = target; el !== root; ) {
    const parent = el.parentElement;
    if (!parent) return [];
    path.unshift(Array.prototype.indexOf.call(parent.children, el));
    el = parent;
  }
  return path;
}

function follow(root: Element, path: number[]): Element | null {
  let el: Element | null = root;
  for (const i of path) el = el?.children[i] ?? null;
  return el;
}

/** How an element is known again after a redraw: by its id, its control's address, or its place. */
function finder(root: Element, el: Element): () => Element | null {
  if (el.id) return () => root.querySelector(`#${CSS.escape(el.id)}`);
  const marks = [...el.attributes]
    .filter((a) => /^data-/.test(a.name))
    .map((a) => `[${a.name}="${CSS.escape(a.value)}"]`);
  const path = pathTo(root, el);
  const tag = el.tagName;
  return () => {
    const place = follow(root, path);
    if (!marks.length) return place?.tagName === tag ? place : null;
    const same = root.querySelectorAll(marks.join(''));
    return place && [...same].includes(place) ? place : (same[0] ?? null);
  };
}

/** What has been scrolled. Asking every element where it stands would lay out the page at each redraw. */
const scrollers = new Set<Element>();
let watching = false;

function scrolledIn(target: Element): Element[] {
  if (!watching) {
    const note = ({ target: el }: Event) => el instanceof Element && scrollers.add(el);
    document.addEventListener('scroll', note, { capture: true, passive: true });
    watching = true;
  }
  for (const el of scrollers) if (!el.isConnected) scrollers.delete(el);
  return [...scrollers].filter((el) => target.contains(el));
}

/** The markup of the items that `putItems` has shown in an element. */
const shownItems = new WeakMap<Element, string[]>();

/**
 * Replaces an element's content and keeps what the user is doing in it: the focus, the caret, text that is
 * typed but not yet taken over, and the scroll position of the element and of every list inside it.
 */
export function put(target: Element | null, markup: Markup): void {
  if (!target) return;
  const active = document.activeElement;
  const inside = active && active !== target && target.contains(active) ? (active as HTMLElement) : null;
  const focus = inside && finder(target, inside);
  const field = inside && 'value' in inside ? (inside as Field) : null;
  const typed = field && 'defaultValue' in field && field.value !== field.defaultValue ? field.value : null;
  const before = field && 'defaultValue' in field ? field.defaultValue : null;
  let caret: [number, number] | null = null;
  try {
    if (field && 'selectionStart' in field && field.selectionStart !== null)
      caret = [field.selectionStart, field.selectionEnd!];
  } catch {
    // number and date fields have no caret to read
  }
  const scrolled = scrolledIn(target).map((el) => ({
    find: el === target ? () => target : finder(target, el),
    top: el.scrollTop,
    left: el.scrollLeft,
  }));

  target.innerHTML = markup.text;
  shownItems.delete(target);

  for (const s of scrolled) {
    const el = s.find();
    if (el) [el.scrollTop, el.scrollLeft] = [s.top, s.left];
  }
  const again = focus?.() as HTMLElement | null | undefined;
  if (!again || !('focus' in again)) return;
  again.focus({ preventScroll: true });
  const next = again as unknown as HTMLInputElement;
  if (typed !== null && 'defaultValue' in next && next.defaultValue === before) next.value = typed;
  try {
    if (caret) next.setSelectionRange(...caret);
  } catch {
    // as above
  }
}

function sameTag(a: Node, b: Node): a is Element {
  return a instanceof Element && a.cloneNode(false).isEqualNode(b.cloneNode(false));
}

function merge(old: Element, next: Element): void {
  const kept = [...old.childNodes];
  const wanted = [...next.childNodes];
  if (kept.length !== wanted.length) {
    old.replaceChildren(...wanted);
    return;
  }
  kept.forEach((node, i) => {
    if (node.isEqualNode(wanted[i])) return;
    if (sameTag(node, wanted[i])) merge(node, wanted[i] as Element);
    else node.replaceWith(wanted[i]);
  });
}

/**
 * Replaces an element's content but leaves alone whatever stays the same. For large views that follow each
 * keystroke: laying them out takes longer than writing them. Not for content with fields.
 */
export function patch(target: Element | null, markup: Markup): void {
  if (!target) return;
  const next = target.cloneNode(false) as Element;
  next.innerHTML = markup.text;
  merge(target, next);
}

/** Fields show again what their markup says, but for the text of the one in use. */
function resetFields(item: Element): void {
  for (const field of item.querySelectorAll('input')) {
    if (field.type === 'checkbox' || field.type === 'radio') field.checked = field.defaultChecked;
    else if (field !== document.activeElement && field.value !== field.defaultValue)
      field.value = field.defaultValue;
  }
}

/** Shows a long list, each item in an element of its own. Items whose markup is as before stay untouched. */
export function putItems(target: Element | null, items: readonly Markup[]): void {
  if (!target) return;
  const before = shownItems.get(target);
  if (before?.length !== items.length) put(target, html`${items.map((item) => html`<div>${item}</div>`)}`);
  else
    items.forEach((item, i) => {
      if (item.text === before[i]) resetFields(target.children[i]);
      else put(target.children[i], item);
    });
  shownItems.set(
    target,
    items.map((item) => item.text),
  );
}

export function byId<T extends Element = HTMLElement>(id: string): T | null {
  return document.getElementById(id) as T | null;
}

/** Shows or hides by the `hidden` attribute, which beats every display rule of the style sheet. */
export function show(el: HTMLElement | null, on: boolean): void {
  if (el) el.hidden = !on;
}

export function setText(id: string, text: unknown): void {
  const el = byId(id);
  if (el) el.textContent = text === null || text === undefined ? '' : String(text);
}

/** Writes a form field unless the user is in it. */
export function setField(id: string, value: string | number | boolean): void {
  const el = byId<HTMLInputElement>(id);
  if (!el || el === document.activeElement) return;
  if (typeof value === 'boolean') el.checked = value;
  else el.value = String(value);
}
