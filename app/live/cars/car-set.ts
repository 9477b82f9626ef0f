/** The cars of a line on a map, one a direction. They follow the clock of the lamps, run after run, until they are stopped. */
import { positionsOf } from '../../core/junction/positions.ts';
import { every, survive, type Timer } from '../../core/kit/time.ts';
import type { Direction, Line, Solution } from '../../core/model/line.ts';
import type { ClockSec } from '../../core/model/moments.ts';
import { waysOf } from '../../core/model/phase-serve.ts';
import type { LatLng } from '../../core/model/place.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import type { LeafletMap, Marker } from '../../shell/maps.ts';
import { clockNow } from '../signal/clock.ts';
import { lampsMet } from '../timing/wave.ts';
import { carMarker, carTick, paintCar } from './car-marker.ts';
import { headingAt, mapDistances, placeOn } from './lanes.ts';
import { asRun, runOf } from './line-cars.ts';
import { type CarState, type CoordRun, qvCoordEngine } from './map-cars.ts';
import { qvSimCore } from './solution-cars.ts';
import { type CarPlan, DEFAULT_SPEED, type ParityRecord } from './trip.ts';

/** Metres from a stop line to the middle of its junction. */
const GAP = 19;

interface Driver {
  inSight: () => boolean;
  move: () => void;
}
const drivers = new Set<Driver>();
let turns: Timer | null = null;

/** The cars of all lines move in one turn, so that the page is laid out and drawn once for them. */
function drive(driver: Driver): Timer {
  drivers.add(driver);
  const goesOn = (): boolean => {
    if (!drivers.size) turns = null;
    return !!turns;
  };
  turns ??= every(carTick(), goesOn, () => {
    const seen = [...drivers].filter(({ inSight }) => inSight());
    for (const { move } of seen) survive(move);
  });
  return { stop: () => void drivers.delete(driver) };
}

export interface MapCar {
  m: Marker;
  dir: Direction;
  /** m/s. */
  v: number;
  lane: LatLng[];
  state: CarState;
}

export interface CarSet {
  map: LeafletMap;
  line: Line;
  solution: Solution | null;
  plan: CarPlan;
  /** Metres along the drawn line to each junction, and to the last. */
  cum: number[];
  total: number;
  lanes: Record<Direction, LatLng[]>;
  cars: MapCar[];
  run: CoordRun;
  /** How this set's waits agree with the kernel's. */
  readonly parity: ParityRecord | null;
  clock: ClockSec;
  paused: boolean;
  /** Puts the cars where they are now. */
  tick(): void;
  /** Begins the latest run that the clock knows. */
  restart(): void;
  pause(on: boolean): void;
  setVisible(on: boolean): void;
  stop(): void;
}

const speed = (kmh: number): number => (kmh > 0 ? kmh / 3.6 : DEFAULT_SPEED);

/** None for lines without two junctions that all have their place. `onTick` follows each movement. */
export function startCars(
  map: LeafletMap | null | undefined,
  line: Line | null | undefined,
  onTick?: (set: CarSet) => void,
): CarSet | null {
  const points = positionsOf(line?.intersections ?? []);
  if (!map || !line || points.length < 2 || points.length < line.intersections.length) return null;
  const cum = mapDistances(points);
  const { up, dn } = qvSimCore.rightLanes(points);
  const lanes = { up, down: dn };
  const speeds = { up: speed(line.upSpeed), down: speed(line.downSpeed) };
  const solution = qvLineSolution(line);
  const plan = solution ? asRun(solution) : { C: 100, rows: [] };

  const build = (clock: ClockSec, past: boolean): CoordRun =>
    runOf({
      line,
      plan,
      cum,
      upV: speeds.up,
      dnV: speeds.down,
      gap: GAP,
      clock,
      past,
      ...lampsMet(line),
    });
  const place = (dir: Direction, d: number) => placeOn(lanes[dir], cum, d);
  let timer: Timer | null = null;
  let shown = true;
  const now = clockNow();
  const set: CarSet = {
    map,
    line,
    solution,
    plan,
    cum,
    total: cum[cum.length - 1] || 1,
    lanes,
    cars: [],
    run: build(now, true),
    get parity() {
      return set.run.parity ?? null;
    },
    clock: now,
    paused: false,
    tick() {
      if (!set.paused) {
        const clock = clockNow();
        // After midnight the clock begins anew, and the run with it.
        if (clock < set.clock) set.run = build(clock, true);
        else if (clock >= set.run.endAt) set.run = build(clock, false);
        set.clock = clock;
      }
      for (const car of set.cars) {
        car.state = qvCoordEngine.carAt(set.run.trips[car.dir], set.clock);
        const { d } = car.state;
        paintCar(car.m, place(car.dir, d), headingAt(car.lane, cum, d, car.dir), car.state);
      }
      onTick?.(set);
    },
    restart() {
      set.paused = false;
      set.clock = clockNow();
      set.run = build(set.clock, true);
      set.tick();
    },
    pause(on) {
      if (!on) set.restart();
      set.paused = on;
      onTick?.(set);
    },
    setVisible(on) {
      for (const { m } of set.cars) {
        if (!on) m.remove();
        else if (!map.hasLayer(m)) m.addTo(map);
      }
      if (on && !shown) set.tick();
      shown = on;
    },
    stop() {
      timer?.stop();
      set.setVisible(false);
    },
  };
  set.cars = waysOf(line).map((dir) => {
    const state = qvCoordEngine.carAt(set.run.trips[dir], set.clock);
    const m = carMarker(map, dir, place(dir, state.d)).addTo(map);
    return { m, dir, v: speeds[dir], lane: lanes[dir], state };
  });
  set.tick();
  // Cars that nobody sees stand still; the clock tells them where to go on.
  const inSight = () => shown && !document.hidden && map.getContainer().clientWidth > 0;
  timer = drive({ inSight, move: () => set.tick() });
  return set;
}
