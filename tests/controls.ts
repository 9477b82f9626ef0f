/** Uses the page's controls one after the other. New ones are found by themselves. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';

declare const qv: Registry;

/** They open files, other pages, or another work state, or change who is signed in. */
export const SKIP = [
  ...['importConfig', 'exportConfig', 'qvManualOpen', 'switchTab', 'qvSeedRestore', 'qvSeedUndo'],
  ...['qvLogout', 'qvGateSubmit', 'qvGateGuest', 'qvDoLogin'],
];
export const TABS = ['config', 'spot', 'solution', 'archive', 'monitor', 'evaluation', 'usermgmt'];

/**
 * Uses the next control that calls an operation not called yet, those in sight first; gives its name, or nothing.
 */
export const useNext = (page: Page, used: string[]): Promise<string | null> =>
  page.evaluate((used) => {
    const EVENTS = ['change', 'input', 'enterkey', 'click', 'dblclick'];
    const found: { el: HTMLElement; event: string; name: string; rank: number }[] = [];
    for (const event of EVENTS)
      for (const el of document.querySelectorAll<HTMLElement>(`[data-${event}]`)) {
        const name = el.getAttribute(`data-${event}`)!;
        if (used.includes(name) || !(name in qv) || el.matches(':disabled')) continue;
        // What takes other controls away comes last.
        const ends = /close|cancel|back|toMap|del|clear|reset|remove|abort/i.test(name);
        found.push({ el, event, name, rank: Number(ends) + 2 * Number(!el.checkVisibility()) });
      }
    const next = found.sort((a, b) => a.rank - b.rank)[0];
    if (!next) return null;
    const { el, event, name } = next;
    if (el instanceof HTMLSelectElement) el.selectedIndex = (el.selectedIndex + 1) % el.options.length;
    else if (el instanceof HTMLInputElement && event !== 'click') {
      if (el.type === 'checkbox') el.checked = !el.checked;
      else if (el.type === 'time') el.value = '06:30';
      else if (el.type === 'date') el.value = '2026-12-24';
      else if (['number', 'range'].includes(el.type)) el.value = String((Number(el.value) || 40) + 1);
      else if (el.type !== 'file') el.value += '1';
    }
    if (event === 'enterkey') el.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    else el.dispatchEvent(new MouseEvent(event, { bubbles: true, cancelable: true }));
    return name;
  }, used);
