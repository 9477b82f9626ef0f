/** The run player's markup. */
import { timeY } from '../../arterial/diagram/diagram-layout.ts';
import { shortNames } from '../../arterial/diagram/short-names.ts';
import { SIG } from '../../arterial/diagram/signal-bars.ts';
import { modC } from '../../core/engine/index.ts';
import { numberValue, on } from '../../core/kit/events.ts';
import { flag, html, type Markup } from '../../core/kit/markup.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Direction, SolutionRow } from '../../core/model/line.ts';
import { clockAt, lineAt } from '../../core/model/moments.ts';
import { drivenPlan } from '../../live/cars/driven-plan.ts';
import { wholeOffset } from '../../live/cars/line-cars.ts';
import type { Trip } from '../../live/cars/trip.ts';
import { type CarDiagram, carDiagram, ON_PAGE } from '../../live/diagram/car-diagram.ts';
import { type DrawingSize, roomOf } from '../../live/diagram/comparison-diagram.ts';
import { runsInstead, waveText } from '../../live/timing/wave.ts';
import { LAMP_WORD, lampsAlong } from '../lamp-at.ts';
import { type RunLine, spanOf } from './run-lines.ts';

/**
 * The hint in the list's header quotes this number, so the text follows when the limit changes.
 */
export const MOST = 4;

export interface RunPane {
  /**
   * The line's place in the whole list, not among the panes: the buttons of a pane pass it to the
   * operations that the list items also call with their own index.
   */
  srcIdx: number;
  e: RunLine;
  /** Seconds that its diagram shows, and its measures. */
  TOT: number;
  /**
   * The scale by which `cursor` places its line, lamps and cars. It comes from the same solution,
   * `TOT` and `size` as the drawing underneath, so a change to one of them has to reach both.
   */
  d: CarDiagram;
  size: DrawingSize;
}

/** What the lamps of a pane show at a time of day. */
type PaneLamps = (i: number, dir: Direction) => ReturnType<ReturnType<typeof lampsAlong>>;
/**
 * The reader of the lamps is made once for a pane and then asked for each junction and direction.
 * The time is cut to the whole second, so 3600.9 still shows the lamps of 3600, and all lamps of
 * one call belong to the same second.
 */
export function lampsOf({ e }: RunPane, at: number): PaneLamps {
  const lamps = lampsAlong(e.l);
  return (i, dir) => lamps(i, dir, clockAt(Math.floor(at)));
}

/** The drawings are as large as the dialog shows them, so that texts, lamps and cars keep their size. */
const SIZE = { alone: [720, 262], low: [720, 188], together: [476, 176] } as const;

/**
 * `size` has to stay the very tuple out of `SIZE`, not a copy, because `stateCards` compares it by
 * identity to decide whether names are shortened.
 */
export function runPane(e: RunLine, srcIdx: number, shown: keyof typeof SIZE): RunPane {
  const size = SIZE[shown];
  // A cycle of 120 s gives three cycles, 360 s. One of 150 s would give 450 s, which is over 420,
  // so two cycles are shown, 300 s.
  const TOT = spanOf(e.C);
  return { srcIdx, e, TOT, size, d: carDiagram(roomOf(size), e.sol, e.sim.cum, TOT, ON_PAGE, '') };
}

const km = (metres: number): string => (metres / 1000).toFixed(2);
const whole = Math.round;
/**
 * The offset as the table has it. An `offsetShown` of 0 counts as given; only a missing one falls
 * back to `offset`.
 */
const shownOffset = ({ offset, offsetShown }: SolutionRow): number => whole(offsetShown ?? offset);

/**
 * Each direction has three outcomes: no width means that the plan has no through band, a width
 * that does not hold now reads as interrupted, and otherwise the seconds are shown. A width of
 * 23.6 that holds becomes 24s.
 */
function bandWidths({ bw, l }: RunLine): string {
  const now = qv.qvWaveNow(l);
  const width = (seconds: number, holds: boolean) =>
    seconds > 0 ? (holds ? `${whole(seconds)}s` : '中断') : '未贯通';
  return `带宽 ↑${width(bw.up, now.up)} ↓${width(bw.dn, now.down)}`;
}

