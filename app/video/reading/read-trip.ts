/** Reads a recording picture by picture. */

import { withoutStrays } from '../drive/strays.ts';
import type { TrackSample } from '../drive/track.ts';
import type { OcrText } from './ocr-kernel.ts';
import { parseGps, parseSpeed, parseTime } from './overlay-text.ts';
import type { Recording } from './recording.ts';

/** Seconds of the recording between two pictures that are read. */
export const INTERVAL = 4;
const REPORT_EVERY = 5;

export interface Reading {
  samples: TrackSample[];
  /** Where the recording breaks off before its stated end, in seconds. */
  brokenAt: number | null;
  /** How long the position was lost on the way, and the speed with it, in seconds. */
  lostSec: number;
}

function sampleOf(t: number, text: OcrText): TrackSample {
  const overlay = text.speed || text.time;
  const { lat, lng } = parseGps(overlay) ?? { lat: null, lng: null };
  return { t, kmh: parseSpeed(overlay), lat, lng, wall: parseTime(text.time) };
}

/**
 * Cameras print zeros while they don't know their position. Between two known ones, as under a viaduct, a speed of 0 says
 * nothing either: most cars drive on.
 */
function withoutZeros(printed: readonly TrackSample[]): Omit<Reading, 'brokenAt'> {
  const samples = withoutStrays(
    printed.map((sample) => (sample.lat || sample.lng ? sample : { ...sample, lat: null, lng: null })),
  );
  const known = samples.flatMap(({ lat }, i) => (lat === null ? [] : [i]));
  const gaps = known.slice(1).map((to, n) => printed.slice(known[n] + 1, to));
  const lost = new Set(gaps.filter((gap) => gap.some(({ lat, kmh }) => lat === 0 && kmh === 0)).flat());
  return {
    samples: samples.map((sample, i) =>
      lost.has(printed[i]) ? { ...sample, kmh: sample.kmh || null } : sample,
    ),
    lostSec: lost.size * INTERVAL,
  };
}

export async function readTrip<Picture>(
  { duration, frameAt }: Pick<Recording<Picture>, 'duration' | 'frameAt'>,
  recognise: (picture: Picture) => Promise<OcrText>,
  report: (done: number, text: string) => void,
): Promise<Reading> {
  const count = Math.max(1, Math.floor(duration / INTERVAL));
  const samples: TrackSample[] = [];
  for (let i = 0; i < count; i++) {
    const frame = await frameAt(i * INTERVAL);
    if ('brokenAt' in frame) return { ...withoutZeros(samples), brokenAt: frame.brokenAt };
    const sample = sampleOf(i * INTERVAL, await recognise(frame.picture));
    samples.push(sample);
    if (i % REPORT_EVERY && i < count - 1) continue;
    const speed = sample.kmh === null ? '—' : `${sample.kmh}km/h`;
    report((i + 1) / count, `识别中 ${i + 1}/${count} 帧 · ${speed}`);
  }
  return { ...withoutZeros(samples), brokenAt: null };
}
