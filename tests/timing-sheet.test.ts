/**
 * The timing sheets as somebody reads them who has nothing else: each controller is set up from them once, and cars
 * drive through the claimed bands. Shares nothing with the program but the words on paper.
 */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { exported } from './sheet.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

/** The bands that the program claims for it, up and down: from when, s after midnight, and how wide. */
const claimed = (page: Page, name: string) =>
  page.evaluate((name) => {
    const line = qv.state.lines.find((one) => one.name === name)!;
    const { bandUp, bandDown } = qv.qvLineSolution(line)!;
    return [bandUp!, bandDown!].map(({ ok, width, segs }) => ({
      from: ok ? segs[0].start + qv.qvCoordBase(line) : 0,
      width: ok ? width : 0,
    }));
  }, name);

interface Controller {
  C: number;
  /** When its first phase begins, s after midnight. */
  from: number;
  phases: { name: string; time: number }[];
  clearance: number;
}

/** The approaches from which a phase lets traffic go straight on. */
const straightFrom = (name: string): string =>
  name.includes('左转') ? '' : name.replace(/[^东西南北]/g, '');

/** Whether traffic from an approach may go straight on at a second after midnight. */
function isGreen({ C, from, phases, clearance }: Controller, approach: string, second: number): boolean {
  let left = (((second - from) % C) + C) % C;
  const now = phases.findIndex(({ time }) => {
    left -= time;
    return left < 0;
  });
  const goes = (i: number) => straightFrom(phases[i % phases.length].name).includes(approach);
  return goes(now) && (-left > clearance || goes(now + 1));
}

const number = (text: string, pattern: RegExp): number => Number(pattern.exec(text)![1]);
const OPPOSITE: Record<string, string> = { 东: '西', 西: '东', 南: '北', 北: '南' };

function read(text: string) {
  const [junctions, ways] = text
    .split('<table')
    .slice(1)
    .map((table) =>
      [...table.matchAll(/<tr>(.*?)<\/tr>/g)].map(([, row]) =>
        [...row.matchAll(/<td[^>]*>(.*?)<\/td>/g)].map(([, cell]) => cell),
      ),
    );
  const start = number(text, /第一个相位每天从 00:00:00 后第 (\d+) s 开始/);
  const clearance = number(text, /黄灯 (\d+) s/) + number(text, /全红 (\d+) s/);
  const controllers = junctions.map(([, name, , , , C, sequence, offset]): [string, Controller] => {
    const phases = sequence.split(' + ').map((phase) => {
      const [, name, time] = /^(.*) (\d+)s$/.exec(phase)!;
      return { name, time: Number(time) };
    });
    return [name, { C: Number(C), from: start + Number(offset), phases, clearance }];
  });
  const headings = /上行往(.)，下行往(.)。/.exec(text)!.slice(1);
  const ends = [...text.matchAll(/(上行|下行)?绿波到「(.*?)」中断/g)];
  return {
    controllers,
    headings,
    travel: ways.map((row) => row.slice(4).map(Number)),
    /** Whether the wave of each direction ends somewhere. */
    ended: ['下行', '上行'].map((other) => ends.some(([, only]) => only !== other)),
    /** Junctions that another sheet sets up. */
    elsewhere: [
      ...ends.map(([, , name]) => name),
      ...[...text.matchAll(/「([^」]*)」随「/g)].flatMap(([, names]) => names.split('、')),
    ],
  };
}

const sheetsOf = async (page: Page) => {
  const names = await page.evaluate(() => qv.state.lines.map(({ name }) => name));
  const sheets = [];
  for (const name of names)
    sheets.push({ name, claims: await claimed(page, name), ...read(await exported(page, name)) });
  return sheets;
};

