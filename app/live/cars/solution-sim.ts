/** The simulated cars on the map of 绿波监控: the selected arterial, a car from each end, and a panel about them. */
import './cars.css';
import { lineTotalDist } from '../../core/engine/index.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { every, type Timer } from '../../core/kit/time.ts';
import { type Band, DIRECTIONS, type Direction, type Line, type SolutionRow } from '../../core/model/line.ts';
import type { LiveContext, OffsetMap } from '../../core/model/live.ts';
import { type ClockSec, clockAt, toClock } from '../../core/model/moments.ts';
import { waysOf } from '../../core/model/phase-serve.ts';
import type { LatLng } from '../../core/model/place.ts';
import { DomEvent, type Layer, type LeafletMap, type Marker, polyline } from '../../shell/maps.ts';
import { clockNow } from '../signal/clock.ts';
import { approachesOf } from '../signal/lamps.ts';
import { qvLiveCoordGreen, qvLiveState } from '../signal/signal.ts';
import { drivingText, waveText } from '../timing/wave.ts';
import { carMarker, carTick, paintCar, waitSeconds } from './car-marker.ts';
import { headingAt, placeOn } from './lanes.ts';
import { asRun, bandStart, easeOff } from './line-cars.ts';
import { qvCoordEngine } from './map-cars.ts';
import { qvSimCore, type SimCarPos, type SimTrip, type SimTripConfig } from './solution-cars.ts';
import { type CarPlan, DEFAULT_SPEED, type SegmentTime } from './trip.ts';
import { qvTripKernel } from './trip-kernel.ts';

const PANEL = 'qvSolSimHud';
const BAND_COLOUR: Readonly<Record<Direction, string>> = { up: '#16a34a', down: '#2563eb' };
/** Screen pixels from a stopped car to its junction, beside 7 m. */
const STOP_PIXELS = 28;

interface SimConfig {
  map: LeafletMap;
  pts: readonly LatLng[];
  C: number;
  rows?: readonly SolutionRow[] | null;
  /** m/s. */
  vUp: number;
  vDn: number;
  segT?: SegmentTime | null;
  /**
   * Indexed like the junctions of the line; a null `ctx` marks a junction without a lamp, but
   * keeps its place so that the indexes still fit.
   */
  lamps: readonly { name: string; ctx: LiveContext | null }[];
  lineRef: Line;
  bandUp?: Band | null;
  bandDown?: Band | null;
  base?: number;
  offMap?: OffsetMap;
}

interface SimCar {
  m: Marker;
  dir: Direction;
  lane: LatLng[];
  pos: SimCarPos;
}

/**
 * `trips` and `endAt` belong together and are replaced as a pair by depart(). `layers` holds what
 * has to be taken off the map when the run is cleared.
 */
interface SimRun {
  cfg: SimConfig;
  trip: SimTripConfig;
  plan: CarPlan;
  layers: Layer[];
  cars: SimCar[];
  trips: Record<Direction, SimTrip>;
  clock: ClockSec;
  paused: boolean;
  /** Both leave together, or each with its band. */
  mode: 'sync' | 'band';
  endAt: ClockSec;
  timer: Timer;
}

/**
 * At most one run exists. Its timer compares itself with this variable, so a run that was replaced
 * stops counting as alive.
 */
let run: SimRun | null = null;

/** Metres that a pixel of the map shows now. */
function metresPerPixel(map: LeafletMap): number {
  const lat = map.getCenter().lat || 31;
  // Web Mercator shows the equator on 256 pixels at zoom 0 and doubles that with each level. At
  // latitude 60 and zoom 16 a pixel is about 1.19 m, so 28 pixels are about 33 m.
  return (40_075_016.686 * Math.cos((lat * Math.PI) / 180)) / 2 ** (map.getZoom() + 8) || 4;
}

/**
 * NaN fails the comparison as well and gives the fallback.
 */
const positive = (value: number, fallback: number): number => (value > 0 ? value : fallback);

/** Where two arterials cross, the lamps may follow the other one. */
const follows = (ctx: LiveContext | null | undefined, { id, name }: Line): boolean =>
  !!ctx?.key.startsWith(`jn:${id || name}:`);

