/** The tab 交通评价: the elements that this folder's views fill. */
import { on } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { losBadge } from './grades.ts';
import { trafficButton } from './line/line-dash.ts';
import './tab.css';

/**
 * The pressed state written here has to agree with the panes below: the line button starts active
 * because linePane starts visible and spotPane hidden. From then on evalSwitchSub keeps buttons
 * and panes in step, finding them by id and taking 'spot' as the one word that selects the
 * junction view.
 */
const head = html`<header class="eval-head">
  <span class="segmented">
    <button type="button" id="evalSubLine" class="active" aria-pressed="true"${on('click', 'evalSwitchSub', 'line')}>干线评价</button>
    <button type="button" id="evalSubSpot" aria-pressed="false"${on('click', 'evalSwitchSub', 'spot')}>单点评价</button>
  </span>
  <button type="button" id="evalCityBtn" class="btn small" title="选择评价城市（默认同步单点/干线的城市）"${on('click', 'qvOpenEvalCityPicker')}><span id="evalCityLabel">上海市</span><i class="caret">▾</i></button>
  <button type="button" id="evalCitySyncBtn" class="btn small quiet"${on('click', 'qvEvalCitySync')}>⟳ 同步当前城市</button>
  <span id="evalWindowLabel"></span>
</header>`;

/**
 * Starts as the visible pane, with evalLineNone hidden inside it. The other containers are empty
 * until a view fills them by id, so renaming an id here means renaming it wherever it is looked
 * up.
 */
const linePane = html`<div id="evalPaneLine" class="eval-pane">
  <div id="evalLineNone" class="panel" hidden></div>
  <div id="evalLineKpis" class="panel eval-kpis"></div>
  <div class="eval-columns">
    <section id="evalLineLeft" class="panel eval-side"></section>
    <section class="panel column">
      <header><h2 class="panel-title">绿波带效果地图</h2>${trafficButton}<p id="evalLineMapFoot"></p></header>
      <div class="column-body bare"><div id="evalMap" class="eval-map"></div></div>
    </section>
    <section id="evalLineRight" class="panel eval-side"></section>
  </div>
  <section class="panel eval-card">
    <header class="panel-head"><h2 class="section-title">绿波带分路段明细 <small class="hint">带宽 ÷ 相邻两路口较小协调相位绿灯时长</small></h2><span id="evalBandSum"></span></header>
    <div id="evalBandGrade"></div>
  </section>
</div>`;

/**
 * Hidden at first, and the diagram's wrapper is hidden separately within it: showing the card
 * alone doesn't reveal the drawing. The viewBox fixes the drawing's coordinates at 560 by 560
 * units, whatever size the element has on the page.
 */
const detailCard = html`<section id="evalSpotDetailCard" class="panel eval-card" hidden>
  <header class="panel-head"><h2 id="evalSpotDetailTitle" class="section-title clamp">路口详情评价</h2><div id="evalLosStdBar"></div></header>
  <div id="evalSpotDetailKpis" class="figures"></div>
  <div class="eval-detail">
    <div>
      <div class="eval-metrics"><span id="evalSpotTabs" class="segmented"></span><span id="evalSpotMetricHint" class="hint">点击标签切换车道显示指标</span></div>
      <div id="evalSpotArmChips"></div>
      <div id="evalSpotDiagWrap" hidden><svg id="evalSpotDiagram" viewBox="0 0 560 560" role="img" aria-label="渠化图"></svg></div>
      <div id="evalSpotMetricLegend" class="hint"></div>
    </div>
    <div id="evalSpotSide"></div>
  </div>
  <div id="evalSpotTable"></div>
  <footer>
    <button type="button" class="btn small"${on('click', 'qvEvalSpotBack')}>⟵ 返回路口总览</button>
    <button type="button" class="btn small main"${on('click', 'qvEvalSpotToSpot')}>同步到单点优化</button>
    <button type="button" class="btn small"${on('click', 'qvEvalSpotView')}>查看台账详情</button>
  </footer>
</section>`;

/**
 * qvRenderSpotDash fills the key figures, both side columns and the map's foot; evalEnsureSpotMap
 * makes its map in evalSpotMap and does nothing while that box is absent. The legend takes its
 * badges from the same losBadge as the discs on the map, so the two match. As map also passes the
 * index, a second parameter added to losBadge would receive it.
 */
const spotPane = html`<div id="evalPaneSpot" class="eval-pane" hidden>
  <div id="evalSpotKpis" class="panel eval-kpis"></div>
  <div class="eval-columns">
    <section id="evalSpotLeft" class="panel eval-side"></section>
    <section class="panel column">
      <header><h2 class="panel-title">单点服务水平总览</h2><span class="los-legend">${[...'ABCDEF'].map(losBadge)}</span></header>
      <div class="column-body bare"><div id="evalSpotMap" class="eval-map"></div></div>
      <footer id="evalSpotMapFoot"></footer>
    </section>
    <section id="evalSpotRight" class="panel eval-side"></section>
  </div>
  ${detailCard}
  <section class="panel eval-card">
    <header class="panel-head"><h2 class="section-title">路口台账 <small class="hint">单点优化「保存到路口台账」归档 · 可供绿波设计调用</small></h2></header>
    <div id="evalLedgerList"></div>
  </section>
</div>`;

/**
 * Put together once, when the module loads, so it can hold only the starting state. Anything that
 * varies later, such as the city's name or which pane shows, is changed on the elements
 * themselves.
 */
export const evaluationTab: Markup = html`${head}${linePane}${spotPane}`;
