/** The tab 单点优化: the home view with tree, map and list, and the design view. Their operations fill the elements. */
import { USUAL_TIMING } from '../core/junction/design.ts';
import { checked, choice, on, value } from '../core/kit/events.ts';
import { flag, html, type Markup } from '../core/kit/markup.ts';
import { icon } from '../shell/icons.ts';
import { designResults } from './tab-results.ts';
import './tab.css';

/**
 * This view starts visible and the design view starts hidden, so the tab opens here. The tree, map
 * and list are empty containers that are found by id. The search reacts to `input`, hence at each
 * key, unlike the toolbar's text fields, which wait for `change`. The bar under the map stays
 * hidden until a place is being picked.
 */
const home = html`<div id="spotHome">
  <header class="panel spot-home-head">
    <h2 class="panel-title">单点路口优化</h2>
    <p class="hint">点击右侧「优化」进入单点配时；点击地图标记可定位路口</p>
    <button type="button" class="btn"${on('click', 'qvSimOpen')}>在线模拟</button>
    <button type="button" class="btn qv-op-btn"${on('click', 'archiveGotoNew')}>＋ 新建路口档案</button>
    <button type="button" class="btn main qv-op-btn"${on('click', 'spotHomeNew')}>＋ 新建单点路口</button>
  </header>
  <aside class="panel column spot-home-tree">
    <header><span id="spotTreeIco"></span><h3 class="panel-title">单点路口</h3><span id="spotTreeCnt" class="hint"></span></header>
    <input type="search" id="spotTreeSearch" placeholder="搜索路口 / 城市" aria-label="搜索路口 / 城市"${on('input', 'spotTreeFilter', value)}>
    <div id="spotTree" class="column-body rows"></div>
  </aside>
  <section class="panel column">
    <header><h3 class="section-title">已建立路网（单点路口分布）</h3><span id="spotHomeMapStat" class="hint"></span></header>
    <div id="spotHomeMap" class="column-body bare"></div>
    <footer id="spotPickBar" hidden>
      <span>拖动地图上的标记到路口实际位置，再点「确定」创建路口</span>
      <button type="button" class="btn small main"${on('click', 'spotPickConfirm')}>✓ 确定</button>
      <button type="button" class="btn small" data-escape${on('click', 'spotPickCancel')}>取消</button>
    </footer>
  </section>
  <section class="panel column">
    <header class="ruled"><h3 class="section-title">已建立单点路口（<span id="spotHomeCount">0</span>）</h3><span class="hint">GPS 坐标 · 子区 / 方案数</span></header>
    <div id="spotHomeList" class="column-body"></div>
  </section>
</div>`;

/**
 * Passes no value: `onSpotParamChange` reads the whole toolbar back by id and then reports the
 * edit. Since `change` fires when an entry is finished, that handler may also take the number
 * field that still has the focus.
 */
const CHANGE = on('change', 'onSpotParamChange');

/** A labelled control of the toolbar. `size` sets its share of the row. */
const control = (label: Markup | string, size: string, field: Markup): Markup =>
  html`<label class="field spot-ctrl ${size}"><span>${label}</span>${field}</label>`;

/**
 * Has no initial value; the text is written in later through the id.
 */
const text = (id: string, placeholder: string, title: string, change: Markup): Markup =>
  html`<input type="text" id="${id}" placeholder="${placeholder}" title="${title}"${change}>`;

/**
 * Keys are written as attribute text, so a number such as -0.3 becomes "-0.3" and is matched as a
 * string when the toolbar is filled. Setting a value that has no option leaves the select blank,
 * so a new value in the model needs an entry in the choices too.
 */
const select = (
  id: string,
  choices: readonly (readonly [value: string | number, label: string])[],
  change: Markup = CHANGE,
): Markup =>
  html`<select id="${id}"${change}>${choices.map(([key, label]) => html`<option value="${key}">${label}</option>`)}</select>`;

/**
 * Browsers count steps from the minimum, so a usual value should lie on that grid. For the
 * saturation flow, 800 + 15 × 50 = 1550 does; for the peak factor, 0.5 + 6 × 0.05 = 0.8 does. The
 * step is 1 unless given.
 */
const number = (
  id: string,
  label: string,
  [min, max, step = 1]: readonly [number, number, number?],
  initial: number,
): Markup =>
  control(
    label,
    'number',
    html`<input type="number" id="${id}" min="${min}" max="${max}" step="${step}" value="${initial}"${CHANGE}>`,
  );