/** Sets up each controller once, and drives: where cars of a claimed band meet red. */
function drive(sheets: Awaited<ReturnType<typeof sheetsOf>>): string[] {
  const street = new Map<string, Controller>();
  for (const { name, controllers, elsewhere } of sheets)
    for (const [junction, controller] of controllers) {
      const { from, phases, C } = controller;
      const known = street.get(junction) ?? controller;
      if (elsewhere.includes(junction)) continue;
      // Where arterials cross, both sheets give the same setting, but for a rounded second.
      expect(phases, `${junction} ${name}`).toEqual(known.phases);
      expect([0, 1, C - 1], `${junction} ${name}`).toContain(Math.abs(from - known.from) % C);
      street.set(junction, known);
    }
  return sheets.flatMap(({ name, claims, controllers, headings, travel, ended }) =>
    claims.flatMap(({ from, width }, dir) => {
      if (ended[dir]) return [];
      const approach = OPPOSITE[headings[dir]];
      const way = dir ? controllers.toReversed() : controllers;
      const times = dir ? travel.toReversed() : travel;
      const stopped = new Set<string>();
      // Its last seconds are yellow and all-red, and sheets tell whole seconds.
      for (let second = from + 1; second < from + width - 6; second++) {
        let time = second;
        for (const [i, [junction]] of way.entries()) {
          if (i) time += times[i - 1][dir];
          if (!isGreen(street.get(junction)!, approach, time)) stopped.add(junction);
        }
      }
      return [...stopped].map((junction) => `${name}往${headings[dir]}：${junction}`);
    }),
  );
}

test('controllers set up from the sheets alone keep every green wave that is claimed', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await expect
    .poll(() => page.evaluate(() => qv.state.lines.length).catch(() => 0), { timeout: 15_000 })
    .toBe(6);
  const shipped = await sheetsOf(page);
  expect(shipped.flatMap(({ claims }) => claims).every(({ width }) => width > 6)).toBe(true);
  expect(shipped.flatMap(({ ended }) => ended)).not.toContain(true);
  expect(drive(shipped)).toEqual([]);

  // Arterials that are timed one after the other take crossings from each other.
  for (const [name, speed] of [
    ['解放大道', '46'],
    ['芳华大道', '36'],
    ['云台大道', '50'],
  ]) {
    await page.evaluate(
      ([name, speed]) => {
        qv.switchTab('config');
        qv.configShowDetail(qv.state.lines.find((line) => line.name === name)!.id);
        qv.ldSetSpeed('up', speed);
        qv.ldSetSpeed('down', speed);
        qv.optimizeNow();
      },
      [name, speed],
    );
    const sheets = await sheetsOf(page);
    expect(sheets.flatMap(({ ended }) => ended)).toContain(true);
    expect(drive(sheets), `${name} ${speed}`).toEqual([]);
  }
});

test('the sheet tells what differs from junction to junction, whose hours these are, and where the wave ends', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await expect
    .poll(() => page.evaluate(() => qv.state.lines.length).catch(() => 0), { timeout: 15_000 })
    .toBe(6);
  const notes = async () =>
    [...(await exported(page, '红旗大道')).matchAll(/<p>(.*?)<\/p>/g)].map(([, note]) => note);
  const [clock, clearance, , hours, ...more] = await notes();
  expect(clock).toMatch(/^时钟基准：首个路口的第一个相位每天从 00:00:00 后第 \d+ s 开始，每 \d+ s 一次。/);
  expect([clearance, hours, ...more]).toEqual([
    '相位时间包含黄灯 3 s、全红 2 s。',
    '运行时段：00:00–23:59 · 每日（尚未下发）。',
  ]);

  await page.evaluate(() => {
    const line = qv.state.lines.find(({ name }) => name === '红旗大道')!;
    const entries = line.intersections.map((it) => qv.qvEntryOf(it)!);
    Object.assign(entries[2].plan!, { yellow: 4, allRed: 3 });
    qv.openLineDetail(line.id);
    line.schedule = { ...qv.qvLineSchedule(line), start: '07:00', end: '09:00' };
    qv.applyLineDetail();
    qv.qvCloseModal('qvSchemeReplacedModal');
    qv.openIntersectionSpot(line.id, 1);
    qv.spotFollowLine(false);
  });
  const [, differing, , issued, end] = await notes();
  expect(differing).toBe('相位时间包含黄灯 3 s、全红 2 s；「梧桐红旗路口」黄灯 4 s、全红 3 s。');
  expect(issued).toBe('运行时段：07:00–09:00 · 每日。');
  expect(end).toMatch(/^绿波到「春晓红旗路口」中断：/);

  // In its hours, crossings run with it as it is now; the sheet of the other arterial says so at any time of day.
  await page.evaluate(() => {
    qv.openLineDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    qv.ldSetSpeed('up', '52');
    qv.applyLineDetail();
  });
  expect(await exported(page, '芳华大道')).toContain(
    '「芳华红旗路口」07:00–09:00 随「红旗大道」运行，按其配时信息表设置。',
  );
});