/** The lamps of the approach: yellow, all-red and other phases stop a car. */
function lampTest({ lamps, lineRef }: SimConfig): NonNullable<SimTripConfig['liveGreen']> {
  const ends = new Set(qv.qvWaveNow(lineRef).ends.map(({ i }) => i));
  const approach = approachesOf(lineRef);
  return (i, dir, time) => {
    const ctx = lamps[i]?.ctx;
    // Null hands the question back to green(), which then goes by the plan. That happens where the
    // lamps follow another line and the junction isn't one of the wave's ends.
    return follows(ctx, lineRef) || ends.has(i) ? qvLiveCoordGreen(ctx, approach[dir], time) : null;
  };
}

/** `next`: cars that go with their bands wait at the line's ends for the next one. */
function drive(
  sim: Omit<SimRun, 'trips' | 'endAt'>,
  clock: ClockSec,
  next = false,
): Pick<SimRun, 'trips' | 'endAt'> {
  const { trip, plan, cfg, mode } = sim;
  const { cum, C } = trip;
  const now = qv.qvWaveNow(cfg.lineRef);
  // Without rows there is no green to leave with, so departures are counted from second 0 of the
  // cycle.
  const together = plan.rows.length ? qvTripKernel.anchorAbs(plan) : 0;
  const one = (dir: Direction): SimTrip => {
    // A direction without a band start leaves at the common departure even in band mode.
    const withBand = mode === 'band' ? bandStart(plan, dir) : null;
    if (withBand === null) return qvSimCore.trip(trip, dir, qvSimCore.departSync(clock, C, together));
    // A car that goes with its band counts on the bands' own greens.
    const leave = toClock(withBand, qvTripKernel.basis(plan).base);
    return qvSimCore.trip(
      now[dir] ? { ...trip, liveGreen: null } : trip,
      dir,
      qvCoordEngine.depart(clock, leave, C, !next),
    );
  };
  const trips = { up: one('up'), down: one('down') };
  // Band trips keep their own waits; only a common departure is aligned. alignTrips() rewrites the
  // stops in place and keeps each car's first arrival.
  if (mode === 'sync' && plan.rows.length) {
    // The kernel would hand over DEFAULT_SPEED, so this wrapper ignores its speed and passes the
    // configured one for the direction.
    const segT: SegmentTime = (from, to, dir, metres) =>
      cfg.segT?.(from, to, dir, metres, dir === 'up' ? trip.vUp : trip.vDn) ?? 0;
    qvTripKernel.alignTrips(trips, plan, cfg.lineRef, { cum, segT });
    // The kernel knows the plan alone.
    for (const dir of DIRECTIONS) if (!now[dir]) trips[dir] = one(dir);
  }
  // This follows the alignment because that overwrites arrivals and departures; the end of the run
  // is read last, from the finished trips.
  for (const dir of DIRECTIONS) easeOff(trips[dir]);
  const ends = waysOf(cfg.lineRef).map((dir) => trips[dir].end);
  // Only the directions that the line serves count. The two extra seconds let the later car be
  // seen as arrived before both start again.
  return { trips, endAt: clockAt(Math.max(...ends) + 2) };
}

/**
 * Stores the clock along with the new trips, because tick() takes a time before the stored clock
 * as a sign of midnight.
 */
function depart(sim: SimRun, clock: ClockSec, next = false): void {
  sim.clock = clock;
  Object.assign(sim, drive(sim, clock, next));
}

function tick(sim: SimRun): void {
  if (!sim.paused) {
    const now = clockNow();
    // After midnight the clock begins anew, and the trips with it.
    if (now < sim.clock || now >= sim.endAt) depart(sim, now, now >= sim.clock);
    sim.clock = now;
  }
  // Cars are painted during a pause too; the stored clock stands still then, so they keep their
  // places.
  for (const car of sim.cars) {
    car.pos = qvSimCore.carAt(sim.trips[car.dir], sim.clock);
    const { cum } = sim.trip;
    const { d } = car.pos;
    paintCar(car.m, placeOn(car.lane, cum, d), headingAt(car.lane, cum, d, car.dir), car.pos);
  }
  put(byId('qvSolSimLive'), live(sim));
}

