/** 头车测试: a car in each direction drives the current line under its plan, and a dialog shows where it had to stop. */
import './head-car.css';
import { timeY } from '../../arterial/diagram/diagram-layout.ts';
import type { TimedPlan } from '../../arterial/plans/timing-sheet.ts';
import { settingsOf } from '../../arterial/solve/optimise.ts';
import { presentPhases, solveRunning } from '../../core/engine/index.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, setText, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { after, type Timer } from '../../core/kit/time.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Direction, Line, Phase } from '../../core/model/line.ts';
import { between, type LineSec, lineAt, plus } from '../../core/model/moments.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { CAR_COLOUR, carDrawing } from '../cars/car-marker.ts';
import { cyclesLater, type WaitRange, type WaitRanges, waitRanges } from '../cars/departure.ts';
import { drivenPlan } from '../cars/driven-plan.ts';
import { headCarPair, qvHcCarXY, qvHcCum, qvHcGeometryStale, qvHcTripText } from '../cars/head-car.ts';
import type { CarPlan, PlanRow, Trip } from '../cars/trip.ts';
import { qvClockSec, qvClockText } from '../signal/clock.ts';
import { waveText } from '../timing/wave.ts';
import {
  type CarDiagram,
  carDiagram,
  carWay,
  clipArea,
  greenBands,
  junctionTexts,
  lampBars,
  ON_PAGE,
  tagBox,
  timeGrid,
} from './car-diagram.ts';

const DIALOG = 'qvHeadcarModal';
const TITLE = '头车测试 · 沿时距图向上通行验证';
/**
 * The height of the plot isn't here: it depends on the window and is added when the dialog is
 * rendered.
 */
const ROOM = { width: 1000, left: 66, right: 36, top: 12, bottom: 44 };
/** In low windows the drawing is lower, so that its texts can be read. */
const plotHeight = (): number => clamp(innerHeight - 406, 220, 520);
const TAG = { aside: 30, height: 16 };
const RUN_NAME: Readonly<Record<Direction, string>> = { up: '↑上行', down: '↓下行' };

/**
 * The speed buttons are drawn in this order, and `qvHcSetSpeed` finds the pressed one by its index
 * here.
 */
const QV_HC_SPEEDS = [0.5, 1, 2, 4, 8];
const SPEED_TIP: Readonly<Record<number, string>> = {
  0.5: '慢速演示（0.5 倍速）：放慢播放，便于细看每个路口的等灯与通过时刻',
  1: '常速演示（1 倍速）',
  2: '快速演示（2 倍速）',
  4: '快速演示（4 倍速）',
  8: '极速演示（8 倍速）：快速浏览整趟行程',
};
/**
 * Read anew in each frame, so a change takes effect in the middle of a playback. Each render sets
 * it back to 1.
 */
let __qvHcSpeed = 1;
const speedLabel = (speed: number): string => `${speed}×`;

/** A row of the solution, or of a former plan. */
type PlannedRow = PlanRow & { offsetShown?: number; cand?: { phases: readonly Phase[] } };

/** The test shown last. */
interface HeadcarState {
  up: Trip | null;
  dn: Trip | null;
  /**
   * Both the still drawing and the moving cars take their places from this one scale, so the cars
   * stay on their dashed lines.
   */
  diagram: CarDiagram;
  /**
   * The earlier start of the two trips and, below, the later end; both are 0 without trips.
   */
  tStart: LineSec;
  tEnd: LineSec;
  l: Line;
  sol: CarPlan;
  /** Names a plan that came from elsewhere; nothing for the one that the line runs. */
  title: string;
  /** Raised by every start and stop: a playback that began before ends. */
  token: number;
  /**
   * True from the start of a playback to its last frame; a change of speed then renews the play
   * button's label and timer.
   */
  playing: boolean;
}
/**
 * Replaced as a whole by each render. Playbacks compare it by identity, so one that belongs to a
 * former test ends by itself.
 */
let test: HeadcarState | null = null;
let release: Timer | null = null;

const tripsOf = ({ up, dn }: Pick<HeadcarState, 'up' | 'dn'>): Trip[] =>
  [up, dn].filter((trip) => trip !== null);
/**
 * A trip's `end` counts from its own start `t0`; the sum is on the time axis of the diagram.
 */
const endOf = (trip: Trip): LineSec => plus(trip.t0, trip.end);

