/** The report's own words: from the language model, or from the figures alone. */

import { countJunctions } from '../../archive/sync/same-junction.ts';
import { boldPieces, withoutThought } from '../../assistant/answer.ts';
import { type ChatChunk, isCutOff } from '../../cloud/model-client.ts';
import { qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { mean, sum } from '../../core/model/numbers.ts';
import type { Builder } from './docx.ts';
import type { LineReportData } from './line-report.ts';

export interface ReportNarrative {
  ch1: string;
  ch2: string;
  ch3: string;
  ch4: string;
}

const RULES = [
  '【报告撰写规则】你是交通信号优化报告撰写助手。根据下方数据，撰写《干线绿波协调优化效果评估报告》正文，分四章，用下列分隔符严格标出，只输出四章正文、不要输出其它内容：',
  '===CH1=== 第一章 优化方案实施概述：项目背景、优化目标、协调方法与公共周期策略。',
  '===CH2=== 第二章 优化前后关键节点流量与配时对比：结合逐路口配时表，说明现状（各路口独立、相位差0）与优化后（公共周期+相位差）的差异与意义。',
  '===CH3=== 第三章 优化前后效果对比：结合时距图与指标对比图，量化行程时间、停车次数、等红灯、绿波带宽的改善。',
  '===CH4=== 第四章 后续追踪与建议：持续监测、参数微调、潮汐适配与效果巩固建议。',
  '要求：每章 120–220 字；直接写正文，禁止开场白与客套话；必须引用数据中的具体数值与改善百分比；使用中文；不要用 Markdown 标题符号。',
];
/** The model may take this long for each piece of its answer. */
const PATIENCE_MS = 90_000;

export const lineName = ({ l }: Pick<LineReportData, 'l'>, k: number): string => l.name || `线路${k + 1}`;
/** Width of a band that runs through the line. */
export const bandText = (width: number): string => (width ? String(Math.round(width)) : '未贯通');
const km = (metres: number): string => (metres / 1000).toFixed(2);

/** All that the model learns: figures of whole lines. */
export function dataSheet(
  lines: readonly LineReportData[],
  direction: (data: LineReportData) => string,
): string {
  const blocks = lines.map((data, k) => {
    const { l, sol, totalDist, ttB, ttO, ttBd, ttOd, stopsB, stopsO, waitB, waitO, bwB, bwO } = data;
    const pair = (up: readonly number[], down: readonly number[], text = (x: number) => x.toFixed(0)) =>
      `上行 前${text(up[0])}/后${text(up[1])}，下行 前${text(down[0])}/后${text(down[1])}；`;
    return [
      '',
      `[${k + 1}] ${lineName(data, k)}：路口 ${l.intersections.length} 个，里程 ${km(totalDist)} km，公共周期 ${Math.round(sol.C)} s，方向 ${direction(data)}。`,
      ` 行程时间(s) ${pair([ttB, ttO], [ttBd, ttOd])}`,
      ` 停车次数 ${pair([stopsB.up, stopsO.up], [stopsB.dn, stopsO.dn], (x) => x.toFixed(1))}`,
      ` 等红灯(s) ${pair([waitB.up, waitO.up], [waitB.dn, waitO.dn])}`,
      ` 贯通全线的绿波带宽(s) ${pair([bwB.up, bwO.up], [bwB.dn, bwO.dn], bandText)}`,
      // Names stay here: the remark that the tables bear tells them.
      ...(data.ended
        ? [
            ` 说明：绿波在 ${data.ended} 个路口中断，这些路口按其他配时运行。以上前后均按这些路口的实际灯态计算。`,
          ]
        : []),
    ];
  });
  return ['以下是干线绿波优化效果评估数据，请据此撰写报告正文。', ...blocks.flat(), ''].join('\n');
}

/** The next piece of an answer; a failure when it doesn't come in time, or nobody waits for it any more. */
function inTime<T>(next: Promise<T>, enough?: AbortSignal): Promise<T> {
  return new Promise((done, fail) => {
    const timer = after(PATIENCE_MS, () => fail(new Error('the model has fallen silent')));
    enough?.addEventListener('abort', () => fail(new Error('nobody waits any more')));
    next.then(done, fail).finally(() => timer.stop());
  });
}

async function read(pieces: AsyncIterator<ChatChunk>, enough?: AbortSignal): Promise<string> {
  let text = '';
  for (;;) {
    const { done, value } = await inTime(pieces.next(), enough);
    if (done) return withoutThought(text);
    // Half a chapter is no chapter.
    if (isCutOff(value)) throw new Error('The narrative was cut off');
    text += value.choices?.[0]?.delta?.content ?? '';
  }
}

/** Nothing when no model is at hand, none answers, or `enough` ends the wait. */
export async function qvReportNarrative(
  sheet: string,
  enough?: AbortSignal,
): Promise<ReportNarrative | null> {
  const client = qv.aiCloud;
  const model = qv.aiCurModel;
  if (!client || !model) return null;
  const stop = new AbortController();
  try {
    const pieces = client.llm.chat.completions.create({
      model,
      messages: [
        { role: 'system', content: `${qv.AI_KNOWLEDGE_BASE}\n\n${RULES.join('\n')}` },
        { role: 'user', content: sheet },
      ],
      stream: true,
      temperature: 0.4,
      signal: stop.signal,
    });
    const text = await read(pieces[Symbol.asyncIterator](), enough);
    return text.trim() ? qvParseReportSections(text) : null;
  } catch {
    return null;
  } finally {
    // Without this a silent model would go on being waited for.
    stop.abort();
  }
}

/** What an answer doesn't mark as a chapter is none: the program's own text stands there. */
export function qvParseReportSections(text: string): ReportNarrative {
  const chapters: ReportNarrative = { ch1: '', ch2: '', ch3: '', ch4: '' };
  const [, ...parts] = text.split(/===CH([1-4])===/);
  for (let i = 0; i < parts.length; i += 2)
    chapters[`ch${parts[i]}` as keyof ReportNarrative] = parts[i + 1].replace(/^\s*```.*$/gm, '').trim();
  return chapters;
}

const range = (values: readonly number[]): string => {
  const [least, most] = [Math.min(...values), Math.max(...values)].map(Math.round);
  return least === most ? `${least} s` : `${least} 至 ${most} s`;
};
/** "由 400 s 降到 207 s，缩短 48%", or whatever the figures bear. */
function moved(before: number, after: number, unit: string, digits = 0): string {
  const [a, b] = [before, after].map((value) => Number(value.toFixed(digits)));
  if (a === b) return `保持在 ${a}${unit}`;
  const share = a > 0 ? `，${b < a ? '减少' : '增加'} ${Math.abs(((b - a) / a) * 100).toFixed(0)}%` : '';
  const gap = unit.endsWith('s') ? ' ' : '';
  return `由 ${a}${unit}${gap}${b < a ? '降到' : '增到'} ${b}${unit}${share}`;
}

/** Lists that are too long to read are counted. */
function listed(items: readonly string[], most = 5): string {
  if (items.length <= most) return items.join('、');
  const first = items.slice(0, most).join('、');
  return `${first}${/\w$/.test(first) ? ' ' : ''}等 ${items.length} 条`;
}

function overview(lines: readonly LineReportData[]): string {
  const junctions = countJunctions(lines.map(({ l }) => l));
  const length = sum(lines, 'totalDist');
  const stops = Math.max(0, ...lines.flatMap(({ stopsB }) => [stopsB.up, stopsB.dn])).toFixed(1);
  const cycles = lines.map((data, k) => `${lineName(data, k)} ${Math.round(data.sol.C)} s`);
  return [
    `本工程对 ${lines.length} 条干线（${listed(lines.map(lineName))}）实施绿波协调优化，共 ${junctions} 个路口、${km(length)} km。优化前各路口沿用自身周期（${range(lines.flatMap(({ base }) => base.rows.map(({ C }) => C)))}）、相位差为零${Number(stops) ? `，车辆单程平均最多遇红停车 ${stops} 次` : ''}。`,
    `优化后每条干线统一公共周期（${listed(cycles)}），再按路口间距与设计速度逐个配置相位差，目标为降低干线行程时间与停车延误、提升绿波带宽占比。`,
  ].join('\n');
}

function timings(lines: readonly LineReportData[]): string {
  const cycles = lines.map((data, k) => ({
    text: `${lineName(data, k)} ${range(data.base.rows.map(({ C }) => C))}`,
    differ: new Set(data.base.rows.map(({ C }) => C)).size > 1,
  }));
  const [differ, same] = [true, false].map((wanted) =>
    cycles.filter((line) => line.differ === wanted).map(({ text }) => text),
  );
  const before = !same.length
    ? `各路口周期互不统一（${listed(differ)}），相位差均为 0，相邻路口的绿灯每个周期都会错开`
    : !differ.length
      ? `各路口周期虽然相同（${listed(same)}），相位差均为 0，相邻路口的绿灯没有按行驶时间错开`
      : `${differ.length} 条干线的各路口周期互不统一（${listed(differ)}），${same.length} 条虽然相同（${listed(same)}），相位差均为 0，相邻路口的绿灯没有按行驶时间错开`;
  return `逐路口配时对比表明：优化前${before}；优化后统一为公共周期并给出各路口相位差，同一条干线上的绿灯按固定的先后开启，为绿波贯通奠定配时基础。`;
}

/** What the cars of all lines meet. A direction without a travel time has none, as against a one-way street. */
function meanOf(
  lines: readonly LineReportData[],
  figures: (line: LineReportData) => [up: number, down: number],
): number {
  const means = lines.flatMap((line) => {
    const isDriven = [line.ttB && line.ttO, line.ttBd && line.ttOd];
    const own = figures(line).filter((_, way) => isDriven[way]);
    return own.length ? mean(own) : [];
  });
  return mean(means);
}

function effects(lines: readonly LineReportData[]): string {
  const times = [meanOf(lines, (d) => [d.ttB, d.ttBd]), meanOf(lines, (d) => [d.ttO, d.ttOd])];
  const stops = [
    meanOf(lines, (d) => [d.stopsB.up, d.stopsB.dn]),
    meanOf(lines, (d) => [d.stopsO.up, d.stopsO.dn]),
  ];
  const waits = [
    meanOf(lines, (d) => [d.waitB.up, d.waitB.dn]),
    meanOf(lines, (d) => [d.waitO.up, d.waitO.dn]),
  ];
  const through: string[] = [];
  const none: string[] = [];
  const ended: string[] = [];
  lines.forEach((data, k) => {
    const { up, dn } = data.bwO;
    const name = lineName(data, k);
    const ways = [up && `上行 ${Math.round(up)} s`, dn && `下行 ${Math.round(dn)} s`].filter(Boolean);
    if (ways.length) through.push(`${name}（${ways.join('、')}）`);
    else if (!data.wave) none.push(name);
    if (data.wave) ended.push(name);
  });
  return [
    `按首个路口绿灯期间均匀驶出的车辆平均，干线行程时间${moved(times[0], times[1], ' s')}；单方向停车${moved(stops[0], stops[1], ' 次', 1)}；等红灯时间${moved(waits[0], waits[1], ' s')}。`,
    through.length &&
      `优化后贯通全线的绿波带：${listed(through)}；在带内驶出的车辆不停车通过（带末黄灯、全红的几秒除外）。`,
    none.length && `没有贯通全线的绿波带：${listed(none)}。`,
    ended.length && `绿波中断：${listed(ended)}，原因见各干线的说明。`,
  ]
    .filter(Boolean)
    .join('');
}

const ADVICE =
  '建议持续监测绿波带宽与停车延误，按潮汐流量定期重算公共周期与相位差；对带宽占比偏低路段复核速度设计与路口间距；结合实时路况动态微调，巩固绿波通行效果。';

/** Claims nothing that the figures don't bear out. */
export function qvFallbackNarrative(lines: readonly LineReportData[]): ReportNarrative {
  if (!lines.length) return { ch1: '', ch2: '', ch3: '', ch4: ADVICE };
  return { ch1: overview(lines), ch2: timings(lines), ch3: effects(lines), ch4: ADVICE };
}

const HEADING = /^(?:[一二三四第][、.．）)]|\d+[.、][\d\s]*\S)/;
/** The numbers of headings are the report's own. */
const NUMBER = /^(?:[一二三四第][、.．）)]|\d+(?:[.、]\d+)*[.、]?)\s*/;

const MARK = /^#{1,6}\s+/;
/** Whatever its first number is, "3.2 公里的干线……。" is a sentence. */
const isHeading = (line: string): boolean => HEADING.test(line) && !line.endsWith('。');

const plainOf = (text: string): string => boldPieces(text).join('');
const cellsOf = (line: string): string[] =>
  line
    .replace(/^\||\|$/g, '')
    .split('|')
    .map((cell) => plainOf(cell.replace(/<br\s*\/?>/g, ' ').trim()));

/** The line between a table's head and its rows: "|---|:--|". */
const isRule = (line = ''): boolean => /^[\s|:-]*-[\s|:-]*$/.test(line) && line.includes('|');

/** So many lines from there on are a table's. */
function tableFrom(lines: readonly string[], start: number): number {
  if (!lines[start].includes('|')) return 0;
  const isTable = isRule(lines[start + 1]) || [0, 1].every((k) => /^\|.+\|$/.test(lines[start + k] ?? ''));
  if (!isTable) return 0;
  const end = lines.findIndex((line, i) => i > start && !line.includes('|'));
  return (end < 0 ? lines.length : end) - start;
}

function addTable(builder: Builder, lines: readonly string[]): void {
  const [head, ...rows] = lines.filter((line) => !isRule(line)).map(cellsOf);
  const columns = Math.max(head.length, ...rows.map(({ length }) => length));
  builder.addTable(
    Array.from({ length: columns }, (_, k) => head[k] ?? ''),
    rows,
  );
}

function addLine(builder: Builder, line: string): void {
  const pieces = boldPieces(line.replace(MARK, ''));
  const plain = pieces.join('');
  if (MARK.test(line) || isHeading(plain)) builder.addHeading(plain.replace(NUMBER, ''), 3);
  else if (pieces.length > 1)
    builder.addRichParagraph(pieces.map((piece, i) => ({ text: piece, bold: i % 2 === 1 })));
  else builder.addParagraph(plain);
}

/**
 * Each line a paragraph; short ones with a number are headings. Models draw tables with strokes, and mark words as
 * **bold** and headings with # whatever they are told.
 */
export function qvAddNarrative(builder: Builder, text: string | null | undefined): void {
  // A blank line ends a table.
  const lines = (text ?? '').split(/\r\n|\r|\n/).map((line) => line.trim());
  for (let i = 0; i < lines.length; ) {
    const rows = tableFrom(lines, i);
    if (rows) addTable(builder, lines.slice(i, i + rows));
    else if (lines[i]) addLine(builder, lines[i]);
    i += rows || 1;
  }
}
