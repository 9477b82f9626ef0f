/** 优化前后对比: the line's present plan against the one without coordination, or against any plan of its history. */

import { exportDate } from '../../arterial/plans/timing-sheet.ts';
import { leastBand, presentPhases } from '../../core/engine/index.ts';
import { on, value } from '../../core/kit/events.ts';
import { flag, html, type Markup } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line } from '../../core/model/line.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { type ComparedPlan, figuresOf, qvBaseSolution } from '../../live/cars/baseline.ts';
import { throughLamps } from '../../live/cars/driven-plan.ts';
import { icon } from '../../shell/icons.ts';
import { bandedPlan, type HistorySnapshot, isOfLine, snapshotsOf, tagText } from '../history/snapshot.ts';
import { changeTiles, planPanes, timingOf, timingTable } from './compare-view.ts';
import { type ComparedSide, comparedFigures, lampsText, shownValue, sideOf, WHOSE } from './comparison.ts';
import {
  copyRecord,
  offerRecord,
  type RecordRow,
  recordRow,
  recordTable,
  recordText,
} from './plan-record.ts';

const DIALOG = 'qvBeforeAfterModal';
const RECORD = 'qvBaBaseViewModal';
/**
 * Stands for "no snapshot" in the select, whose values are text; snapshotOf and qvBaBaseChange
 * turn it back into null.
 */
const BASE = '__base__';
/**
 * A snapshot's id or the snapshot itself; null, undefined and BASE ask for the default plan of
 * that side.
 */
type Asked = string | HistorySnapshot | null | undefined;

interface Compared {
  line: Line;
  base: ComparedSide;
  opt: ComparedSide;
  titles: { base: string; opt: string };
}
/**
 * The comparison opened last. qvOpenBeforeAfter replaces it as a whole, and a refused request
 * leaves the former one in place.
 */
let __qvBaDemo: Compared | null = null;

/**
 * `control` is attribute markup as made by `on`, so it is placed inside the tag and not in the
 * label.
 */
const button = (label: string, control: Markup, title = ''): Markup =>
  html`<button type="button" class="btn small"${title && html` title="${title}"`}${control}>${label}</button>`;

function snapshotOf(line: Line, asked: Asked): HistorySnapshot | null {
  if (!asked || asked === BASE) return null;
  return typeof asked === 'string' ? qv.qvHistFind(line, asked) : asked;
}

/**
 * Returns null so that comparablePlan can report a problem and give back "no plan" in one
 * expression.
 */
function refuse(text: string): null {
  qv.showToast(text, 'error');
  return null;
}

/**
 * A former plan as it would run on the line as it is now. Where junctions run something else, it meets their lamps, in
 * the time of the line's present plan.
 */
export function formerPlan(line: Line, snapshot: HistorySnapshot): ComparedPlan {
  const { others } = qv.qvWaveNow(line);
  // The start offset is needed only when some junctions run something else. It comes from the
  // first row of the present solution, and is undefined if there is none.
  const from = others.length ? qvLineSolution(line)?.rows[0].offset : undefined;
  return throughLamps(bandedPlan(line, snapshot, leastBand(state), from), others);
}

/** The plan of a snapshot; none when it belongs to other junctions. */
export function comparablePlan(line: Line, snapshot: HistorySnapshot): ComparedPlan | null {
  // The lamps are worked in by formerPlan already, so a plan returned here must not be sent
  // through throughLamps again.
  if (isOfLine(snapshot, line)) return formerPlan(line, snapshot);
  const [had, has] = [snapshot.rows.length, line.intersections.length];
  // With 5 rows against 6 junctions the message names both counts; with equal counts it speaks of
  // the order of the junctions instead.
  const differs = had === has ? '路口次序与当前干线' : `路口数（${had}）与当前干线（${has}）`;
  return refuse(`所选历史方案的${differs}不一致，无法对比`);
}

function baseChoice(line: Line, chosen: HistorySnapshot | null): Markup {
  // Offers just the snapshots that comparablePlan would accept, newest first. Sorting works on the
  // array that `filter` has made, so the history keeps its own order.
  const usable = snapshotsOf(line)
    .filter((snapshot) => isOfLine(snapshot, line))
    .sort((a, b) => b.ts - a.ts);
  return html`<div class="compare-base"><label for="qvBaBaseSel">对比基准（优化前）</label>
    <select id="qvBaBaseSel"${on('change', 'qvBaBaseChange', value)}><option value="${BASE}"${flag('selected', !chosen)}>现状人工方案（各路口独立配时、相位差 0）</option>${usable.map(
      ({ id, at, tag, C }) =>
        html`<option value="${id}"${flag('selected', id === chosen?.id)}>历史方案：${at} · ${tagText(tag)} · C=${Math.round(C)}s</option>`,
    )}</select>
    ${button('📚 历史方案', on('click', 'qvOpenHistory'), '打开历史方案列表：查看、勾选两条互相对比、删除')}
    <span class="hint">共 ${usable.length} 条可用历史方案</span></div>`;
}

