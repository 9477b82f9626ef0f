/** The line that climbs the time-space diagram with the clock, with the lamps that it passes. */
import { textSizeOver } from '../../arterial/diagram/diagram.ts';
import { diagramLayout, timeY } from '../../arterial/diagram/diagram-layout.ts';
import { textWidth } from '../../arterial/diagram/diagram-text.ts';
import { SIG } from '../../arterial/diagram/signal-bars.ts';
import { modC } from '../../core/engine/index.ts';
import { byId, html, type Markup, put, setText } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { every, type Timer } from '../../core/kit/time.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { DIRECTIONS, type Direction, type Line, type Solution } from '../../core/model/line.ts';
import { type ClockSec, clockAt, DAY, plus } from '../../core/model/moments.ts';
import { wholeOffset } from '../../live/cars/line-cars.ts';
import { drivingText, runsInstead } from '../../live/timing/wave.ts';
import { LAMP_WORD, lampsAlong } from '../lamp-at.ts';

/**
 * Sets only how often the line is redrawn: `tick` measures the time that has passed, so the pace
 * does not depend on it.
 */
const TICK = 200;
/** A page that was in the background goes on where it stopped. */
const LONGEST_STEP = 1.5;

interface LiveScan {
  /** The time of day that is shown, and its place on the diagram's time axis, s. */
  at: ClockSec;
  t: number;
  /**
   * While this is false the timer runs on, but `tick` moves nothing.
   */
  playing: boolean;
  /** Shows the time that it is, until the user stops or steps. */
  live: boolean;
  /**
   * The `performance.now()` of the last tick, in milliseconds.
   */
  wall: number;
  timer: Timer;
}
/**
 * Null while no scan runs. The object is changed in place during a scan and replaced at each
 * start.
 */
let SOL_LIVE: LiveScan | null = null;

/** The line in the diagram and its solution, as they are now, on the whole seconds that the lamps on maps keep. */
function shown(): { line: Line; solution: Solution } | null {
  const line = qv.qvCurLine();
  const { solution } = line;
  // Rows and junctions are matched by index everywhere below, so a plan whose count no longer fits
  // the line is not shown.
  if (!solution?.ok || solution.rows.length !== line.intersections.length) return null;
  // The rows are copied, so that the rounded offsets never reach the stored solution.
  const rows = solution.rows.map((row) => ({ ...row, offset: wholeOffset(row, solution.rows, solution.C) }));
  return { line, solution: { ...solution, rows } };
}
const spanOf = ({ line, solution }: { line: Line; solution: Solution }): number =>
  diagramLayout(line, solution).span;

function lampDot(x: number, y: number, c: keyof typeof SIG): Markup {
  return html`<circle cx="${x.toFixed(1)}" cy="${y.toFixed(1)}" r="4.5" fill="${SIG[c]}" stroke="#fff"/>`;
}

type Lamps = ReturnType<typeof lampsAlong>;

/**
 * The progress counts from the junction's own offset: with t = 250, an offset of 30 and a cycle of
 * 100, it is 20.
 */
function strip(line: Line, { rows, C }: Solution, { t, at }: LiveScan, lampAt: Lamps): Markup {
  const now = qv.qvWaveNow(line);
  return html`${rows.map((row, i) => {
    const chip = (dir: Direction, arrow: string) => {
      const { c, remain } = lampAt(i, dir, at);
      return html`<span class="lamp-chip ${dir} ${c}">${arrow} ${LAMP_WORD[c]} ${Math.ceil(remain)}s</span>`;
    };
    const offset = Math.round(row.offset);
    return html`<div><b>${i + 1}. ${junctionName(line.intersections[i], i)}</b>${chip('up', '↑')}${chip('down', '↓')}
      <small>相位差 ${offset}s（绝对基准 · 表内相对 ${Math.round(row.offsetShown ?? offset)}s） · 周期进度 ${Math.floor(modC(t - row.offset, C))}/${Math.round(C)}s</small>${runsInstead(now, i)}</div>`;
  })}`;
}

/**
 * Line and plan are looked up anew at each paint, so a changed plan shows without a restart. One
 * lamp reader serves drawing and strip, which therefore agree.
 */
function paint(): void {
  const now = shown();
  if (!SOL_LIVE || !now) return;
  const { line, solution } = now;
  const lamps = lampsAlong(line);
  paintLine(SOL_LIVE, now, lamps);
  put(byId('solLiveStrip'), strip(line, solution, SOL_LIVE, lamps));
  setText('solmonTsdpMode', SOL_LIVE.live ? drivingText(line) : '回看');
  setText('solLiveT', `t = ${Math.floor(SOL_LIVE.t)}s / ${Math.round(spanOf(now))}s`);
  setText('solLivePlay', SOL_LIVE.playing ? '⏸ 暂停' : '▶ 继续');
}

