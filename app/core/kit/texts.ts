/** The message line, and small tests of texts. */
import { byId, escapeHtml, setText, show } from './markup.ts';
import { define } from './registry.ts';
import { after } from './time.ts';

const MESSAGE_MS = 2500;

/** One or more characters, "@", and a domain with a full stop in it. */
export function isEmail(text: string): boolean {
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
}

/** The name, or the first numbered one that nobody has taken. */
export function freeName(name: string, taken: ReadonlySet<string>): string {
  let free = name;
  for (let n = 2; taken.has(free); n++) free = `${name}（${n}）`;
  return free;
}

const operations = {
  /** Each message has its own time to hide the line, also when another one stands there by then. */
  showToast(text: string, kind?: 'error' | 'warn'): void {
    const line = byId('toast');
    setText('toastMsg', text);
    line?.classList.toggle('error', kind === 'error');
    show(line, true);
    after(MESSAGE_MS, () => show(line, false));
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
