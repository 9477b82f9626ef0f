/** The tab 用户管理: the administrators' console, a column of panes beside the one that is open. */
import './console/console.css';
import { on } from '../core/kit/events.ts';
import { flag, html, type Markup } from '../core/kit/markup.ts';

/** Key, sign, name and container of each pane, in their order. */
export const PANES = [
  ['users', '👥', '用户管理', 'umPaneUsers'],
  ['org', '🏢', '组织管理', 'umPaneOrg'],
  ['perm', '🛡️', '权限管理', 'umPanePerm'],
  ['region', '🗺️', '区域地图管理', 'umPaneRegion'],
  ['audit', '📋', '操作日志', 'umPaneAudit'],
  ['data', '🗄️', '数据中心', 'umPaneData'],
] as const;

const entry = ([key, sign, label]: (typeof PANES)[number]): Markup =>
  html`<button type="button" data-um="${key}"${key === 'users' && html` class="active"`}${on('click', 'qvUmNav', key)}><i>${sign}</i>${label}</button>`;

export const accountsTab: Markup = html`<div class="um">
  <aside class="panel column um-nav">
    <header><h2 class="panel-title">管理控制台</h2></header>
    <nav class="column-body rows" aria-label="管理控制台">${PANES.map(entry)}</nav>
    <p class="hint">本页连同账号、组织、权限、区域配置与操作日志<b>仅管理员可见</b>。普通账号看不到入口，程序也拒绝其操作；直接访问数据服务的其他程序不受此限。所有配置保存在云端，访问者共用同一套账号库，修改后自动同步。干线、方案档案与点位台账也按账号存于云端，「数据中心」可按账号查看全体用户的数据。</p>
  </aside>
  <div class="um-main">
    <div class="panel um-cloud"><div id="qvCloudBar"></div></div>
    ${PANES.map(([key, , , id]) => html`<div id="${id}" class="um-pane"${flag('hidden', key !== 'users')}></div>`)}
  </div>
</div>`;
