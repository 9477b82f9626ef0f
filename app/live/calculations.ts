/** The pure part of this folder under the names by which the whole page knows it. */
import { define, expose } from '../core/kit/registry.ts';
import * as baseline from './cars/baseline.ts';
import * as headCar from './cars/head-car.ts';
import { qvCoordEngine } from './cars/map-cars.ts';
import { qvSimCore } from './cars/solution-cars.ts';
import type { ParityRecord } from './cars/trip.ts';
import { lastParity, qvTripKernel } from './cars/trip-kernel.ts';
import { qvBaDiagram } from './diagram/comparison-diagram.ts';
import { qvClockSec, qvClockText } from './signal/clock.ts';
import * as glide from './signal/glide.ts';
import { QV_LK, qvLiveApproachOf, qvLiveLamps } from './signal/lamps.ts';
import { qvLiveCoordGreen, qvLiveCtx, qvLiveSegOf, qvLiveState } from './signal/signal.ts';

/**
 * The keys are the names under which the registry knows these functions, and they can differ from
 * the exports: `qvHcRunSim` is head-car's `qvHcRun`. Renaming a key changes what callers must ask
 * for, while renaming an export only needs a change here.
 */
const table = {
  qvClockSec,
  qvClockText,
  QV_LK,
  qvLiveLamps,
  qvLiveApproachOf,
  qvLiveSegOf,
  qvLiveCtx,
  qvLiveState,
  qvLiveCoordGreen,
  QV_TR: glide.QV_TR,
  qvLiveShortestDelta: glide.qvLiveShortestDelta,
  qvLivePlan: glide.qvLivePlan,
  qvLiveRetarget: glide.qvLiveRetarget,
  qvLiveOffsetAt: glide.qvLiveOffsetAt,
  qvLiveTrProg: glide.qvLiveTrProg,
  qvTripKernel,
  qvHcCum: headCar.qvHcCum,
  qvHcWinGo: headCar.qvHcWinGo,
  qvHcRunSim: headCar.qvHcRun,
  qvHcSyncT0: headCar.qvHcSyncT0,
  qvHcCarXY: headCar.qvHcCarXY,
  qvHcGeometryStale: headCar.qvHcGeometryStale,
  qvCoordEngine,
  qvSimCore,
  qvBaseSolution: baseline.qvBaseSolution,
  qvBaSim: baseline.qvBaSim,
  qvBaBandW: baseline.qvBaBandW,
  qvBaDiagram,
};
type Calculations = typeof table;
/**
 * Entries of the table are typed through `typeof`. The parity record is not among them and has to
 * be declared by hand, read-only and null while there is no measurement.
 */
declare module '../core/kit/registry.ts' {
  interface Registry extends Calculations {
    /** How the cars on a map agreed with the kernel, when any were timed last. */
    readonly __qvR307Parity: ParityRecord | null;
  }
}

/**
 * `lastParity` is passed as a function because its value changes: the arrow reads the live import
 * binding whenever it is called, whereas an entry in the table would keep the value from load
 * time.
 */
export function install(): void {
  define(table);
  expose('__qvR307Parity', () => lastParity);
}
