/**
 * A dashcam for tests: drives a trip and records it with the overlay that cameras print. The browser itself encodes
 * the clips, so none is kept.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { TrackSample } from '../app/video/drive/track.ts';

const MODULE = join(import.meta.dirname, '../node_modules/mediabunny/dist/bundles/mediabunny.min.mjs');
const two = (n: number): string => String(n).padStart(2, '0');

interface Clip {
  name: string;
  /** What the camera sees, one picture a second. */
  pictures: TrackSample[];
  /** The part of the file that was written before the power went; all of it unless given. */
  written?: number;
}

/** Lets the page record clips; they wait there until they are picked. */
export async function recordClips(page: Page, clips: readonly Clip[]): Promise<void> {
  await page.route('**/mediabunny.js', (route) =>
    route.fulfill({ path: MODULE, contentType: 'text/javascript' }),
  );
  const content = `import * as mediabunny from '/mediabunny.js'; Object.assign(globalThis, { mediabunny });`;
  await page.addScriptTag({ type: 'module', content });
  await page.waitForFunction(() => 'mediabunny' in globalThis);
  const films = clips.map(({ name, pictures, written = 1 }) => ({
    name,
    written,
    rows: pictures.map(({ kmh, lat, lng, wall }) => [
      wall ?? '',
      lat === null
        ? ''
        : `${lat.toFixed(6).padStart(9, '0')},${lng!.toFixed(6).padStart(10, '0')} ${kmh === null ? '' : `${kmh} KM/H`}`,
    ]),
  }));
  await page.evaluate(async (films) => {
    const { mediabunny } = globalThis as unknown as { mediabunny: typeof import('mediabunny') };
    const { BufferTarget, CanvasSource, Mp4OutputFormat, Output } = mediabunny;
    const recorded: Record<string, File> = {};
    for (const { name, rows, written } of films) {
      const canvas = new OffscreenCanvas(960, 544);
      const context = canvas.getContext('2d')!;
      const target = new BufferTarget();
      const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target });
      const source = new CanvasSource(canvas, { codec: 'avc', bitrate: 500_000, keyFrameInterval: 2 });
      output.addVideoTrack(source);
      await output.start();
      for (const [second, [time, speed]] of rows.entries()) {
        context.fillStyle = `hsl(${second * 9} 25% 32%)`;
        context.fillRect(0, 0, 960, 544);
        context.fillStyle = '#fff';
        context.font = '18px sans-serif';
        context.textBaseline = 'top';
        context.fillText(time, 6, 3);
        context.fillText(speed, 6, 29);
        await source.add(second, 1);
      }
      await output.finalize();
      const bytes = target.buffer!;
      recorded[name] = new File([bytes.slice(0, bytes.byteLength * written)], name, { type: 'video/mp4' });
    }
    Object.assign(globalThis, { recorded });
  }, films);
}

/** Picks recorded clips in the page's own field. */
export async function pickClips(page: Page, ...names: string[]): Promise<void> {
  await page.locator('#vaPick').evaluate((field, names) => {
    const { recorded } = globalThis as unknown as { recorded: Record<string, File> };
    const picked = new DataTransfer();
    for (const name of names) picked.items.add(recorded[name]);
    (field as HTMLInputElement).files = picked.files;
    field.dispatchEvent(new Event('change', { bubbles: true }));
  }, names);
}

/** One picture a second of a drive that leads through these places at these speeds, 4 s each. */
export function driveOf(
  speeds: readonly (number | null)[],
  from: { lat: number; lng: number },
): TrackSample[] {
  let { lat } = from;
  return speeds.flatMap((kmh, i) =>
    [0, 1, 2, 3].map((second) => {
      const t = i * 4 + second;
      lat += (kmh ?? 0) / 3.6 / 111_195;
      const wall = `2026-03-05 07:${two(Math.floor(t / 60))}:${two(t % 60)}`;
      return { t, kmh, lat: Number(lat.toFixed(6)), lng: Number(from.lng.toFixed(6)), wall };
    }),
  );
}
