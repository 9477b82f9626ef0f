import { expect, test, vi } from 'vitest';
import { Archive } from '../../archive/workbook/unzip.ts';
import { solveArterial } from '../../core/engine/index.ts';
import { define } from '../../core/kit/registry.ts';
import type { Line } from '../../core/model/line.ts';
import { Builder, makeDocx } from './docx.ts';
import { type LineReportData, lineReportData } from './line-report.ts';
import {
  dataSheet,
  qvAddNarrative,
  qvFallbackNarrative,
  qvParseReportSections,
  qvReportNarrative,
} from './narrative.ts';

/** The first bytes of a PNG, as far as its size. */
function png(w: number, h: number): Uint8Array {
  const bytes = new Uint8Array(24);
  const view = new DataView(bytes.buffer);
  view.setUint32(0, 0x89504e47);
  view.setUint32(16, w);
  view.setUint32(20, h);
  return bytes;
}

test('a document holds its pictures at the width of the text, and nothing that a reader would refuse', async () => {
  const doc = new Builder();
  doc.addHeading('甲 & 乙\u0007 <丙>', 2);
  doc.addImage(png(2280, 1080), '时距图');
  doc.addImage(png(500, 300));
  doc.addTable(['#', '路口'], [[1], [2, '"东门"']]);
  const files = new Archive(makeDocx(doc).buffer);
  expect(files.names.slice(-3)).toEqual([
    'word/_rels/document.xml.rels',
    'word/media/image1.png',
    'word/media/image2.png',
  ]);
  const text = await files.text('word/document.xml');
  expect(text).toContain('甲 &amp; 乙 &lt;丙&gt;');
  // 9026 twips of 635 EMU are the width of the text, and the height shrinks in proportion. The
  // second picture, 500 pixels of 9525 EMU, comes to 4,762,500 against 5,731,510 and keeps its own
  // size.
  expect(text).toContain(`<wp:extent cx="${9026 * 635}" cy="${Math.round((9026 * 635 * 1080) / 2280)}"/>`);
  expect(text).toContain(`<wp:extent cx="${500 * 9525}" cy="${300 * 9525}"/>`);
  expect(text.match(/<w:tc>/g)).toHaveLength(6);
  const links = await files.text('word/_rels/document.xml.rels');
  for (const id of text.match(/r:embed="\w+"/g)!) expect(links).toContain(id.replace('r:embed', 'Id'));
});

/** `inner` is the phase of the line's road between its ends. */
function reportOf(
  name: string,
  greens: readonly number[],
  minBandWidth = 5,
  inner = 'ew_str',
): LineReportData {
  // The cross street gets 50, 55 and 60 s, so greens of 45, 40 and 45 s give cycles of 95, 95 and
  // 105 s. With three junctions, i % 2 is 0 at both ends, and only the middle one takes the inner
  // phase.
  const line = {
    id: name,
    name,
    upDir: '东',
    downDir: '西',
    upSpeed: 40,
    downSpeed: 40,
    commonCycle: 100,
    intersections: greens.map((green, i) => ({
      name: `路口${i}`,
      distance: i * 200,
      outSpeed: 40,
      inSpeed: 40,
      phases: [
        { k: i % (greens.length - 1) ? inner : 'ew_str', coord: true, time: green },
        { k: 'ns_str', coord: false, time: 50 + 5 * i },
      ],
    })),
  } as unknown as Line;
  const settings = {
    direction: 'two-way',
    outWeight: 0.5,
    inWeight: 0.5,
    phaseScheme: 'sync',
    minOverlapTime: 15,
    minBandWidth,
  } as const;
  const solution = solveArterial(structuredClone(line), settings);
  return lineReportData(line, solution, minBandWidth) as LineReportData;
}

test('the report claims what the figures bear, and no more', () => {
  const free = reportOf('人民路', [45, 40, 45]);
  const { ch2, ch3 } = qvFallbackNarrative([free]);
  expect(ch2).toContain('人民路 95 至 105 s');
  expect(ch3).toContain(`降到 ${Math.round((free.ttO + free.ttOd) / 2)} s`);
  expect(ch3).toContain(`人民路（上行 ${Math.round(free.bwO.up)} s、下行 ${Math.round(free.bwO.dn)} s）`);

  // 600 m at 40 km/h take 54 s; the rest is waiting.
  for (const [way, wait] of [
    [0, 4],
    [1, 5],
  ])
    for (const side of [1, 2])
      expect(Number(free.kpiRows[way][side]) - Number(free.kpiRows[wait][side])).toBe(54);
  // What is entered in the controllers.
  expect(free.rows.map((row) => row[6])).toEqual(['0', '0', '50']);

  // Cars drive in a band that is too narrow to count.
  const narrow = reportOf('人民路', [45, 40, 45], 60);
  expect([free.leaveO, narrow.leaveO]).toEqual([
    '图中车辆随绿波带驶出',
    '图中车辆随绿波带驶出，上下行绿波带窄于最小带宽',
  ]);
  expect(narrow.bwO).toEqual({ up: 0, dn: 0 });

  const alike = reportOf('和平路', [50, 45, 40]);
  expect(qvFallbackNarrative([free, alike]).ch2).toContain(
    '1 条干线的各路口周期互不统一（人民路 95 至 105 s），1 条虽然相同（和平路 100 s）',
  );

  // Up gets 50 s slower and down stays as before, so the mean rises by 25 s. With no band and no
  // ended wave, the line lands in the list of those without a through band.
  const stopping = { ...free, bwO: { up: 0, dn: 0 }, ttO: free.ttB + 50, ttOd: free.ttBd };
  const honest = qvFallbackNarrative([stopping]).ch3;
  expect(honest).toContain('没有贯通全线的绿波带：人民路。');
  expect(honest).toMatch(/行程时间由 \d+ s 增到/);
});

