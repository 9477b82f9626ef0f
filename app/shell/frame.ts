/** The page's frame: header, the eight tabs, the dock and the parts that float over them. */
import { arterialTab, arterialWizard } from '../arterial/tab.ts';
import { html, show } from '../core/markup.ts';
import { has, type OpName } from '../core/registry.ts';
import { spotPopups, spotTab } from '../spot/tab.ts';

export function mountFrame(): void {
  document.body.insertAdjacentHTML(
    'afterbegin',
    html`<div id="toast"></div>
      <section id="tab-spot" class="tab-content active">${spotTab}</section>
      <section id="tab-config" class="tab-content">${arterialTab}</section>
      ${arterialWizard}${spotPopups}`.text,
  );
}

/** A control whose operation this version does not have stays in the page but out of sight. */
export function hideUnbuiltControls(): void {
  for (const el of document.querySelectorAll<HTMLElement>('[data-click]')) {
    if (!has(el.dataset.click as OpName)) show(el, false);
  }
}
