/** The tab 路网监控, which the page opens with. */
import { on } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { icon } from '../shell/icons.ts';
import { quietTab } from '../shell/quiet-tab.ts';

/**
 * `tab` serves twice, as the argument of `switchTab` and as the name of the icon, so a new way
 * needs both.
 */
function way(tab: 'config' | 'spot', title: string, text: string): Markup {
  return html`<button type="button" class="way"${on('click', 'switchTab', tab)}>${icon(tab, 20)}<b>${title}</b><span>${text}</span></button>`;
}

/**
 * The content is built once, when the module loads, and does not depend on any state.
 */
export const monitorTab = quietTab(
  'monitor',
  '路网监控',
  '这里将显示全市绿波走廊、路口灯态和待优化提醒。',
  html`<nav class="ways" aria-label="开始工作">
    ${way('config', '干线优化', '把一条干线的路口连成绿波')}
    ${way('spot', '单点优化', '为一个路口设计相位与配时')}
  </nav>`,
);
