/**
 * The building blocks of the page, to be looked at together in both themes: open /blocks.html. Each is written
 * here as a view would write it; their classes are explained at the head of the style sheets.
 */
import './styles/index.ts';
import './shell/dialogs.css';
import './shell/org-tree.css';
import './blocks-page.css';
import { listen, on, value } from './core/kit/events.ts';
import { flag, html, type Markup, put } from './core/kit/markup.ts';
import { define, qv } from './core/kit/registry.ts';
import * as phaseBar from './core/phases/phase-bar.ts';
import { runReady } from './core/work/page.ts';
import * as dialogs from './shell/dialogs.ts';
import * as tree from './shell/org-tree.ts';
import * as overlays from './shell/overlays.ts';
import * as theme from './shell/theme.ts';
import * as tooltips from './shell/tooltips.ts';

/**
 * A block called without a note puts undefined into the template, so this relies on html leaving
 * such a value out, just as the pager relies on it for false.
 */
const block = (title: string, body: Markup, note?: string): Markup =>
  html`<section class="panel"><header class="panel-head"><h2 class="section-title">${title}</h2>${note && html`<span class="hint">${note}</span>`}</header>${body}</section>`;

/**
 * Row caption, class added to btn, and button text. The outlined button is btn on its own, hence
 * its empty class.
 */
const BUTTONS = [
  ['主要', 'main', '计算'],
  ['次要', 'secondary', '保存'],
  ['描边', '', '返回'],
  ['普通', 'quiet', '重算'],
  ['文字', 'text', '详情'],
  ['危险', 'danger', '删除'],
] as const;

/**
 * Every row must come to five children, the caption and four states, or the cells after it shift;
 * the empty first span stands above the captions. Disabled is a real attribute, whereas busy is
 * only a class, so a busy button can still be focused and pressed.
 */
const buttons = html`<div class="samples five">
  <span></span><span>默认</span><span>小号</span><span>停用</span><span>忙</span>
  ${BUTTONS.map(
    ([kind, cls, label]) => html`<span>${kind}</span>
      <button type="button" class="btn ${cls}">${label}</button>
      <button type="button" class="btn small ${cls}">${label}</button>
      <button type="button" class="btn ${cls}" disabled>${label}</button>
      <button type="button" class="btn busy ${cls}">${label}</button>`,
  )}
</div>
<p class="hint">悬停、按下与焦点请直接操作查看；每个面板只有一个主要按钮</p>`;

const PERIODS = html`<option>平峰</option><option>早高峰</option><option>晚高峰</option>`;
/**
 * Empty spans keep each row at five cells where a state has no sample: HTML knows no readonly for
 * a select. The error look hangs on aria-invalid, which is set by hand together with its message:
 * 320 lies outside 40–300, but nothing here checks that.
 */
const fields = html`<div class="samples five">
  <span></span><span>默认</span><span>错误</span><span>停用</span><span>只读</span>
  <span>文本</span><input value="100"><input value="320" aria-invalid="true"><input value="100" disabled><input value="100" readonly>
  <span>下拉</span><select>${PERIODS}</select><select aria-invalid="true">${PERIODS}</select><select disabled>${PERIODS}</select><span></span>
  <span>搜索</span><input type="search" placeholder="搜索"><input type="search" value="长"><input type="search" placeholder="搜索" disabled><span></span>
</div>
<div class="pair">
  <label class="field">公共周期(s)<input type="number" value="320" aria-invalid="true"><span class="error">须在 40–300 之间</span></label>
  <label class="field">设计速度<span class="with-unit"><input type="number" value="50"><i>km/h</i></span><span class="hint">单位写在标签或字段里</span></label>
</div>`;

/**
 * The label is part of the name, so each radio button forms a group of its own. With a shared name
 * the browser would keep only one of them checked, and the samples for chosen and disabled are
 * both checked.
 */
const tick = (kind: 'checkbox' | 'radio', label: string, on: boolean, off = false): Markup =>
  html`<label class="check"><input type="${kind}" name="${kind}-${label}"${flag('checked', on)}${flag('disabled', off)}>${label}</label>`;
/**
 * Four cells to a row again. A switch comes in two forms: a button, whose state is the text "true"
 * or "false" in aria-checked, and a checkbox, which the browser toggles by itself. String()
 * matters for the first, because a switch that is off must say "false" and not lose the value.
 */
