/** The tab 干线优化 and the floating wizard: the elements that this folder's views and operations fill. */
import { on, value } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import './tab.css';

/**
 * The markup is built once, when the module loads, so it holds starting values only: a count of 0,
 * no active name and a hidden footer. Later updates find their elements by id, so an id can't be
 * renamed here alone. The search field passes its text on with every input event, not just when
 * the user leaves it.
 */
const sidebar = html`<aside class="config-sidebar panel column">
  <header>
    <h2 class="panel-title">干线清单</h2>
    <p class="hint">一条干线一条记录，点「详情」进入优化与相位配置</p>
  </header>
  <div class="ll-toolbar column-tools">
    <button type="button" class="btn small secondary"${on('click', 'addLine')}>+ 新建干线</button>
    <span class="hint">共 <span id="lineCount">0</span> 条干线</span>
  </div>
  <input type="search" id="cfgTreeSearch" placeholder="搜索干线 / 城市" aria-label="搜索干线 / 城市"${on('input', 'cfgTreeFilter', value)}>
  <div id="lineList" class="column-body rows"></div>
  <footer id="cfgSidebarFoot" class="config-sidebar-foot" hidden>
    <p class="current">当前干线：<b id="activeLineName"></b></p>
    <button type="button" class="btn small"${on('click', 'configShowDetail')}>详细配置</button>
    <button type="button" class="btn small"${on('click', 'switchTab', 'solution')}>去监控 →</button>
    <p class="hint" id="cloudSyncTip">云端同步：检查中…</p>
  </footer>
</aside>`;

/**
 * Each entry gives the mode, the label, the tooltip and whether the mode edits the line. The mode
 * is both the argument of `setMapMode` and the `data-mode` of its button, so the two can't drift
 * apart. Measuring changes nothing on the line and therefore goes without the class `qv-op-btn`.
 */
const MODES = [
  ['start', '起点', '选择起点', true],
  ['waypoint', '途径', '选择途径点', true],
  ['end', '终点', '选择终点', true],
  ['measure', '测距', '测距工具', false],
] as const;

/**
 * Adding a junction has a button of its own outside `MODES`, because it calls `qvAddPtMode` and
 * not `setMapMode`. At the start the loading card is in sight and the card for an empty map is
 * hidden. The labelled map begins as the pressed choice, in the class as well as in
 * `aria-pressed`; both have to change together.
 */
const mapView = html`<section id="cfgViewMap" class="panel column">
  <header class="map-toolbar">
    <p class="hint">双击地图添加一个路口，单击不会添加；点「＋ 路口」后可逐个双击落点；标记可拖动</p>
    <button type="button" id="addPtBtn" class="btn small quiet map-mode-btn qv-op-btn" title="添加路口：点击后在地图上双击选择路口位置"${on('click', 'qvAddPtMode')}>＋ 路口</button>
    ${MODES.map(
      ([mode, label, title, edits]) =>
        html`<button type="button" class="btn small quiet map-mode-btn${edits && ' qv-op-btn'}" data-mode="${mode}" title="${title}"${on('click', 'setMapMode', mode)}>${label}</button>`,
    )}
    <button type="button" id="trafficBtnConfig" class="btn small quiet" title="显示/隐藏实时路况图层"${on('click', 'toggleTrafficLayer', 'config')}>路况</button>
    <span class="segmented">
      <button type="button" class="active" aria-pressed="true" title="标准标注地图（含路名/地名标注）"${on('click', 'switchMapType', 'normal')}>标注</button>
      <button type="button" aria-pressed="false"${on('click', 'switchMapType', 'satellite')}>卫星</button>
    </span>
  </header>
  <div class="column-body bare">
    <div id="mapContainer"></div>
    <div id="cfgMapEmpty" class="map-card" hidden></div>
    <div id="mapPlaceholder" class="map-card">地图加载中...</div>
  </div>
</section>`;

/**
 * There are two ways out: the first button opens the configuration step through `openLineDetail`,
 * the second returns to the map through `configBackToMap`. The heading is only a start, since
 * view-switch.ts replaces its content with one that includes the line's name.
 */
const titleBar = html`<header class="cfg-detail-head">
  <button type="button" class="btn small quiet cfg-back-btn"${on('click', 'openLineDetail')}>← 上一步（配置）</button>
  <h2 id="cfgDetailTitle">步骤 2/2 · 计算确认</h2>
  <div class="cfg-detail-ops">
    <button type="button" class="btn small cfg-back-btn" title="返回干线地图，本次计算保留"${on('click', 'configBackToMap')}>← 返回地图</button>
    <button type="button" class="btn small secondary"${on('click', 'saveCurrentPlan', 1)}>保存方案</button>
  </div>
</header>`;

