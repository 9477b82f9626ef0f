/** The entries that can be added to an arterial, as a list and as marks on a map. */

import { isRough, qvFmtLL } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { html, join, type Markup } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { sameCity } from '../../geo/cities.ts';
import { longList } from '../../shell/long-list.ts';
import { archTypeLabel } from '../entries/regions.ts';

/**
 * These keys do double duty: they are written into data-pick-tab and handed to archivePickTab,
 * which finds the pressed button by comparing the two.
 */
type Tab = 'list' | 'map';

const nameOf = ({ name }: ArchiveEntry): string => name || '未命名路口';
/** The one that the archive's list tells. */
function cycleOf(entry: ArchiveEntry): string {
  const { C } = qv.qvRunsNow(entry);
  // A cycle of 0 counts as none and shows the dash, while 90 reads "90s".
  return C ? `${C}s` : '—';
}
/** With the city, where that isn't the arterial's. */
function placeOf(entry: ArchiveEntry, home: string): string {
  const city = qv.qvEntityCity(entry);
  // An entry without a city gets an empty string here too, which the filter below drops, so that
  // no separator stands before the coordinates.
  const elsewhere = city && !sameCity(city, home) ? city : '';
  return [elsewhere, isRough(entry) ? '未定位' : qvFmtLL(entry.lat, entry.lng)].filter(Boolean).join(' · ');
}

/**
 * The two flags after the id are `stay` and `mayJoin` of archivePickApply: a pick from the list
 * closes the dialog, and the junction may go in among the others instead of at the end.
 */
const row = (entry: ArchiveEntry, home: string): Markup =>
  html`<button type="button"${on('click', 'archivePickApply', entry.id, false, true)}><b>${nameOf(entry)}</b><span>${archTypeLabel(entry.plan?.type)}</span><span class="num">${cycleOf(entry)}</span><span>LOS <b>${qv.qvServiceLevel(entry)}</b></span><span class="coords">${placeOf(entry, home)}</span><span class="go">选取</span></button>`;

/**
 * The list starts out pressed because its pane is the one shown at first; archivePickTab keeps
 * both in step from then on.
 */
const tab = (key: Tab, label: string, count: number): Markup =>
  html`<button type="button" data-pick-tab="${key}" aria-pressed="${String(key === 'list')}"${on('click', 'archivePickTab', key)}>${label}（${count}）</button>`;

/** `home` is the arterial's city. */
export function pickerOf(
  offered: readonly ArchiveEntry[],
  located: readonly ArchiveEntry[],
  home: string,
): Markup {
  // The map's box exists only when `located` has entries, and archivePickMapInit does nothing
  // without it. Its pane starts hidden, and the map is made when its tab is first opened.
  return html`<span class="segmented">${tab('list', '路口档案清单', offered.length)}${tab('map', '本地地图选取', located.length)}</span>
    <p class="hint">从已建立的路口档案中选取路口，加入当前干线的路口序列（名称 / 坐标 / 配时将一并带入）。</p>
    <div id="archPickList">${
      offered.length
        ? html`<div class="pick-rows">${longList(null, 'archPickList', offered.length, (from, to) => join(offered.slice(from, to).map((entry) => row(entry, home))))}</div>`
        : html`<p class="empty">暂无可选取的路口档案。<br>请先在「路口档案」中新建并归档路口。</p>`
    }</div>
    <div id="archPickMapPane" hidden>${
      located.length
        ? html`<p class="hint">点击地图上的 🚦 标记，即可把该档案路口加入当前干线；已加入的点会显示 ✅，可继续添加多个。</p><div id="archPickMap" data-live="archPickMap"></div>`
        : html`<p class="empty">路口档案中暂无可定位的已落点路口（需带经纬度坐标）。<br>请先在「路口档案」中为路口标注位置。</p>`
    }</div>`;
}

export const pickMark = (onLine: boolean): Markup =>
  html`<span class="pick-mark${onLine && ' on'}" aria-hidden="true">${onLine ? '✅' : '🚦'}</span>`;

/**
 * Built when a marker is made, and again with `onLine` true once its entry has been added, which
 * takes the button away.
 */
export function pickPopup(entry: ArchiveEntry, onLine: boolean): Markup {
  if (onLine)
    return html`<div class="pick-popup"><b>${nameOf(entry)}</b><p class="pick-facts">已在当前干线</p></div>`;
  // Here `stay` is true, so the dialog remains open for picking further junctions.
  return html`<div class="pick-popup"><b>${nameOf(entry)}</b><p class="pick-facts">${archTypeLabel(entry.plan?.type)} · ${cycleOf(entry)} · LOS ${qv.qvServiceLevel(entry)}</p>
    <button type="button" class="btn small main"${on('click', 'archivePickApply', entry.id, true, true)}>加入干线</button></div>`;
}
