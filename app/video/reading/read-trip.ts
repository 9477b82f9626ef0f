/** Reads a recording picture by picture. */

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
}

function sampleOf(t: number, text: OcrText): TrackSample {
  const overlay = text.speed || text.time;
  const place = parseGps(overlay);
  // Cameras print zeros until they have found their position.
  const { lat, lng } = place?.lat || place?.lng ? place : { lat: null, lng: null };
  return { t, kmh: parseSpeed(overlay), lat, lng, wall: parseTime(text.time) };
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
    if ('brokenAt' in frame) return { samples, brokenAt: frame.brokenAt };
    const sample = sampleOf(i * INTERVAL, await recognise(frame.picture));
    samples.push(sample);
    if (i % REPORT_EVERY && i < count - 1) continue;
    const speed = sample.kmh === null ? '—' : `${sample.kmh}km/h`;
    report((i + 1) / count, `识别中 ${i + 1}/${count} 帧 · ${speed}`);
  }
  return { samples, brokenAt: null };
}