const choices = html`<div class="samples four">
  <span>勾选</span>${tick('checkbox', '未选', false)}${tick('checkbox', '已选', true)}${tick('checkbox', '停用', true, true)}
  <span>单选</span>${tick('radio', '未选', false)}${tick('radio', '已选', true)}${tick('radio', '停用', true, true)}
  <span>开关</span>
  ${[false, true].map((is) => html`<button type="button" class="switch" role="switch" aria-checked="${String(is)}" aria-label="${is ? '开' : '关'}"></button>`)}
  <button type="button" class="switch" role="switch" aria-checked="true" aria-label="停用" disabled></button>
  <span></span>${[false, true].map((is) => html`<label class="check"><input type="checkbox" class="switch"${flag('checked', is)}>${is ? '勾选框 · 开' : '勾选框 · 关'}</label>`)}<span></span>
  <span>滑块</span><input type="range" value="50" aria-label="上下行权重"><b>50:50</b><input type="range" value="40" aria-label="停用" disabled>
</div>
<div class="row">
  <span class="segmented"><button type="button" class="on">干线评价</button><button type="button">单点评价</button></span>
  <span class="segmented"><button type="button" class="on">延误</button><button type="button">流量</button><button type="button">停车次数</button></span>
</div>`;

/**
 * The last entry is the class of the row, not a cell. Row 4 shows the error state: its cycle of
 * 95s differs from the 100s of the others, so its offset is markup with a message instead of a
 * time.
 */
const ROWS = [
  [1, '滨江路口', '100s', '0s', '25.4', '详情', ''],
  [2, '江城路口', '100s', '91s', '28.1', '详情', ''],
  [3, '文昌路口', '100s', '50s', '31.6', '详情', 'on'],
  [4, '书院路口', '95s', html`<b>周期不一致</b>`, '—', '修正', 'bad'],
  [5, '人民路口', '100s', '0s', '38.2', '详情', ''],
] as const;
const rows = html`<table class="table">
  <thead><tr><th>#</th><th>路口</th><th class="num">周期</th><th class="num">相位差</th><th class="num">延误(s)</th><th class="ops">操作</th></tr></thead>
  <tbody>${ROWS.map(
    ([no, name, cycle, offset, delay, action, state]) =>
      html`<tr class="${state}"><td>${no}</td><td class="name">${name}</td><td class="num">${cycle}</td><td class="num">${offset}</td><td class="num">${delay}</td><td class="ops"><button type="button" class="text-btn">${action}</button></td></tr>`,
  )}</tbody>
</table>`;

/**
 * Written out to suit the pager's text: 36 entries at 10 a page make 4 pages, the last with 6.
 * Change these numbers together.
 */
const PAGES = [1, 2, 3, 4];
/**
 * Page 1 is the current one, which is why the button for the previous page is disabled. For the
 * other pages the condition gives false, which must not show up in the tag.
 */
const pager = html`<div class="pager"><span>共 36 条</span>
  <button type="button" class="btn small quiet" disabled>上一页</button>
  ${PAGES.map((n) => html`<button type="button" class="btn small quiet"${n === 1 && html` aria-current="page"`}>${n}</button>`)}
  <button type="button" class="btn small quiet">下一页</button>
  <select class="small" aria-label="每页条数"><option>10 条/页</option><option>20 条/页</option></select></div>`;
/**
 * Steps that are over carry the class done, the present one aria-current, and those to come carry
 * nothing.
 */
const steps = html`<ol class="steps"><li class="done">选择干线</li><li class="done">添加路口</li><li aria-current="step">走向与速度</li><li>相位</li><li>试算</li></ol>`;

/**
 * A leaf on the third level. Callers spread the result and add a tag, a selection or buttons to
 * it.
 */
const item = (key: string, label: string, num: number): tree.OrgTreeNode => ({
  key,
  cls: 'at-l3',
  ico: tree.ORG_ICO_LINE,
  label,
  num,
});
/**
 * The list is flat: the depth of a node comes from its cls, and its place from the order here. The
 * three upper nodes count 3 because three leaves follow. Each leaf shows another state: with a
 * tag, selected with its own buttons, and plain.
 */
const NODES: tree.OrgTreeNode[] = [
  { key: 'root', cls: 'at-root', ico: tree.ARCH_ICO_ROOT, label: '主控中心', num: 3 },
  { key: 'p:', cls: 'at-l1', ico: tree.ARCH_ICO_PROV, label: '江澜省', num: 3 },
  { key: 'c:', cls: 'at-l2', ico: tree.ARCH_ICO_CITY, label: '澄岚市', num: 3 },
  { ...item('a', '滨江大道', 14), tag: '已优化', tagCls: 'ok' },
  {
    ...item('b', '解放路', 8),
    on: true,
    ops: html`<button type="button">详情</button><button type="button">编辑</button><button type="button" class="danger" aria-label="删除">×</button>`,
  },
  item('c', '学苑路', 9),
];

