/** The tab 绿波监控: the green waves on the map, and the picked one's time-space diagram over it. */
import './waves.css';
import { on, value } from '../../core/kit/events.ts';
import { html } from '../../core/kit/markup.ts';
import { grades } from '../grades.ts';

/**
 * Starts `hidden`, and that attribute is the one record of whether the diagram is open:
 * `selection.ts` reads it to decide what is picked, and `solmonCloseTsdp` returns at once when it
 * is set. `open` writes into `solmonTsdpTitle` and scrolls `.sol-body` to the top, so those names
 * must stay. The buttons hold no logic; each names an operation, and the step buttons pass -1 or 1
 * as its argument. It has to be declared above `solutionTab`, whose template takes it in as soon
 * as the module loads.
 */
const popup = html`<section id="solmonTsdp" class="column" aria-labelledby="solmonTsdpTitle" hidden>
  <header class="ruled"><h2 class="panel-title" id="solmonTsdpTitle">实时时距图</h2>
    <span class="tag ok" id="solmonTsdpMode" title="按系统时钟实时推进，打开即播放；下方可暂停 / 逐秒回看">实时运行</span>
    <button type="button" class="close-btn" aria-label="关闭" data-escape${on('click', 'solmonCloseTsdp')}>×</button></header>
  <div class="sol-body column-body">
    <div id="solSummary" class="brief"></div>
    <p class="banner info"><span><b>相位差与搭接相位试算在「干线优化」</b> 监控页只看实时运行状态；进「干线优化」可试算相位差、搭接组合，同一页看到试算时距图，满意后再保存方案。</span>
      <button type="button" class="text-btn"${on('click', 'qvGotoConfigOptimize')}>去优化 →</button></p>
    <section class="diagram-card">
      <div class="diagram-header"><h3 class="section-title">绿波时距图</h3>
        <span class="hint">相位条按相位类型着色，实心为协调相位；绿波带贯通则全长绘制，否则按两两路口绘制</span>
        <span class="ai-badge" data-ai-badge>AI 打分 —</span></div>
      <div class="diagram-toolbar"><span class="hint">比例</span>
        <button type="button" class="btn small icon-only" title="按当前窗口重算比例" aria-label="按当前窗口重算比例"${on('click', 'adjustScale')}>⟳</button>
        <button type="button" class="btn small qv-op-btn" id="qvHcBtn" title="模拟头车测试：上行、下行各发一辆头车沿绿波带行驶，到每个路口不用等灯直接通过；若遇红灯则停车并标注等待秒数。"${on('click', 'qvHeadcarTest')}>🚗 模拟头车测试</button>
        <b id="solLiveT">t=0s</b>
        <button type="button" class="btn small" id="solLivePlay"${on('click', 'solmonLiveToggle')}>⏸ 暂停</button>
        <button type="button" class="btn small" title="回退 1 秒"${on('click', 'solmonLiveStep', -1)}>⏮ −1s</button>
        <button type="button" class="btn small" title="前进 1 秒"${on('click', 'solmonLiveStep', 1)}>⏭ +1s</button>
        <button type="button" class="btn small" title="把扫描线对齐到当前系统时刻"${on('click', 'solmonLiveResync')}>↻ 回到实时</button></div>
      <div class="diagram-scroll"><svg id="diagram" data-fit role="img" aria-label="绿波时距图"></svg></div>
    </section>
    <div id="solLiveStrip"></div>
    <section class="table-card">
      <h3 class="section-title table-card-title">各路口相位方案（相位时间 + 绿信比 + 上下行属性）</h3>
      <div id="phaseGridV2"></div>
    </section>
    <section class="table-card">
      <h3 class="section-title table-card-title">方案记录</h3>
      <div id="schemeList"></div>
    </section>
  </div>
</section>`;

/**
 * Only a frame: `renderSolmonList` fills `solmonList` and `solmonCount`, `initSolutionMap` builds
 * the map inside the empty `solutionMap`, and `solmonResults` fills `resultsBar`, which takes its
 * height from the map and so is filled before the view is fitted. The class `qv-legend` is one of
 * the selectors by which the map knows its panels. `solLegendFocus` starts hidden and appears
 * while an arterial is picked. The fold starts closed in three places that must agree, the
 * `hidden` body, `aria-expanded` and the arrow, and `solmonToggleQv` changes them together.
 */
export const solutionTab = html`<div class="sol-page">
  <aside class="panel column">
    <header><h2 class="panel-title">绿波带清单</h2><span class="hint" id="solmonCount"></span></header>
    <input type="search" id="solmonTreeSearch" placeholder="搜索干线 / 城市 / 方案" aria-label="搜索干线 / 城市 / 方案"${on('input', 'solmonTreeFilter', value)}>
    <div class="column-body rows"><div id="solmonList" role="tree" aria-label="绿波带清单"></div>
      <p class="hint">与「干线清单」同一批干线（同省 › 市分组）· 标「待保存 / 未方案」的干线还没有绿波带，点它地图上以灰色虚线示意 · 展开干线看当前方案，历史方案不在此展示</p></div>
    <footer class="sol-fold">
      <button type="button" class="fold-head" id="solmonQvHead" aria-expanded="false"${on('click', 'solmonToggleQv')}><span id="solmonQvArrow">▸</span> 优化后路口清单</button>
      <div id="solmonQvBody" hidden>
        <div class="qv-qv-side-ops column-tools">
          <button type="button" class="btn small"${on('click', 'openPhaseGridPop')}>各路口相位方案</button>
          <button type="button" class="btn small"${on('click', 'openSchemeListPop')}>方案记录</button>
          <button type="button" class="btn small" id="qvrSideBtn" title="查看本干线的实时绿波带运行时距图（逐秒推进，各路口状态同步）"${on('click', 'qvOpenQuilvaneRun')}>▶ 绿波实时运行</button>
        </div>
        <div id="qvQvList"></div>
      </div>
    </footer>
  </aside>
  <section class="panel column sol-map" aria-label="绿波监控">
    <div class="column-body bare">
      <div id="solutionMap"></div>
      <div class="qv-legend"><b>绿波带质量（带宽占比）</b>${grades('带宽占比 = 线路绿波带宽 ÷ 沿线各路口最小协调相位时间（非现状周期）')}
        <p id="solLegendFocus" hidden><i></i>当前选中干线</p></div>
    </div>
    <div id="resultsBar"></div>
    ${popup}
  </section>
</div>`;
