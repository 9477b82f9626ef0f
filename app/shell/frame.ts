/** The page's frame: header, the eight tabs, the dock and the parts that float over them. */
import { on, value } from '../core/kit/events.ts';
import { html, type Markup, nothing } from '../core/kit/markup.ts';
import { settings } from '../core/kit/settings.ts';
import { QV_TABS } from '../core/model/accounts.ts';
import { icon } from './icons.ts';

/** Keys and names of the tabs, in the order of the page. A tab that is withdrawn gives way to the first one left. */
const TABS = [...QV_TABS, ['videoanalysis', '视频分析'], ['usermgmt', '用户管理']] as const;
/**
 * Union of the tab keys; it types `content` in `mountFrame`, so whoever mounts the page has to
 * hand over markup for each tab.
 */
type TabKey = (typeof TABS)[number][0];
/**
 * Both the dock button and the section with this key are drawn with `active`, so the two agree
 * before `switchTab` has ever run.
 */
const START: TabKey = 'monitor';

/**
 * Built once, when the module loads. The city label and the user bar start empty and are found by
 * their ids later, so those ids must stay.
 */
const header = html`<header class="app-header">
  <img src="./icon.svg" width="28" height="28" alt=""><b class="brand">Quilvane</b>
  <button type="button" id="cityPickBtn" class="btn"${on('click', 'openHeaderCityPicker')}>${icon('place', 16)}<span id="cityPickLabel"></span><i class="caret">▾</i></button>
  <div class="header-tools">
    <button type="button" class="btn quiet qv-op-btn"${on('click', 'importConfig')}>打开文件</button>
    <button type="button" class="btn quiet"${on('click', 'exportConfig')}>导出配置</button>
    <button type="button" class="btn quiet"${on('click', 'exportImage')}>导出时距图</button>
    <select id="themeSelect" title="选择界面皮肤" aria-label="选择界面皮肤"${on('change', 'setTheme', value)}>
      <option value="light">🌞 浅色系</option><option value="dark">🌙 深色系</option>
    </select>
  </div>
  <div id="qvUserBar" class="qv-userbar"></div>
</header>`;

/**
 * The key does triple work: argument of `switchTab`, `data-tab`, and name of the icon. A new tab
 * therefore needs an icon under its own key.
 */
const dockTab = (key: TabKey, label: string): Markup =>
  html`<button type="button" class="tab-btn${key === START && ' active'}" data-tab="${key}"${on('click', 'switchTab', key)}>${icon(key)}${label}</button>`;

/**
 * Read once at load, so a later change of the setting doesn't reach the dock. Without an address
 * the falsy value itself goes into the template of the dock.
 */
const download =
  settings.clientDownload &&
  html`<a class="tab-btn" href="${settings.clientDownload}" target="_blank" rel="noopener noreferrer">${icon('download')}客户端</a>`;

/**
 * `slice(0, -1)` leaves out the last of `TABS`, because user management has its own button below,
 * after the rule and `hidden` at first. That entry must stay last: a tab added behind it would be
 * missing here, and user management would appear twice, once in plain sight.
 */
const dock = html`<nav class="tab-bar" aria-label="页面">
  ${TABS.slice(0, -1).map(([key, label]) => dockTab(key, label))}<hr>
  <button type="button" class="tab-btn" id="qvHelpBtn" title="帮助：用户手册与版本信息"${on('click', 'qvOpenHelp')}>${icon('help')}帮助</button>${download}
  <button type="button" class="tab-btn" data-tab="usermgmt" title="用户管理：组织 / 权限 / 区域地图（仅管理员）" hidden${on('click', 'switchTab', 'usermgmt')}>${icon('usermgmt')}用户管理</button>
</nav>`;

/**
 * The round button and the "×" both run `toggleChat`, and Enter in the field does the same as the
 * send button. The panel starts `hidden`.
 */
const chat = html`<button type="button" id="chatToggle" title="AI 配置助手" aria-label="AI 配置助手"${on('click', 'toggleChat')}>${icon('chat', 22)}</button>
<section id="chatPanel" aria-label="AI 配置助手" hidden>
  <header><h2>AI 配置助手</h2><span id="chatLine" class="hint clamp"></span><button type="button" class="close-btn" aria-label="关闭" data-escape${on('click', 'toggleChat')}>×</button></header>
  <div id="chatMessages" aria-live="polite"></div>
  <div class="chat-quick param-group">
    <button type="button" class="chip"${on('click', 'loadExample')}>加载示例</button>
    <button type="button" class="chip"${on('click', 'addIntersection')}>+路口</button>
    <button type="button" class="chip"${on('click', 'removeIntersection')}>-路口</button>
    <button type="button" class="chip"${on('click', 'toggleDirection')}>切换方向</button>
    <button type="button" class="chip"${on('click', 'adjustSpeed', 5)}>加速+5</button>
    <button type="button" class="chip"${on('click', 'adjustSpeed', -5)}>减速-5</button>
    <button type="button" class="chip"${on('click', 'resetAll')}>重置</button>
  </div>
  <div class="chat-input param-group">
    <input type="text" id="chatInput" placeholder="输入参数，如：5个路口、速度45、周期120、绿灯30..." aria-label="配置指令"${on('enterkey', 'sendMessage')}>
    <button type="button" class="btn main"${on('click', 'sendMessage')}>发送</button>
  </div>
</section>`;

/**
 * The text has a span of its own, so that setting it leaves the two icons in place.
 */
const message = html`<div id="toast" role="status" hidden>${icon('done')}${icon('alarm')}<span id="toastMsg"></span></div>`;

/** `content` holds what stands in each tab, `floating` what subsystems hang over the page. */
export function mountFrame(content: Record<TabKey, Markup>, floating: Markup = nothing): void {
  // All sections are in the page from the start, that of user management too, though its button is
  // hidden; only the class `active` sets one apart.
  const sections = TABS.map(
    ([key, label]) =>
      html`<section id="tab-${key}" class="tab-content${key === START && ' active'}" aria-label="${label}">${content[key]}</section>`,
  );
  const page = html`<div class="app">${header}${sections}</div>${dock}${floating}${chat}${message}`;
  // Goes in front of what the body already holds and leaves those nodes untouched. Meant to run
  // once: a second call would double every id.
  document.body.insertAdjacentHTML('afterbegin', page.text);
}