/** Characters of a name in a narrow list, beside its number. */
const NAME_ROOM = 4;

/**
 * `i` is the index that both click operations receive, so it must be the place in the full list.
 * Each junction shows two offsets: the absolute one from `wholeOffset`, which needs all rows and
 * the cycle, and the one relative within the table.
 */
function lineItem(e: RunLine, i: number, selected: boolean): Markup {
  const names = e.l.intersections.map(junctionName);
  const short = shortNames(names, NAME_ROOM);
  const junctions = e.sol.rows.map(
    (row, k) =>
      html`<li><span title="${names[k]}">${k + 1}. ${short[k]}</span><span>相位差 ${wholeOffset(row, e.sol.rows, e.C)}s（绝对 · 表内相对 ${shownOffset(row)}s）</span></li>`,
  );
  return html`<div class="rp-line${selected && ' on'}" data-key="${e.lineId}"${on('click', 'qvRunSelect', i)}>
    <input type="checkbox" title="勾选加入同屏对比" aria-label="${e.name} 加入同屏对比"${flag('checked', selected)}${on('click', 'qvRunToggleSel', i)}>
    <b>${e.name} 绿波带</b>${e.saved ? html`<span class="tag ok">已保存 ${e.saved}</span>` : html`<span class="tag warn">未保存</span>`}
    <small>${e.trip.toFixed(1)}s　${whole(e.kmh)}km/h　${e.n} 路口 · ${km(e.dist)} km · 周期 ${whole(e.C)}s　${bandWidths(e)}</small>
    ${selected && html`<ol>${junctions}</ol>`}</div>`;
}

/**
 * `sel` holds indices into `lines`, so both must come from the same state of the list. The city of
 * the first line heads the list for all of them, and an empty list shows a dash.
 */
export function runList(lines: readonly RunLine[], sel: readonly number[]): Markup {
  const city = lines[0]?.city || '—';
  return html`<header><h3 class="section-title">干线绿波带 <small id="qvrCnt">${lines.length} 条</small></h3>
      <p class="hint">${city}交警支队<br>${city} · 线协调</p>
      <div class="column-tools"><button type="button" class="btn small"${on('click', 'qvRunSelAll')}>全选</button><button type="button" class="btn small"${on('click', 'qvRunSelNone')}>清空</button><span class="hint">勾选多条可同屏对比（≤${MOST}）</span></div></header>
    <div class="rp-lines">${lines.map((e, i) => lineItem(e, i, sel.includes(i)))}</div>`;
}

/** The frame of the dialog; the parts with ids are drawn by themselves. */
export function runFrame(): Markup {
  const speed = (v: number) =>
    html`<button type="button" data-speed="${v}"${on('click', 'qvRunSpeed', v)}>${v}×</button>`;
  return html`<div class="rp"><aside id="qvrList"></aside><section>
    <header><div><h3 class="panel-title" id="qvrTitle">—</h3><p class="hint" id="qvrMeta"></p></div><div><b id="qvrClock">--:--:--</b><span class="hint">实时运行（1 秒走 1 秒）</span></div></header>
    <div id="qvrPanes"></div>
    <footer><div class="column-tools">
      <button type="button" class="btn main" id="qvrPlay"${on('click', 'qvRunToggle')}>⏸ 暂停</button>
      <button type="button" class="btn" title="回退 1 秒"${on('click', 'qvRunStep', -1)}>⏮ −1s</button>
      <button type="button" class="btn" title="前进 1 秒"${on('click', 'qvRunStep', 1)}>⏭ +1s</button>
      <input type="range" id="qvrSlider" min="0" max="100" step="1" value="0" title="拖动可逐秒回放" aria-label="时刻"${on('input', 'qvRunScrub', numberValue)}>
      <b id="qvrT">t = 0s</b>
      <span class="segmented" id="qvrSpeeds" title="演示推进倍速">${[1, 2, 4].map(speed)}</span>
      <button type="button" class="btn" title="把扫描线对齐到当前系统时刻"${on('click', 'qvRunLive')}>↻ 回到实时</button></div>
      <p class="hint">蓝色扫描线＝当前时刻（默认跟随系统时钟 1 秒走 1 秒）；可暂停、⏮/⏭ 单步、拖动滑块逐秒回放，倍速只改变推进快慢。每个路口的 ↑/↓ 灯色与「剩余秒数」随扫描线同步刷新，与路口实际灯态一致；↑绿 / ↓蓝 圆点为上下行头车沿绿波带的实时位置。左侧勾选多条绿波带即可<b>同屏对比</b>：各干线周期不同时统一按最大量程对齐时间轴，同一根扫描线在所有图上同步推进。</p></footer>
  </section></div>`;
}

