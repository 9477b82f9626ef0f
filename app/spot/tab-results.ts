/** The lower part of the design view: the two drawings, the timing result, and the day's schemes. */
import { checked, on, value } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';

/**
 * The title does double duty as tooltip and as accessible name, because the sign is only a glyph
 * that a screen reader could not put into words. The click markup follows the closing quote
 * directly; nothing here adds a space before it.
 */
const iconButton = (sign: string, title: string, click: Markup): Markup =>
  html`<button type="button" class="btn tiny quiet icon-only" title="${title}" aria-label="${title}"${click}>${sign}</button>`;

/**
 * The number is the direction: 1 enlarges, -1 shrinks, and 0 in `zoom` below fits the window. The
 * call does not say which drawing it came from. These two constants carry no id, so they can stand
 * in several headers at once.
 */
const zoomIn = iconButton('＋', '放大', on('click', 'spotZoomSet', 1));
const zoomOut = iconButton('－', '缩小', on('click', 'spotZoomSet', -1));
/**
 * The label's id is a parameter because the buttons are shared while an id must be unique in the
 * page. The label starts out empty.
 */
const zoom = (label: string): Markup =>
  html`${zoomOut}${zoomIn}${iconButton('⤢', '适应窗口（自动收缩）', on('click', 'spotZoomSet', 0))}<span id="${label}" class="zoom-label"></span>`;

/**
 * The step goes to `spotFlowScroll`, which moves the box by 170 pixels times the step: -1 gives
 * 170 pixels up, 1 gives 170 down. A step of 0 jumps to the top instead.
 */
const scroll = (sign: string, title: string, step: number): Markup =>
  iconButton(sign, title, on('click', 'spotFlowScroll', step));

/**
 * Both svg elements start empty and are found by their ids. The flow diagram's viewBox begins at
 * -40, -48 and so reaches to 596 across and 576 down. Its role `img` presents it as one picture,
 * while `group` leaves the clickable parts of the junction diagram reachable. The name field
 * reacts on change, so a rename happens once the entry is finished and not at each key.
 */
const drawings = html`<section class="panel spot-drawings">
  <div class="spot-drawing">
    <header><h3 class="section-title">路口底图<small>（点击车道箭头选择转向标志）</small></h3>
      <span class="spot-ctrl"><input type="text" id="spotJname" class="small" placeholder="路口档案未命名" title="可直接修改名称" aria-label="路口名称"${on('change', 'spotSetJname', value)}>
      <button type="button" id="spotAddArmBtn" class="btn tiny" hidden${on('click', 'spotAddCustomArm')}>＋ 添加进口</button></span>
      ${zoom('spotZoomLabelA')}</header>
    <div id="spotDiaScroll"><svg id="spotDiagram" viewBox="0 0 560 560" role="group" aria-label="路口底图"></svg></div>
  </div>
  <div class="spot-drawing">
    <header><h3 class="section-title">流量流向图<small>（合流—中央节点—分流）</small></h3>
      ${zoom('spotZoomLabelB')}${scroll('▲', '上移', -1)}${scroll('▼', '下移', 1)}${scroll('⤒', '回到顶部', 0)}</header>
    <div id="spotFlowScroll"><svg id="spotFlow" viewBox="-40 -48 636 624" role="img" aria-label="流量流向图"></svg></div>
  </div>
  <div class="spot-phases">
    <header><h3 class="section-title">相位图<small>（图形化展示）</small></h3>${zoomOut}${zoomIn}</header>
    <div id="spotPhaseBand"></div>
  </div>
</section>`;

const timing = html`<section class="panel spot-timing">
  <header><h3 class="section-title">配时结果</h3></header>
  <div class="spot-result"><div id="spotSummary"></div><div id="spotCycleRing"></div></div>
  <header><h3 class="section-title">相位配时表</h3></header>
  <div id="spotPhaseTable"></div>
</section>`;

/**
 * The keys become the option values. No option is marked as selected, so the select starts on the
 * first entry, which fits the date range being hidden at first.
 */
const DAYS = [
  ['all', '全部日期'],
  ['workday', '工作日（周一至周五）'],
  ['holiday', '节假日（周六、周日）'],
  ['custom', '自定义日期区间'],
] as const;

/**
 * The form and the two buttons for an opened scheme start hidden. The day choice and both times
 * share one handler, whereas the name and the two dates have none and must be read from their
 * fields when needed.
 */
const schemes = html`<section class="panel spot-schemes">
  <header><h3 class="section-title">时段方案 / 实时模拟</h3>
    <span class="spot-ctrl">
      <button type="button" id="spotSchemeExitBtn" class="btn tiny" title="退出时段编辑，恢复该路口基础配时" hidden${on('click', 'spotSchemeExit')}>← 退出时段编辑</button>
      <button type="button" id="spotSchemeSaveThisBtn" class="btn tiny secondary" title="把当前主设计区的配时存回该时段，并同步路口台账" hidden${on('click', 'spotSchemeSaveThis')}>💾 保存该时段</button>
      <button type="button" class="btn tiny text" title="把当前配时另存为一条新的时段方案（列表新增一行，不覆盖已有方案）"${on('click', 'spotSchemeAddOpen')}>＋ 存为新时段方案</button>
    </span></header>
  <p id="spotLiveStatus">实时模拟：—</p>
  <div id="spotSchemeTimeline"></div>
  <div id="spotSchemeForm" class="spot-ctrl" hidden>
    <label class="field">名称<input type="text" id="schName" class="small" placeholder="如：早高峰"></label>
    <label class="field">适用日期<select id="schDays" class="small"${on('change', 'spotSchemeDaysChange')}>${DAYS.map(([key, label]) => html`<option value="${key}">${label}</option>`)}</select></label>
    <div id="schDateRange" class="field wide" hidden><span>日期区间</span><span class="range"><input type="date" id="schStartDate" class="small" aria-label="开始日期">~<input type="date" id="schEndDate" class="small" aria-label="结束日期"></span></div>
    <label class="field">开始<input type="time" id="schStart" class="small" value="06:00"${on('change', 'spotSchemeDaysChange')}></label>
    <label class="field">结束<input type="time" id="schEnd" class="small" value="09:00"${on('change', 'spotSchemeDaysChange')}></label>
    <p id="schLate" class="hint wide" hidden></p>
    <label class="check"><input type="checkbox" id="schAllDay"${on('change', 'spotSchemeAllDay', checked)}>全天（00:00–24:00，只配一个时段时使用）</label>
    <div class="form-foot">
      <button type="button" class="btn small"${on('click', 'spotSchemeAddClose')}>取消</button>
      <button type="button" class="btn small main"${on('click', 'spotSchemeSave')}>保存</button>
    </div>
  </div>
  <div id="spotSchemeList" class="spot-ctrl"></div>
</section>`;

/**
 * The markup is built once, when the module loads. It is full of fixed ids, so it may be placed in
 * the page only once.
 */
export const designResults: Markup = html`<div class="spot-main">${drawings}<div class="spot-side">${timing}${schemes}</div></div>`;
