/** The tab 视频分析: recordings and their analysis at the left, the trip beside them. */
import './tab.css';
import { file, files, on } from '../core/kit/events.ts';
import { byId, html, type Markup, setText, show } from '../core/kit/markup.ts';
import { define } from '../core/kit/registry.ts';
import { tab } from './state.ts';
import { LOCAL_TOOL, MERGE_HINT } from './texts.ts';
import { speedChart } from './views/chart.ts';
import { tripFigures } from './views/figures.ts';
import { fileList } from './views/file-list.ts';
import { scoreView } from './views/score-view.ts';
import { segmentTable } from './views/segments.ts';
import { stopTable } from './views/stops.ts';

/**
 * Each key is what a module's button hands to qvVaModule, each value the id of that button. The
 * panes aren't listed, so a further module also needs its own show line in qvVaModule.
 */
const MODULES = { dashcam: 'vaModDash', drone: 'vaModDrone' } as const;
type Module = keyof typeof MODULES;

const VIDEO_TYPES = 'video/*,.mp4,.mov,.avi,.mkv,.webm,.m4v';

/**
 * fileList runs here once, as the module loads. Later changes to tab.files or tab.sel show only
 * when vaList is filled again. The move buttons pass -1 and 1, the direction in the list.
 */
const recordings = html`<h3 class="section-title">① 按顺序上传录像</h3>
  <p class="hint">按行驶先后依次选择多段录像，可上移 / 下移调整顺序。文件只在当前浏览器本地处理，不会上传到云端，也不会改动任何账号与档案。</p>
  <label class="btn va-pick">选择录像文件…<input type="file" id="vaPick" accept="${VIDEO_TYPES}" multiple${on('change', 'qvVaAddFiles', files)}></label>
  <div id="vaList">${fileList(tab)}</div>
  <div class="va-order">
    <button type="button" class="btn small"${on('click', 'qvVaMove', -1)}>↑ 上移</button>
    <button type="button" class="btn small"${on('click', 'qvVaMove', 1)}>↓ 下移</button>
    <button type="button" class="btn small"${on('click', 'qvVaRemoveSel')}>移除选中</button>
  </div>
  <button type="button" class="btn"${on('click', 'qvVaMerge')}>② 合并为标准录像（多段时）</button>
  <p id="vaMergeTxt" class="hint" role="status">${MERGE_HINT}</p>`;

/**
 * The buttons carry the names of operations, not functions, so this markup can be built before
 * define has run. Progress, closing message and downloads start hidden and are reached by their
 * ids.
 */
const analysis = html`<h3 class="section-title">③ 自动解析</h3>
  <p class="hint">上传录像后点下方按钮，平台会自动识别画面中的时间、GPS 与速度，生成轨迹、停车段和干线评价，无需手工导入文件。识别在内网本地完成，视频不上传云端。</p>
  <button type="button" id="vaAutoBtn" class="btn main wide"${on('click', 'qvVaAutoAnalyze')}>🚀 开始自动解析</button>
  <div id="vaProg" hidden><div class="progress"><div id="vaProgBar"></div></div><p id="vaProgTxt" class="hint" role="status">准备中…</p></div>
  <div id="vaRemarks"></div>
  <p id="vaAutoDone" hidden></p>
  <div id="vaDlRow" hidden>
    <button type="button" class="btn small secondary"${on('click', 'qvVaDownloadKML')}>下载 track.kml</button>
    <button type="button" class="btn small secondary"${on('click', 'qvVaDownloadJSON')}>下载 analysis.json</button>
  </div>
  <button type="button" class="text-btn"${on('click', 'qvVaLoadDemo')}>载入演示数据（上海栖峦样例）</button>`;

/**
 * The fold starts closed in three places that must agree: hidden on vaFold, aria-expanded on the
 * button and the arrow. qvVaToggleFold reads the first and sets the other two from it.
 */
const byHand = html`<button type="button" class="fold-head" aria-controls="vaFold" aria-expanded="false"${on('click', 'qvVaToggleFold')}><span id="vaFoldAr">▸</span> 备用：手动导入 / 本地命令行</button>
  <div id="vaFold" hidden>
    <label class="btn small va-pick">导入 analysis.json<input type="file" accept=".json"${on('change', 'qvVaImportJSON', file)}></label>
    <label class="btn small va-pick">导入 track.kml<input type="file" accept=".kml,.xml,text/xml,application/xml"${on('change', 'qvVaImportKML', file)}></label>
    <p class="hint">本地命令行（浏览器自动解析不可用时使用）</p>
    <code>${LOCAL_TOOL} --interval 4</code>
  </div>`;