/** Whole cycles that show both trips to their end. */
function spanOf(C: number, trips: readonly Trip[]): number {
  // With C = 90 and a trip that ends at 200, the longest is 200 and 200 / 90 is rounded up to 3
  // cycles, so 270 s are shown. At least two cycles are shown. The tiny amount taken off below
  // keeps a rounding error in an exact multiple from adding an empty cycle.
  const longest = Math.max(2 * C, ...trips.map(endOf));
  return Math.ceil(longest / C - 1e-9) * C;
}

/** Long ways take more seconds from line to line, so that their labels keep apart. */
function gridStep({ span, plotHeight, style }: CarDiagram): number {
  // For 600 s on a plot 220 high, 30 s would be 11 units, less than 1.4 × 11.5 = 16.1, so the step
  // doubles to 60 s with 22 units. The limit at `span` makes sure that the loop ends.
  let step = span <= 120 ? 10 : span <= 240 ? 20 : 30;
  while ((step / span) * plotHeight < 1.4 * style.textSize && step < span) step *= 2;
  return step;
}

/**
 * The travel time stands beside the end of a trip, and is hidden until the playback is over.
 */
function tripTag(d: CarDiagram, trip: Trip | null): Markup | false {
  const last = trip?.stops.at(-1);
  if (!trip || !last) return false;
  const text = `行程 ${trip.end.toFixed(0)}s`;
  // Up ends at the right edge and down at the left, so each tag is moved inwards, back over the
  // way already driven.
  const x = d.xs[last.idx] + (trip.dir === 'up' ? -78 : 78);
  // Slightly above the moment of arrival, but held 13 units inside the plot: the box is 18 high
  // and would otherwise be cut at the edge.
  const y = Math.max(d.top + 13, Math.min(d.top + d.plotHeight - 13, timeY(d, last.leave) - 12));
  return tagBox(d, text, x, y, d.style[trip.dir], 18, 7.6 * [...text].length + 14);
}

/**
 * Two nested groups: `place` moves the outer one and turns the inner one, so the label below the
 * car stays upright. The shift by 17 is half of the drawing's 34 and puts its centre on the
 * turning point.
 */
function car(id: string, dir: Direction): Markup {
  return html`<g id="${id}"><ellipse rx="17" ry="23" fill="${CAR_COLOUR[dir]}" opacity=".16"/><g class="qvHcBody"><g transform="translate(-17 -17)">${carDrawing(CAR_COLOUR[dir], 34)}</g></g><text y="34" fill="${ON_PAGE[dir]}">${RUN_NAME[dir]}</text></g>`;
}

function drawing(
  d: CarDiagram,
  line: Line,
  cum: readonly number[],
  up: Trip | null,
  dn: Trip | null,
): Markup {
  const { C } = d;
  // For a span of three cycles `last` is 4 and the shifts run from -2 to 4. Section bands may
  // begin before 0 or reach past the top; the clip area cuts what sticks out.
  const last = Math.ceil(d.span / C) + 1;
  const pairs = Array.from({ length: last + 3 }, (_, k) => k - 2);
  const texts = line.intersections.map((it, i) => ({
    name: junctionName(it, i),
    more: [i ? `${Math.round(cum[i] - cum[i - 1])}m` : '起点'],
  }));
  // Later parts cover earlier ones, so the cars come last. A direction without a trip gets no car,
  // and `place` passes over the missing group.
  return html`<svg id="qvHcSvg" viewBox="0 0 ${d.width} ${d.height}" role="img" aria-label="${TITLE}">${clipArea(d)}${timeGrid(d, gridStep(d), (t) => t % C === 0)}${junctionTexts(d, texts, [18, 33], 8)}${lampBars(d)}${greenBands(d, d.plan, { whole: [0], pairs })}${carWay(d, up, TAG)}${carWay(d, dn, TAG)}<g id="qvHcTripTags" hidden>${tripTag(d, up)}${tripTag(d, dn)}</g>${up && car('qvHcUp', 'up')}${dn && car('qvHcDn', 'down')}</svg>`;
}

/** "0–79s"; nothing where the wait is always the same. */
function rangeText(range: WaitRange | undefined): string {
  // Both ends are rounded before they are compared: 0.2 to 0.4 s becomes 0 and 0 and gives no
  // text.
  const [least, most] = (range ?? [0, 0]).map(Math.round);
  return most > least ? `${least}–${most}s` : '';
}

