/** 绿波实时运行: up to four green waves side by side, played with the clock, step by step or faster. */
import './player.css';
import { modC, weightsOf } from '../../core/engine/index.ts';
import { byId, html, put, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { every, type Timer } from '../../core/kit/time.ts';
import { follow } from '../../core/kit/views.ts';
import { clamp } from '../../core/model/numbers.ts';
import { state } from '../../core/work/state.ts';
import { isSamePlan } from '../waves/same-plan.ts';
import { qvRunLines, type RunLine } from './run-lines.ts';
import {
  cursor,
  lampsOf,
  MOST,
  paneMarkup,
  paneTitle,
  type RunPane,
  runFrame,
  runList,
  runPane,
  stateCards,
} from './view.ts';

/**
 * Plays the chosen waves from one shared `run` object, which the commands change before they draw.
 * `build` makes the panes anew when the lines or the selection change; `paint` only moves the
 * clock, slider, lamps and cursors, and is cheap enough for each tick. A timer calls `tick` five
 * times a second, which takes the system's clock while live and otherwise adds the time elapsed
 * times the speed. The dialog must be open before `build`, since the drawing finds its elements by
 * id.
 */
const DIALOG = 'qvRunModal';
const DAY = 86_400;
/**
 * The most real time, in seconds, that one tick may make up for. After a stall of 10 s at speed 4
 * the picture moves on by 1.5 × 4 = 6 s, not by 40 s.
 */
const LONGEST_STEP = 1.5;
const NONE = '暂无可运行的干线绿波（需至少 2 个路口并已算出绿波方案）';

interface RunState {
  lines: RunLine[];
  /**
   * Indexes into `lines`, so they hold only as long as that list does. `panes` has the same order.
   */
  sel: number[];
  panes: RunPane[];
  speed: number;
  playing: boolean;
  /** The time of day that is shown, s, and its place on the time axis. */
  at: number;
  t: number;
  /** Shows the time that it is, until the user stops, steps or hurries. */
  live: boolean;
  /**
   * When the last tick was, in ms of `performance.now()`; not a time of day.
   */
  wall: number;
  /**
   * Length of the time axis in seconds: that of the longest pane, but at least 60.
   */
  TOT: number;
}
let run: RunState | null = null;
let timer: Timer | null = null;

/**
 * Rounds down first, so 3725.8 s reads 01:02:05.
 */
function clockText({ at }: RunState): string {
  const second = Math.floor(at);
  return [second / 3600, (second / 60) % 60, second % 60]
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':');
}

/**
 * Keeps both times in step. With an axis of 120 s, 86,410 s becomes 10 s past midnight, and `t` is
 * 10 too.
 */
function goTo(r: RunState, at: number): void {
  r.at = modC(at, DAY);
  r.t = modC(r.at, r.TOT);
}

function paint(r: RunState): void {
  const clock = clockText(r);
  const slider = byId<HTMLInputElement>('qvrSlider');
  if (slider) {
    slider.max = String(Math.round(r.TOT));
    slider.value = String(Math.round(r.t));
  }
  setText('qvrT', `t = ${Math.floor(r.t)}s / ${Math.round(r.TOT)}s`);
  setText('qvrClock', clock);
  setText('qvrPlay', r.playing ? '⏸ 暂停' : '▶ 继续');
  // Speeds are compared as text, so a button's `data-speed` must be written as the number prints:
  // 0.5, not 0.50.
  for (const button of byId('qvrSpeeds')?.children ?? [])
    button.classList.toggle('on', (button as HTMLElement).dataset.speed === String(r.speed));
  r.panes.forEach((pane, k) => {
    const lamps = lampsOf(pane, r.at);
    put(byId(`qvrStates${k}`), stateCards(pane, r.at, lamps));
    const svg = byId(`qvrStage${k}`)?.querySelector('svg');
    if (!svg) return;
    // The cursor's group is made once for each drawing and then refilled, so a tick leaves the
    // rest of the diagram alone. It needs the SVG namespace, or the browser would not draw it.
    let group = svg.querySelector(`#qvrCursor${k}`);
    if (!group) {
      group = document.createElementNS('http://www.w3.org/2000/svg', 'g');
      group.id = `qvrCursor${k}`;
      svg.append(group);
    }
    put(group, cursor(pane, r.at, `${clock} · t=${Math.floor(r.t)}s`, lamps));
  });
}

