import { keepEntries } from './entries.ts';
import { morphContent } from './morph.ts';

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

/** What each element shows, to be compared with again: reading markup takes longer than all the rest. */
const shown = new WeakMap<Element, { text: string; content: Element }>();

function read(target: Element, { text }: Markup): Element {
  const before = shown.get(target);
  if (before?.text === text) return before.content;
  const content = target.cloneNode(false) as Element;
  content.innerHTML = text;
  shown.set(target, { text, content });
  return content;
}

/**
 * Draws an element's content. What stays the same is left alone, and so is what the user is doing in it: focus and
 * caret, text that is typed but not yet taken over, scroll positions, open `<details>`. Items of a list that can grow
 * or change their order carry a `data-key`. An element with `data-live`, and a name for what it shows, keeps itself
 * current: once it is there, its attributes and content are left alone.
 */
export function put(target: Element | null, markup: Markup): void {
  if (!target) return;
  if (!target.firstChild) {
    target.innerHTML = markup.text;
    return;
  }
  const restore = keepEntries(target);
  drawings++;
  try {
    morphContent(target, read(target, markup));
  } finally {
    drawings--;
  }
  restore();
  if (!drawings) for (const work of waiting.splice(0)) work();
}

let drawings = 0;
const waiting: (() => void)[] = [];
/** Lets work wait until nothing is being drawn. False when nothing is: it is not done then. */
export function waitForDrawing(work: () => void): boolean {
  if (drawings) waiting.push(work);
  return drawings > 0;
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
  const next = text === null || text === undefined ? '' : String(text);
  // The same text again would have the page laid out anew.
  if (el && el.textContent !== next) el.textContent = next;
}

/** Writes a form field unless the user is in it. */
export function setField(id: string, value: string | number | boolean): void {
  const el = byId<HTMLInputElement>(id);
  if (!el || el === document.activeElement) return;
  if (typeof value === 'boolean') el.checked = value;
  else el.value = String(value);
}