function waitCell(trip: Trip | null, i: number, ranges: WaitRanges | null): Markup {
  const stop = trip?.stops.find(({ idx }) => idx === i);
  // A trip that doesn't touch this junction, or no trip at all, gives a dash, which differs from a
  // wait of 0.
  if (!stop) return html`<td class="num"><span class="hint">—</span></td>`;
  // Half a second is where rounding starts to give 1, so a cell can't read as a wait of 0 s.
  const waits = stop.wait >= 0.5;
  const range = rangeText(ranges?.at.get(i));
  return html`<td class="num"><b class="${waits ? 'lamp-red' : 'lamp-green'}">${waits ? `等${Math.round(stop.wait)}s` : '畅通'}</b>${range && html` <span class="hint">（${range}）</span>`}</td>`;
}

function totalCell(trip: Trip | null): Markup {
  if (!trip) return html`<td class="num">—</td>`;
  const { end, run, totalWait } = trip;
  return html`<td class="num"><b>${end.toFixed(0)}s</b> <span class="hint">= 行驶 ${run.toFixed(0)}s + 等 ${totalWait.toFixed(0)}s</span></td>`;
}

function waitTable(line: Line, up: Trip | null, dn: Trip | null, ranges: Ranges): Markup {
  const rows = line.intersections.map(
    (it, i) =>
      html`<tr><td>${i + 1}</td><td class="name">${junctionName(it, i)}</td><td class="num">${Math.round(num(it.distance))}m</td>${waitCell(up, i, ranges.up)}${waitCell(dn, i, ranges.down)}</tr>`,
  );
  // Either trip can tell the length; up is asked first, and without trips it is 0.
  const length = Math.round((up ?? dn)?.dist ?? 0);
  return html`<table class="table dense"><thead><tr><th>#</th><th>路口</th><th class="num">间距</th><th class="num">↑上行</th><th class="num">↓下行</th></tr></thead>
    <tbody>${rows}</tbody><tfoot><tr><td></td><td class="name">合计</td><td class="num"><b>${length}m</b></td>${totalCell(up)}${totalCell(dn)}</tr></tfoot></table>`;
}

type Ranges = Record<Direction, WaitRanges | null>;

/** What the waits would be at another time. */
function rangeNote({ up, down }: Ranges): Markup | false {
  // Where a total doesn't vary, `rangeText` is empty and just the label is left. The test for a
  // digit before a dash below drops such entries, and with none left the note is omitted.
  const totals = [up && `上行合计 ${rangeText(up.total)}`, down && `下行合计 ${rangeText(down.total)}`];
  const told = totals.filter((text) => text && /\d–/.test(text)).join('、');
  return (
    !!told &&
    html`<p class="hint">途中有路口的周期与本方案不同，等红灯随出发时刻变化：${told}；表中括号内为各路口的范围。</p>`
  );
}

const NOTE = html`成果已生成（下方为完整轨迹）：点表头「▶ 模拟头车演示」观看车辆沿绿波带向上行驶至最后一个路口；绿车=上行，蓝车=下行；轨迹竖直段与「等 Ns」标注=该路口停车等待红灯的时间。<b>头车＝上、下行两车从同一时刻同步出发</b>：各自在起点路口（上行=首路口，下行=末路口）同时驶离停止线，沿绿波带相向行驶；任一路口遇红灯时轨迹呈竖直段并标注「等 Ns」。纵轴时间如实反映两车同步启程与沿途等待。表头「演示速度」可选 0.5×（慢速细看）/ 1× / 2× / 4× / 8×（极速浏览），演示途中切换立即生效，倍速只改变播放快慢、不改变行程时间与等红灯结果。`;

function speedBar(): Markup {
  // The pressed state is that of the moment when the markup is built; afterwards `qvHcSetSpeed`
  // keeps it up to date.
  return html`<span class="hint">演示速度</span><span class="segmented" id="qvHcSpeeds">${QV_HC_SPEEDS.map(
    (speed) =>
      html`<button type="button" title="${SPEED_TIP[speed]}" aria-pressed="${String(speed === __qvHcSpeed)}"${on('click', 'qvHcSetSpeed', speed)}>${speedLabel(speed)}</button>`,
  )}</span>`;
}

