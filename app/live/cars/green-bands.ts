/** The green bands of the current line on the map of 干线优化, with a car in each direction and what is told of them. */
import { qvSegSpeedTxt } from '../../arterial/solve/segment-speed.ts';
import { lineTotalDist } from '../../core/engine/index.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, setText } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { type Band, DIRECTIONS, type Direction, type Line } from '../../core/model/line.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { cityMap, DomEvent, type Layer, type LeafletMap, polyline } from '../../shell/maps.ts';
import { drivingText, waveText } from '../timing/wave.ts';
import { waitSeconds } from './car-marker.ts';
import { type CarSet, type MapCar, startCars } from './car-set.ts';
import { wholeOffset } from './line-cars.ts';
import { greensOf, type MapTrip } from './trip.ts';
import { qvTripKernel } from './trip-kernel.ts';

const BAND_COLOUR: Readonly<Record<Direction, string>> = { up: '#16a34a', down: '#2563eb' };
const NAME: Readonly<Record<Direction, string>> = { up: '上行', down: '下行' };
const ARROW: Readonly<Record<Direction, string>> = { up: '↑', down: '↓' };

/**
 * The registry holds this same array, so it is emptied in place and not replaced.
 */
const __bandLayers: Layer[] = [];
/**
 * The set drawn on the map of 干线优化; sets begun for other maps aren't kept here.
 */
let cars: CarSet | null = null;

const bandOf = ({ solution }: CarSet, dir: Direction): Band | undefined =>
  dir === 'up' ? solution?.bandUp : solution?.bandDown;

/** Seconds of a band that runs through the whole line; else 0. */
const throughWidth = (set: CarSet, dir: Direction): number => {
  const band = bandOf(set, dir);
  // The band must be solved through and its wave must be running now. The width is taken at the
  // last segment of the band.
  return band?.ok && qv.qvWaveNow(set.line)[dir] ? (band.segs.at(-1)?.width ?? 0) : 0;
};

const INFO = html`<svg class="icon" width="16" height="16" viewBox="0 0 20 20" aria-hidden="true"><path d="M3 10a7 7 0 1 0 14 0 7 7 0 1 0-14 0M10 9.4v4.2M10 6.6v.1"/></svg>`;
const DRIVING =
  '上下行各随绿波带从起点路口前出发 · 严格按行程时间 · 按灯牌真实灯态：协调方向红/黄灯停等并标注 · 驶出末路口结束';
const RULES =
  '上下行各随绿波带从「起点路口前」出发（未贯通时随首个绿灯），按预计行程时间（逐段间距÷设计速度）通行；每个路口都判协调方向灯，红灯停在停止线等待并标注头车等红灯时间，绿灯后再走；驶出最后一个路口后本趟完成。表内「相位差」是相对首路口的显示值。';

function legend(set: CarSet): Markup {
  const part = (dir: Direction) => {
    const width = throughWidth(set, dir);
    return html`<span><i class="swatch" style="color:${BAND_COLOUR[dir]}"></i>${NAME[dir]}${width > 0 && ` ${Math.round(width)}s`}</span>`;
  };
  return html`<b>绿波带</b>${part('up')}${part('down')}<span class="qv-band-car-tip" title="${DRIVING}" aria-label="${DRIVING}" role="img">${INFO}</span>`;
}

/**
 * Drawn once for a set. The elements with an id stay empty here and are filled by refreshHud, so
 * the ids must agree in both.
 */
function hudFrame(set: CarSet): Markup {
  const speeds = set.cars.map(({ dir, v }) => `${ARROW[dir]}${Math.round(v * 3.6)}`).join('/');
  const base = Math.round(set.solution?.rows[0]?.offset ?? 0);
  const anchor = `发车锚点 = 绿波带下沿 + base（绿波带 / 时距图按相对相位差 offsetRel 绘制，判灯 / 现状灯牌按绝对相位差，base=${base}s）`;
  return html`<header><b>🚗 车辆仿真 · 统一协调基准</b></header>
    <div class="qv-hud-ops"><button type="button" class="btn small" title="暂停 / 继续" aria-label="暂停 / 继续"${on('click', 'qvCoordToggle')}>⏯</button><button type="button" class="btn small" title="按当前系统时刻重新发车"${on('click', 'qvCoordResync')}>↻ 重新发车</button><b id="qvCarHudHead"></b></div>
    <dl id="qvCarHudBody"></dl><div id="qvCarHudWave"></div>
    <p title="${anchor}">C=${Math.round(set.plan.C)}s · 车速 ${speeds} km/h · 总间距 ${(lineTotalDist(set.line) / 1000).toFixed(2)} km</p>
    <p id="qvCarHudClock" title="${RULES}"></p>`;
}