function live(sim: SimRun): Markup {
  const { trips, clock, paused, mode, trip, cfg } = sim;
  const cars = sim.cars.map(({ dir, pos }) => {
    const [, left] = waitSeconds(pos.waitTotal, pos.remain);
    // The wait shown is that of the whole trip, known in advance, not what the car has waited up
    // to now.
    const { wait, run: driving } = trips[dir];
    const now = pos.waiting ? html`<b class="lamp-red">等红灯 ${left}s</b>` : pos.phase;
    return html`<dt class="${dir}">${dir === 'up' ? '↑ 上行' : '↓ 下行'}</dt><dd>${now} · 累计等待 ${Math.round(wait)}s / 行程 ${Math.round(driving)}s</dd>`;
  });
  const count = cfg.lamps.filter(({ ctx }) => ctx).length;
  const kind = qv.qvWaveNow(cfg.lineRef).rests ? '方案' : '真实';
  return html`<p>${paused ? '⏸ 已暂停' : `▶ ${drivingText(cfg.lineRef)}`} · 发车方式：${mode === 'sync' ? '两端同时发车' : '按绿波带发车'} · ${kind}灯牌 ${count} 个</p>${waveText(cfg.lineRef)}<dl>${cars}</dl>
    <p>t=${Math.round(clock)}s · 共同发车 ${sim.cars.map(({ dir }) => `t=${Math.round(trips[dir].t0)}s`).join(' ⇄ ')} · 周期 ${Math.round(trip.C)}s</p>`;
}

const TIP =
  '两端同一时刻对向出发，按逐段真实间距 ÷ 设计速度累计行程；到路口用与灯牌同源的绿窗判灯，任一端起点或途中遇红灯都要停车等待（按灯牌真实灯态判协调方向，黄灯 / 全红 / 别的方向相位均停等，下一相位继续放行时除外），绿灯才通过。切换「按绿波带发车」可演示贯通时一路绿灯。';

function panel(sim: SimRun): Markup {
  const { trip, trips, cfg } = sim;
  // Trip speeds are in m/s; 11 becomes 39.6 and is shown as 40 km/h.
  const speeds = sim.cars.map(({ dir }) => `${dir === 'up' ? '↑' : '↓'}${Math.round(trips[dir].v * 3.6)}`);
  const basis = `时钟 qvClockSec · 相位差 绝对基准（绿波带 / 时距图 / 路口灯牌同源，base=${Math.round(cfg.base ?? 0)}s）`;
  return html`<header><b>🚦 绿波监控 · 真实信号与车辆仿真</b></header>
    <div class="qv-hud-ops"><button type="button" class="btn small" title="暂停 / 继续" aria-label="暂停 / 继续"${on('click', 'qvSimToggle')}>⏯</button><button type="button" class="btn small" title="按当前系统时刻重新发车"${on('click', 'qvSimResync')}>↻ 重新发车</button><button type="button" class="btn small" title="切换发车方式"${on('click', 'qvSimSwitchMode')}>⇄ 发车方式</button></div>
    <p title="${TIP}"><i class="swatch" style="color:${BAND_COLOUR.up}"></i>上行（右侧车道） · <i class="swatch" style="color:${BAND_COLOUR.down}"></i>下行（右侧车道）</p>
    <p title="${basis}">C=${Math.round(trip.C)}s · 车速 ${speeds.join('/')} km/h · 总间距 ${(lineTotalDist(cfg.lineRef) / 1000).toFixed(2)} km</p>
    <div id="qvSolSimLive"></div>`;
}

function showPanel(sim: SimRun): void {
  // The frame is built once for a run; tick() later refills only the inner `qvSolSimLive` element,
  // so the buttons stay in place.
  const box = document.createElement('div');
  box.id = PANEL;
  box.className = 'qv-map-ovl qv-car-hud foot';
  put(box, panel(sim));
  // Without this, clicks and wheel turns on the panel would also reach the map below and move or
  // zoom it.
  DomEvent.disableClickPropagation(box).disableScrollPropagation(box);
  sim.cfg.map.getContainer().append(box);
}