/**
 * A function, not a constant like the other samples, so that qv.orgRenderNode is looked up only
 * while the page is put together, after the install loop below. A constant would call it as the
 * module loads, before any part is installed.
 */
const column = () => html`<section class="panel column">
  <header><h2 class="panel-title">栏目与树</h2><span class="hint">3</span></header>
  <input type="search" placeholder="搜索干线 / 城市">
  <div class="column-body rows">${qv.orgRenderNode(null, NODES, {}, '')}</div>
  <footer><button type="button" class="btn small">详细配置</button><button type="button" class="btn small">去监控 →</button></footer>
</section>`;

/**
 * Four states of a key figure: two values with unit and colour swatch, a dash where there is no
 * value, and one still loading.
 */
const figures = html`<div class="figures">
  <div><b>34 <small>s</small></b><span><i class="swatch up"></i>上行带宽</span></div>
  <div><b>36 <small>s</small></b><span><i class="swatch down"></i>下行带宽</span></div>
  <div><b>—</b><span>平均延误</span></div>
  <div><b><i class="loading"></i></b><span>停车次数</span></div>
</div>`;

/**
 * The drawing takes its strokes from currentColor and so follows the text colour in either theme.
 * It is hidden from screen readers, as the text beneath says what matters.
 */
const empty = html`<div class="empty">
  <svg viewBox="0 0 32 32" fill="none" stroke="currentColor" stroke-width="1.5" stroke-linecap="round" aria-hidden="true"><circle cx="6" cy="25" r="3.5"/><circle cx="26" cy="7" r="3.5"/><path d="M11 24c8-1 1-14 10-15.5" stroke-dasharray="3 4"/></svg>
  <b>这条干线还没有路口</b><span>双击地图添加路口，或先点「＋ 路口」</span>
  <button type="button" class="btn small secondary">＋ 路口</button>
</div>`;

/**
 * Tags are spans because they can't be clicked, chips are buttons. The chip with a remove button
 * has to be a span after all, since HTML allows no button inside a button.
 */
const marks = html`<div class="row">
  <span class="tag ok">已优化</span><span class="tag warn">一般</span><span class="tag todo">需配时</span><span class="tag bad">较差</span><span class="tag">只读</span>
  <span class="hint">状态标签不可点</span>
</div>
<div class="row">
  <button type="button" class="chip">默认</button><button type="button" class="chip on">选中</button><button type="button" class="chip" disabled>停用</button>
  <span class="chip">2026-03-18<button type="button" aria-label="移除">×</button></span>
</div>`;

const BANNERS = [
  ['warn', '干线同步配时：周期 100s，相位差 50s', '采用干线配时'],
  ['bad', '总流量比 Y ≥ 1，须人工指定周期', '按建议填充'],
  ['info', '游客模式仅可浏览，配置与试算需登录', '立即登录'],
] as const;
/**
 * The 42 stands twice, as text for the eye and in aria-valuenow for screen readers, and both must
 * be changed together.
 */
const banners = html`${BANNERS.map(
  ([kind, text, action]) =>
    html`<div class="banner ${kind}"><span>${text}</span><button type="button" class="text-btn">${action}</button></div>`,
)}
<div><p class="progress-head"><span>识别视频 3 / 8</span><b>42%</b></p><div class="progress" role="progressbar" aria-label="识别视频" aria-valuenow="42"><div class="part"></div></div></div>
<div class="row"><span class="spinner"></span>查询中…</div>`;

/**
 * In each phase time is the sum of green, yellow and red, as in 43 + 3 + 2 = 48. The four times,
 * 48 + 16 + 24 + 12, fill a cycle of 100. Keep both sums when changing a number.
 */
const PHASES = [
  { k: 'ns_str', name: '南北直行', time: 48, green: 43, yellow: 3, red: 2 },
  { k: 'ns_left', name: '南北左转', time: 16, green: 11, yellow: 3, red: 2 },
  { k: 'ew_str', name: '东西直行', time: 24, green: 19, yellow: 3, red: 2 },
  { k: 'ew_left', name: '东西左转', time: 12, green: 7, yellow: 3, red: 2 },
];

/**
 * Class suffix, name and range, from best to worst. The ranges are mere text; nothing here grades
 * by them.
 */