/** Shows the selected lines anew. */
function build(r: RunState): void {
  // After a renewal in which all the watched lines have gone, the first one takes their place.
  if (!r.sel.length) r.sel = [0];
  const shown = r.sel.length > 1 ? 'together' : matchMedia('(height < 780px)').matches ? 'low' : 'alone';
  r.panes = r.sel.map((i) => runPane(r.lines[i], i, shown));
  r.TOT = Math.max(60, ...r.panes.map(({ TOT }) => TOT));
  // The axis may have a new length while the time of day stays: 1000 s lies at 40 on an axis of
  // 120 s, but at 100 on one of 300 s.
  r.t = modC(r.at, r.TOT);
  const panes = byId('qvrPanes');
  panes?.classList.toggle('multi', r.panes.length > 1);
  put(panes, html`${r.panes.map(paneMarkup)}`);
  const [title, about] = paneTitle(r.panes, r.TOT);
  setText('qvrTitle', title);
  setText('qvrMeta', about);
  put(byId('qvrList'), runList(r.lines, r.sel));
  paint(r);
}

function align(r: RunState): void {
  // At another speed the picture starts from the present moment but then runs away from it, so it
  // does not count as live.
  r.live = r.speed === 1;
  goTo(r, qv.qvClockSec());
}

function tick(): void {
  if (!run?.playing) return;
  const now = performance.now();
  const step = Math.min(LONGEST_STEP, (now - run.wall) / 1000) * run.speed;
  run.wall = now;
  goTo(run, run.live ? qv.qvClockSec() : run.at + step);
  paint(run);
}

/** Lines, plans and what junctions run may change while the waves are watched. */
function renew(r: RunState): void {
  // Remembers the lines by id before the list is replaced, because their indexes may shift.
  const shown = r.sel.flatMap((i) => r.lines[i]?.lineId ?? []);
  r.lines = qvRunLines();
  if (!r.lines.length) {
    qv.qvCloseModal(DIALOG);
    qv.showToast(NONE, 'error');
    return;
  }
  r.sel = r.lines.flatMap(({ lineId }, i) => (shown.includes(lineId) ? [i] : []));
  build(r);
}

function choose(sel: number[]): void {
  if (!run) return;
  run.sel = sel;
  build(run);
}

