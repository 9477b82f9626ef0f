/** The message line, and small tests of texts. */
import { byId, escapeHtml, setText, show } from './markup.ts';
import { define, qv } from './registry.ts';
import { after, afterFrame } from './time.ts';

const MESSAGE_MS = 2500;
/** Characters that can be read in that time, and what each of a longer message adds. */
const AT_A_GLANCE = 40;
const READING_MS = 80;

/** One or more characters, "@", and a domain with a full stop in it. */
export function isEmail(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
}

/** The name, or the first numbered one that nobody has taken. */
export function freeName(name: string, taken: Pick<ReadonlySet<string>, 'has'>): string {
  let free = name;
  for (let n = 2; taken.has(free); n++) free = `${name}（${n}）`;
  return free;
}

/** A name without the number that it got because others bear it. */
export const withoutNumber = (name: string): string => name.replace(/（\d+）$/, '');

/** For so long after a message has come into sight, what is still to be said goes with it. */
const SAME_ACT_MS = 1000;

/** What goes with the next message. */
let also: (string | (() => string))[] = [];
const takeAlso = (): string => {
  const texts = also.map((text) => (typeof text === 'string' ? text : text()));
  also = [];
  return texts.filter(Boolean).join('；');
};
/** The message that stands there, when it must be read to its end, whatever was said shortly before. */
let held: symbol | null = null;
let last = { text: '', at: Number.NEGATIVE_INFINITY };
/** What follows from an act may take long to draw, and is part of it. */
const seen = afterFrame(() => {
  last.at = performance.now();
});

const operations = {
  /**
   * Said with the message of the running act, or by itself when it has none. What the act may change again is given as a
   * function, and told as it is in the end.
   */
  toastAlso(text: string | (() => string)): void {
    if (!also.includes(text)) also.push(text);
    after(0, () => {
      also = [takeAlso()].filter(Boolean);
      if (!also.length) return;
      const line = byId('toast');
      const isShown = !!line && !line.hidden && performance.now() - last.at < SAME_ACT_MS;
      if (!isShown) qv.showToast('');
      else qv.showToast(last.text, line.classList.contains('error') ? 'error' : undefined);
    });
  },

  /** Each message has its own time to hide the line, also when another one stands there by then. */
  showToast(text: string, kind?: 'error' | 'warn'): void {
    const line = byId('toast');
    const added = takeAlso();
    const whole = [text, added].filter(Boolean).join('；');
    const more = Math.max(added.length, whole.length - AT_A_GLANCE);
    const message = Symbol();
    // The outcome of something that has just been under way counts too.
    held = more > 0 || kind === 'error' || last.text.startsWith('正在') ? message : null;
    last = { text: whole, at: Number.POSITIVE_INFINITY };
    seen();
    setText('toastMsg', last.text);
    line?.classList.toggle('error', kind === 'error');
    show(line, true);
    after(MESSAGE_MS + more * READING_MS, () => {
      if (!held || held === message) show(line, false);
    });
  },
};
const table = { ...operations, isEmail, escapeHtml };
type TextOperations = typeof table;
declare module './registry.ts' {
  interface Registry extends TextOperations {}
}

export function install(): void {
  define(table);
}
