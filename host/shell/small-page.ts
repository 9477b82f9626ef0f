/** The pages of the program's own small windows: message boxes and the menu. */
import { html, type Markup, trusted } from '../../app/core/kit/markup.ts';
import type { Box, Form, FormProblem, FormValues, MenuSpec } from './desktop-shell.ts';

/**
 * Width and height are those of the page's area without the window's frame, which the script in
 * `offered-page.ts` adds before it resizes.
 */
export interface SmallPage {
  title: string;
  content: Markup;
  width: number;
  height: number;
}

/**
 * `main` takes the height that is left and scrolls, so the footer's buttons stay in view below a
 * long text. The page functions reckon their heights from these sizes: change a margin or row
 * height here and the sums there must follow.
 */
const STYLE = `
  :root { color-scheme: light; --panel: #fff; --sunk: #f3f6f7; --ink: #14242c; --ink2: #41545e; --ink3: #566973;
    --edge: #c5d0d6; --hover: rgb(20 36 44 / 5%); --bad: #b8321f; --focus: #0e7f92 }
  :root[data-theme='dark'] { color-scheme: dark; --panel: #1d2a32; --sunk: #111a20; --ink: #e6edf0; --ink2: #b7c5cc;
    --ink3: #93a5ae; --edge: #3b4d57; --hover: rgb(255 255 255 / 5.5%); --bad: #ff9a8b; --focus: #66c8d8 }
  * { box-sizing: border-box }
  body { margin: 0; height: 100vh; display: flex; flex-direction: column; background: var(--panel); color: var(--ink);
    font: 13px/20px Inter, 'Noto Sans SC', 'Noto Sans CJK SC', 'PingFang SC', 'Microsoft YaHei UI', sans-serif }
  button { font: inherit; color: inherit; border: 0; background: none; cursor: pointer }
  button:focus-visible { outline: 2px solid var(--focus); outline-offset: 2px }
  main { flex: 1; min-height: 0; overflow: auto; padding: 20px }
  h1 { margin: 0 0 8px; font-size: 16px; line-height: 22px; overflow-wrap: anywhere }
  h1.error { color: var(--bad) }
  p { margin: 0; color: var(--ink2); white-space: pre-wrap; overflow-wrap: anywhere }
  footer { display: flex; justify-content: flex-end; gap: 8px; padding: 12px 20px 16px }
  footer button { height: 34px; min-width: 84px; padding: 0 12px; border: 1px solid var(--edge); border-radius: 6px }
  footer button:last-child { border: 0; background: #0e7f92; color: #fff; font-weight: 600 }
  label { display: block; margin-top: 12px; font-size: 12px; line-height: 18px; color: var(--ink2) }
  input { display: block; width: 100%; height: 32px; margin-top: 4px; padding: 0 10px; border: 1px solid var(--edge);
    border-radius: 8px; background: var(--panel); color: var(--ink); font: inherit; font-size: 13px }
  input:focus { outline: 3px solid color-mix(in srgb, var(--focus) 25%, transparent); border-color: var(--focus) }
  input[aria-invalid] { border-color: var(--bad) }
  label span { color: var(--bad) }
  nav { padding: 6px; overflow: auto }
  nav h2 { margin: 6px 10px 2px; font-size: 12px; line-height: 18px; font-weight: 400; color: var(--ink3) }
  nav button { display: block; width: 100%; height: 32px; padding: 0 10px; border-radius: 6px; text-align: left }
  nav button:hover, nav button:focus-visible { background: var(--hover); outline: 0 }
`;

/**
 * `theme` picks one of the two colour sets in the style. `offerPage` appends its script to the
 * returned text, so the elements exist by the time it runs.
 */
export function smallDocument(page: SmallPage, theme: 'light' | 'dark'): string {
  return `<!doctype html>${html`<html lang="zh-CN" translate="no" data-theme="${theme}">
    <head>
      <meta charset="utf-8" />
      <meta name="google" content="notranslate" />
      <title>${page.title}</title>
      <style>${trusted(STYLE)}</style>
    </head>
    <body>${page.content}</body>
  </html>`}`;
}

/**
 * Lines after the headline and the detail share one paragraph, whose style keeps their line
 * breaks. Each button carries its index as `data-choice`, the number that is reported when it is
 * pressed.
 */
