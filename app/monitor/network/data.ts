/** What the monitor shows: the lines of the city scope as they are now, and the junctions outside them. */

import { JunctionSet, type NamedPlace } from '../../archive/sync/same-junction.ts';
import type { GradedPlan } from '../../core/engine/grade.ts';
import { bandStat, coordinatedMode, lineCycle, lineSpeed } from '../../core/engine/index.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { lookedUp } from '../../core/kit/events.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Band, Heading, Intersection, Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import type { LatLng } from '../../core/model/place.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';

export interface PlanBand {
  bandwidth: number;
  /** Whether it runs through; else its width is the mean of its sections. */
  through: boolean;
}

/** What the monitor tells of a green wave. */
export interface WavePlan extends GradedPlan {
  cycleTime: number;
  outBand: PlanBand;
  inBand: PlanBand;
}

export interface MonitorPlan extends WavePlan {
  lineId: string;
  name: string;
  /** The line's own junctions, not copies. */
  intersections: Intersection[];
  direction: string;
  upDir: Heading;
  downDir: Heading;
  upSpeed: number;
  downSpeed: number;
}

export interface MonitorFreeSpot {
  id: string;
  name: string;
  lat: number;
  lng: number;
  entry: ArchiveEntry;
  C: number;
  los: string;
}

/** The same for points that lie within a metre. */
const placeKey = ([lat, lng]: LatLng): number => Math.round(lat * 1e5) * 1e8 + Math.round(lng * 1e5);

function planBand(band: Band | undefined): PlanBand {
  const { ok, full, avg } = bandStat(band);
  return { bandwidth: ok ? full : avg, through: ok };
}

/** A line with the timing that it runs now, saved or not. */
export function planOfLine(line: Line): MonitorPlan {
  const { id, name, intersections, upDir, downDir } = line;
  const solution = qvLineSolution(line);
  return {
    lineId: id,
    name,
    intersections,
    cycleTime: solution?.C || lineCycle(line) || 120,
    direction: (solution && coordinatedMode(solution)) || state.direction,
    outBand: planBand(solution?.bandUp),
    inBand: planBand(solution?.bandDown),
    upDir,
    downDir,
    upSpeed: lineSpeed(line, 'up'),
    downSpeed: lineSpeed(line, 'down'),
  };
}

/** The width of a band in words; drivers pass only those that run through. */
export const widthText = ({ bandwidth, through }: PlanBand, digits = 0): string =>
  `${bandwidth.toFixed(digits)}s${bandwidth > 0 && !through ? '（两两）' : ''}`;

/** The place of an entry among the junctions outside the lines. */
export const placeOfSpot = (id: string): number => qv.monitorFreeSpots().findIndex((spot) => spot.id === id);
export const spotNow = lookedUp('该单点路口', placeOfSpot);

const operations = {
  /** A line as the monitor shows it; none unless every junction has its place. */
  monitorPlanOf(line: Line): MonitorPlan | null {
    qv.ensureLineShape(line);
    const { intersections } = line;
    return intersections.length > 1 && intersections.every(positionOf) ? planOfLine(line) : null;
  },

  /** Those of the city scope. */
  monitorLinePlans(): MonitorPlan[] {
    return qv.qvCityLines().flatMap((line) => qv.monitorPlanOf(line) ?? []);
  },

  /** Archive entries that stand in no line, whatever its city. */
  monitorFreeSpots(): MonitorFreeSpot[] {
    const used = new JunctionSet<NamedPlace>();
    const places = new Set<number>();
    const use = (junction: NamedPlace, at: LatLng | null): void => {
      used.add(junction);
      if (at) places.add(placeKey(at));
    };
    for (const line of state.lines) for (const it of line.intersections) use(it, positionOf(it));
    const spots: MonitorFreeSpot[] = [];
    for (const entry of qv.qvCityLedger()) {
      const at = positionOf(entry.plan);
      if (!at || used.find(entry) || places.has(placeKey(at))) continue;
      use(entry, at);
      const name = entry.name?.trim();
      spots.push({
        id: entry.id,
        name: name || `单点路口${spots.length + 1}`,
        lat: at[0],
        lng: at[1],
        entry,
        C: num((entry.plan as { C?: number }).C, 0) || num(entry.C, 0),
        los: entry.los ?? '',
      });
    }
    return spots;
  },
};
type DataOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DataOperations {}
}

export function install(): void {
  define(operations);
}