/**
 * Inside this function `on` is the tick's starting state and hides the imported event helper. That
 * is why the change markup has to arrive ready-made from the caller.
 */
const tick = (id: string, label: string, on: boolean, change: Markup, title = ''): Markup =>
  html`<label class="check spot-ctrl" title="${title}"><input type="checkbox" id="${id}"${flag('checked', on)}${change}>${label}</label>`;

/**
 * The keys are stored as the design's `type`. Changing to `custom` from another shape starts with
 * an empty list of approaches, while the other shapes add only the arms that are still absent.
 */
const SHAPES = [
  ['cross', '十字路口'],
  ['T_east', 'T型路口（朝向东）'],
  ['T_west', 'T型路口（朝向西）'],
  ['T_south', 'T型路口（朝向南）'],
  ['T_north', 'T型路口（朝向北）'],
  ['custom', '自定义路口（自由绘制）'],
  ['ring', '环形交叉口'],
] as const;
/**
 * `onSpotModeChange` stores `one` for that key and `sym` for anything else. The select is disabled
 * for custom junctions.
 */
const RELEASES = [
  ['sym', '对称放行（东西直行→东西左转→南北直行→南北左转）'],
  ['one', '单口放行（东向通行→西向通行→南向通行→北向通行）'],
] as const;
const CONTROL_MODES = [
  ['standalone', '单点独立运行'],
  ['arterial', '干线协调控制（跟随干线周期）'],
] as const;
/**
 * The design may hold `min` where this list says `shortest`. The toolbar translates when it fills
 * the select and writes back only a differing choice, so a stored `min` survives being shown and
 * read. Choosing `akcelik` reveals the field for K.
 */
const ALGORITHMS = [
  ['webster', 'Webster 最佳周期'],
  ['shortest', '最佳周期（最短周期 · 通行能力下限）'],
  ['akcelik', '阿克塞立克信号周期'],
] as const;
/**
 * The weight 0 is a real choice: it is read back as the text "0", which counts as true, and so is
 * not mistaken for an empty field.
 */
const STOP_WEIGHTS = [
  [0, '0（延误最短）'],
  [0.2, '0.2（营运费用最少）'],
  [0.4, '0.4（燃油消耗最少）'],
  [-0.3, '-0.3（排队长度最小）'],
] as const;
/**
 * Webster's cycle is (1.5 L + 5) / (1 − Y). With L = 12 s, Y = 0.9 gives 23 / 0.1 = 230 s, Y = 1
 * divides by zero, and a larger Y turns the cycle negative.
 */
const MANUAL_CYCLE = '总流量比 Y ≥ 1 时饱和配时公式失效（1−Y ≤ 0），须在此人工指定周期；留空则判定为无法计算';

/**
 * Two fields are written out by hand. The one for K needs an id and `hidden` on its label, which
 * `control` does not offer. The manual cycle must start empty with a placeholder, whereas `number`
 * demands an initial value; a stored cycle of 0 is shown as empty too. The median and island ticks
 * share one operation and name their own key, while the overlap tick is read along with the other
 * parameters through `CHANGE`.
 */