export function boxPage({ kind, title, message, detail = '', buttons = ['确定'] }: Box): SmallPage {
  const [headline, ...further] = message.split('\n');
  const text = [...further, ...(detail ? [detail] : [])].join('\n');
  // An estimate at 44 characters a line; the added 1 lets an empty line count as one. The message
  // "A\nB" without detail gives one line, so the height is 150 + 22 + 20 = 192. Above 560 the text
  // scrolls.
  const lines = text.split('\n').reduce((sum, line) => sum + Math.ceil((line.length + 1) / 44), 0);
  return {
    title,
    content: html`<main>
        <h1 class="${kind}">${headline}</h1>
        <p>${text}</p>
      </main>
      <footer>${buttons.map((label, i) => html`<button data-choice="${i}">${label}</button>`)}</footer>`,
    width: 460,
    height: Math.min(560, 150 + 22 * Math.ceil(headline.length / 24) + 20 * lines),
  };
}

/**
 * A field's `name` becomes its key in the answer's values. The empty span must directly follow its
 * input, because `showProblem` writes there. Each field takes 66 pixels: 12 of margin, 18 for the
 * label, 4 of gap and 32 for the input.
 */
export function formPage({ title, message, detail, fields, buttons }: Form): SmallPage {
  return {
    title,
    content: html`<main>
        <h1>${message}</h1>
        <p>${detail}</p>
        ${fields.map(
          ({ name, label, hint = '', secret }) =>
            html`<label
              >${label}<input name="${name}" type="${secret ? 'password' : 'text'}" placeholder="${hint}" /><span></span
            ></label>`,
        )}
      </main>
      <footer>${buttons.map((label, i) => html`<button data-choice="${i}">${label}</button>`)}</footer>`,
    width: 460,
    height: 170 + 66 * fields.length,
  };
}

export function menuPage(menus: MenuSpec[]): SmallPage {
  // Counts on across the menus: with two entries in the first and three in the second, the second
  // begins at 2. Whoever reads the answer has to number the entries in the same order. The height
  // is then 12 + 2 × 26 + 5 × 32 = 224.
  let choice = 0;
  const count = menus.reduce((sum, menu) => sum + menu.entries.length, 0);
  return {
    title: '菜单',
    content: html`<nav>
      ${menus.map(
        (menu) => html`<h2>${menu.label}</h2>
          ${menu.entries.map(({ label }) => html`<button data-choice="${choice++}">${label}</button>`)}`,
      )}
    </nav>`,
    width: 260,
    height: 12 + menus.length * 26 + count * 32,
  };
}

/** What a small window reports: the pressed button's number, -1 for none, and what stands in its fields. */
export interface Answer {
  choice: number;
  values: FormValues;
}

/**
 * Runs in a small window and reports through the browser; Escape and, in a menu, a click elsewhere press no button.
 * Written out as text by the shell, so it can use nothing from outside.
 */
export function listenForChoice(report: string): void {
  const fields = [...document.querySelectorAll('input')];
  // Looks up the global function named by `report` at each call and reads the fields' values only
  // then, so it sends what stands in them at that moment.
  const tell = (choice: string) =>
    (globalThis as unknown as Record<string, (answer: string) => void>)[report](
      JSON.stringify({
        choice: Number(choice),
        values: Object.fromEntries(fields.map(({ name, value }) => [name, value])),
      }),
    );
  const buttons = [...document.querySelectorAll<HTMLElement>('[data-choice]')];
  const menu = document.querySelector('nav') !== null;
  // One listener serves all buttons; `closest` also finds the button when something inside it was
  // hit.
  document.addEventListener('click', (event) => {
    const button = (event.target as Element).closest<HTMLElement>('[data-choice]');
    if (button) tell(button.dataset.choice ?? '-1');
  });
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') tell('-1');
    // An Enter that confirms a word in an input method must not send the form. On a focused button
    // the browser itself turns Enter into a click.
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement && !event.isComposing)
      buttons[buttons.length - 1]?.click();
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!menu || !step) return;
    const at = buttons.indexOf(document.activeElement as HTMLElement);
    // Wraps round at both ends. The added length keeps the remainder from being negative: up from
    // the first of five gives (0 - 1 + 5) % 5 = 4.
    buttons[(at + step + buttons.length) % buttons.length].focus();
    event.preventDefault();
  });
  if (menu) window.addEventListener('blur', () => tell('-1'));
  // A form starts in its first field, a menu on its first entry and a box on its last button,
  // which Enter then presses.
  (fields[0] ?? buttons[menu ? 0 : buttons.length - 1])?.focus();
}

/** Runs in a small window like the listener: marks the one field that is wrong. */
export function showProblem({ field, text }: FormProblem): void {
  // Goes through all fields, so that the mark and text of an earlier problem disappear.
  for (const input of document.querySelectorAll('input')) {
    const wrong = input.name === field;
    // The style asks only whether the attribute is there, so it has to be removed, not set to
    // false.
    input.toggleAttribute('aria-invalid', wrong);
    if (input.nextElementSibling) input.nextElementSibling.textContent = wrong ? text : '';
    if (wrong) input.focus();
  }
}
