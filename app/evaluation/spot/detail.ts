/** 路口详情评价: one archive entry by approach, movement and lane, and the list beside it to choose others from. */

import { judgedAt } from '../../archive/entries/entry-facts.ts';
import {
  delayText,
  figuresSoFar,
  flowText,
  solvedEntry,
  trafficOf,
  trafficText,
  unsolvedText,
} from '../../archive/entries/entry-figures.ts';
import { archPeriodArmList, hasLanes, workingCopy } from '../../archive/periods/approaches.ts';
import { type HcmApproach, type HcmMovement, type HcmResult, spotHcm } from '../../core/junction/delay.ts';
import { spotDefault } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { blockedLeftTurns } from '../../core/junction/yielding-left.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, setText, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { SpotSolveResult } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { leaveDesign } from '../../shell/unsaved.ts';
import { gradeSoFar, losBadge, standard } from '../grades.ts';
import { STANDARD_NAME } from '../standards.ts';
import {
  type ArmMetricChip,
  evalMetricColor,
  evalMetricDef,
  evalSpotMetricMaps,
  LEGENDS,
  type MetricKey,
  type MetricMaps,
  QV_EVAL_METRICS,
} from './lane-metrics.ts';

let __evalSpotMetric: MetricKey = 'delay';
let __evalSpotSel: string | null = null;
/** The junction that the card shows. */
interface Evaluated {
  res: SpotSolveResult;
  hcm: HcmResult;
}
let __evalSpotCtx: Evaluated | null = null;

type Tone = 'ok' | 'todo' | 'bad';
/** How full a junction is on average, and its fullest movement, which may be fuller. */
const loadTone = (x: number): Tone => (x >= 0.85 ? 'bad' : x >= 0.7 ? 'todo' : 'ok');
const criticalTone = (x: number): Tone => (x >= 0.95 ? 'bad' : x >= 0.85 ? 'todo' : 'ok');

const BEYOND = '该方案总流量比 Y ≥ 1 且未指定周期：无法开展服务水平评价，请回单点优化页调整。';
const NO_TRAFFIC = '尚未录入该路口的流量，不作评价：在单点优化页录入各车道流量并保存。';

/** A junction whose traffic nobody has entered: its lanes alone. */
function emptied(entry: ArchiveEntry): SpotSolveResult {
  const design = workingCopy(hasLanes(entry.plan) ? entry.plan : spotDefault());
  for (const { arm } of archPeriodArmList(design)) for (const lane of arm.lanes ?? []) lane.q = 0;
  return { ...spotSolveOf(design), noCalc: true };
}

function keyFigures(hcm: HcmResult, los: string, missing: string): Markup {
  const tile = (label: string, value: string | Markup | undefined, tone?: Tone) =>
    html`<div><span>${label}</span><b${tone && !hcm.invalid && html` class="text-${tone}"`}>${value ?? html`<small>—</small>`}</b></div>`;
  const { delay, C, satAvg, maxX, stops, queueMax } = hcm;
  const timed = (text: string): string | undefined => (hcm.invalid ? undefined : text);
  return html`${
    hcm.invalid && html`<p class="banner ${missing ? 'info' : 'bad'}">${missing || BEYOND}</p>`
  }${tile('平均控制延误（s/pcu）', delay?.toFixed(1))}${tile(
    `服务水平（当前标准：${STANDARD_NAME[standard()]}）`,
    missing ? undefined : losBadge(los),
  )}${tile('信号周期 C（s）', timed(String(C)))}${tile('平均饱和度 v/c（按流量加权）', satAvg?.toFixed(2), loadTone(satAvg ?? 0))}${tile('关键流向饱和度 v/c', maxX?.toFixed(2), criticalTone(maxX ?? 0))}${tile('平均停车次数（次/pcu）', timed(stops.toFixed(2)))}${tile('最大排队长度（m · 估算）', timed(String(Math.round(queueMax))))}`;
}

