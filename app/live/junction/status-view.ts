/** 查看状态: how a junction runs at this moment and how it is timed. Several dialogs show it. */
import './status-view.css';
import { designOf } from '../../archive/entries/entry-design.ts';
import { trafficNote } from '../../archive/entries/entry-facts.ts';
import { byId, html, type Markup, nothing, put, setText } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { everySecond, type Timer } from '../../core/kit/time.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { LiveContext, LivePhase } from '../../core/model/live.ts';
import { num, sum } from '../../core/model/numbers.ts';
import { qvClockText } from '../signal/clock.ts';
import { qvLiveState } from '../signal/signal.ts';
import { drawnDesign } from '../timing/anim-model.ts';

/**
 * Writes the status view of a junction as markup and then keeps it current on the page.
 * `qvSpotStatusBlocks` gives its elements ids that begin with a prefix; `qvSpotStatusBind` must
 * follow once they are on the page, with the same record and options, because it finds them by
 * those ids and settles the context in the same way. It mounts the drawing and starts two timers,
 * one for the clock and one for the cycle, status and offset. The timers belong to the module, so
 * binding one view ends the one before.
 */
type StatusRecord = Pick<ArchiveEntry, 'id' | 'name' | 'C' | 'los' | 'plan' | 'linePhases' | 'autoFromLine'>;

interface SpotStatusOptions {
  /** Begins the ids of the view's elements. */
  prefix?: string;
  typeLabel?: string;
  skipKpis?: boolean;
  /**
   * Leaves out more than the table: the offset, the cycle reading and the phase bar go with it.
   */
  noPhaseTable?: boolean;
  /** The junction's own lamps, where its name alone doesn't tell which junction is meant. */
  context?: LiveContext | null;
  /** Stands under the status, beside the drawing. */
  beside?: Markup;
}

/**
 * Used when no prefix is given; two views on one page at the same time need different ones, or
 * their ids would clash.
 */
const PREFIX = 'qvSpotStatus';
const NO_TIMING =
  '该路口暂无可用配时方案（灰灯 · 不参与实时运行）。可先在「单点优化」中完成配时并保存到路口台账。';

/** One view runs at a time. */
let __qvStatClk: Timer | null = null;
let __qvStatCyc: Timer | null = null;

function keyFigures(record: StatusRecord, type: string, C: number): Markup {
  return html`<div class="figures sv-figures"><div><span>路口名称</span><b>${record.name}</b></div>
    <div><span>类型</span><b class="sv-type">${type}</b></div>
    <div><span>周期</span><b>${C ? html`${C} <small>s</small>` : '—'}</b></div>
    <div><span>服务水平</span><b>${qv.qvServiceLevel(record)}</b></div></div>`;
}

function timingTable(phases: readonly LivePhase[], C: number): Markup {
  const total = sum(phases, 'time');
  const rows = phases.map(
    (phase, i) =>
      html`<tr><td>${i + 1}</td><td class="name">${phase.label || phase.key}</td><td>${
        phase.coord ? html`<b class="sv-coord">协调</b>` : '非协调'
      }</td><td class="num">${phase.time} s</td><td class="num">${(C ? (Math.max(0, phase.green) / C) * 100 : 0).toFixed(1)}%</td></tr>`,
  );
  return html`<table class="table dense"><thead><tr><th>#</th><th>相位</th><th>属性</th><th class="num">相位时间</th><th class="num">绿信比</th></tr></thead>
    <tbody>${rows.length ? rows : html`<tr><td colspan="5">该路口暂无可用配时相位</td></tr>`}</tbody>
    ${rows.length > 0 && html`<tfoot><tr><td></td><td>合计</td><td></td><td class="num">${total} s</td><td class="num">—</td></tr></tfoot>`}</table>`;
}

/**
 * Without a context there are no phases: the offset reads 0, the cycle reading is left out and the
 * table says that there is no timing.
 */
function timing(context: LiveContext | null, C: number, id: string): Markup {
  const phases = context?.phases ?? [];
  const offset = context ? qv.qvLiveShownOffset(context) : 0;
  // The bar needs both phases and a cycle. Its wrapper is written in either case, because the
  // timer of `qvSpotStatusBind` is tied to the wrapper's id.
  const bar = phases.length > 0 && C > 0;
  return html`<div class="sv-head"><h4 class="section-title">配时相位表 · 相位差 <span id="${id}Off">${offset}</span> s</h4>${
    context && html`<b id="${id}CycClk" title="实时运行：周期内已运行时间 / 周期时长">--/${C}</b>`
  }</div>
    <div class="sv-cycle" id="${id}CycWrap">${
      bar && html`${qv.renderPhaseBar(phases, { h: 38, arrow: 25 })}<i id="${id}CycPlay"></i>`
    }</div>${timingTable(phases, C)}`;
}