function tripConfig(cfg: SimConfig, { C, rows }: CarPlan, cum: number[]): SimTripConfig {
  // The rows are passed on as the plan's own objects, because green() looks up a junction's lamp
  // by the identity of its row. The stopping gap comes from the zoom at this moment.
  return {
    cum,
    total: cum[cum.length - 1] || 1,
    C,
    rows,
    vUp: positive(cfg.vUp, DEFAULT_SPEED),
    vDn: positive(cfg.vDn, DEFAULT_SPEED),
    gap: 7 + STOP_PIXELS * metresPerPixel(cfg.map),
    segT: cfg.segT,
    checkStart: true,
    liveGreen: lampTest(cfg),
  };
}

function drawLane(map: LeafletMap, dir: Direction, course: LatLng[]): Layer {
  const lane = polyline(course, { color: BAND_COLOUR[dir], weight: 6, opacity: 0.5, interactive: false });
  // Registered here and given back through qvLaneDrop() in qvSimClear(); a lane needs both calls.
  qv.qvLaneReg(lane, map);
  return lane;
}

/** The wait of a car that leaves as its first junction shows red to it. */
function startWait({ trip, plan }: SimRun, dir: Direction): number {
  const { C } = trip;
  const first = dir === 'up' ? plan.rows[0] : plan.rows.at(-1);
  // Looks for the first red in steps of half a second, by the plan alone since no config is
  // passed. The trip that leaves at that moment does use the config, so its first wait can come
  // from the live lamps.
  for (let t = 0.5; first && t < C; t += 0.5)
    if (!qvSimCore.green(first, dir, clockAt(t), C))
      return qvSimCore.trip(trip, dir, clockAt(t)).stops[0].wait;
  // Zero means either that there is no first row or that no step met red.
  return 0;
}

const apart = (a: number, b: number, C: number): number => {
  // The distance is measured around the cycle: offsets 98 and 2 with a cycle of 100 give 96 one
  // way and 4 the other, so they are 4 apart.
  const d = qvSimCore.mod(Math.round(a) - Math.round(b), C);
  return Math.min(d, C - d);
};

function diagnosis(sim: SimRun) {
  const { cfg, trip, clock, trips, mode } = sim;
  const rows = cfg.rows ?? [];
  const lamps = cfg.lamps.flatMap(({ name, ctx }) => {
    const now = qvLiveState(ctx, clock);
    const coord = !!now?.phase.coord;
    return ctx
      ? [{ name, offset: ctx.offset, C: ctx.C, seg: now?.seg ?? '', remain: now?.remain ?? 0, coord }]
      : [];
  });
  // Junctions without a lamp, without a row or with lamps that follow another line can't
  // contradict the plan and count as matching. Otherwise one second of difference is allowed for
  // rounding.
  const lampMatch = cfg.lamps.every(
    ({ ctx }, i) =>
      !ctx ||
      !follows(ctx, cfg.lineRef) ||
      !rows[i] ||
      apart(rows[i].offset, ctx.offset, ctx.C || trip.C) <= 1,
  );
  const mapped = rows.every(({ it, offset }) => {
    // Names are trimmed before the lookup, and a junction that the map doesn't know passes.
    const known = cfg.offMap?.[it.name.trim()];
    return known === undefined || Math.abs(known - Math.round(offset)) <= 1;
  });
  const waits = { up: startWait(sim, 'up'), down: startWait(sim, 'down') };
  const sameBasis = mapped && lampMatch;
  // Passing needs a start wait above zero in at least one direction: it shows that a car leaving
  // at red is really held.
  const startRedWait = waits.up > 0 || waits.down > 0;
  const lampsLive = lamps.length > 0;
  return {
    ok: true as const,
    C: trip.C,
    base: cfg.base ?? 0,
    offs: rows.map(({ offset }) => offset ?? 0),
    offMap: cfg.offMap,
    rowsNames: rows.map(({ it }) => it.name.trim()),
    clock,
    depUp: trips.up.t0,
    depDn: trips.down.t0,
    mode,
    trips,
    sameDepart: mode === 'band' || Math.abs(trips.up.t0 - trips.down.t0) < 1e-9,
    lamps,
    lampMatch,
    startWait: waits,
    check: { sameBasis, lampMatch, startRedWait, lampsLive, pass: sameBasis && startRedWait && lampsLive },
  };
}

