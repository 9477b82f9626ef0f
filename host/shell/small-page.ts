/** The pages of the program's own small windows: message boxes and the menu. */
import { html, type Markup, trusted } from '../../app/core/kit/markup.ts';
import type { Box, MenuSpec } from './desktop-shell.ts';

export interface SmallPage {
  title: string;
  content: Markup;
  width: number;
  height: number;
}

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
  nav { padding: 6px; overflow: auto }
  nav h2 { margin: 6px 10px 2px; font-size: 12px; line-height: 18px; font-weight: 400; color: var(--ink3) }
  nav button { display: block; width: 100%; height: 32px; padding: 0 10px; border-radius: 6px; text-align: left }
  nav button:hover, nav button:focus-visible { background: var(--hover); outline: 0 }
`;

export function smallDocument(page: SmallPage, theme: 'light' | 'dark'): string {
  return `<!doctype html>${html`<html lang="zh-CN" translate="no" data-theme="${theme}">
    <head>
      <meta charset="utf-8" />
      <title>${page.title}</title>
      <style>${trusted(STYLE)}</style>
    </head>
    <body>${page.content}</body>
  </html>`}`;
}

export function boxPage({ kind, title, message, detail = '', buttons = ['确定'] }: Box): SmallPage {
  const lines = detail.split('\n').reduce((sum, line) => sum + Math.ceil((line.length + 1) / 44), 0);
  return {
    title,
    content: html`<main>
        <h1 class="${kind}">${message}</h1>
        <p>${detail}</p>
      </main>
      <footer>${buttons.map((label, i) => html`<button data-choice="${i}">${label}</button>`)}</footer>`,
    width: 460,
    height: Math.min(560, 150 + 22 * Math.ceil(message.length / 24) + 20 * lines),
  };
}

export function menuPage(menus: MenuSpec[]): SmallPage {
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

/**
 * Runs in a small window: reports the pressed button's number through the browser, or -1 for Escape and, in a
 * menu, for a click elsewhere. Written out as text by the shell, so it can use nothing from outside.
 */
export function listenForChoice(report: string): void {
  const tell = (choice: string) =>
    (globalThis as unknown as Record<string, (c: string) => void>)[report](choice);
  const buttons = [...document.querySelectorAll<HTMLElement>('[data-choice]')];
  const menu = document.querySelector('nav') !== null;
  document.addEventListener('click', (event) => {
    const button = (event.target as Element).closest<HTMLElement>('[data-choice]');
    if (button) tell(button.dataset.choice ?? '-1');
  });
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') tell('-1');
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!menu || !step) return;
    const at = buttons.indexOf(document.activeElement as HTMLElement);
    buttons[(at + step + buttons.length) % buttons.length].focus();
    event.preventDefault();
  });
  if (menu) window.addEventListener('blur', () => tell('-1'));
  buttons.at(menu ? 0 : -1)?.focus();
}