function carText(set: CarSet, { state, v, dir }: MapCar): Markup | string {
  const { phase, eta, next, remain, waitTotal } = state;
  const seconds = Math.max(0, Math.ceil(eta));
  if (state.waiting) {
    // Rounded by the same function as the label on the car, so panel and map show the same
    // seconds.
    const [whole, left] = waitSeconds(waitTotal, remain);
    return html`<b class="lamp-red">🚦 头车等红灯 共 ${whole}s · 剩 ${left}s</b>`;
  }
  if (phase === '已驶出最后一个路口') return '已驶出最后一个路口 · 等待下一班';
  if (phase === '待发车') return `待发车 · ${seconds}s 后从起点路口前出发`;
  // The speed of a stretch is kept under the junction with the higher index. On the way to
  // junction 3 the up car is on stretch 3, but the down car comes from 4 and is on stretch 4.
  const speed =
    phase === '行驶中' ? qvSegSpeedTxt(set.line, dir === 'up' ? next : next + 1, dir) : Math.round(v * 3.6);
  return `${phase} · ${speed}km/h · ${seconds}s 后到 ${junctionName(set.line.intersections[next], next)}`;
}

/**
 * The order matters: a band that was never solved through isn't called broken, and the car's wait
 * counts only while the wave runs.
 */
function throughText(set: CarSet, dir: Direction): Markup {
  if (!bandOf(set, dir)?.ok) return html`${ARROW[dir]} 未贯通`;
  if (!qv.qvWaveNow(set.line)[dir]) return html`<b class="lamp-red">${ARROW[dir]} 中断</b>`;
  const { wait } = set.run.trips[dir];
  // Waits under 0.51 s count as none; from there on rounding gives at least 1, so the text can't
  // tell of a wait of 0 s.
  return wait < 0.51
    ? html`<b class="lamp-green">${ARROW[dir]} 一路绿灯</b>`
    : html`<b class="lamp-red">${ARROW[dir]} 仍需等 ${Math.round(wait)}s</b>`;
}

function parityText({ parity, line }: CarSet): Markup | string {
  // Comes first because cars that follow other lamps at a broken wave aren't judged by the trial
  // plan.
  if (qv.qvWaveNow(line).ends.length) return '绿波中断，按真实灯态行驶';
  if (!parity) return '等待首班车计算';
  const difference = `（偏差 ${parity.maxDiff.toFixed(2)}s）`;
  return parity.ok
    ? html`<b class="lamp-green">与试算时距图逐路口一致${difference}</b>`
    : html`<b class="lamp-red">与试算不一致${difference}</b>`;
}

function refreshHud(set: CarSet): void {
  // startCars calls this once before it returns, when the panel isn't on the page yet;
  // drawQuilvaneBands therefore calls it again after adding the panel.
  if (!byId('qvCarHud')) return;
  const { clock, paused, plan } = set;
  setText('qvCarHudHead', paused ? '⏸ 已暂停' : `▶ ${drivingText(set.line)}`);
  const rows = set.cars.map(
    (car) =>
      html`<dt class="${car.dir}">${ARROW[car.dir]} ${NAME[car.dir]}</dt><dd title="${junctionName(set.line.intersections[car.state.next], car.state.next)}">${carText(set, car)}</dd>`,
  );
  put(
    byId('qvCarHudBody'),
    html`${rows}<dt>贯通</dt><dd>${throughText(set, 'up')} / ${throughText(set, 'down')}</dd><dt>头车一致</dt><dd>${parityText(set)}</dd>`,
  );
  put(byId('qvCarHudWave'), html`${waveText(set.line)}`);
  // With clock 1000 and C = 90, eleven cycles have passed: t is 10.0 and the count below shows 11.
  const position = qvTripKernel.mod(clock, plan.C).toFixed(1);
  setText(
    'qvCarHudClock',
    `相位时间 t = ${position}s / C=${Math.round(plan.C)}s · 第 ${Math.floor(clock / plan.C)} 班（系统时钟 ${Math.floor(clock)}s 按公共周期取模）`,
  );
}

/** Over the map, at its upper right. */
function overlay(id: string, kind: string, markup: Markup): void {
  const box = document.createElement('div');
  box.id = id;
  box.className = `qv-map-ovl ${kind}`;
  put(box, markup);
  // A press on it is none on the map.
  DomEvent.disableClickPropagation(box).disableScrollPropagation(box);
  (byId('mapContainer') ?? document.body).append(box);
}

const hundredths = (x: number): number => Math.round(x * 100) / 100;