/**
 * The ids here are the contract with the playback: it finds the play button, the headline and the
 * result banner by them. The banner starts empty and hidden, and is filled when the cars have
 * arrived.
 */
function stage(line: Line, C: number, svg: Markup, table: Markup): Markup {
  return html`<div id="qvHeadcarStage"><header class="hc-head"><h4 class="section-title">头车测试 · 沿绿波时距图向上行驶（纵轴=时间↑）</h4><span class="hint">上行→${line.upDir} / 下行→${line.downDir} · 周期 ${C}s</span></header>
    <div class="hc-ops"><button type="button" class="btn small main" id="qvHcPlayBtn" title="成果已生成，点此观看上行/下行两辆车沿绿波带行驶的完整演示"${on('click', 'qvHeadcarPlay')}>▶ 模拟头车演示</button><button type="button" class="btn small" title="重新播放一次演示"${on('click', 'qvHeadcarReplay')}>↻ 重播演示</button>${speedBar()}<b id="qvHcHeadTrip"></b></div>
    ${svg}<div class="hc-foot"><div id="qvHcOpsBar"><div id="qvHcResult" class="banner ok" hidden></div><p class="hint">${NOTE}</p></div>${table}</div></div>`;
}

/** Puts both cars where they are at a time. */
function place(state: HeadcarState, time: LineSec): void {
  const { diagram } = state;
  for (const trip of tripsOf(state)) {
    const group = byId<SVGElement>(trip.dir === 'up' ? 'qvHcUp' : 'qvHcDn');
    // The pose's `x` is already a place in the drawing, while its `y` is still a time and is
    // turned into a height below.
    const pose = qvHcCarXY(
      trip.stops,
      time,
      (i) => diagram.xs[i],
      (t) => timeY(diagram, t),
    );
    // One car without a group or a pose doesn't keep the other from moving.
    if (!group || !pose) continue;
    group.setAttribute('transform', `translate(${pose.x.toFixed(2)} ${timeY(diagram, pose.y).toFixed(2)})`);
    group.querySelector('.qvHcBody')?.setAttribute('transform', `rotate(${pose.ang.toFixed(1)})`);
  }
}

/** The play button is let go even when no frame is drawn any more. */
function showPlaying(ms: number | null): void {
  // The timer of an earlier playback has to go first, or it would free the button in the middle of
  // the new one.
  release?.stop();
  // The 400 ms give the last frame time to free the button itself. Null means that nothing plays,
  // and sets no new timer.
  release = ms === null ? null : after(ms + 400, () => showPlaying(null));
  const button = byId<HTMLButtonElement>('qvHcPlayBtn');
  if (!button) return;
  button.disabled = ms !== null;
  button.textContent = ms === null ? '▶ 模拟头车演示' : `▶ 演示中…（${speedLabel(__qvHcSpeed)}）`;
}

/** Real seconds of a playback at 1×, however long the trips take. */
const playSeconds = (span: number): number => clamp(span / 9, 6, 20);
/**
 * At least one second, so that the rate of a playback stays above zero when start and end
 * coincide.
 */
const spanPlayed = ({ tStart, tEnd }: HeadcarState): number => Math.max(1, between(tStart, tEnd));
/**
 * 270 s on the line would be 30 s of playback, held to 20; at 2× that is 10000 ms.
 */
const playMs = (state: HeadcarState): number => (playSeconds(spanPlayed(state)) * 1000) / __qvHcSpeed;

function animate(state: HeadcarState): void {
  const { token } = state;
  // Line seconds for each real millisecond at 1×: 270 s in 20 s gives 0.0135.
  const rate = spanPlayed(state) / playSeconds(spanPlayed(state)) / 1000;
  let [time, then] = [state.tStart, performance.now()];
  state.playing = true;
  const step = (): void => {
    // Ends the loop when another test is shown, when a later start has raised the token, or when
    // the drawing has left the page.
    if (test !== state || state.token !== token || !byId('qvHcSvg')) return;
    const now = performance.now();
    // Adds just the time since the last frame at the present speed, so a new speed doesn't make
    // the cars jump. The limit puts them exactly at their end in the last frame.
    time = lineAt(Math.min(state.tEnd, time + (now - then) * rate * __qvHcSpeed));
    then = now;
    place(state, time);
    if (time < state.tEnd) requestAnimationFrame(step);
    else {
      // Cleared before the result is shown: a later change of speed then leaves the button alone.
      state.playing = false;
      showPlaying(null);
      showResult(state);
    }
  };
  requestAnimationFrame(step);
}