/** How the drawn cars of a plan fare, and all others on average. */
function fate({ runs, up, dn }: ComparedSide): string {
  // Two statements are joined: the stops of the drawn cars, and the mean over all cars. With 1
  // stop up and 0 down the counts are given; with 0 and 0 the text says that the cars pass without
  // stopping.
  const [drawnUp, drawnDn] = [figuresOf(runs.up).stops, figuresOf(runs.dn).stops];
  // "双向" is claimed only when a car was drawn in both directions.
  const through = `${runs.up && runs.dn ? '双向' : ''}不停车通过`;
  const drawn = drawnUp + drawnDn ? `上行停 ${drawnUp} 次、下行停 ${drawnDn} 次` : through;
  const [meanUp, meanDn] = [up, dn].map(({ stops }) => shownValue({ unit: '次' }, stops));
  return `图中车辆${drawn}；全部车辆平均上行停 ${meanUp} 次、下行停 ${meanDn} 次`;
}

/**
 * `names` holds the plan before and then the one after. A null snapshot means the default plan of
 * that side, which gets an explanation of its own; `C` is used just for the one after.
 */
function introduction(
  before: HistorySnapshot | null,
  after: HistorySnapshot | null,
  names: string[],
  C: number,
): Markup {
  return html`<p>左＝<b class="before"><i class="swatch before"></i>优化前 · ${names[0]}</b>${
    !before && '：各路口沿用自身人工配时、相位差 0，互不协调'
  }；右＝<b class="after"><i class="swatch after"></i>优化后 · ${names[1]}</b>${
    !after && `：公共周期 ${Math.round(C)}s + 相位差协调`
  }。两图共用同一时间轴，可直接比较车辆通行轨迹。${WHOSE}${(before || after) && '各方案均按干线现在的间距和设计速度计算。'}</p>`;
}

/**
 * Works the rows out anew at each call. Without a base solution the list is empty, which the three
 * callers below check before they show, save or copy.
 */
function baseRows(line: Line): RecordRow[] {
  // `name` and `phases` follow the spread so that they win over fields of the same name in the
  // solution's row.
  return (qvBaseSolution(line)?.rows ?? []).map((row, i) =>
    recordRow({
      ...row,
      name: junctionName(row.it, i),
      phases: qv.qvNamedPhases(row.it, presentPhases(row.it)),
    }),
  );
}

/** What is said of the plan before, and the ways to its record: a former one of the line, or what runs without a wave. */
function describe(early: HistorySnapshot | null) {
  // Both results have the same keys, so the dialog needs no further distinction. The controls of a
  // snapshot lead to the history operations with its id, those of the default plan to the
  // qvBa…Base operations below.
  if (early)
    return {
      uncoordinated: !early.coord,
      name: `历史方案（${early.at}）`,
      title: `历史方案（${early.at} · ${tagText(early.tag)}）`,
      titleTip: '点击查看该历史方案的完整配时记录',
      viewTip: '查看该历史方案记录',
      head: ['优化前周期', '优化前相位差', '优化前协调绿灯'],
      note: '左为所选历史方案，右为优化后方案',
      snapshot: '所选历史方案的配时快照',
      view: on('click', 'qvHistView', early.id),
      save: on('click', 'qvHistExport', early.id),
      copy: on('click', 'qvHistCopy', early.id),
    };
  return {
    uncoordinated: true,
    name: '现状人工方案（无协调）',
    title: '现状人工方案（无协调）',
    titleTip: '点击查看上一次优化前的方案记录（各路口现状人工配时快照）',
    viewTip: '点击查看上一次优化前的方案记录',
    head: ['现状周期', '现状相位差', '现状协调绿灯'],
    note: '现状周期为干线中录入的周期，可各不相同（无公共周期）；优化后统一为公共周期并给出相位差',
    snapshot: '各路口现状人工配时的快照',
    view: on('click', 'qvBaViewBase'),
    save: on('click', 'qvBaExportBase'),
    copy: on('click', 'qvBaCopyBase'),
  };
}

/**
 * Without coordination the plan before has no bands of its own to show, so its pane borrows those
 * of the plan after as a reference, and the legend says so. The keys 'base' and 'opt' given to
 * qvBaDemo must match the fields of Compared.
 */