const operations = {
  qvRunLines,

  qvOpenQuilvaneRun({ lineId }: { lineId?: string } = {}): void {
    const lines = qvRunLines();
    if (!lines.length) {
      qv.showToast(NONE, 'error');
      return;
    }
    const first = lines.findIndex((line) => line.lineId === (lineId ?? qv.qvCurLine().id));
    run = {
      lines,
      sel: [Math.max(0, first)],
      panes: [],
      speed: 1,
      playing: true,
      at: 0,
      t: 0,
      live: true,
      wall: performance.now(),
      TOT: 120,
    };
    qv.qvModal(DIALOG, '绿波实时运行 · 各干线绿波带运行时距图', runFrame(), { width: 'wide' });
    build(run);
    // Comes after `build`, which works out the axis that `t` depends on. It draws nothing itself,
    // hence the `paint` that follows.
    align(run);
    paint(run);
    byId(DIALOG)?.querySelector('.rp-line.on')?.scrollIntoView({ block: 'nearest' });
    follow(['line', 'lines', 'plans', 'archive', 'moment'], DIALOG, () => run && renew(run));
    qv.qvRunStart();
  },

  /** From a saved plan. */
  qvRunFromPlan(index: number): void {
    const plan = state.savedPlans[index];
    if (!plan) {
      qv.showToast('方案不存在', 'error');
      return;
    }
    const lines = qvRunLines();
    // Cuts the plan's number off, so "A · 方案3" looks for the arterial "A". The name serves only
    // where no line has the plan's id, and an empty one matches nothing.
    const name = (plan.name || '').replace(/ · 方案\d+$/, '');
    const line =
      lines.find(({ lineId }) => lineId === plan.lineId) ?? lines.find((e) => name && e.name === name);
    if (!line) {
      qv.showToast('该方案对应的干线已不存在或尚未算出绿波方案，请先载入该方案', 'error');
      return;
    }
    qv.qvOpenQuilvaneRun({ lineId: line.lineId });
    // It plays what the arterial has open.
    const isWeighedAlike = !plan.direction || weightsOf(plan)[0] === line.sol.wUp;
    if (isWeighedAlike && isSamePlan(plan, line.l, qv.qvLineLiveC(line.l))) return;
    // An arterial bears the name of the plan that was loaded last.
    const [of, other] = line.name === plan.name ? ['干线', '方案'] : ['', ''];
    qv.showToast(`图中是${of}「${line.name}」现在打开的配时，不是${other}「${plan.name}」`);
  },

  qvRunStart(): void {
    // Stops the former timer, so that there is one at a time, and resets `wall`, so that a pause
    // is not played back as elapsed time.
    timer?.stop();
    if (run) run.wall = performance.now();
    timer = every(200, DIALOG, tick);
  },
  qvRunStop(): void {
    timer?.stop();
    timer = null;
  },
  qvRunPlay(on: boolean): void {
    if (!run) return;
    run.playing = on;
    // Going on after a pause starts from where it stopped; only `qvRunLive` leads back to the
    // present.
    if (!on) run.live = false;
    paint(run);
    if (on) qv.qvRunStart();
    else qv.qvRunStop();
  },
  qvRunToggle(): void {
    qv.qvRunPlay(!run?.playing);
  },
  qvRunStep(seconds: number): void {
    if (!run) return;
    goTo(run, run.at + seconds);
    qv.qvRunPlay(false);
  },
  qvRunScrub(time: number): void {
    if (!run) return;
    const t = clamp(time || 0, 0, run.TOT);
    // Moves the time of day by as much as the slider moved: from 1000 s at `t` 100 to `t` 250
    // gives 1150 s.
    goTo(run, run.at + t - run.t);
    // At the very end of the axis `goTo` would wrap `t` to 0 and the slider would jump back to its
    // start.
    run.t = t;
    qv.qvRunPlay(false);
  },
  qvRunSpeed(factor: number): void {
    if (!run) return;
    // Zero or no number becomes 1, and anything below 0.25 is raised to it. Going back to 1 does
    // not make it live again.
    run.speed = Math.max(0.25, factor || 1);
    if (run.speed !== 1) run.live = false;
    // Otherwise the time since the last tick would be multiplied by the new speed.
    run.wall = performance.now();
    paint(run);
  },
  qvRunLive(): void {
    if (!run) return;
    align(run);
    qv.qvRunPlay(true);
    qv.showToast('已对齐到当前系统时刻');
  },

  qvRunSelect(i: number): void {
    if (run?.lines[i]) choose([i]);
  },
  qvRunOnly(i: number): void {
    if (run?.lines[i]) choose([i]);
  },
  /** Adds a line to the comparison or takes it out. */
  qvRunToggleSel(i: number): void {
    if (!run) return;
    const { sel } = run;
    const has = sel.includes(i);
    if (has && sel.length === 1) qv.showToast('至少保留一条绿波带', 'error');
    else if (!has && sel.length >= MOST) qv.showToast(`同屏最多对比 ${MOST} 条绿波带`, 'error');
    else run.sel = has ? sel.filter((k) => k !== i) : [...sel, i].sort((a, b) => a - b);
    // Runs after a refusal too, so that the list is drawn again with the selection that still
    // holds.
    build(run);
  },
  qvRunSelAll(): void {
    if (!run) return;
    if (run.lines.length > MOST) qv.showToast(`同屏最多 ${MOST} 条，已取前 ${MOST} 条`);
    choose(run.lines.slice(0, MOST).map((_, i) => i));
  },
  qvRunSelNone(): void {
    if (run) choose(run.sel.slice(0, 1));
  },
};
type PlayerOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PlayerOperations {}
}

export function install(): void {
  define(operations);
}
