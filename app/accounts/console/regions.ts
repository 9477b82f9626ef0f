/** The pane 区域地图管理: the province or city to which an account is held. A choice counts once it is saved. */
import { on, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { Region, UserAccount } from '../../core/model/accounts.ts';
import { CN_REGIONS } from '../../geo/regions.ts';
import { platform } from '../store.ts';
import { isSelf, onlyAdmins, roleTag } from './parts.ts';

/** What is chosen and not saved yet, by account. */
const __qvUmRegionPending = new Map<string, Region>();

/** The choices that have been used. The others hold only what is chosen: hundreds of accounts have thousands of options. */
const used = new Set<string>();

/**
 * Empty strings stand for no restriction. Spreading a region that is null or lacks a field over
 * this leaves two strings that can be compared directly.
 */
const NONE: Region = { province: '', city: '' };
const storedRegion = ({ region }: UserAccount): Region => ({ ...NONE, ...region });
/**
 * A pending choice wins over the stored region until it is saved or cleared.
 */
const regionOf = (user: UserAccount): Region => __qvUmRegionPending.get(user.id) ?? storedRegion(user);

/**
 * The narrowest name wins: the city if there is one, else the province, else 不限.
 */
const nameOf = ({ province, city }: Region): string => city || province || '不限';

function row(user: UserAccount): Markup {
  const { id, username, role } = user;
  const name = html`<td class="name" title="${username}">${username}</td><td>${roleTag(user)}</td>`;
  if (role === 'admin')
    return html`<tr data-key="${id}">${name}<td class="none">全部区域</td><td class="none">全部区域</td><td></td></tr>`;
  const stored = storedRegion(user);
  const { province, city } = regionOf(user);
  // The cities follow the province shown in the row, pending or stored. Without a province, or
  // with one that isn't in CN_REGIONS, the list is empty and 不限 is what remains.
  const cities = CN_REGIONS.find(([known]) => known === province)?.[1] ?? [];
  // Compared by value, so going back to the stored province and city removes the 未保存 mark although
  // the pending entry is still there.
  const [newProvince, newCity] = [province !== stored.province, city !== stored.city];
  const choice = (
    op: 'qvUmRegionProv' | 'qvUmUserRegion',
    label: string,
    names: readonly string[],
    chosen: string,
    isNew: boolean,
  ) => {
    // The operation is part of the key, so the province and city lists of one account are filled
    // separately. `prepareChoice` reads the same key back from `data-choice`.
    const key = `${op} ${id}`;
    // Until it is used, a list has at most the chosen option beside 不限, which is enough to show
    // the current value.
    const options = used.has(key) ? names : names.filter((option) => option === chosen);
    return html`<td><select class="flat${isNew && ' changed'}${!chosen && ' none'}" data-choice="${key}" aria-label="${username} ${label}"${on('change', op, id, value)}><option value="">不限</option>${options.map(
      (option) => html`<option value="${option}"${flag('selected', option === chosen)}>${option}</option>`,
    )}</select></td>`;
  };
  return html`<tr data-key="${id}">${name}${choice(
    'qvUmRegionProv',
    '允许区域（省）',
    CN_REGIONS.map(([known]) => known),
    province,
    newProvince,
  )}${choice('qvUmUserRegion', '允许区域（地市）', cities, city, newCity)}
    <td class="um-ops"><button type="button" class="text-btn save"${on('click', 'qvUmRegionSave', id)}>保存</button>${
      (province || city) &&
      html`<button type="button" class="text-btn danger"${on('click', 'qvUmRegionClear', id)}>清除</button>`
    }${(newProvince || newCity) && html`<span class="tag todo">未保存</span>`}</td></tr>`;
}

const HEADS = ['账号', '角色', '允许区域（省）', '允许区域（地市）', '操作'];

/** Keeps a choice for an account that exists, and shows it. */
function choose(id: string, next: (now: Region) => Region): void {
  const user = onlyAdmins() && qv.qvUserById(id);
  if (!user) return;
  // `next` starts from the region on show, so choosing a city keeps a province that is still
  // pending.
  __qvUmRegionPending.set(id, next(regionOf(user)));
  qv.qvUmRenderRegion();
}

function store(user: UserAccount, region: Region | null): void {
  user.region = region;
  // Dropped before the redraw; otherwise the row would go on showing the pending choice instead of
  // what was just stored.
  __qvUmRegionPending.delete(user.id);
  qv.savePlatform();
  qv.qvUmRenderRegion();
}

const operations = {
  qvUmRenderRegion(): void {
    if (!qv.qvIsAdmin()) return;
    put(
      byId('umPaneRegion'),
      html`<section class="panel column"><header><h3 class="section-title">区域地图管理</h3>
          <p class="hint">按用户限定可配置的省/地市：选择后点「保存」生效，该用户登录时地图自动定位到该地市，城市选择器仅能选择该区域（管理员不受限）。</p></header>
        <div class="column-body um-table"><table class="table sticky um-rows um-regions"><thead><tr>${HEADS.map((head) => html`<th>${head}</th>`)}</tr></thead><tbody>${platform().users.map(row)}</tbody></table></div></section>`,
    );
  },

  qvUmRegionProv(id: string, province: string): void {
    // A city belongs to its province, so a new province starts without one.
    choose(id, () => ({ province, city: '' }));
  },

  qvUmUserRegion(id: string, city: string): void {
    choose(id, ({ province }) => ({ province, city }));
  },

  qvUmRegionSave(id: string): void {
    const user = onlyAdmins() && qv.qvUserById(id);
    const region = __qvUmRegionPending.get(id);
    // Without a pending choice there is nothing to save, and the button does nothing.
    if (!user || !region) return;
    const isSet = !!(region.province || region.city);
    // Choosing 不限 for both is stored as null, the same value that clearing writes; `storedRegion`
    // turns it back into empty strings.
    store(user, isSet ? region : null);
    qv.qvAudit('区域', '设置区域', `账号「${user.username}」限定为：${nameOf(region)}`);
    // Applied at once for the signed-in account alone, and after `store`, so that the new region
    // is already in place.
    if (isSelf(user)) qv.qvUmApplyRegion();
    const own = isSet ? `区域已保存并生效：${nameOf(region)}` : '区域已保存：不限';
    qv.showToast(isSelf(user) ? own : `已保存 ${user.username} 的区域限定：${nameOf(region)}`);
  },

  qvUmRegionClear(id: string): void {
    const user = onlyAdmins() && qv.qvUserById(id);
    if (!user) return;
    // This drops a pending choice along with the stored region. The button also shows for a region
    // that was chosen but never saved.
    store(user, null);
    qv.qvAudit('区域', '清除区域', `账号「${user.username}」的区域限定已清除（不限）`);
    if (isSelf(user)) qv.qvUmApplyRegion();
  },
};
type RegionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RegionOperations {}
}

/** Before the browser opens the list. */
function prepareChoice({ target }: Event): void {
  const key = target instanceof HTMLSelectElement && target.dataset.choice;
  if (!key || used.has(key)) return;
  // Marked before the redraw, which then writes the full list. The key is never taken out again,
  // so later redraws keep the options and later events return early.
  used.add(key);
  qv.qvUmRenderRegion();
}

export function install(): void {
  define(operations);
  expose('__qvUmRegionPending', () => __qvUmRegionPending);
  // Listening on the document covers rows that are drawn later. Pointer and keyboard both lead
  // here, and the second event of a click finds the key already used.
  for (const type of ['pointerdown', 'focusin']) document.addEventListener(type, prepareChoice);
}