/**
 * `k` goes into the tag of the diagram and into the ids of stage and states, so it must differ
 * between panes that are on the page together.
 */
export function paneMarkup({ e, srcIdx, TOT, size }: RunPane, k: number): Markup {
  const { l, sol, sim } = e;
  // While the wave has a text to show, the trip is labelled as the plan's, since the figure comes
  // from the plan and not from what is driven now.
  const figures = `${qv.qvWaveNow(l).text ? '方案行程' : '行程'} ${e.trip.toFixed(1)}s · ${whole(e.kmh)}km/h · 周期 ${whole(e.C)}s · ${e.n} 路口 · ${km(e.dist)}km · ${bandWidths(e)}`;
  const chips = l.intersections.map(
    (it, i) =>
      html`<span>${i + 1}. ${junctionName(it, i)} <small>${i ? `${whole(it.distance)}m` : '起点'}</small></span>`,
  );
  // Each pane catches its own failure, so one line that cannot be drawn leaves a message in its
  // place and the other panes still appear.
  let drawing: Markup;
  try {
    // Bands end where drivers lose them.
    const bandSol = drivenPlan(sol, qv.qvWaveNow(l));
    // `sol` stays the plan itself, and only `bandSol` carries the bands as they are driven. `TOT`
    // and `size` are those that `runPane` scaled `d` with, which keeps the cursor on the drawing.
    drawing = qv.qvBaDiagram(l, sol, sim, { TOT, showBand: true, bandSol, tag: `run${k}`, size });
  } catch (error) {
    // The reader sees the short reason; the raw error is kept in the tooltip.
    drawing = html`<p class="empty" title="${String(error)}">时距图渲染失败：${reasonOf(error)}</p>`;
  }
  return html`<article data-key="${e.lineId}"><header><b>${e.name} 绿波带</b><span class="hint">${figures}</span>
      <button type="button" class="text-btn" title="只看这条"${on('click', 'qvRunOnly', srcIdx)}>单看</button><button type="button" class="text-btn" title="从同屏对比中移出"${on('click', 'qvRunToggleSel', srcIdx)}>移出</button></header>
    ${waveText(l)}<div class="rp-chips">${chips}</div><div class="rp-stage" id="qvrStage${k}">${drawing}</div><div class="rp-states" id="qvrStates${k}"></div></article>`;
}

/**
 * There are three cases: no pane, several, or one. `span` is used only for several, where it names
 * the shared time axis; a single pane is described by its own line.
 */
export function paneTitle(panes: readonly RunPane[], span: number): [title: string, about: string] {
  const [first] = panes;
  if (!first) return ['—', ''];
  if (panes.length > 1)
    return [
      `同屏对比 ${panes.length} 条绿波带`,
      `统一时间轴 0–${whole(span)}s（取各干线周期最大量程）· 同一扫描线同步推进`,
    ];
  const { e } = first;
  const saved = e.saved ? ` · 已保存 ${e.saved} 版方案` : '';
  return [
    `${e.name} 绿波带`,
    `周期 ${whole(e.C)}s · ${e.n} 路口 · ${km(e.dist)} km · 上行→${e.l.upDir} / 下行→${e.l.downDir} · ${bandWidths(e)}${saved}`,
  ];
}

/**
 * `t` and `lampAt` should stand for the same moment, as the cards print the cycle progress from
 * the one and the lamps from the other. Names are shortened only in the narrow panes of a
 * comparison, and the full name stays in the tooltip.
 */
