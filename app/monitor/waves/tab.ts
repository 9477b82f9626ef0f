/** The tab 绿波监控: the current line's solution as the arterial workspace draws it. */
import './waves.css';
import { on } from '../../core/kit/events.ts';
import { html } from '../../core/kit/markup.ts';

export const solutionTab = html`<div class="sol-page">
  <aside class="panel column">
    <header><h2 class="panel-title">优化后路口清单</h2></header>
    <div class="qv-qv-side-ops column-tools">
      <button type="button" class="btn small"${on('click', 'openPhaseGridPop')}>各路口相位方案</button>
      <button type="button" class="btn small"${on('click', 'openSchemeListPop')}>方案记录</button>
    </div>
    <div id="qvQvList" class="column-body rows"></div>
  </aside>
  <section class="panel column">
    <header class="ruled">
      <h2 class="panel-title">绿波监控</h2>
      <div id="resultsBar"></div>
      <button type="button" class="btn small secondary"${on('click', 'qvGotoConfigOptimize')}>去优化 →</button>
    </header>
    <div class="sol-body column-body">
      <div id="solSummary"></div>
      <section class="diagram-card">
        <div class="diagram-header"><h3 class="section-title">绿波时距图</h3>
          <span class="hint">相位条按相位类型着色，实心为协调相位；绿波带贯通则全长绘制，否则按两两路口绘制</span>
          <span class="ai-badge" data-ai-badge>AI 打分 —</span></div>
        <div class="diagram-toolbar"><span class="hint">比例</span>
          <button type="button" class="btn small icon-only" title="按当前窗口重算比例" aria-label="按当前窗口重算比例"${on('click', 'adjustScale')}>⟳</button></div>
        <div class="diagram-scroll"><svg id="diagram" role="img" aria-label="绿波时距图"></svg></div>
      </section>
      <section class="table-card">
        <h3 class="section-title table-card-title">各路口相位方案（相位时间 + 绿信比 + 上下行属性）</h3>
        <div id="phaseGridV2"></div>
      </section>
      <section class="table-card">
        <h3 class="section-title table-card-title">方案记录</h3>
        <div id="schemeList"></div>
      </section>
    </div>
  </section>
</div>`;