/**
 * Only the frame is fixed; `schematicBody` starts empty and is filled by its id. The two buttons
 * open dialogs and pass no line along, so their operations have to find out for themselves which
 * one is meant.
 */
const schematic = html`<section class="cfg-card cfg-schematic">
  <header class="schematic-header">
    <h3>干线线路示意图</h3>
    <p class="hint">两路口之间为上行 / 下行双线，间距与速度均可直接修改；点击路口节点进入相位配置</p>
    <button type="button" id="schHistoryBtn" class="btn small quiet" title="历史方案：每次修改或优化后自动留存的方案快照；可查看、勾选两条互相对比，或调出作为「优化前后对比」的基准。"${on('click', 'qvOpenHistory')}>📚 历史方案</button>
    <button type="button" id="schBaBtn" class="btn small quiet sch-ba-btn" title="优化前后对比：把现状人工方案（各路口独立配时）直接画进时距图，与绿波协调方案同尺度比较行程时间、停车次数与带宽，并可导出「优化前方案」作为基准。"${on('click', 'qvOpenBeforeAfter')}>⚖ 优化前后对比</button>
  </header>
  <div id="schematicBody" class="global-params"></div>
</section>`;

/**
 * No option is marked as selected, so the browser shows the first of the list until something sets
 * the field. The order of the lists below thus decides the initial choice.
 */
const options = (list: readonly (readonly [value: string, label: string])[]): Markup[] =>
  list.map(([key, label]) => html`<option value="${key}">${label}</option>`);

/** A number field of the card 优化参数 under its label. */
const number = (
  id: string,
  label: string,
  [min, max, initial]: readonly [number, number, number],
  change: Markup,
): Markup =>
  html`<label class="field param-group">${label}<input type="number" id="${id}" min="${min}" max="${max}" value="${initial}"${change}></label>`;

/**
 * The first entry is what the field shows at the start. The keys become the option values, so a
 * new direction needs a key that the readers of `selDirection` know.
 */
const DIRECTIONS = [
  ['two-way', '双向协调'],
  ['outbound', '仅上行（单向绿波）'],
  ['inbound', '仅下行（单向绿波）'],
] as const;
/**
 * The wizard has a list with the same keys and labels in wizard-steps.ts; a scheme added or
 * renamed here has to be changed there too, or the two fields will offer different choices.
 */
const SCHEMES = [
  ['auto', '自动检测（按路口勾选）'],
  ['single-side', '全部开启试算'],
  ['sync', '全部关闭'],
] as const;

/**
 * The triples are least, most and initial value: [5, 60, 15] gives a field from 5 to 60 that
 * starts at 15. These limits steer the arrows of the field, but a typed 500 still fires the change
 * event, so the operations can't rely on them. The slider reports while it is dragged, and its 50
 * agrees with the label 50:50. The switch, its text and the hidden cycle range all start as "off"
 * and must agree. The two range fields have no handler; the button beside them starts the search.
 */
const parameters = html`<section class="cfg-card cfg-params-card">
  <h3 class="panel-title">优化参数</h3>
  <div class="cfg-params">
    <div id="qvSchedBoxSol" class="param-group"></div>
    <label class="field param-group wide">协调方向<select id="selDirection"${on('change', 'onDirectionChange')}>${options(DIRECTIONS)}</select></label>
    <label class="field param-group wide"><span class="with-value">上下行权重<b id="weightLabel">50:50</b></span><input type="range" id="weightSlider" min="0" max="100" value="50"${on('input', 'onWeightChange')}></label>
    <label class="field param-group wide">相位方案<select id="selPhaseScheme"${on('change', 'onPhaseSchemeChange')}>${options(SCHEMES)}</select></label>
    ${number('minOverlapTime', '最小搭接(s)', [5, 60, 15], on('change', 'onMinOverlapChange'))}
    ${number('minBandWidth', '最小带宽(s)', [0, 60, 5], on('change', 'onMinBandChange', value))}
    ${number('cycleSingle', '公共周期(s)', [40, 300, 100], on('change', 'onCommonCycleChange', value))}
    <div class="field param-group"><span>周期统一</span><button type="button" class="btn"${on('click', 'unifyAllCycles')}>统一周期</button></div>
    <div class="param-group switch-row wide"><span id="adaptiveLabel">周期自适应</span><span id="adaptiveBtnTxt">已关闭</span>
      <button type="button" id="adaptiveBtn" class="switch" role="switch" aria-checked="false" aria-labelledby="adaptiveLabel"${on('click', 'toggleAdaptive')}></button></div>
    <div id="cycleGroup" class="field param-group wide" hidden><span id="cycleLabel">公共周期范围（自适应）</span>
      <div class="range"><input type="number" id="cycleMin" min="30" max="300" value="60" aria-label="最小周期"><span>–</span><input type="number" id="cycleMax" min="30" max="300" value="180" aria-label="最大周期">
      <button type="button" class="btn"${on('click', 'applyAdaptive')}>周期寻优</button></div></div>
  </div>
  <footer>
    <button type="button" class="btn main"${on('click', 'optimizeNow')}>最优计算</button>
    <button type="button" class="btn small text"${on('click', 'saveCurrentPlan', 1)}>保存方案</button>
    <button type="button" class="btn small text"${on('click', 'exportImage')}>导出时距图</button>
    <button type="button" class="btn small text"${on('click', 'switchTab', 'solution')}>看绿波带</button>
  </footer>
</section>`;