function showResult(state: HeadcarState): void {
  const trips = tripsOf(state);
  // Without trips there is nothing to sum up, and the banner stays hidden.
  if (!trips.length) return;
  setText(
    'qvHcHeadTrip',
    trips.map(({ dir, end }) => `${RUN_NAME[dir]} 行程 ${end.toFixed(0)}s`).join(' · '),
  );
  byId<SVGElement>('qvHcTripTags')?.removeAttribute('hidden');
  put(
    byId('qvHcResult'),
    html`<div><b>✓ 演示完成 · 行程时间</b><p>行程时间 = 总间距 ÷ 速度（m/s）+ 合计等红灯时间　（总间距 = 各路口间距之和；速度 = 干线设计速度换算 m/s；多段速度不同时按段累加）</p>${trips.map(
      (trip) => html`<p>${qvHcTripText(trip, RUN_NAME[trip.dir])}</p>`,
    )}</div>`,
  );
  show(byId('qvHcResult'), true);
}

function play(state: HeadcarState): void {
  // Must come before `animate`, which remembers the token: a loop still running sees another
  // number in its next frame and stops, so two loops can't move the same cars.
  state.token++;
  // Puts the cars back at once, without waiting for the first frame.
  place(state, state.tStart);
  animate(state);
  showPlaying(playMs(state));
}

interface ParallelReport {
  pass: boolean;
  maxDiff: number;
  /**
   * `seg` counts a trip's sections from 1 in driving order, `tt` is the car's time over it and
   * `band` the band's, both in seconds.
   */
  rows: { dir: 'up' | 'dn'; seg: number; tt: number; band: number; diff: number }[];
}

/** The time that a band takes from one junction to the next. */
function bandStep(band: NonNullable<CarPlan['bandUp']>, from: number, to: number): number {
  // Looks for the two junctions as neighbours in the band's own segments and takes the difference
  // of their starts.
  const k = band.segs.findIndex((seg, i) => seg.i === from && band.segs[i + 1]?.i === to);
  if (k >= 0) return band.segs[k + 1].start - band.segs[k].start;
  // Pairs are kept under the lower index of their two junctions, so from 3 to 2 the pair 2 is
  // read, as it is from 2 to 3.
  return num(band.pairs.find(({ i }) => i === Math.min(from, to))?.tt);
}

const round = (x: number, digits: number): number => Number(x.toFixed(digits));

/** The cycle of the first junction that begins next while the line runs: how many the day has had, and its clock. */
function nextCycle(line: Line, C: number): { cycles: number; clockOf: (time: LineSec) => string } {
  const moment = qv.qvLineNextRun(line);
  const base = qv.qvCoordBase(line);
  // With the base at 0, C = 90 and a clock of 36100 s, 401.1 is rounded up to 402, so the cars'
  // time 0 is 36180 s, or 10:03:00. A clock exactly on a boundary takes the cycle that begins
  // right then.
  const cycles = Math.ceil((qvClockSec(moment) - base) / C);
  const midnight = new Date(moment.getFullYear(), moment.getMonth(), moment.getDate());
  // Another day than today is written before the time, as when the line next runs tomorrow.
  const isToday = midnight.toDateString() === new Date().toDateString();
  return {
    cycles,
    // Takes a time of the diagram, whose 0 is the beginning of the cycle found above.
    clockOf: (time) => {
      const at = new Date(midnight.getTime() + Math.round(base + cycles * C + time) * 1000);
      return `${isToday ? '' : `${midnight.getMonth() + 1}月${midnight.getDate()}日 `}${qvClockText(at)}`;
    },
  };
}

