/** What stands in a tab whose subsystem this version does not have yet. */
import { html, type Markup } from '../core/kit/markup.ts';
import { type IconName, icon } from './icons.ts';

export function quietTab(name: IconName, title: string, text: string): Markup {
  return html`<div class="quiet-tab">${icon(name, 32)}<h2>${title}</h2><p>${text}</p></div>`;
}