function panes({ line, base, opt, titles }: Compared, was: ReturnType<typeof describe>): Markup {
  const { uncoordinated } = was;
  return planPanes(line, [
    {
      side: 'before',
      tag: 'base',
      title: html`<button type="button" class="fold-head" title="${was.titleTip}"${was.view}>① 优化前 · ${was.title}</button>`,
      fate: fate(base),
      buttons: html`${button('📋 查看方案记录', was.view, was.viewTip)}${button('▶ 模拟头车演示（优化前）', on('click', 'qvBaDemo', 'base'), `对「${titles.base}」跑一遍上行/下行头车演示，直观对比轨迹与绿波带的贴合程度`)}`,
      legend: `绿虚线=上行轨迹 · 蓝虚线=下行轨迹 · 「等 Ns」=停车等待秒数${uncoordinated ? ' · 绿/蓝带＝优化后协调绿波带（参照，现状无协调）' : ' · 绿/蓝带＝该方案自身的绿波带'}`,
      shown: base,
      bands: uncoordinated ? opt : undefined,
    },
    {
      side: 'after',
      tag: 'opt',
      title: html`② ${titles.opt}`,
      fate: fate(opt),
      buttons: button(
        '▶ 模拟头车演示（优化后）',
        on('click', 'qvBaDemo', 'opt'),
        `对「${titles.opt}」跑一遍上行/下行头车演示`,
      ),
      legend: '绿色带=上行绿波带 · 蓝色带=下行绿波带 · 轨迹贴带行驶即不停车通过',
      shown: opt,
    },
  ]);
}

/**
 * Called by name through the registry, from the controls in the markup as well as from other
 * operations. A renamed entry needs the same change in each `on` call that names it.
 */
