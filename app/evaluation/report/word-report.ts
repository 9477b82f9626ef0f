/** 干线绿波协调优化效果评估报告: all arterials before and after, as a Word document. */
import { exportDate } from '../../arterial/plans/timing-sheet.ts';
import { coordinatedMode, leastBand } from '../../core/engine/index.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { pngOf } from '../../core/kit/picture.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { breather, resultInSlices } from '../../core/kit/time.ts';
import type { Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { asker } from '../../core/work/asker.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { figuresOf } from '../../live/cars/baseline.ts';
import type { Trip } from '../../live/cars/trip.ts';
import { hoursOfPlans } from '../../live/timing/wave.ts';
import { hoursEnded } from '../../live/timing/wave-news.ts';
import { isFromElsewhere } from '../../shell/city/region.ts';
import { QV_VERSION, QV_VERSION_DATE } from '../../shell/help.ts';
import { WHOSE } from '../compare/comparison.ts';
import { qvReportBarChartSVG } from './bar-chart.ts';
import { Builder, QVDocx, writeDocx } from './docx.ts';
import { type LineReportData, lineReportData, qvFmtDelta, type ReportFailure } from './line-report.ts';
import {
  bandText,
  dataSheet,
  lineName,
  qvAddNarrative,
  qvFallbackNarrative,
  qvParseReportSections,
  qvReportNarrative,
  type ReportNarrative,
} from './narrative.ts';

/** Pictures know no style sheet: their type is named in them. */
const FONT = "Inter, 'Noto Sans SC', 'PingFang SC', 'Microsoft YaHei', 'Noto Sans CJK SC', sans-serif";
/**
 * In the order ch1 to ch4. The contents page and the headings both read from here, so they can't
 * drift apart.
 */
const CHAPTERS = [
  '一、优化方案实施概述',
  '二、优化前后关键节点流量与配时对比',
  '三、优化前后效果对比',
  '四、后续追踪与建议',
];
const TIMING = [
  '#',
  '路口',
  '现状周期',
  '现状相位差',
  '现状协调绿灯',
  '优化周期',
  '优化相位差',
  '优化协调绿灯',
];
/** In twentieths of a point; names have the most room. */
const WIDTHS = { eight: [660, 1886, 1080, 1080, 1080, 1080, 1080, 1080], four: [3026, 1900, 1900, 2200] };

const BAND_NOTE = '带宽按整个相位计算，含黄灯和全红；「未贯通」表示没有贯通全线的绿波带。';

const BY_MODEL = '以上文字由大模型撰写，数值以本报告的表格为准。';

const km = ({ totalDist }: LineReportData): string => (totalDist / 1000).toFixed(2);
const tell = (text: string): void => {
  qv.addMonitorAiMessage('ai', html`${text}`);
};

/** Lines that are placed as a whole. Who is held to a region sees none of other regions, like the examples. */
const isReported = (line: Line): boolean =>
  line.intersections.length >= 2 && line.intersections.every(positionOf) && !isFromElsewhere(line);

/** Tables and diagrams speak of 上行 and 下行. */
const ONLY: Readonly<Record<string, string>> = { outbound: '（仅上行）', inbound: '（仅下行）' };
/**
 * Goes by the solution, not by the present setting. A mode ending in -rel shares the word of its
 * plain one but gets no remark that only one way is served.
 */
function direction({ sol }: LineReportData): string {
  const mode = coordinatedMode(sol);
  return qv.qvDirText(mode) + (ONLY[mode] ?? '');
}

/** What stands under a heading, for each arterial. */
type Column = readonly [heading: string, cell: (data: LineReportData, k: number) => string | number];
const SUMMARY: readonly Column[] = [
  ['序号', (_, k) => k + 1],
  ['干线名称', lineName],
  ['路口数', ({ l }) => l.intersections.length],
  ['里程(km)', km],
  ['公共周期(s)', ({ sol }) => Math.round(sol.C)],
  ['协调方向', direction],
  ['上行带宽(s)', ({ bwO }) => bandText(bwO.up)],
  ['下行带宽(s)', ({ bwO }) => bandText(bwO.dn)],
];

/**
 * Rendered at twice the drawing's size. A picture that fails leaves its remark in the text, and
 * the rest of the report goes on.
 */
async function addPicture(doc: Builder, svg: string, caption: string, failure: string): Promise<void> {
  try {
    const { bytes } = await qv.svgToPng(svg, 2);
    doc.addImage(bytes, caption);
  } catch {
    doc.addParagraph(failure);
  }
}

function addCover(doc: Builder, lines: readonly Line[]): void {
  const cities = [...new Set(lines.map(({ city }) => city || state.city).filter(Boolean))].join('、');
  const today = new Date().toLocaleDateString('zh-CN');
  doc.addTitle('干线绿波协调优化效果评估报告', `${cities ? `${cities} · ` : ''}生成日期 ${today}`);
  doc.addSpacer();
  const fact = (label: string, text: string) => doc.addRichParagraph([{ text: label, bold: true }, { text }]);
  fact('平台：', 'Quilvane（干线绿波设计工具）');
  fact('版本：', `${QV_VERSION} / ${QV_VERSION_DATE}`);
  fact('覆盖干线：', `${lines.length} 条（数据与干线配置实时联动）`);
  doc.addPageBreak();
  doc.addHeading('目录', 1);
  for (const chapter of CHAPTERS) doc.addParagraph(chapter);
  doc.addPageBreak();
}

function addOverview(doc: Builder, lines: readonly LineReportData[]): void {
  doc.addHeading('1.1 干线总体情况', 2);
  const headings = SUMMARY.map(([heading]) => heading);
  const rows = lines.map((data, k) => SUMMARY.map(([, cell]) => cell(data, k)));
  doc.addTable(headings, rows, { widths: WIDTHS.eight });
  lines.forEach((data, k) => {
    // Numbers start at 1.2, as 1.1 is the table: the first line, with k = 0, gets 1.2.
    doc.addHeading(`1.${k + 2} ${lineName(data, k)}`, 2);
    const runs = hoursOfPlans(data.l);
    // The figures are those of the minute; a wave may end at another time of day.
    const ended = hoursEnded(qv.qvWavesEndedAt(data.l).filter(({ line, hours }) => line === data.l && hours));
    // The hours, the wave and its ended times are strings, and an empty one drops out together
    // with its full stop. An ended wave counts as a band here even where both widths are 0.
    doc.addParagraph(
      `里程 ${km(data)} km，共 ${data.l.intersections.length} 个路口，公共周期 ${Math.round(data.sol.C)} s，协调方向：${direction(data)}。优化前各路口沿用自身周期、相位差 0，互不协调；优化后统一公共周期并配置协调相位差${data.bwO.up || data.bwO.dn || data.ended ? '形成绿波带' : '，但没有贯通全线的绿波带'}。${runs && `${runs}。`}${data.wave && `${data.wave}。`}${ended && `绿波中断的时段：${ended}。`}`,
    );
  });
}

/**
 * Awaits the pictures one after another, because each is appended to the document when it is done:
 * drawn side by side they could land in a different order.
 */
async function addEffects(doc: Builder, data: LineReportData, k: number): Promise<void> {
  doc.addHeading(`3.${k + 1} ${lineName(data, k)}`, 2);
  await addPicture(
    doc,
    data.svgO.text,
    `优化后绿波设计方案时距图（${data.leaveO}${data.ended ? '；按路口的实际灯态' : ''}）`,
    '（优化后时距图生成失败）',
  );
  await addPicture(
    doc,
    data.svgB.text,
    `优化前现状时距图（${data.leaveB}；叠加优化后绿波带参照）`,
    '（优化前时距图生成失败）',
  );
  const bars = qvReportBarChartSVG(data.barGroups).text;
  await addPicture(doc, bars, '优化前后关键指标对比', '（指标对比图生成失败）');
  doc.addTable(['指标', '优化前', '优化后', '变化'], data.kpiRows, { widths: WIDTHS.four });
  if (data.lamps) doc.addParagraph(data.lamps);
  doc.addParagraph(`注：${WHOSE}${BAND_NOTE}`);
}

/** A report that is being written. */
interface Writing {
  /** Whether who has asked for it is still signed in: nobody else gets it. */
  isStillHere: () => boolean;
  /** Ends the wait for the model. */
  enough: AbortController;
}
/**
 * The one report under way, or null. Code that resumes after a wait compares it with its own
 * report: a different value means that the report was dropped, and that the button and the
 * conversation are no longer its to change.
 */
let writing: Writing | null = null;

const BUSY = '正在生成报告';
const SKIP = '不再等待大模型，改用程序自带的文字';

function setButton(disabled: boolean, title = '全部干线的绿波协调优化效果评估报告'): void {
  const button = byId<HTMLButtonElement>('aiWordBtn');
  if (button) Object.assign(button, { disabled, title });
}

/** While a model writes, the button that has begun the report ends the wait. */
async function modelText(sheet: string, report: Writing): Promise<ReportNarrative | null> {
  if (!qv.aiCloud || !qv.aiCurModel) return null;
  tell('大模型正在撰写正文。不想等待时再点一次「导出 Word」，即改用程序自带的文字。');
  // The button is disabled during the other steps. It has to be live here, or a second click could
  // not reach the abort in exportWordReport.
  setButton(false, SKIP);
  const text = await qvReportNarrative(sheet, report.enough.signal);
  // An answer may mark no chapter.
  const isWritten = !!text && Object.values(text).some(Boolean);
  // A dropped report is aborted too, but writing no longer points to it by then, so nothing is
  // said.
  if (!isWritten && writing === report)
    tell(`${report.enough.signal.aborted ? '' : '大模型没有写出正文，'}已改用程序自带的文字。`);
  return text;
}

/**
 * Works in two rounds: first the figures of each line, then, once the model has answered or been
 * given up, the chapters in order. Null stands both for no usable plan and for a report dropped
 * during the wait; the caller tells them apart by isWanted.
 */
async function write(
  lines: readonly Line[],
  report: Writing,
): Promise<{ doc: Builder; count: number } | null> {
  const doc = new Builder();
  addCover(doc, lines);
  const collected: LineReportData[] = [];
  const pause = breather();
  for (const [k, line] of lines.entries()) {
    const data = qv.qvLineReportData(line);
    // Only failures carry an error, and comparing with undefined lets the type narrow to
    // LineReportData. Numbers in the chapters count collected lines, so a skipped one leaves no
    // gap.
    if (data.error === undefined) collected.push(data);
    else doc.addParagraph(`（${lineName({ l: line }, k)}：${data.error}，已跳过）`);
    await pause();
  }
  if (!collected.length) return null;
  const told = await modelText(dataSheet(collected, direction), report);
  // Comes before the button is touched: by now it may belong to another report.
  if (writing !== report) return null;
  setButton(true, BUSY);
  const own = qvFallbackNarrative(collected);
  const addText = (chapter: keyof ReportNarrative): void => {
    // Chapters fall back one at a time. An unmarked chapter is an empty string, hence || and not
    // ??: an answer with only ch1 gets the program's own ch2 to ch4.
    qvAddNarrative(doc, told?.[chapter] || own[chapter]);
    if (told?.[chapter]) doc.addParagraph(BY_MODEL, { italic: true, size: 18, color: '595959' });
  };

  doc.addHeading(CHAPTERS[0], 1);
  addText('ch1');
  addOverview(doc, collected);
  doc.addPageBreak();
  doc.addHeading(CHAPTERS[1], 1);
  addText('ch2');
  collected.forEach((data, k) => {
    doc.addHeading(`2.${k + 1} ${lineName(data, k)} 逐路口配时对比`, 2);
    doc.addTable(TIMING, data.rows, { widths: WIDTHS.eight });
    doc.addParagraph('现状周期为干线中录入的周期。');
    if (data.wave) doc.addParagraph(`优化周期和相位差按方案列出。${data.wave}。`);
  });
  doc.addPageBreak();
  doc.addHeading(CHAPTERS[2], 1);
  addText('ch3');
  for (const [k, data] of collected.entries()) {
    if (writing === report) setButton(true, `${BUSY}（${k + 1}/${collected.length}）`);
    await addEffects(doc, data, k);
  }
  doc.addPageBreak();
  doc.addHeading(CHAPTERS[3], 1);
  addText('ch4');
  return { doc, count: collected.length };
}

/**
 * Modes that aren't listed, two-way among them, read 双向 in qvDirText.
 */
const DIRECTION: Readonly<Record<string, string>> = {
  outbound: '正向',
  'outbound-rel': '正向',
  inbound: '反向',
  'inbound-rel': '反向',
};

/**
 * What install puts in the registry. The code above reaches some of these through qv, so it runs
 * whatever is registered there at the time of the call.
 */
const operations = {
  QVDocx,
  qvReportNarrative,
  qvParseReportSections,
  qvFallbackNarrative,
  qvAddNarrative,
  qvReportBarChartSVG,
  qvFmtDelta,
  qvNum: num,
  qvStops: (run: Trip | null | undefined): number => figuresOf(run).stops,
  qvSumWait: (run: Trip | null | undefined): number => figuresOf(run).wait,

  qvDirText(mode: string = state.direction): string {
    return DIRECTION[mode] ?? '双向';
  },

  qvLineReportData(line: Line): LineReportData | ReportFailure {
    return lineReportData(line, qvLineSolution(line), leastBand(state), qv.qvWaveNow(line));
  },

  /** A drawing as a PNG, with its size before scaling. */
  async svgToPng(text: string, scale = 2): Promise<{ bytes: Uint8Array; w: number; h: number }> {
    // Without the namespace an XML parser makes plain elements of the drawing, not SVG ones.
    // Markup written for a page may lack it, since HTML doesn't need it.
    const named = text.includes('xmlns=')
      ? text
      : text.replace('<svg', '<svg xmlns="http://www.w3.org/2000/svg"');
    const root = new DOMParser().parseFromString(named, 'image/svg+xml').documentElement;
    // The first two numbers of the viewBox are its origin and are skipped: 0 0 800 300 gives 800
    // by 300. Without a viewBox the size is 1140 by 540, the same that imageSize falls back on.
    const [, , w = 1140, h = 540] = (root.getAttribute('viewBox') ?? '0 0 1140 540')
      .split(/[\s,]+/)
      .map(Number);
    root.setAttribute('font-family', FONT);
    try {
      const png = await pngOf(root as unknown as SVGSVGElement, w, h, scale);
      return { bytes: new Uint8Array(await png.arrayBuffer()), w, h };
    } catch (cause) {
      throw new Error('svg render failed', { cause });
    }
  },

  /** A second call while a model writes ends the wait for it. */
  async exportWordReport(): Promise<void> {
    if (writing) {
      writing.enough.abort();
      return;
    }
    qv.showToast('正在汇总干线与生成图片，请稍候…');
    tell('正在生成纸质 Word 报告（含时距图与优化前后对比图）…');
    // Lines are chosen before writing is set, so leaving early here needs no clean-up.
    const lines = state.lines.filter(isReported);
    if (!lines.length) {
      qv.showToast('暂无可生成报告的干线（需≥2个路口且坐标完整）', 'error');
      return;
    }
    const report: Writing = { isStillHere: asker(), enough: new AbortController() };
    // Who has signed out, or in, since then isn't told of it either.
    const isWanted = () => writing === report && report.isStillHere();
    // Set before the first wait, so that a second click finds it and starts no second report.
    writing = report;
    setButton(true, BUSY);
    try {
      const written = await write(lines, report);
      if (!isWanted()) return;
      // A dropped report has left already, so null here means that no line had a plan.
      if (!written) {
        qv.showToast('所有干线方案计算失败，无法生成报告', 'error');
        return;
      }
      const name = `绿波优化效果评估报告_${exportDate()}.docx`;
      const file = await resultInSlices(writeDocx(written.doc));
      // Packing the file waits as well, so the check is repeated before the file is handed out.
      if (!isWanted()) return;
      QVDocx.download(file, name);
      qv.showToast(`Word 报告已生成：${name}`);
      tell(`✅ 已生成纸质 Word 报告（${written.count} 条干线，含封面/目录/配时对比表/时距图/指标对比图）。`);
    } catch (error) {
      if (isWanted()) qv.showToast(`Word 报告生成失败：${reasonOf(error)}`, 'error');
    } finally {
      // Who signs in again finds the conversation as it was.
      if (writing === report && !report.isStillHere())
        tell('已退出登录，报告没有导出，可再次点「导出 Word」。');
      // After a drop a newer report may be in writing; clearing it from here would end that one.
      if (writing === report) qv.qvDropReport();
    }
  },

  /** Whoever comes next neither gets a report that is being written nor waits for it. */
  qvDropReport(): void {
    // The abort comes first, while writing still points to the report. Waiting code resumes only
    // after this method has returned, so it finds null and keeps quiet.
    writing?.enough.abort();
    writing = null;
    setButton(false);
  },
};
type ReportOperations = typeof operations;
/**
 * Typing the registry from operations makes each of them known on qv. Those that use qv themselves
 * have to state their return types, or the type would depend on itself.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends ReportOperations {}
}

export function install(): void {
  define(operations);
}