const toolbar = html`<div class="spot-toolbar">
  <div class="spot-fields"><div>
    ${control('路口名称', 'name', text('spotJnameTop', '路口档案未命名', '可直接修改，保存后同步到路口档案', on('change', 'spotSetJname', value)))}
    ${control(
      'GPS 坐标',
      'gps',
      html`<span class="with-pick">${text('spotGpsTop', '未记录坐标', '可直接修改（纬度, 经度），也可在地图上选点', on('change', 'spotSetGps', value))}<button type="button" title="在地图上选点" aria-label="在地图上选点"${on('click', 'spotLocPick')}>${icon('place', 16)}</button></span>`,
    )}
    ${control(html`所属子区（默认 <span id="spotGpsCity">—</span>）`, 'sub', text('spotSubTop', '未指定子区', '可直接修改', on('change', 'spotSetSub', value)))}
    ${control('路口类型', 'shape', select('spotType', SHAPES, on('change', 'onSpotTypeChange', choice)))}
    ${control('相位模式', 'release', select('spotMode', RELEASES, on('change', 'onSpotModeChange', choice)))}
    ${control('控制模式', 'mode', select('spotCtrlMode', CONTROL_MODES, on('change', 'onSpotCtrlModeChange', value)))}
    ${control('周期算法', 'algo', select('spotAlgo', ALGORITHMS))}
    <label id="spotKWrap" class="field spot-ctrl algo" hidden><span>停车补偿系数 K</span>${select('spotK', STOP_WEIGHTS)}</label>
    </div><div>
    ${number('spotYellow', '黄灯(s)', [1, 6], USUAL_TIMING.yellow)}
    ${number('spotAllRed', '全红(s)', [0, 6], USUAL_TIMING.allRed)}
    ${number('spotLost', '启动损失(s)', [0, 8], USUAL_TIMING.lost)}
    ${number('spotPhf', '高峰系数', [0.5, 1, 0.05], USUAL_TIMING.phf)}
    ${number('spotSat', '饱和流率(pcu/h/车道)', [800, 2200, 50], USUAL_TIMING.satFlow)}
    ${number('spotLeftTh', '左转保护阈值(pcu/h/车道)', [20, 400, 10], USUAL_TIMING.leftTh)}
    ${control(
      html`人工指定周期(s) <span class="tag warn">Y≥1时</span>`,
      'cycle',
      html`<input type="number" id="spotManualC" min="0" max="300" step="5" placeholder="留空=不指定" title="${MANUAL_CYCLE}"${CHANGE}>`,
    )}
    ${tick('spotAllowOl', '允许搭接', true, CHANGE)}
    ${tick('spotMedian', '中央分隔带', false, on('change', 'spotSetChk', 'median', checked), '各进口中线绘制中央分隔绿化带')}
    ${tick('spotChanIsle', '右转渠化岛', false, on('change', 'spotSetChk', 'chanIsle', checked), '转角绘制右转渠化导流岛与右转弧线')}
  </div></div>
  <div class="spot-ops">
    <div class="spot-top-ops">
      <button type="button" class="btn main"${on('click', 'spotCalcFromUI', true)}>计算单点配时</button>
      <button type="button" class="btn secondary" title="按路口名称归档当前配时方案，供以后自动载入与绿波干线设计调用"${on('click', 'spotLedgerSave')}>💾 保存到路口台账</button>
      <button type="button" class="btn" title="把当前单点配时按同名路口写入干线，供绿波设计调用"${on('click', 'spotToLineSync')}>⇄ 同步到干线</button>
    </div>
    <button type="button" class="btn" title="按周期与相位动画演示该路口信号灯（含相位差过渡）"${on('click', 'qvAnimOpen')}>🔍 详情（信号动画）</button>
  </div>
</div>`;

/**
 * Hidden until a design is opened. The heading's text is the same one that the toolbar shows for a
 * design without a name, so the two should be changed together. As the hint puts it, the threshold
 * itself counts: at 100, a left-turn lane with 100 pcu/h gets its own phase and one with 99 does
 * not.
 */
const design = html`<div id="spotCalc" hidden>
  <section class="panel spot-head">
    <header class="spot-bar">
      <button type="button" class="btn small quiet"${on('click', 'spotHomeBack')}>← 返回路口列表</button>
      <h2 id="spotCalcName" class="panel-title">未命名路口</h2>
      <span id="spotCalcTip"></span>
      <button type="button" class="btn small quiet" title="路口名称 / 所属区域 / GPS 定位统一由「路口档案」维护"${on('click', 'spotGotoArchiveEditCur')}>🏷 到路口档案修改</button>
    </header>
    <div id="spotLineSyncTip" class="spot-ctrl" hidden></div>
    ${toolbar}
    <div class="spot-notes">
      <p id="spotCtrlTip" class="spot-ctrl"></p>
      <p id="spotTip" class="hint">车道流量单位 pcu/h。含左转专用车道且单车道左转流量 ≥ 阈值时生成左转保护相位，否则左转与对向直行同放。</p>
    </div>
  </section>
  ${designResults}
</div>`;

/**
 * Both views are in the page from the start, so fields can be found by id even while their view is
 * hidden.
 */
export const spotTab: Markup = html`${home}${design}`;

/** What lies directly under the body: the editor of a lane, and the wizard for new junctions. */
export const spotPopups: Markup = html`<div id="spotLanePop" class="point-popup" role="dialog" aria-labelledby="spotPopTitle" hidden></div>
<div id="spotNewWizard" class="modal">
  <div class="modal-content" role="dialog" aria-modal="true" aria-labelledby="spotNewWizardTitle">
    <div class="modal-header"><span id="spotNewWizardTitle">新建路口向导</span><button type="button" class="close-btn" aria-label="关闭"${on('click', 'spotWizTryClose')}>×</button></div>
    <div class="modal-body" id="spotNewWizardBody"></div>
  </div>
</div>`;
