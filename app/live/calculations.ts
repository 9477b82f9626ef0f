/** The pure part of this folder under the names by which the whole page knows it. */
import { define, expose } from '../core/kit/registry.ts';
import * as baseline from './baseline.ts';
import { qvClockSec, qvClockText } from './clock.ts';
import { qvBaDiagram } from './comparison-diagram.ts';
import * as glide from './glide.ts';
import * as headCar from './head-car.ts';
import { QV_LK, qvLiveApproachOf, qvLiveLamps } from './lamps.ts';
import { qvCoordEngine } from './map-cars.ts';
import { qvLiveCoordGreen, qvLiveCtx, qvLiveSegOf, qvLiveState } from './signal.ts';
import { qvSimCore } from './solution-cars.ts';
import type { ParityRecord } from './trip.ts';
import { lastParity, qvTripKernel } from './trip-kernel.ts';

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
declare module '../core/kit/registry.ts' {
  interface Registry extends Calculations {
    /** How the cars on a map agreed with the kernel, when any were timed last. */
    readonly __qvR307Parity: ParityRecord | null;
  }
}

export function install(): void {
  define(table);
  expose('__qvR307Parity', () => lastParity);
}