const operations = {
  /** Opens the dialog for trips made elsewhere, and plays them. */
  qvHeadcarRender(
    line: Line,
    plan: CarPlan,
    up: Trip | null,
    dn: Trip | null,
    cum: readonly number[] = qvHcCum(line),
    title = TITLE,
    { note = false, leaves = '' }: { note?: Markup | false; leaves?: string } = {},
  ): void {
    const ranges = { up: waitRanges(line, plan, up), down: waitRanges(line, plan, dn) };
    const trips = tripsOf({ up, dn });
    // A plan without a cycle is drawn with 60 s, since the span and the band shifts divide by it
    // or repeat with it. The state below keeps the plan as it was given.
    const C = plan.C || 60;
    const d = carDiagram(
      { ...ROOM, plotHeight: plotHeight() },
      { ...plan, C },
      cum,
      spanOf(C, trips),
      ON_PAGE,
      'qvHcClip',
    );
    // The case without trips is needed because the minimum of no numbers is Infinity.
    const tStart = lineAt(trips.length ? Math.min(...trips.map(({ t0 }) => t0)) : 0);
    const tEnd = lineAt(trips.length ? Math.max(...trips.map(endOf)) : 0);
    // Has to be set before the playback starts below, which reads it. The usual title is stored as
    // empty, which marks the line's own plan for `qvHcOtherPlan`.
    test = {
      up,
      dn,
      diagram: d,
      tStart,
      tEnd,
      l: line,
      sol: plan,
      title: title === TITLE ? '' : title,
      token: 1,
      playing: false,
    };
    // Reset before the markup is built, so that the 1× button is the one drawn as pressed.
    __qvHcSpeed = 1;
    qv.qvModal(
      DIALOG,
      title,
      html`<div class="hc-sum"><p><b>公共周期 ${C}s</b> · 上行→${line.upDir} / 下行→${line.downDir}${leaves && ` · 出发时刻 ${leaves}`}<br>${qvHcTripText(up, '上行')}<br>${qvHcTripText(dn, '下行')}</p>
        <button type="button" class="btn small"${on('click', 'qvExportTimingXls', 'headcar')}>⬇ 导出 Excel（配时信息 / 头车等待）</button></div>${rangeNote(ranges)}${note}
        ${stage(line, C, drawing(d, line, cum, up, dn), waitTable(line, up, dn, ranges))}`,
      { width: 'wide' },
    );
    // Comes after the dialog is opened, because the playback looks up its cars and button on the
    // page.
    qv.qvHeadcarPlay();
  },

  /** Lets a head car run in each direction of the current line; false when it can't. */
  qvHeadcarTest(): boolean {
    // Returns false so that a check can report and leave in one statement.
    const refuse = (text: string) => {
      qv.showToast(text, 'error');
      return false;
    };
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) return refuse('头车测试需要至少 2 个路口的干线');
    let plan = qvLineSolution(line);
    // A stored plan fits the distances and speeds it was solved for. After a change it is solved
    // again on a deep copy, without the old solution and history, so the line itself keeps what it
    // has stored.
    if (plan?.ok && qvHcGeometryStale(line, plan)) {
      plan = solveRunning(structuredClone({ ...line, solution: null, history: undefined }), settingsOf(line));
      qv.showToast('路口间距或速度已变化，头车测试已按当前参数重算绿波方案');
    }
    // Stands after the new solving, so it catches a missing plan, a failed one and a new one that
    // failed.
    if (!plan?.ok) return refuse('请先生成绿波方案（点击「最优计算」）');
    // Where another timing runs, the cars meet that, as it stands to the line's own when they leave.
    const { cycles, clockOf } = nextCycle(line, plan.C);
    const met = cyclesLater(drivenPlan(plan, qv.qvWaveNow(line)), cycles);
    // One start for each junction in whole seconds, 0 where a row has no relative offset.
    const starts = met.rows.map(({ offsetRel = 0 }) => ({ offset: Math.round(offsetRel) }));
    const { up, down } = headCarPair(starts, line, met);
    // Either direction can be missing. The departure is told from the up trip if there is one,
    // else from the down trip, and left out without both.
    const first = up ?? down;
    const leaves = first ? `${clockOf(first.t0)}（${up ? '首' : '末'}路口绿灯亮起）` : '';
    qv.qvHeadcarRender(line, met, up, down, qvHcCum(line), TITLE, { note: waveText(line), leaves });
    const waits = [up, down].map((trip) => Math.round(trip?.totalWait ?? 0));
    qv.showToast(`头车测试已生成：${line.name || '本干线'} · 上行等 ${waits[0]}s / 下行等 ${waits[1]}s`);
    return true;
  },

  /** The plan that the dialog shows, where it isn't the line's own: for its spreadsheet. */
  qvHcOtherPlan(): { line: Line; plan: TimedPlan; title: string } | null {
    // An empty title means the line's own plan, so null stands both for that and for no test yet.
    if (!test?.title) return null;
    const { l: line, sol, title } = test;
    // Waits by junction index. A direction without a trip gives an empty map, and its waits below
    // are undefined, not 0.
    const [up, down] = [test.up, test.dn].map((trip) => new Map(trip?.stops.map((s) => [s.idx, s.wait])));
    const rows = sol.rows.map((met, i) => {
      // A row that carries a planned form is listed by that, not by the one the cars met.
      const row: PlannedRow = met.planned ?? met;
      const it = line.intersections[i];
      // The plan's own phases go first, then those of the row's candidate, and last those present
      // at the junction.
      const phases = sol.phasesOf?.(i) ?? row.cand?.phases ?? presentPhases(it);
      return {
        C: Math.round((sol.base && num(row.C)) || sol.C),
        phases: qv.qvNamedPhases(it, phases),
        offset: row.offsetShown ?? row.offset,
        upWin: row.upWin,
        downWin: row.downWin,
        up: up.get(i),
        down: down.get(i),
      };
    });
    // The title loses its leading dialog name, so that what names the plan remains.
    return { line, plan: { C: Math.round(sol.C), rows }, title: title.replace(/^头车测试 · /, '') };
  },

  qvHeadcarPlay(): void {
    if (test) play(test);
    else qv.showToast('请先做一次头车测试', 'error');
  },
  // Does nothing without a test, while the play button's operation tells the user to make one.
  qvHeadcarReplay(): void {
    if (test) play(test);
  },

  qvHcSpeedVal: (): number => __qvHcSpeed,

  /** Changes how fast the cars are shown, never what they meet. */
  qvHcSetSpeed(value: number): number {
    // Zero, negative, infinite or unreadable values become 1. A speed outside the list, such as 3,
    // is accepted, but no button is then shown as pressed.
    const speed = value > 0 && Number.isFinite(Number(value)) ? Number(value) : 1;
    const changed = speed !== __qvHcSpeed;
    __qvHcSpeed = speed;
    byId('qvHcSpeeds')
      ?.querySelectorAll('button')
      .forEach((button, i) => {
        button.setAttribute('aria-pressed', String(QV_HC_SPEEDS[i] === speed));
      });
    // The same speed again gives no message and leaves the timer as it is.
    if (!changed) return speed;
    // Allows a whole playback at the new speed, more than is left to show; the loop frees the
    // button earlier when the cars arrive.
    if (test?.playing) showPlaying(playMs(test));
    qv.showToast(`演示速度：${speedLabel(speed)}${speed < 1 ? '（慢速）' : speed > 1 ? '（快速）' : ''}`);
    return speed;
  },

  /** Whether the cars of the test shown last drive as steeply as its bands. */
  qvHcParallelCheck(): ParallelReport | null {
    if (!test) return null;
    const rows = tripsOf(test).flatMap((trip) => {
      const band = trip.dir === 'up' ? test?.sol.bandUp : test?.sol.bandDown;
      if (!band) return [];
      // Starting at the second stop, `k` is the index of the stop before it.
      return trip.stops.slice(1).flatMap((stop, k): ParallelReport['rows'] => {
        const from = trip.stops[k];
        // From leaving one junction to arriving at the next, so waits at red don't count.
        const [tt, step] = [between(from.leave, stop.arr), bandStep(band, from.idx, stop.idx)];
        // Sections without a positive time on both sides can't be compared and are left out.
        if (!(tt > 0 && step > 0)) return [];
        const dir = trip.dir === 'up' ? 'up' : 'dn';
        return [
          { dir, seg: k + 1, tt: round(tt, 2), band: round(step, 2), diff: round(Math.abs(tt - step), 3) },
        ];
      });
    });
    // The 0 covers an empty list, which therefore passes.
    const maxDiff = Math.max(0, ...rows.map(({ diff }) => diff));
    // A car that needs 42.3 s where the band takes 42 differs by 0.3 and passes; one section with
    // 0.52 fails the whole test.
    return { pass: maxDiff <= 0.51, maxDiff, rows };
  },
};
/**
 * The registry's type is derived from this table, so an operation added above is typed there too.
 */
const table = { ...operations, QV_HC_SPEEDS };
type HeadCarTable = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HeadCarTable {}
}

export function install(): void {
  define(table);
  // Exposed through a function because the variable is reassigned: a copied value would stay at 1.
  expose('__qvHcSpeed', () => __qvHcSpeed);
}
