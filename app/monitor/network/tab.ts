/** The tab 路网监控, which the page opens with. */
import { on } from '../../core/kit/events.ts';
import { html } from '../../core/kit/markup.ts';

/**
 * Lays out the fixed frame of the tab as three columns: the side panel, the map with its legend,
 * and a section that starts empty. The ids are the contract with the code that fills them: the
 * side panel's drawing looks up its title, subtitle, refresh button, counts and list by id, so
 * renaming one here leaves that part blank. The heading already bears the title of the reminders,
 * the mode that the panel starts in.
 */
export const monitorTab = html`<div class="mon-page">
  <aside class="panel column" aria-labelledby="monitorSideTitle">
    <header><h2 class="panel-title" id="monitorSideTitle">待优化提醒</h2><p class="hint" id="monitorSideSub"></p></header>
    <div class="column-tools mon-side-tools">
      <button type="button" class="btn small" id="congestionCityBtn" title="选择省市（支持搜索）"${on('click', 'openCongestionCityPicker')}>城市：<b id="congestionCityLabel"></b><i class="caret">▾</i></button>
      <span id="monitorSideRefresh"></span>
    </div>
    <div id="congestionStats"></div>
    <div id="congestionList" class="column-body ruled"></div>
  </aside>
  <section class="panel column">
    <header>
      <h1 class="panel-title" id="monitorTitle">绿波线路监控</h1>
      <button type="button" class="btn small" id="trafficBtnMonitor" title="显示/隐藏实时路况图层"${on('click', 'toggleTrafficLayer', 'monitor')}>路况</button>
      <p id="monitorSummary"></p>
    </header>
    <div class="column-body bare monitor-map-section">
      <div id="monitorMap"></div>
      <div class="monitor-map-legend qv-mon-legend"></div>
      <button type="button" class="btn small monitor-legend-reopen" id="monitorLegendReopen" hidden${on('click', 'qvToggleMonitorLegend', true)}>图例</button>
    </div>
  </section>
  <section class="panel column" id="monitorAi" aria-labelledby="monitorAiTitle"></section>
</div>`;