const operations = {
  qvSimClear(): void {
    // Clearing twice, or before anything was mounted, does nothing.
    if (!run) return;
    run.timer.stop();
    for (const layer of run.layers) layer.remove();
    qv.qvLaneDrop(run.layers);
    byId(PANEL)?.remove();
    run = null;
  },

  /** Runs the cars of a line; those before give way. */
  qvSimMount(cfg: SimConfig | null | undefined): SimRun | null {
    // Comes before the check of the config, so that a call with an unusable one still ends the
    // earlier run.
    qv.qvSimClear();
    if (!cfg?.map || !(cfg.pts?.length >= 2)) return null;
    const { map, pts } = cfg;
    const { up, dn } = qvSimCore.rightLanes(pts);
    const lanes = { up, down: dn };
    const cum = qvSimCore.cumDist(pts);
    const C = positive(cfg.C, 100);
    const plan = asRun({ C, rows: cfg.rows ?? [], bandUp: cfg.bandUp, bandDown: cfg.bandDown });
    const trip = tripConfig(cfg, plan, cum);
    const layers: Layer[] = DIRECTIONS.map((dir) => drawLane(map, dir, lanes[dir]));
    const clock = clockNow();
    const begun = { cfg, trip, plan, layers, cars: [], clock, paused: false, mode: 'sync' as const };
    // Hidden tabs and maps without width are skipped. Nothing is lost, since positions are worked
    // out from the clock and not from the previous tick.
    const inSight = () => !document.hidden && map.getContainer().clientWidth > 0;
    // The callbacks use `sim`, which is declared below, so they must not run before that
    // declaration is reached; a call during every() would throw.
    const timer = every(
      carTick(),
      () => run === sim,
      () => inSight() && tick(sim),
    );
    const sim: SimRun = { ...begun, timer, ...drive({ ...begun, timer }, clock) };
    run = sim;
    sim.cars = waysOf(cfg.lineRef).map((dir) => {
      const pos = qvSimCore.carAt(sim.trips[dir], clock);
      const m = carMarker(map, dir, placeOn(lanes[dir], cum, pos.d)).addTo(map);
      // This array is the same one that `sim` took over from `begun`, so markers added here are
      // also removed by qvSimClear().
      layers.push(m);
      return { m, dir, lane: lanes[dir], pos };
    });
    // The panel has to exist before the first tick, which writes into its live part.
    showPanel(sim);
    tick(sim);
    return sim;
  },

  qvSimToggle(): void {
    if (!run) return;
    // Resuming starts new trips from the present time instead of going on from the paused places.
    // The pause flag is turned only afterwards.
    if (run.paused) depart(run, clockNow());
    run.paused = !run.paused;
    tick(run);
  },
  qvSimResync(): void {
    if (!run) return;
    // A new departure also ends a pause; otherwise tick() would leave the clock standing.
    run.paused = false;
    depart(run, clockNow());
    tick(run);
  },
  qvSimSwitchMode(): void {
    if (!run) return;
    run.mode = run.mode === 'sync' ? 'band' : 'sync';
    // The trips were made for the former mode, so they are made anew; through the resync this ends
    // a pause as well.
    qv.qvSimResync();
  },

  /** What the cars count on, for whoever looks for a mistake. */
  qvSimDiagnose(): ReturnType<typeof diagnosis> | { ok: false; why: string } {
    return run ? diagnosis(run) : { ok: false, why: 'not mounted' };
  },
};
/**
 * Merged into the registry's interface below, which lets `qv.qvSimClear()` and the others be
 * called with their types.
 */
type SolutionSimOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SolutionSimOperations {}
}

export function install(): void {
  // Has to run before a mount, because the operations call one another through the registry.
  define(operations);
}