/**
 * result-panels.ts builds these ids from the prefix `cfg` and the id of the monitoring tab with a
 * capital: `solTable` becomes `cfgSolTable`. If one is renamed here, its panel stays empty without
 * an error, because a missing box is skipped. `cfgDiagram` is also the element by which that
 * module tells whether this tab is in sight, and `cfgTrial` is the one that `qvGotoConfigOptimize`
 * scrolls to.
 */
const trial = html`<section id="cfgTrial">
  <header class="cfg-detail-ops">
    <h3>方案试算</h3>
    <button type="button" class="btn small quiet"${on('click', 'optimizeNow')}>重新试算</button>
    <button type="button" class="btn small quiet" id="qvHcQuiz" title="上行、下行各发一辆头车沿绿波带行驶，直观验证是否一路绿灯"${on('click', 'qvHeadcarTest')}>🚗 模拟头车测验</button>
    <button type="button" class="btn small quiet"${on('click', 'saveCurrentPlan', 1)}>保存方案</button>
  </header>
  <div id="cfgSolSummary" class="brief"></div>
  <div class="trial-results">
    <section class="cfg-card trial-diagram">
      <header class="diagram-header"><h3>试算时距图</h3><span class="ai-badge" data-ai-badge>AI 打分 —</span></header>
      <button type="button" class="btn small qv-op-btn" id="qvHcFab"${on('click', 'qvHeadcarTest')}>🚗 模拟头车测试</button>
      <div class="diagram-scroll"><svg id="cfgDiagram" data-fit role="img" aria-label="试算时距图"></svg></div>
    </section>
    <section class="cfg-card trial-offsets"><h3>路口相位差与头车等待</h3><div id="cfgSolTable"></div></section>
    <section class="cfg-card trial-overlap"><h3>搭接相位试算（是否开启效果更好）</h3><div id="cfgSolOverlap" class="param-group"></div></section>
  </div>
</section>`;

/**
 * The map is in sight first. `configIsDetail` reads the `hidden` of `cfgViewDetail`, so that
 * attribute is the state of the view and not mere styling. Both views share one pane, and a switch
 * hides one and shows the other.
 */
export const arterialTab: Markup = html`${sidebar}
  <div class="cfg-pane">${mapView}
    <div id="cfgViewDetail" hidden>${titleBar}${parameters}${trial}${schematic}</div>
  </div>`;

/**
 * The static parts depict the first of five steps: "1/5", the first of five dots marked, and the
 * back button disabled. A further step needs another dot here and another entry in `stepBody`. The
 * title is a button inside the bar by which the wizard is dragged, so a press on it can mean
 * either folding or moving.
 */
export const arterialWizard: Markup = html`<div id="qvWiz" role="dialog" aria-labelledby="qvWizTitle" hidden>
  <header id="qvWizHd" title="按住标题栏可拖动位置">
    <i class="grip" aria-hidden="true">⠿</i>
    <button type="button" id="qvWizTitle" title="点击收起 / 展开（按住可拖动）"${on('click', 'qvWizTitleClick')}>配置向导 <i class="fold">▾</i></button>
    <span id="qvWizStep" class="tag">1/5</span>
    <button type="button" class="btn small quiet icon-only" title="关闭向导" aria-label="关闭向导"${on('click', 'qvWizClose')}>×</button>
  </header>
  <div id="qvWizDots" aria-hidden="true"><i class="cur"></i><i></i><i></i><i></i><i></i></div>
  <div id="qvWizBody"></div>
  <footer>
    <button type="button" class="btn" id="qvWizPrev" disabled${on('click', 'qvWizPrev')}>上一步</button>
    <button type="button" class="btn main" id="qvWizNext"${on('click', 'qvWizNext')}>下一步</button>
  </footer>
</div>`;
