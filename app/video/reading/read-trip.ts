/** Reads a recording picture by picture. */

import { withoutStrays } from '../drive/strays.ts';
import { haversine, type TrackSample } from '../drive/track.ts';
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

/** A car that gets on faster between two known positions hasn't stood there: a queue creeps at less. */
const CREEPING_KMH = 10;

/**
 * Cameras print zeros while they don't know their position. Between two known ones, a speed of 0 says nothing either where the
 * car has driven on, as under a viaduct; where it hasn't, it stood.
 */
function withoutZeros(printed: readonly TrackSample[]): Omit<Reading, 'brokenAt'> {
  const samples = withoutStrays(
    printed.map((sample) => (sample.lat || sample.lng ? sample : { ...sample, lat: null, lng: null })),
  );
  const known = samples.flatMap(({ lat, lng }, i) => (lat === null || lng === null ? [] : [{ i, lat, lng }]));
  let lostSec = 0;
  for (const [n, to] of known.slice(1).entries()) {
    const from = known[n];
    const gap = printed.slice(from.i + 1, to.i);
    if (!gap.some(({ lat, kmh }) => lat === 0 && kmh === 0)) continue;
    lostSec += gap.length * INTERVAL;
    const hours = ((to.i - from.i) * INTERVAL) / 3600;
    if (haversine(from, to) <= CREEPING_KMH * hours) continue;
    for (let i = from.i + 1; i < to.i; i++) samples[i] = { ...samples[i], kmh: samples[i].kmh || null };
  }
  return { samples, lostSec };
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