test('nobody drives against a one-way street, also where it ends on others', () => {
  // With w_thru in the middle nobody can drive down: the run is null and its times are 0, which is
  // how meanOf knows to leave that way out.
  const oneWay = reportOf('单行路', [40, 40, 40], 5, 'w_thru');
  expect([oneWay.sO.dn, oneWay.ttBd, oneWay.ttOd, oneWay.waitO.dn]).toEqual([null, 0, 0, 0]);
  const { ttB, ttO } = oneWay;
  const timesOf = (...lines: LineReportData[]) =>
    qvFallbackNarrative(lines)
      .ch3.match(/行程时间由 (\d+) s 降到 (\d+) s/)!
      .slice(1)
      .map(Number);
  expect(timesOf(oneWay)).toEqual([ttB, ttO].map(Math.round));
  const other = reportOf('人民路', [45, 40, 45]);
  // Each line is averaged first, then the lines: the one-way street counts with its single time,
  // not with half of it, and weighs as much as the other.
  const means = [ttB + (other.ttB + other.ttBd) / 2, ttO + (other.ttO + other.ttOd) / 2];
  expect(timesOf(oneWay, other)).toEqual(means.map((both) => Math.round(both / 2)));
});

// A repeated mark overwrites the earlier chapter, text before the first mark is dropped, and fence
// lines go.
test.each([
  ['前言===CH1=== 甲 ===CH3===丙===CH1===乙', { ch1: '乙', ch2: '', ch3: '丙', ch4: '' }],
  [' 没有分章 ', { ch1: '', ch2: '', ch3: '', ch4: '' }],
  ['===CH1===\n```markdown\n甲\n```', { ch1: '甲', ch2: '', ch3: '', ch4: '' }],
])('the answer %j has its chapters', (answer, chapters) => {
  expect(qvParseReportSections(answer)).toEqual(chapters);
});

test('numbered lines of an answer are headings, and marked words are bold', () => {
  const doc = new Builder();
  qvAddNarrative(doc, '一、背景\r\n\n第一章 概述\n**2.1 效果**\n100 s 的**周期**\n## 1.1 目标');
  // 第一章 概述 stays a paragraph because HEADING wants punctuation right after 第; the bold 2.1 counts
  // as a heading since its stars are taken off first.
  expect(doc.body.map((part) => part.includes('Heading3'))).toEqual([true, false, true, false, true]);
  expect(doc.body.join('')).not.toMatch(/[*#]|1\.1/);
  expect(doc.body[3].match(/<w:b\/>/g)).toHaveLength(1);
});

test('a sentence that begins with a number keeps it, and a drawn table becomes one', () => {
  const doc = new Builder();
  // The third cell of the first row widens the table, so the heading and the last row end with an
  // empty cell. The second table has no outer strokes and is known by its rule line alone.
  const table = '| 指标 | 优化后 |\n|---|:-:|\n| **行程** | 207 s | 注 |\n|停车|0|';
  qvAddNarrative(
    doc,
    `3.2 公里的干线共 5 个路口。\n1.1 目标\n${table}\n\n带宽 | 占比\n--- | ---\n30 | 45%\n完`,
  );
  const text = doc.body.map((part) => part.replace(/<\/w:tc>/g, '|').replace(/<[^>]+>/g, ''));
  expect(text.filter(Boolean)).toEqual([
    '3.2 公里的干线共 5 个路口。',
    '目标',
    '指标|优化后||行程|207 s|注|停车|0||',
    '带宽|占比|30|45%|',
    '完',
  ]);
  expect(doc.body[0]).not.toContain('Heading');
});

test('the model learns how many junctions end a wave, and no names', () => {
  const data = { ...reportOf('人民路', [45, 40, 45]), ended: 2, wave: '上行绿波到「路口1」中断' };
  const sheet = dataSheet([data], () => '双向');
  expect(sheet).toContain('绿波在 2 个路口中断');
  expect(sheet).not.toContain('路口1');
});

test('a model may think for a while before each piece, and is stopped when it falls silent', async () => {
  vi.useFakeTimers();
  const signals: AbortSignal[] = [];
  let pieces = 3;
  const create = async function* ({ signal }: { signal: AbortSignal }) {
    signals.push(signal);
    // 80 s a piece is under the 90 s allowed for each, though three take 240 s together.
    for (let k = 0; k < pieces; k++) {
      await new Promise((done) => setTimeout(done, 80_000));
      const content = ['<think>===CH2===草稿', '</think>===CH1===绿波', '优化'][k];
      yield { choices: [{ delta: { content } }] };
    }
    if (pieces === 1) await new Promise(() => undefined);
  };
  define({ aiCurModel: 'm', aiCloud: { llm: { chat: { completions: { create } } } } });
  const patient = qvReportNarrative('');
  await vi.advanceTimersByTimeAsync(250_000);
  expect(await patient).toMatchObject({ ch1: '绿波优化', ch2: '' });

  pieces = 1;
  const silent = qvReportNarrative('');
  // The first piece comes at 80 s and patience ends 90 s later, at 170 s.
  await vi.advanceTimersByTimeAsync(171_000);
  expect(await silent).toBeNull();
  expect(signals[1].aborted).toBe(true);

  const enough = new AbortController();
  const skipped = qvReportNarrative('', enough.signal);
  // At 81 s the second piece is being waited for and its time isn't up, so only the abort can end
  // this.
  await vi.advanceTimersByTimeAsync(81_000);
  enough.abort();
  expect(await skipped).toBeNull();
  expect(signals[2].aborted).toBe(true);
  vi.useRealTimers();
});