/**
 * Null and undefined differ here: null is the caller's answer that there is no timing, and only a
 * context left out is looked up from the record.
 */
const contextOf = (record: StatusRecord, { context }: SpotStatusOptions): LiveContext | null =>
  context !== undefined ? context : qv.qvLiveCtxOfEntry(record as ArchiveEntry);

function tick(context: LiveContext, id: string): void {
  const state = qvLiveState(context);
  const { C } = context;
  // Also guards the division by `C` below.
  if (!state || !C) return;
  // At position 45.6 of a 90 s cycle the line stands at 50.667%, the reading is 45/90 and the
  // title gives 45 s remaining.
  const second = Math.floor(state.cycPos);
  const line = byId(`${id}CycPlay`);
  if (line) line.style.left = `${((state.cycPos / C) * 100).toFixed(3)}%`;
  const reading = byId(`${id}CycClk`);
  // Looked up at each turn and absent in a view without a table, where the status is still
  // written.
  if (reading) {
    reading.textContent = `${second}/${C}`;
    reading.title = `实时运行：周期内第 ${second}s / 周期 ${C}s · 剩余 ${Math.max(0, C - second)}s（每秒刷新，与上方状态图同步）`;
  }
  put(byId(`${id}Stat`), qv.qvLiveStatusHTML(context, state));
  // While the junction glides to another offset.
  setText(`${id}Off`, qv.qvLiveShownOffset(context));
}

const operations = {
  /** The view's markup. `qvSpotStatusBind` brings it to life once it is on the page. */
  qvSpotStatusBlocks(record: StatusRecord, options: SpotStatusOptions = {}): Markup {
    const { prefix: id = PREFIX, skipKpis, noPhaseTable, beside } = options;
    const context = contextOf(record, options);
    const typeLabel = options.typeLabel ?? (context?.linePlan ? '干线协调路口' : '单点路口 · 非绿波带');
    // The drawing is that of the junction's own design, also where traffic was entered for its periods.
    const note = trafficNote(record) && ' · 图中饱和度按初始流量计算';
    // The first cycle that isn't 0 counts: that of the running context, then the record's own,
    // then its plan's.
    const C = context?.C || num(record.C) || num((record.plan as { C?: number } | undefined)?.C);
    // The status is filled in right here, so it can be read before the view is bound.
    const status = context
      ? html`<div class="sv-status" id="${id}Stat">${qv.qvLiveStatusHTML(context, qvLiveState(context))}</div>`
      : html`<div class="sv-status hint" id="${id}Stat">${NO_TIMING}</div>`;
    const drawing =
      context &&
      html`<figure><svg id="${id}Diag" viewBox="0 0 560 560"></svg><figcaption class="hint">渠化图 · 各进口车道箭头＝此刻放行状态（绿放行 / 黄过渡 / 红禁行 / 灰免控）${note}</figcaption></figure>`;
    // Without a table, the empty holder keeps the status current.
    const rest = noPhaseTable
      ? html`<span class="sv-holder" id="${id}CycWrap"></span>`
      : timing(context, C, id);
    return html`<div class="sv">${skipKpis ? nothing : keyFigures(record, typeLabel, C)}
      <div class="sv-head"><h4 class="section-title">实时运行状态 · 路口状态图</h4>${context && html`<b id="${id}Clock">${qvClockText()}</b>`}</div>
      <div class="sv-body${!context && ' sv-still'}">${drawing}<div>${status}${beside}${rest}</div></div></div>`;
  },

  qvSpotStatusBind(record: StatusRecord, options: SpotStatusOptions = {}): void {
    const { prefix: id = PREFIX } = options;
    // Stopped before the context is checked, so that a junction without timing also ends the
    // timers of the view before it.
    __qvStatClk?.stop();
    __qvStatCyc?.stop();
    const context = contextOf(record, options);
    if (!context) return;
    // The junction's own design gives the drawing; where none results, the plain junction is
    // mounted into the same svg.
    const result = drawnDesign(designOf(record));
    if (result) qv.qvLiveDiagramMount(`${id}Diag`, context, result);
    else qv.qvLiveJunctionMount(`${id}Diag`, context);
    __qvStatClk = everySecond(`${id}Clock`, () => setText(`${id}Clock`, qvClockText()));
    // Run once at once, so that the cycle reading doesn't stay at its placeholder, such as --/90,
    // until the timer's next turn.
    tick(context, id);
    __qvStatCyc = everySecond(`${id}CycWrap`, () => tick(context, id));
  },
};
type StatusViewOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends StatusViewOperations {}
}

export function install(): void {
  define(operations);
  // Read through functions, since each binding puts new timers in these variables.
  expose('__qvStatClk', () => __qvStatClk);
  expose('__qvStatCyc', () => __qvStatCyc);
}