type Judged = Pick<HcmApproach, 'v' | 'x' | 'd' | 'st' | 'q'>;
type Cell = string | number | Markup;
/** What stands under a heading, for an approach or one of its movements (`moved`). */
type Column = readonly [heading: string, cell: (judged: Judged, moved?: HcmMovement) => Cell];

const whole = (n: number | undefined): Cell => (n === undefined ? '—' : Math.round(n));
const COLUMNS: readonly Column[] = [
  ['流量(pcu/h)', ({ v }) => Math.round(v)],
  ['通行能力(pcu/h)', (_, moved) => whole(moved?.c)],
  ['饱和度 v/c', ({ x }) => (Number.isFinite(x) ? x.toFixed(2) : '—')],
  ['有效绿灯(s)', (_, moved) => whole(moved?.ge)],
  ['控制延误(s/pcu)', ({ d }) => d.toFixed(1)],
  ['服务水平', ({ d, x }) => losBadge(qv.qvLosOf(d, x))],
  ['停车次数(次/pcu)', ({ st }) => st.toFixed(2)],
  ['排队长度(m)', ({ q }) => Math.round(q)],
];

const flowRow = (name: Markup, judged: Judged, moved?: HcmMovement): Markup =>
  html`<tr>${name}${COLUMNS.map(([, cell]) => html`<td class="num">${cell(judged, moved)}</td>`)}</tr>`;

function flowTable(hcm: HcmResult, missing: string): Markup {
  if (hcm.invalid)
    return html`<p class="empty">${missing || '总流量比 Y ≥ 1（配时公式失效）：无法输出分进口评价指标。'}</p>`;
  if (!hcm.rows.length) return html`<p class="empty">暂无进口数据。</p>`;
  const rows = hcm.rows.flatMap((arm) => [
    flowRow(html`<td class="name">${arm.label}</td>`, arm),
    ...arm.rows.map((moved) => flowRow(html`<td>└ ${moved.mv}</td>`, moved, moved)),
  ]);
  return html`<table class="table dense"><thead><tr><th>进口 / 流向</th>${COLUMNS.map(([heading]) => html`<th class="num">${heading}</th>`)}</tr></thead><tbody>${rows}</tbody></table>`;
}

function armChip({ label, name, v, u, col, los }: ArmMetricChip): Markup {
  return html`<span class="chip" title="${label}${name && `（${name}）`}：${v}${u} · 服务水平 ${los} 级">${label}<b><i class="swatch" style="color:${col}"></i>${v}</b><small>${u}</small>${losBadge(los)}</span>`;
}

function evalMetricLegendHTML(key: MetricKey): Markup {
  const { caption, chips, more } = LEGENDS[key];
  return html`<span>${caption}</span>${chips.map(([text, colour]) => html`<span><i class="swatch" style="color:${colour}"></i>${text}</span>`)}${more && html`<span>${more}</span>`}`;
}

function evalSpotMetricTabs(key: MetricKey): void {
  put(
    byId('evalSpotTabs'),
    html`${QV_EVAL_METRICS.map(
      ({ k, n }) =>
        html`<button type="button" aria-pressed="${String(k === key)}"${on('click', 'qvEvalMetricSet', k)}>${n}</button>`,
    )}`,
  );
  const { n, u } = evalMetricDef(key);
  if (__evalSpotCtx)
    put(
      byId('evalSpotMetricHint'),
      html`车道数字 = <b>${n}</b>（${u}）· 箭头颜色仍表示车道饱和度（未计绿信比）`,
    );
}

interface ListedJunction {
  name: string;
  entry: ArchiveEntry | null;
  archiveOnly: boolean;
}

function listed(): ListedJunction[] {
  const line = qv.qvCurLine();
  const city = qv.qvEvalCityGet();
  const isHere = !line.city || qv.qvEntityInCity(line, city);
  const own = (isHere ? line.intersections : []).map((it, i) => ({
    name: junctionName(it, i),
    entry: qv.qvEntryOf(it),
    archiveOnly: false,
  }));
  const taken = new Set(own.map(({ entry }) => entry));
  return [
    ...own,
    ...qv
      .qvCityLedger(city)
      .filter((entry) => !taken.has(entry))
      .map((entry) => ({ name: entry.name, entry, archiveOnly: true })),
  ];
}