const GRADES = [
  ['excellent', '优秀', '80–100%'],
  ['good', '良好', '50–80%'],
  ['fair', '一般', '20–50%'],
  ['poor', '较差', '10–20%'],
  ['bad', '差', '0–10%'],
] as const;
const BADGES = [
  ['', '起'],
  ['', '干'],
  ['end', '终'],
  ['spot', '单'],
] as const;
/**
 * GRADES is read twice, for the legend with ranges and for the tags without. The last lamp has no
 * colour class and so shows the bare lamp.
 */
const onMaps = html`<ol class="grades">${GRADES.map(([level, name, range]) => html`<li class="grade-${level}">${name} <small>${range}</small></li>`)}</ol>
<div class="row">${GRADES.map(([level, name]) => html`<span class="tag grade-${level}">${name}</span>`)}</div>
<div class="row">${BADGES.map(([kind, sign]) => html`<span class="map-badge ${kind}">${sign}</span>`)}
  ${['green', 'yellow', 'red', ''].map((light) => html`<i class="lamp ${light}"></i>`)}<span class="map-label">解放路</span></div>`;

/**
 * Class, sample and use. The sizes and weights are plain text, so they have to be kept in step
 * with the style sheets by hand. Body text needs no class.
 */
const TEXTS = [
  ['title', '绿波线路监控 100', '页标题、关键数字 20 / 700'],
  ['panel-title', '待优化提醒', '面板标题 17 / 700'],
  ['section-title', '解放路 试算时距图', '小节、名称、页签 14 / 700'],
  ['', '上行带宽 34s，下行 36s', '正文、表格、控件 13 / 400'],
  ['hint', '干线绿波 · 带宽占比 35%', '说明、标签 12 / 400'],
] as const;
const texts = html`<div class="texts">${TEXTS.map(([cls, sample, use]) => html`<span class="${cls}">${sample}</span><span class="hint">${use}</span>`)}</div>`;

/**
 * Names of CSS custom properties without their two dashes: 'ink-2' is shown through var(--ink-2).
 * A name that no style sheet defines raises no error, its swatch merely stays without a
 * background.
 */
const ROLES = [
  'page',
  'panel',
  'sunk',
  'float',
  'line',
  'edge',
  'ink',
  'ink-2',
  'ink-3',
  'brand',
  'brand-text',
  'tint',
  'ok',
  'warn',
  'todo',
  'bad',
  'up',
  'down',
  'lamp-green',
  'lamp-yellow',
  'lamp-red',
  'spot',
  'grade-1',
  'grade-2',
  'grade-3',
  'grade-4',
  'grade-5',
];
/**
 * The browser resolves var() itself, so the swatches follow a change of theme without being drawn
 * again.
 */
const colours = html`<div class="colours">${ROLES.map((role) => html`<span><i style="background:var(--${role})"></i>${role}</span>`)}</div>`;

const dialogBody = html`<label class="field">方案名称<input value="解放路 · 方案3"></label>
  <div class="dialog-foot"><button type="button" class="btn">取消</button><button type="button" class="btn main">确定并保存</button></div>`;

// Must come before put: its template calls qv.orgRenderNode, through column(), and
// qv.renderPhaseBar at once.
for (const part of [dialogs, overlays, tooltips, theme, tree, phaseBar]) part.install();
// The name has to match the data-click of the button in the page's head.
define({ showSampleDialog: () => qv.qvModal('sampleDialog', '保存绿波方案', dialogBody) });
// The whole template is evaluated before put is entered, so an error in one sample leaves the page
// empty. Each inner div of main gathers the blocks of one group.
put(
  document.body,
  html`<header class="blocks-head"><h1 class="panel-title">界面积木</h1>
    <button type="button" class="btn small" data-click="showSampleDialog">打开对话框</button>
    <select id="themeSelect" class="small" aria-label="界面皮肤"${on('change', 'setTheme', value)}><option value="light">浅色系</option><option value="dark">深色系</option></select></header>
  <main class="blocks">
    <div>${block('按钮', buttons)}${block('输入与下拉', fields)}${block('选择', choices)}${block('步骤', steps)}</div>
    <div>${block('表格', html`${rows}${pager}`, '默认 · 悬停 · 选中 · 错误')}${column()}${block('空状态', empty)}${block('文字', texts)}</div>
    <div>${block('关键数字', figures)}${block('相位条', qv.renderPhaseBar(PHASES, { h: 50, arrow: 24 }), '提示：指针停在相位上')}${block('地图上的标记', onMaps)}${block('标签与提示片', marks)}${block('横幅与进度', banners)}${block('颜色', colours, '含义色在两套界面中相同')}</div>
  </main>`,
);
listen();
// Comes last, when the body is filled, so that whatever runs now finds the elements of the page,
// such as themeSelect.
runReady();
