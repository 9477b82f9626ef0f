/** What the user sees after an edit and after a switch of tabs. */

import { byId, html } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import { drawNow, forgetWorkedOut, outdated, prepares, shows } from '../core/kit/views.ts';
import { withoutEdit } from '../core/model/limits.ts';

function foldable(title: HTMLElement): void {
  if (title.querySelector('.fold-arrow')) return;
  const card = title.closest('.table-card') ?? title.closest('.diagram-header')?.parentElement;
  title.classList.add('fold-title');
  title.insertAdjacentHTML('afterbegin', html`<span class="fold-arrow">▾</span>`.text);
  title.addEventListener('click', () => {
    const folded = card?.classList.toggle('folded');
    title.querySelector('.fold-arrow')!.textContent = folded ? '▸' : '▾';
  });
}

/** Gives every line that was edited a solution that fits it. */
function settleLines(): void {
  withoutEdit(() => {
    qv.qvCurLine();
    qv.qvSettleLines();
    qv.calculate();
  });
  outdated('line', 'lines', 'plans');
}

const operations = {
  /**
   * Brings everything up to date with the lines as they stand, whoever has changed them, and draws it at once. Operations
   * don't call it: they say `changed('line')`, and the same is done once before the next picture.
   */
  updateAll(): void {
    forgetWorkedOut();
    settleLines();
    drawNow();
  },

  /** True when the switch has happened; a question about unsaved work or a missing right may hold it back. */
  switchTab(tab: string): boolean {
    if (qv.qvTabGuard(tab)) return false;
    if (!qv.qvGateTab(tab)) return false;
    for (const button of document.querySelectorAll<HTMLElement>('.tab-btn'))
      button.classList.toggle('active', button.dataset.tab === tab);
    for (const section of document.querySelectorAll('.tab-content'))
      section.classList.toggle('active', section.id === `tab-${tab}`);
    if (tab !== 'config') qv.qvWizClose();
    outdated('entry');
    drawNow();
    // A map that was hidden has lost its size.
    qv.qvRequestMapResize();
    after(260, () => qv.qvSyncMapsToCity());
    return true;
  },

  /** Lets the cards of 绿波监控 fold by a click on their titles. */
  initSolFold(): void {
    const titles = '.table-card-title, .diagram-header > :first-child';
    for (const title of byId('tab-solution')?.querySelectorAll<HTMLElement>(titles) ?? []) foldable(title);
  },
};
type UpdateOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends UpdateOperations {}
}

export function install(): void {
  define(operations);
  prepares(['line', 'lines'], settleLines);
  shows(['entry'], 'tab-solution', () => qv.initSolFold());
}
