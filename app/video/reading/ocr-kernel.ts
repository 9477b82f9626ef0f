/** Reads what a dashcam prints at the top of its pictures. Loaded with its model when it is first needed. */

import { ask } from '../worker-call.ts';
import type { OcrRequest } from './ocr-worker.ts';
import { parseGps, parseSpeed, parseTime } from './overlay-text.ts';

/** What stands in the two rows of the overlay. */
export interface OcrText {
  time: string;
  /** The position and the speed. */
  speed: string;
}

/** The rows in a picture's own pixels, and how much they are enlarged for reading. */
const ROWS = [
  { y: 0, width: 320, height: 24, scale: 4 },
  { y: 24, width: 480, height: 26, scale: 3 },
];

/** A row of the picture, on white where the picture ends. Enlarged here: a crop enlarged later reads worse. */
function bandOf(frame: CanvasImageSource, { y, width, height, scale }: (typeof ROWS)[number]): ImageBitmap {
  const canvas = new OffscreenCanvas(width * scale, height * scale);
  const context = canvas.getContext('2d', { alpha: false })!;
  context.fillStyle = '#fff';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(frame, 0, y, width, height, 0, 0, canvas.width, canvas.height);
  return canvas.transferToImageBitmap();
}

let worker: Worker;
let loading: Promise<true> | null = null;
let loaded = false;
/** The worker reads one picture at a time. */
let turn: Promise<unknown> = Promise.resolve();

async function load(): Promise<true> {
  worker = new Worker(new URL('./ocr-worker.ts', import.meta.url), { type: 'module' });
  const models = new URL('lib/ocr/models/', document.baseURI).href;
  await ask<OcrRequest, 'model', string[]>(worker, { models }, () => {
    loaded = true;
  });
  return true;
}

export const QvOcr = {
  /** Loads runtime, model and characters, once for the life of the page, and fails if they can't be had. */
  ready(): Promise<true> {
    loading ??= load();
    return loading;
  },

  async recognizeText(frame: CanvasImageSource): Promise<OcrText> {
    await QvOcr.ready();
    const bands = ROWS.map((row) => bandOf(frame, row));
    const reading = turn.then(() => ask<OcrRequest, never, string[]>(worker, { bands }, undefined, bands));
    turn = reading.catch(() => {});
    const [time, speed] = await reading;
    return { time, speed };
  },

  parseSpeed,
  parseGps,
  parseTime,
  isReady: (): boolean => loaded,
};
export type OcrKernel = typeof QvOcr;
declare module '../../core/kit/registry.ts' {
  interface Registry {
    /** There once it has been loaded. */
    QvOcr?: OcrKernel;
  }
}