function sideRow({ name, entry, archiveOnly }: ListedJunction): Markup {
  if (!entry) return html`<div class="real-row dim">${losBadge('?')}<b>${name}</b><span>无台账</span></div>`;
  const known = figuresSoFar(entry);
  const figures = known && !known.invalid ? known : null;
  const facts = [
    flowText(entry) || (!known?.invalid && '无流量'),
    known?.invalid && unsolvedText(entry),
    delayText(figures) || (figures?.satAvg !== undefined && `v/c ${figures.satAvg.toFixed(2)}`),
    archiveOnly && '台账',
  ].filter(Boolean);
  return html`<button type="button" class="real-row${entry.id === __evalSpotSel && ' on'}" data-key="${entry.id}"${on('click', 'qvEvalSpotPick', entry.id)}>${losBadge(gradeSoFar(entry))}<b>${name}</b><span>${facts.join(' · ')}</span></button>`;
}

/** So many are listed until more are asked for. */
const LISTED = 100;
let mostListed = LISTED;

const selected = (): ArchiveEntry | undefined => state.spotLedger.find(({ id }) => id === __evalSpotSel);

const operations = {
  /** Opens the card of an entry and brings it into sight. */
  evalSpotShowDetail(entry: ArchiveEntry): void {
    qv.evalSpotDrawDetail(entry);
    byId('evalSpotDetailCard')?.scrollIntoView({ behavior: 'smooth', block: 'nearest' });
  },

  evalSpotDrawDetail(entry: ArchiveEntry): void {
    __evalSpotSel = entry.id;
    show(byId('evalSpotDetailCard'), true);
    qv.qvRenderLosStdBar();
    const missing = trafficOf(entry) ? '' : NO_TRAFFIC;
    const res = (!missing && solvedEntry(entry)) || emptied(entry);
    const hcm = spotHcm(res);
    const los = qv.qvLosOfEntry(entry);
    const traffic = trafficText(entry);
    setText(
      'evalSpotDetailTitle',
      `路口详情评价 · ${entry.name}（${traffic && `${traffic} · `}台账 ${judgedAt(entry) || '—'} · 周期 ${hcm.C ? `${hcm.C}s` : '—'} · 服务水平 ${los}）`,
    );
    const blocked = blockedLeftTurns(res);
    put(
      byId('evalSpotDetailKpis'),
      html`${blocked && html`<p class="banner warn">${blocked}</p>`}${keyFigures(hcm, los, missing)}`,
    );
    show(byId('evalSpotDiagWrap'), true);
    qv.evalSpotMetricRender(res, hcm);
    put(byId('evalSpotTable'), flowTable(hcm, missing));
    qv.qvEvalSpotSideList();
  },

  /** What every lane and approach shows of a figure, by the standard in force. */
  evalSpotMetricMaps(res: SpotSolveResult, hcm: HcmResult, key: MetricKey): MetricMaps {
    return evalSpotMetricMaps(res.s, hcm, key, qv.qvLosOf);
  },

  /** Draws the chosen figure at every lane and approach. */
  evalSpotMetricRender(res: SpotSolveResult, hcm: HcmResult): void {
    __evalSpotCtx = { res, hcm };
    evalSpotMetricTabs(__evalSpotMetric);
    const { lanes, chips } = qv.evalSpotMetricMaps(res, hcm, __evalSpotMetric);
    put(
      byId('evalSpotArmChips'),
      hcm.invalid || !hcm.rows.length
        ? html`<p class="hint">配时不可用或该方案无进口数据：无法输出分进口指标。</p>`
        : html`${chips.map(armChip)}`,
    );
    put(byId('evalSpotMetricLegend'), evalMetricLegendHTML(__evalSpotMetric));
    qv.renderSpotDiagram(res, 'evalSpotDiagram', { laneMap: lanes });
  },

  qvEvalMetricSet(key: MetricKey): void {
    __evalSpotMetric = evalMetricDef(key).k;
    if (__evalSpotCtx) qv.evalSpotMetricRender(__evalSpotCtx.res, __evalSpotCtx.hcm);
    else evalSpotMetricTabs(__evalSpotMetric);
  },

  /** Draws an evaluated junction into another drawing; false when there is nothing to draw. */
  qvEvalSpotDiagram(el: SVGElement, hcm: HcmResult | null | undefined): boolean {
    const ctx = __evalSpotCtx;
    if (!hcm || hcm.invalid || !hcm.rows.length || ctx?.hcm !== hcm || !el.id) {
      put(el, html`<text x="280" y="280" text-anchor="middle" fill="currentColor">暂无渠化/评价数据</text>`);
      return false;
    }
    const { lanes } = qv.evalSpotMetricMaps(ctx.res, hcm, __evalSpotMetric);
    qv.renderSpotDiagram(ctx.res, el.id, { laneMap: lanes });
    return true;
  },

  /** The current line's junctions first, then all other entries. */
  qvEvalSpotSideList(): void {
    const items = listed();
    put(
      byId('evalSpotSide'),
      html`<header><b>路口评价列表</b> <span class="hint">点击切换 · 共 ${items.length} 个</span>
        <button type="button" class="text-btn"${on('click', 'qvEvalSpotBack')}>⟵ 返回路口总览</button></header>
        <div class="eval-rows">${
          items.length
            ? html`${items.slice(0, mostListed).map(sideRow)}${
                items.length > mostListed &&
                html`<button type="button" class="text-btn"${on('click', 'qvEvalSideMore')}>显示更多</button>`
              }`
            : html`<p class="empty">暂无路口：在「单点优化」保存路口台账，或在「干线优化」中添加路口。</p>`
        }</div>`,
    );
  },

  qvEvalSideMore(): void {
    mostListed += 4 * LISTED;
    qv.qvEvalSpotSideList();
  },

  qvEvalSpotPick(id: string): void {
    const entry = state.spotLedger.find((e) => e.id === id);
    if (entry) qv.evalSpotShowDetail(entry);
  },

  qvEvalSpotBack(): void {
    show(byId('evalSpotDetailCard'), false);
    __evalSpotSel = null;
    __evalSpotCtx = null;
    qv.evalSpotRefreshMarkers();
    qv.qvRenderSpotDash();
    byId('evalPaneSpot')?.scrollTo({ top: 0, behavior: 'smooth' });
  },

  qvEvalSpotView(): void {
    if (__evalSpotSel) qv.spotLedgerView(__evalSpotSel);
  },

  /** Takes the chosen entry into 单点优化, once unsaved work there is settled. */
  qvEvalSpotToSpot(): void {
    if (!__evalSpotSel) {
      qv.showToast('请先选择路口', 'error');
      return;
    }
    const entry = selected();
    if (!entry) {
      qv.showToast('台账记录不存在', 'error');
      return;
    }
    if (!entry.plan) {
      qv.showToast(`「${entry.name}」没有可载入的单点配时`, 'error');
      return;
    }
    if (!allowed('spot', 'edit', '载入台账方案')) return;
    leaveDesign('打开其他路口后', () => {
      if (!qv.switchTab('spot')) return;
      qv.spotLedgerLoad(entry.id);
      if (byId('spotCalc')?.checkVisibility())
        qv.showToast(`已同步「${entry.name}」：可在单点优化中查看与调整`);
    });
  },
};
const table = {
  ...operations,
  QV_EVAL_METRICS,
  evalMetricDef,
  evalMetricColor,
  evalMetricLegendHTML,
  evalSpotMetricTabs,
};
type DetailOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DetailOperations {
    readonly __evalSpotMetric: MetricKey;
    readonly __evalSpotSel: string | null;
    readonly __evalSpotCtx: Evaluated | null;
  }
}

export function install(): void {
  define(table);
  expose('__evalSpotMetric', () => __evalSpotMetric);
  expose('__evalSpotSel', () => __evalSpotSel);
  expose('__evalSpotCtx', () => __evalSpotCtx);
}
