/** Analysis files, from here or elsewhere, as records that the views can draw without a further look. */
import type { LatLng } from '../../core/model/place.ts';
import { elsewhere, type Fields, isRecord, recordsWith } from '../../core/model/sound-records.ts';
import type { TrackPoint, TrackSegment, TrackStop, TrackSummary } from './track.ts';

/** A trip as it is shown: any figure may be missing. */
export interface Trip {
  summary: Partial<TrackSummary>;
  stops: Partial<TrackStop>[];
  segments: Partial<TrackSegment>[];
  points: Partial<TrackPoint>[];
}

const SUMMARY: Fields<TrackSummary> = {
  totalKm: 'number',
  elapsedSec: 'number',
  movingAvgKmh: 'number',
  tripAvgKmh: 'number',
  maxKmh: 'number',
  stopTotalSec: 'number',
  stopCount: 'number',
};
const STOP: Fields<TrackStop> = {
  idx: 'number',
  startSec: 'number',
  endSec: 'number',
  durSec: 'number',
  lat: 'number',
  lng: 'number',
  type: 'text',
  note: 'text',
};
const SEGMENT: Fields<TrackSegment> = {
  idx: 'number',
  fromStop: 'number',
  toStop: 'number',
  km: 'number',
  movingSec: 'number',
  movingAvgKmh: 'number',
  tripSec: 'number',
  tripAvgKmh: 'number',
};
const POINT: Fields<TrackPoint> = {
  t: 'number',
  lat: 'number',
  lng: 'number',
  kmh: 'number',
  ...elsewhere('wall', 'stepKm'),
};

/** Takes over a parsed file. */
export function tripOf(file: unknown): Trip {
  const given: Partial<Record<keyof Trip, unknown>> = isRecord(file) ? file : {};
  return {
    summary: recordsWith([given.summary], SUMMARY)[0] ?? {},
    stops: recordsWith(given.stops, STOP),
    segments: recordsWith(given.segments, SEGMENT),
    points: recordsWith(given.points, POINT),
  };
}

/** The trip of an `analysis.json`. Fails when it is none. */
export function readAnalysis(text: string): Trip {
  const file = JSON.parse(text) as { summary?: unknown } | null;
  if (!file?.summary) throw new Error('缺少 summary 字段');
  return tripOf(file);
}

/** The positions of a trip's points, where they have one. */
export function placesOf({ points }: Trip): LatLng[] {
  return points.flatMap(({ lat, lng }) =>
    typeof lat === 'number' && typeof lng === 'number' ? [[lat, lng]] : [],
  );
}
