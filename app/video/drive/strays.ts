/**
 * Positions that no vehicle can have reached: a misread digit lies kilometres off, and the track leaps where a part is
 * missing, stands in the wrong place, or the camera didn't know where it was.
 */
import { haversine, type TrackSample } from './track.ts';

type Placed = TrackSample & { lat: number; lng: number };

const FASTEST_KMH = 200;

const placed = (samples: readonly TrackSample[]): Placed[] =>
  samples.filter((sample): sample is Placed => sample.lat !== null && sample.lng !== null);

const reaches = (a: Placed, b: Placed): boolean =>
  haversine(a, b) <= (FASTEST_KMH * Math.abs(a.t - b.t)) / 3600;

/** Takes a position that none of those around it can be reached from as not read. */
export function withoutStrays(samples: readonly TrackSample[]): TrackSample[] {
  const known = placed(samples);
  if (known.length < 3) return [...samples];
  const strays = new Set<TrackSample>(
    known.filter((at, i) => !known.slice(Math.max(0, i - 2), i + 3).some((b) => b !== at && reaches(at, b))),
  );
  return samples.map((sample) => (strays.has(sample) ? { ...sample, lat: null, lng: null } : sample));
}

/** The time after which the track goes on elsewhere, in seconds. */
export function leapIn(samples: readonly TrackSample[]): number | null {
  const known = placed(samples);
  return known.find((at, i) => known[i + 1] && !reaches(at, known[i + 1]))?.t ?? null;
}