function diagnosis(set: CarSet) {
  const { run, plan, solution, clock, cum, line } = set;
  const { up, down } = run.trips;
  const [first] = plan.rows;
  // Distance from the first junction as the tables show it; offAbs below is the offset on the
  // clock. Both are 0 without a solution.
  const offRel = (i: number) => solution?.rows[i]?.offsetShown ?? 0;
  // A direction without a through band can't fail here: its waits are expected.
  const passes = (dir: Direction) => !bandOf(set, dir)?.ok || run.trips[dir].wait < 0.51;
  // Without a solution there is nothing to differ from.
  const sameBasis = (qvLineSolution(line)?.rows ?? []).every(
    (row, i, rows) => Math.abs((plan.rows[i]?.offset ?? 0) - wholeOffset(row, rows, plan.C)) <= 1e-6,
  );
  // The second of the cycle at which a car reaches its first stop line: an arrival at 1030 gives
  // 30 where C is 100. For down that is the line's last junction.
  const setsOff = ({ stops }: MapTrip) => qvTripKernel.mod(stops[0].arr, plan.C);
  return {
    C: plan.C,
    base: first?.offset ?? 0,
    upOk: !!bandOf(set, 'up')?.ok,
    dnOk: !!bandOf(set, 'down')?.ok,
    t0Up: setsOff(up),
    t0Dn: setsOff(down),
    clock,
    depUp: up.dep,
    depDn: down.dep,
    trips: run.trips,
    rows: line.intersections.map((it, i) => ({
      i,
      name: junctionName(it, i),
      cum: Math.round(cum[i]),
      offAbs: solution?.rows[i]?.offset ?? 0,
      offRel: offRel(i),
      upWin: greensOf(plan.rows[i], 'up'),
      dnWin: greensOf(plan.rows[i], 'down'),
    })),
    check: {
      upWait: hundredths(up.wait),
      dnWait: hundredths(down.wait),
      upRun: hundredths(up.run),
      dnRun: hundredths(down.run),
      upDist: Math.round(up.dist),
      dnDist: Math.round(down.dist),
      sameBasis,
      pass: sameBasis && passes('up') && passes('down'),
    },
  };
}

const operations = {
  clearQuilvaneBands(): void {
    // Takes the cars off the map and out of the common timer; dropping the set alone would leave
    // them driving.
    cars?.stop();
    cars = null;
    for (const layer of __bandLayers) layer.remove();
    // splice empties the shared array and hands over what was in it, so each layer is given up
    // once.
    qv.qvLaneDrop(__bandLayers.splice(0));
    byId('qvBandLegend')?.remove();
    byId('qvCarHud')?.remove();
  },

  /** Draws the current line's green bands, with a car in each direction, on the map of 干线优化. */
  drawQuilvaneBands(): void {
    const map = cityMap('config');
    // Without the map the earlier drawing stays as it is. With a map it is cleared first, so a
    // line that can't have cars leaves nothing drawn.
    if (!map) return;
    qv.clearQuilvaneBands();
    const line = qv.qvLineHere();
    const set = line && startCars(map, line, refreshHud);
    if (!set) return;
    cars = set;
    // Both bands are drawn, also on a one-way street where a single car drives.
    for (const dir of DIRECTIONS) {
      // A through band of 20 s is 12 px wide; without one, 18 stands in and gives 11.5.
      const weight = 7 + (throughWidth(set, dir) || 18) / 4;
      const band = polyline(set.lanes[dir], {
        color: BAND_COLOUR[dir],
        opacity: 0.5,
        weight,
        interactive: false,
      });
      __bandLayers.push(band);
      qv.qvLaneReg(band, map);
      band.bringToBack();
    }
    overlay('qvBandLegend', 'qv-band-legend', legend(set));
    overlay('qvCarHud', 'qv-car-hud', hudFrame(set));
    refreshHud(set);
  },

  /** The cars of any line on any map. */
  qvQuilvaneCarsForLine(map: LeafletMap | null, line: Line | null): CarSet | null {
    // The caller owns this set and has to stop it: clearQuilvaneBands doesn't know of it.
    return startCars(map, line);
  },

  qvCoordPause(on: boolean): void {
    cars?.pause(on);
  },
  qvCoordToggle(): void {
    // Going on after a pause begins a new run by the clock, so the cars don't resume where they
    // stood.
    cars?.pause(!cars.paused);
  },
  qvCoordResync(): void {
    if (!cars) return;
    // This also ends a pause.
    cars.restart();
    qv.showToast('已按协调时刻重新发车（相位差基准与绿波带一致）');
  },
  /** What the cars count on, for whoever looks for a mistake. */
  qvCoordDiagnose(): ReturnType<typeof diagnosis> | null {
    return cars && diagnosis(cars);
  },
};
type GreenBandOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends GreenBandOperations {}
}

export function install(): void {
  define({ ...operations, __bandLayers });
  // Given as a function because each drawing puts another set in cars.
  expose('__bandTimer', () => cars);
}