/** The diagram may be folded. */
function paintLine(
  scan: LiveScan,
  { line, solution }: NonNullable<ReturnType<typeof shown>>,
  lampAt: Lamps,
): void {
  const svg = byId<SVGSVGElement>('diagram');
  if (!svg?.checkVisibility()) return;
  // The height is taken from the drawn SVG, so this layout has the same scale as the diagram that
  // the line lies on.
  const layout = diagramLayout(line, solution, svg.viewBox.baseVal.height);
  const { span, left, right, width, xs } = layout;
  // The drawing counts from the first junction's cycle, the lamps from the clock.
  const y = timeY(layout, modC(scan.t - (solution.rows[0].offset || 0), span));
  const label = `t=${Math.floor(scan.t)}s / ${Math.round(span)}s`;
  const size = textSizeOver(svg);
  // The measured text plus 7 units of room on either side.
  const box = textWidth(label, size) + 14;
  const end = width - right - 2;
  // Above the lamps on the line, or below them at the top of the drawing.
  const middle = y + (y < layout.top + 2.5 * size ? 1 : -1) * (size + 7);
  // The group is reused between paints. If a redrawn diagram has lost it, it is made again and
  // appended last, which puts it on top.
  let group = svg.querySelector('#solmonLive');
  if (!group) {
    // An element made without the SVG namespace would not be painted.
    group = document.createElementNS('http://www.w3.org/2000/svg', 'g');
    group.id = 'solmonLive';
    svg.append(group);
  }
  const lamps = solution.rows.map((_, i) =>
    DIRECTIONS.map((dir) => lampDot(xs[i] + (dir === 'up' ? -7 : 7), y, lampAt(i, dir, scan.at).c)),
  );
  // Only the group is replaced, so the diagram itself is not redrawn five times a second.
  put(
    group,
    html`<path d="M${left} ${y.toFixed(1)}H${width - right}" class="scan-line"/>${lamps}<rect x="${(end - box).toFixed(1)}" y="${(middle - 0.8 * size).toFixed(1)}" width="${box.toFixed(1)}" height="${1.6 * size}" rx="4" class="scan-box"/><text x="${(end - box / 2).toFixed(1)}" y="${middle.toFixed(1)}" dy=".36em" class="scan-text" style="font-size:${size}px">${label}</text>`,
  );
}

function tick(scan: LiveScan): void {
  const now = performance.now();
  const step = Math.min(LONGEST_STEP, (now - scan.wall) / 1000);
  // Set before the early return, so the time spent in a pause is not added when playing goes on.
  scan.wall = now;
  const current = shown();
  if (!scan.playing || !current) return;
  // A live scan reads the clock each time and cannot drift. A replay adds the measured step, at
  // most 1.5 s however long the page was away.
  Object.assign(scan, scan.live ? placeOf(qv.qvClockSec()) : placeOf(plus(scan.at, step)));
  paint();
}

/**
 * Wraps twice: by the day, so that a step over midnight goes on at the start of the day, and by
 * the span, so that 1000 s on a diagram of 360 s stands at 280. Without a plan the place is 0.
 */
function placeOf(time: ClockSec): Pick<LiveScan, 'at' | 't'> {
  const current = shown();
  const at = clockAt(modC(time, DAY));
  return { at, t: current ? modC(at, spanOf(current)) : 0 };
}

const operations = {
  solmonLiveStart(): void {
    // Ends an earlier scan first, so that two timers never move the line.
    qv.solmonLiveStop();
    // The condition ties the timer to its own scan: once another scan has started, or none is
    // left, it no longer holds. It also fails while the panel is hidden.
    const timer = every(
      TICK,
      () => SOL_LIVE?.timer === timer && !byId('solmonTsdp')?.hidden,
      () => SOL_LIVE && tick(SOL_LIVE),
    );
    SOL_LIVE = { ...placeOf(qv.qvClockSec()), playing: true, live: true, wall: performance.now(), timer };
    paint();
  },
  solmonLiveStop(): void {
    SOL_LIVE?.timer.stop();
    SOL_LIVE = null;
    // The drawn line goes as well, since the diagram outlives the scan.
    byId('solmonLive')?.remove();
  },
  solmonLiveToggle(): void {
    if (!SOL_LIVE) return;
    SOL_LIVE.playing = !SOL_LIVE.playing;
    // Resuming also leaves live mode, so the scan goes on from the time shown instead of jumping
    // to the clock; only `solmonLiveResync` makes it live again.
    SOL_LIVE.live = false;
    paint();
  },
  solmonLiveStep(seconds: number): void {
    if (!SOL_LIVE || !shown()) return;
    // A step pauses the scan, or the next tick would move on from the chosen second.
    SOL_LIVE.playing = false;
    SOL_LIVE.live = false;
    Object.assign(SOL_LIVE, placeOf(plus(SOL_LIVE.at, seconds)));
    paint();
  },
  solmonLiveResync(): void {
    if (!SOL_LIVE) return;
    Object.assign(SOL_LIVE, placeOf(qv.qvClockSec()));
    SOL_LIVE.live = true;
    SOL_LIVE.wall = performance.now();
    paint();
    qv.showToast('已对齐到当前系统时刻');
  },
};
type ScanOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ScanOperations {}
}

export function install(): void {
  define(operations);
  // Handed over as a function because the variable is reassigned; a value taken here would stay
  // null.
  expose('SOL_LIVE', () => SOL_LIVE);
}