const operations = {
  // Resolves both sides to plans, works out how cars fare in each, stores the result for the demo
  // buttons and then builds the dialog. Every check that can refuse comes before the stored
  // comparison is touched.
  qvOpenBeforeAfter(before?: Asked, after?: Asked): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) {
      refuse('请先配置至少 2 个路口');
      return;
    }
    const [early, late] = [snapshotOf(line, before), snapshotOf(line, after)];
    const plans = [early, late].map((snapshot) => snapshot && comparablePlan(line, snapshot));
    // A snapshot without a plan was turned down by comparablePlan, which has shown its message, so
    // nothing more is said here. Going on would put the default plan in its place.
    if ((early && !plans[0]) || (late && !plans[1])) return;
    const now = plans[1] ?? qvLineSolution(line);
    const former = plans[0] ?? qvBaseSolution(line);
    if (!now || !former) {
      // If the present plan exists, it must be the base that is missing.
      refuse(now ? '现状方案构造失败' : '绿波方案计算失败，请检查相位配置');
      return;
    }
    const wave = qv.qvWaveNow(line);
    // Plans from snapshots have met the lamps of the deviating junctions in formerPlan; the two
    // default plans meet them here. So each plan goes through throughLamps once.
    const met = (plan: ComparedPlan, snapshot: HistorySnapshot | null) =>
      sideOf(line, snapshot ? plan : throughLamps(plan, wave.others), leastBand(state));
    const [base, opt] = [met(former, early), met(now, late)];
    // The wave's own text describes what runs now, so it is left out when the right side is a
    // former plan.
    const lamps = lampsText(line, wave, late ? '' : wave.text);
    const was = describe(early);
    const names = [was.name, late ? `历史方案（${late.at}）` : `绿波协调方案（周期 ${Math.round(now.C)}s）`];
    // Must be set before the markup is built, because `panes` reads it, and it keeps the titles
    // for the demo. A cycle of 89.6 is named as 90s.
    __qvBaDemo = { line, base, opt, titles: { base: `优化前 · ${names[0]}`, opt: `优化后 · ${names[1]}` } };

    // Rows are matched to junctions by index alone. That is sound for snapshots because
    // comparablePlan has turned down those of other junctions or another order.
    const timing = timingTable(
      [...was.head, '优化周期', '优化相位差', '优化协调绿灯'],
      line.intersections.map((it, i) => ({
        name: junctionName(it, i),
        before: timingOf(former.rows[i], former.C),
        after: timingOf(now.rows[i], now.C),
      })),
    );
    qv.qvModal(
      DIALOG,
      `优化前后对比 · ${names[0]} vs ${names[1]}`,
      html`<div class="compare">${introduction(early, late, names, now.C)}${baseChoice(line, early)}${changeTiles(comparedFigures(base, opt))}${lamps && html`<p class="banner warn">${lamps}</p>`}${!late && wave.rests && html`<p class="banner info">${wave.rests}。「优化后」为绿波运行时段内的效果。</p>`}${panes(__qvBaDemo, was)}
        <h4 class="section-title">逐路口配时方案对比<span class="hint compare-note">${was.note}</span></h4>
        ${timing}<div class="dialog-foot"><span class="hint">「优化前方案」＝${was.snapshot}</span>
        <button type="button" class="btn"${was.save}>⬇ 生成优化前方案（Excel）</button><button type="button" class="btn"${was.copy}>${icon('copy', 16)} 复制优化前方案</button><button type="button" class="btn"${on('click', 'qvOpenHistory')}>📚 历史方案</button></div></div>`,
      { width: 'wide', line, front: true },
    );
  },

  // Builds the dialog again from the start, since the figures, texts and buttons all depend on the
  // base.
  qvBaBaseChange(id: string): void {
    qv.qvOpenBeforeAfter(id === BASE ? null : id);
  },

  qvBaDemo(which: string): void {
    if (!__qvBaDemo) {
      refuse('对比数据未就绪');
      return;
    }
    // Everything but 'base' counts as the plan after.
    const key = which === 'base' ? 'base' : 'opt';
    // Plays the plan and runs that the open dialog was built from, without solving again, so the
    // demo matches the diagram beside it.
    const { plan, runs } = __qvBaDemo[key];
    qv.qvHeadcarRender(__qvBaDemo.line, plan, runs.up, runs.dn, runs.cum, __qvBaDemo.titles[key]);
  },

  qvBaExportBase(): void {
    const line = qv.qvCurLine();
    const rows = baseRows(line);
    if (!rows.length) {
      refuse('请先选择干线');
      return;
    }
    // The rows checked above are the ones written, so the count in the closing message agrees with
    // the file.
    offerRecord(rows, {
      file: `优化前方案_现状人工配时_${exportDate()}.xls`,
      title: `干线：${line.name} · 优化前方案（现状人工配时，各路口独立、相位差 0，无绿波协调） · 生成时间 ${new Date().toLocaleString('zh-CN')}`,
      cycle: '现状周期',
      green: '协调相位绿灯',
      done: `已生成优化前方案（${rows.length} 个路口）`,
    });
  },

  qvBaCopyBase(): void {
    const line = qv.qvCurLine();
    const rows = baseRows(line);
    const lead = ['优化前方案（现状人工配时 · 无协调）', `干线：${line.name}`];
    // Without rows nothing is copied. `void` marks that the copying is not waited for.
    if (rows.length) void copyRecord(recordText(lead, rows), '优化前方案');
  },

  qvBaViewBase(): void {
    const line = qv.qvCurLine();
    const rows = baseRows(line);
    if (!rows.length) {
      refuse('暂无优化前方案记录');
      return;
    }
    // The line's own city goes first, then the city of the page, then a dash.
    const facts = [
      ['干线', line.name],
      ['城市', line.city || state.city || '—'],
      ['路口数', rows.length],
      ['协调方式', '无协调（相位差 0）'],
      ['查看时间', new Date().toLocaleString('zh-CN')],
    ];
    // Has an id of its own, which its close button hands to qvCloseModal, so that the record and
    // not the comparison is addressed.
    qv.qvModal(
      RECORD,
      `优化前方案记录 · ${line.name}`,
      html`<div class="compare"><div class="figures">${facts.map(([label, text]) => html`<div><span>${label}</span><b>${text}</b></div>`)}</div>
        <h4 class="section-title">优化前方案记录 · 各路口现状人工配时快照<span class="hint compare-note">即上一次优化前保存的原始方案，可直接作为方案报审与效果评估的对比基准</span></h4>
        ${recordTable(rows, '现状周期')}<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvBaExportBase')}>⬇ 导出 Excel</button><button type="button" class="btn"${on('click', 'qvBaCopyBase')}>${icon('copy', 16)} 复制文本</button><button type="button" class="btn"${on('click', 'qvCloseModal', RECORD)}>关闭</button></div></div>`,
      { width: 'wide', line, front: true },
    );
  },
};
type BeforeAfterOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  // Declaration merging gives `qv` the types of these operations; the functions themselves are
  // there once `install` has run.
  interface Registry extends BeforeAfterOperations {}
}

/**
 * Must run before a control or another module calls one of the operations.
 */
export function install(): void {
  define(operations);
  // A getter is handed over because the variable is reassigned; its value at this moment would
  // stay null.
  expose('__qvBaDemo', () => __qvBaDemo);
}