const drone = html`<h3 class="section-title">🚁 无人机路口视频分析</h3>
  <p>本期先做绿波跟车行车记录仪。</p><p>无人机路口视频解析将在后续版本开放。</p><p>现有功能与数据不受影响。</p>`;

/**
 * The id sits on the inner div, so new content leaves title and hint in place. A hint that has to
 * change therefore needs an id of its own, as vaStopHint has.
 */
const card = (title: string, hint: Markup | string, id: string, content: Markup): Markup =>
  html`<section class="panel va-card"><header><h3 class="section-title">${title}</h3>${hint}</header><div id="${id}">${content}</div></section>`;

/**
 * The empty look comes from the same view functions that later draw a trip, here called with null.
 * The finder given to stopTable is never asked, since a null trip returns before any row is made.
 * The ids are what the render operations look for: renaming one here alone would leave its card
 * unfilled.
 */
export const videoTab = html`<div class="va-page">
  <aside class="panel va-side">
    <header><h2 class="panel-title">🎞 视频分析</h2><p class="hint">本地解析 · 不改云端档案</p></header>
    <button type="button" id="vaModDash" class="va-module on" aria-pressed="true"${on('click', 'qvVaModule', 'dashcam')}>🚗 绿波跟车行车记录仪<span class="tag ok">本期可用</span></button>
    <button type="button" id="vaModDrone" class="va-module later" aria-pressed="false"${on('click', 'qvVaModule', 'drone')}>🚁 无人机路口视频分析<span class="tag">后续开放</span></button>
    <div id="vaPaneDash">${recordings}<hr>${analysis}${byHand}</div>
    <div id="vaPaneDrone" hidden>${drone}</div>
  </aside>
  <div class="va-main">
    <div class="va-column">
      <section class="panel va-trip">
        <header class="panel-head"><h2 class="section-title">轨迹投射与干线评价</h2><span id="vaSrc" class="tag">未载入数据</span>
          <span class="small"><button type="button" class="btn"${on('click', 'qvVaFit')}>全程视野</button>
          <button type="button" class="btn"${on('click', 'qvVaToggleStops')}>显示 / 隐藏停车点</button></span></header>
        <div class="va-map">
          <div id="vaMap"></div>
          <p id="vaMapHint" class="empty">载入分析数据后显示轨迹地图</p>
          <ul id="vaLegend" hidden><li class="track">行车轨迹</li><li class="stop">停车 / 等灯位置</li><li class="end">起终点</li></ul>
        </div>
        <div id="vaStats">${tripFigures(null)}</div>
      </section>
      ${card('速度曲线与停车段', html`<span class="hint">横轴：行程时间；纵轴：瞬时速度（km/h）</span>`, 'vaChart', speedChart(null))}
    </div>
    <div class="va-column">
      ${card(
        '停车 / 信号灯路口等待',
        html`<span id="vaStopHint" class="hint"></span>`,
        'vaStops',
        stopTable(null, () => null),
      )}
      ${card('区间段速度', html`<span class="hint">两次停车之间的速度：行程速度含短暂停顿，不含停车等待</span>`, 'vaSegs', segmentTable(null))}
      <section id="vaEval" class="panel">${scoreView(null)}</section>
    </div>
  </div>
</div>`;

const operations = {
  // Switches by hiding, so the recordings and the progress in the other pane stay as they were.
  // With 'drone' vaPaneDash is hidden, vaPaneDrone shown and vaModDrone pressed; a key other than
  // 'drone' shows the dashcam pane.
  qvVaModule(key: Module): void {
    show(byId('vaPaneDash'), key !== 'drone');
    show(byId('vaPaneDrone'), key === 'drone');
    // Both buttons are written each time, so the one that is left also loses its mark.
    for (const [module, id] of Object.entries(MODULES)) {
      byId(id)?.classList.toggle('on', module === key);
      byId(id)?.setAttribute('aria-pressed', String(module === key));
    }
  },

  qvVaToggleFold(): void {
    // The hidden attribute is the only record of the fold's state, so it is read before show
    // changes it. Without the element the result is false and the arrow shows closed.
    const open = !!byId('vaFold')?.hidden;
    show(byId('vaFold'), open);
    // This has to follow show, as a hidden element has no box to scroll to. With 'nearest' the
    // page moves no further than needed, and not at all when the fold is already in view.
    byId('vaFold')?.scrollIntoView({ block: 'nearest' });
    setText('vaFoldAr', open ? '▾' : '▸');
    document.querySelector('[aria-controls="vaFold"]')?.setAttribute('aria-expanded', String(open));
  },
};
/**
 * An interface can't extend a typeof expression directly, hence the alias. The merged Registry
 * lets the compiler check calls through qv; at run time the operations exist only once install has
 * called define.
 */
type TabOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends TabOperations {}
}

export function install(): void {
  define(operations);
}