export function stateCards({ e, size }: RunPane, t: number, lampAt: PaneLamps): Markup {
  const now = qv.qvWaveNow(e.l);
  const names = e.l.intersections.map(junctionName);
  const shown = size === SIZE.together ? shortNames(names, NAME_ROOM) : names;
  // The remaining seconds are rounded up, so a lamp with 0.4 s left still reads 1s. The progress
  // counts from the junction's own offset: with a cycle of 120, an offset of 30 and t = 400, it is
  // 370 modulo 120, which is 10.
  return html`${e.sol.rows.map((row, i) => {
    const chip = (dir: Direction, arrow: string) => {
      const { c, remain } = lampAt(i, dir);
      return html`<span class="rp-lamp ${c}">${arrow} ${LAMP_WORD[c]}灯 ${Math.ceil(remain)}s</span>`;
    };
    const it = e.l.intersections[i];
    const way = i ? `间距 ${whole(it.distance)}m` : '起点';
    const offset = wholeOffset(row, e.sol.rows, e.C);
    return html`<div><b title="${names[i]}">${i + 1} ${shown[i]}</b>${chip('up', '↑')}${chip('down', '↓')}<small>相位差 ${offset}s（绝对基准 · 表内相对 ${shownOffset(row)}s） · 周期进度 ${Math.floor(modC(t - offset, e.C))}/${whole(e.C)}s · ${way}</small>${runsInstead(now, i)}</div>`;
  })}`;
}

/**
 * `edge` is the width of the white rim, which sets a dot off from the bands and lines beneath it.
 */
const dot = (x: number, y: number, r: number, fill: string, edge: number): Markup =>
  html`<circle cx="${x.toFixed(1)}" cy="${y.toFixed(1)}" r="${r}" fill="${fill}" stroke="#fff" stroke-width="${edge}"/>`;

/** What lies over a diagram at a time of day. */
export function cursor({ e, d }: RunPane, t: number, label: string, lampAt: PaneLamps): Markup {
  // With a base of 20 and a span of 360, t = 1000 falls on 980 modulo 360, so the line stands at
  // 260 s. A plan without rows counts from 0.
  const base = e.sol.rows[0]?.offset || 0;
  // The drawing counts from the first junction's cycle, the lamps from the clock.
  const time = modC(t - base, d.span);
  const y = timeY(d, time);
  // `d.right` is a margin, while `right` is the x where the plot ends.
  const right = d.width - d.right;
  // Two lamps for each junction, 7 units to either side of its axis: up on the left, down on the
  // right.
  const lamps = e.sol.rows.map((_, i) => [
    dot(d.xs[i] - 7, y, 4, SIG[lampAt(i, 'up').c], 1),
    dot(d.xs[i] + 7, y, 4, SIG[lampAt(i, 'down').c], 1),
  ]);
  // Draws nothing for a direction without a run or at a time without a position. The callback
  // already gives x in drawing units, whereas y comes back in seconds and still has to go through
  // `timeY`.
  const car = (run: Trip | null, colour: string, arrow: string) => {
    const at = run && qv.qvHcCarXY(run.stops, lineAt(time), (i) => d.xs[i]);
    if (!at) return false;
    const cy = timeY(d, at.y);
    return html`${dot(at.x, cy, 6, colour, 1.6)}<text x="${at.x.toFixed(1)}" y="${(cy - 10).toFixed(1)}" class="rp-arrow ${arrow === '↑' ? 'up' : 'down'}">${arrow}</text>`;
  };
  // The text is not measured but estimated at 6.6 units a character: 20 characters make a box of
  // 146. Short labels get at least 96.
  const width = Math.max(96, 6.6 * label.length + 14);
  // Above the lamps on the line, or below them at the top of the drawing.
  const middle = y + (y < d.top + 26 ? 17 : -17);
  // SVG paints in order, so the label comes last and stays readable over the cars, and the cars
  // lie over the lamps and the line.
  return html`<path d="M${d.left} ${y.toFixed(1)}H${right}" class="scan-line"/>${lamps}${car(e.sim.up, '#16a34a', '↑')}${car(e.sim.dn, '#2563eb', '↓')}<rect x="${(right - 2 - width).toFixed(1)}" y="${(middle - 9).toFixed(1)}" width="${width.toFixed(1)}" height="18" rx="4" class="scan-box"/><text x="${(right - 2 - width / 2).toFixed(1)}" y="${(middle + 3.8).toFixed(1)}" class="scan-text">${label}</text>`;
}
