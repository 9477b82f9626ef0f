/** Recognises lines of text. The model and its runtime live here, off the page's thread. */
import { env, InferenceSession, Tensor } from 'onnxruntime-web/wasm';
import { answer } from '../worker-call.ts';
import { characterList, decode, INPUT_HEIGHT, inputOf, inputWidth } from './ctc.ts';

/** First the folder of the model, then pictures of one line of text each. */
export type OcrRequest = { models: string } | { bands: ImageBitmap[] };

/**
 * Both are set by `load` and used by `read`, so the request with the models has to be finished
 * before the first one with bands.
 */
let session: InferenceSession;
let characters: string[] = [];

async function load(models: string, loaded: (note: 'model') => void): Promise<string[]> {
  const log = (text: string) => console.log(`[qv-ocr] ${text}`);
  log('加载运行时…');
  // Several threads would need SharedArrayBuffer, which browsers give only to cross-origin
  // isolated pages.
  env.wasm.numThreads = 1;
  log('加载识别模型（约 11MB，首次稍慢）…');
  session = await InferenceSession.create(`${models}ch_PP-OCRv4_rec_infer.onnx`, {
    executionProviders: ['wasm'],
  });
  // Sent when the model is there but the character list isn't yet, so it doesn't mean that
  // pictures can be read.
  loaded('model');
  const list = await fetch(`${models}ppocr_keys.txt`);
  // `fetch` doesn't reject on a 404; without this check the error page would be taken for the
  // character list.
  if (!list.ok) throw new Error(`字符表加载失败（${list.status}）`);
  characters = characterList(await list.text());
  log(`识别内核就绪（字符 ${characters.length}）`);
  return [];
}

function pixelsOf(band: ImageBitmap): ImageData {
  const width = inputWidth(band.width, band.height);
  const context = new OffscreenCanvas(width, INPUT_HEIGHT).getContext('2d', { willReadFrequently: true })!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(band, 0, 0, width, INPUT_HEIGHT);
  // Frees the bitmap's memory at once; the band can't be drawn again after this.
  band.close();
  return context.getImageData(0, 0, width, INPUT_HEIGHT);
}

async function read(band: ImageBitmap): Promise<string> {
  const { data, width, height } = pixelsOf(band);
  // One picture of three planes, in the order in which `inputOf` lays them out: plane by plane,
  // row by row.
  const input = new Tensor('float32', inputOf(data), [1, 3, height, width]);
  const scores = (await session.run({ x: input }))[session.outputNames[0]];
  return decode(scores.data as Float32Array, scores.dims[2], characters);
}

answer<OcrRequest, 'model', string[]>(async (request, note) => {
  if ('models' in request) return load(request.models, note);
  const texts: string[] = [];
  // One after another, so that the texts keep the order of the bands.
  for (const band of request.bands) texts.push(await read(band));
  return texts;
});
