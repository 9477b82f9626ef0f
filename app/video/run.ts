/** The automatic analysis: reads the recording's overlay and shows the trip that it tells of. */
import { offerFile } from '../core/kit/download.ts';
import { byId, html, put, setText, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { buildKml, KML_TYPE } from './drive/kml.ts';
import { placesOf } from './drive/read-analysis.ts';
import { leapIn } from './drive/strays.ts';
import { computeAnalysis, type TrackSample } from './drive/track.ts';
import { dropMerged } from './joining/merge.ts';
import { holdMerged } from './joining/merged-files.ts';
import type { OcrKernel } from './reading/ocr-kernel.ts';
import { INTERVAL, type Reading, readTrip } from './reading/read-trip.ts';
import { openRecording, type PictureSize } from './reading/recording.ts';
import { mergedList, tab } from './state.ts';
import { clockText, MERGE_HINT } from './texts.ts';

/** The run that is under way. Whoever signs in meanwhile can begin another one, and hears nothing of this. */
let current: object | null = null;
/** Ends a run that nobody waits for any more. */
class Abandoned extends Error {}
/** The files of the last successful run. */
let lastKml = '';
let lastJson = '';

/** Brings into sight what a low window hides below the main action. */
const reveal = (id: string): void => byId(id)?.scrollIntoView({ block: 'nearest' });

function progress(run: object, percent: number, text: string): void {
  if (run !== current) throw new Abandoned();
  show(byId('vaProg'), true);
  byId('vaProgBar')!.style.width = `${percent}%`;
  setText('vaProgTxt', text);
}

/** Shows what a successful run ends with; without a text, hides it. */
function completed(text: string | null): void {
  setText('vaAutoDone', text);
  show(byId('vaAutoDone'), text !== null);
  show(byId('vaDlRow'), text !== null);
  reveal('vaDlRow');
}

/** What the user has to know about a run stays under it. */
function remark(text: string): void {
  const place = byId('vaRemarks')!;
  place.append(Object.assign(document.createElement('p'), { textContent: text }));
  qv.showToast(text, 'error');
}

async function recogniser(): Promise<OcrKernel> {
  if (!qv.QvOcr) {
    const { QvOcr } = await import('./reading/ocr-kernel.ts').catch(() => {
      throw new Error('识别组件加载失败');
    });
    define({ QvOcr });
  }
  const kernel = qv.QvOcr!;
  await kernel.ready();
  return kernel;
}

/** The merged video while the list is still the one that was merged; otherwise the first recording. */
async function chosenVideo(): Promise<{ name: string; file: File; release?: () => void }> {
  const { files } = tab;
  const merged = mergedList();
  if (merged) return { name: merged.file.name, file: merged.file, release: await holdMerged(merged.name) };
  if (files.length > 1) remark(`多段录像尚未合并，本次只解析第 1 段「${files[0].name}」`);
  return files[0];
}

async function readVideo(
  run: object,
  file: File,
  { recognizeText }: OcrKernel,
): Promise<Reading & PictureSize> {
  const recording = await openRecording(file);
  const { width, height } = recording;
  try {
    const reading = await readTrip(recording, recognizeText, (done, text) =>
      progress(run, 8 + Math.round(done * 84), text),
    );
    return { ...reading, width, height };
  } finally {
    recording.close();
  }
}

/** Larger pictures mostly bear larger letters, which reach beyond the rows that are read. */
const READ_WIDTH = 960;

function checked({ samples, brokenAt, lostSec, width, height }: Reading & PictureSize): TrackSample[] {
  if (!samples.length) throw new Error('视频读取失败');
  if (samples.every(({ lat }) => lat === null)) {
    const large = width > READ_WIDTH ? `（字高约 18 像素；本录像为 ${width}×${height}，字可能过大）` : '';
    throw new Error(`未识别到 GPS 位置，请确认画面左上角印有时间、经纬度与车速${large}`);
  }
  if (brokenAt !== null) remark(`录像在 ${clockText(brokenAt)} 处中断，只解析到此处`);
  const leap = leapIn(samples);
  if (leap !== null)
    remark(`位置在 ${clockText(leap)} 后跳变（录像缺段、顺序有误或定位中断），里程、速度与评价请核对`);
  if (lostSec) remark(`定位中断共 ${lostSec} 秒，其间的停车请人工核对`);
  if (samples.every(({ kmh }) => kmh === null)) remark('未识别到车速：停车、速度与评价不可用，轨迹有效');
  return samples;
}

async function analyse(run: object, { name, file }: { name: string; file: File }): Promise<void> {
  progress(run, 3, '加载本地识别内核…');
  reveal('vaProg');
  const kernel = await recogniser();
  progress(run, 8, '读取视频…');
  const reading = await readVideo(run, file, kernel);
  progress(run, 94, '计算轨迹与统计…');
  const analysis = computeAnalysis(checked(reading), INTERVAL);
  lastKml = buildKml(analysis);
  lastJson = JSON.stringify(analysis);
  qv.qvVaApplyData(analysis, `自动解析 · ${name}`);
  qv.qvVaSetCoords(placesOf(analysis));
  progress(run, 100, '完成');
  const { stopCount, tripAvgKmh } = analysis.summary;
  completed(`✅ 解析完成：${stopCount} 次停车，行程 ${tripAvgKmh} km/h`);
}

const operations = {
  async qvVaAutoAnalyze(): Promise<void> {
    if (current) return;
    if (!tab.files.length) {
      alert('请先选择行车记录仪录像文件');
      return;
    }
    const run = {};
    current = run;
    const button = byId<HTMLButtonElement>('vaAutoBtn')!;
    button.disabled = true;
    byId('vaRemarks')!.replaceChildren();
    let release: (() => void) | undefined;
    try {
      const video = await chosenVideo();
      release = video.release;
      await analyse(run, video);
    } catch (error) {
      if (run !== current) return;
      const { message } = error as Error;
      progress(run, 0, `失败：${message}`);
      completed(null);
      alert(`自动解析失败：${message}\n可使用下方「备用：手动导入 / 本地命令行」。`);
    } finally {
      release?.();
      if (run === current) {
        current = null;
        button.disabled = false;
      }
    }
  },

  /** Recordings and trips are their user's alone: whoever comes next begins with an empty tab. */
  qvVaClear(): void {
    lastKml = lastJson = '';
    current = null;
    byId<HTMLButtonElement>('vaAutoBtn')!.disabled = false;
    dropMerged();
    Object.assign(tab, { files: [], sel: -1, data: null, src: '', coords: [], coordsFromKml: false });
    for (const id of ['vaProg', 'vaAutoDone', 'vaDlRow']) show(byId(id), false);
    byId('vaRemarks')?.replaceChildren();
    put(byId('vaMergeTxt'), html`${MERGE_HINT}`);
    setText('vaSrc', '未载入数据');
    qv.qvVaSelect(-1);
    qv.qvVaRenderStats();
    qv.qvVaRenderStops();
    qv.qvVaRenderSegments();
    qv.qvVaRenderChart();
    qv.qvVaEvaluate();
    qv.qvVaClearMap();
  },

  qvVaDownloadKML(): void {
    if (lastKml) offerFile('track.kml', new Blob([lastKml], { type: KML_TYPE }), 3000);
  },
  qvVaDownloadJSON(): void {
    if (lastJson) offerFile('analysis.json', new Blob([lastJson], { type: 'application/json' }), 3000);
  },
};
type RunOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends RunOperations {}
}

export function install(): void {
  define(operations);
}
