/**
 * The timing sheets as somebody reads them who has nothing else: each controller is set up from them once, and cars
 * drive through the claimed bands. Shares nothing with the program but the words on paper.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { exported } from './sheet.ts';
import { expect, seeded, test } from './support.ts';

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

/** Junctions, their hours, whose sheet sets them up and for which hours that is, and the wave that ends there. */
const ELSEWHERE =
  /「([^」]*)」(?:([\d:–、]+) )?(?:随「([^」]*)」运行，按其(?:运行时段为 (\S+) 的)?配时信息表（C=(\d+)s）设置|按[^，。]*运行(?:，不按本表设置)?)(，(上行|下行)?绿波在此中断)?/g;
const ANY = '12:00';
const holds = (hours = '00:00–24:00', time = ANY): boolean =>
  hours.split('、').some((span) => {
    const [from, to] = span.split('–');
    return from <= time && time < to;
  });

/** The hours of a sheet, and whether it holds at a time of day: an arterial may have others for other hours. */
function hoursOn(text: string): { hours: string; runs: (time?: string) => boolean } {
  const [own, ...others] = /运行时段：(.*?)。/.exec(text)![1].split('；');
  const [, hours] = /^(.*) · 每日/.exec(own)!;
  const told = others.map((other) => {
    const [, hours, also] = /^([\d:–、]+) (也按本表运行)?/.exec(other)!;
    return { hours, also: !!also };
  });
  const runs = (time = ANY) => told.find((other) => holds(other.hours, time))?.also ?? holds(hours, time);
  return { hours, runs };
}

function read(text: string) {
  const [junctions, ways] = text
    .split('<table')
    .slice(1)
    .map((table) =>
      [...table.matchAll(/<tr>(.*?)<\/tr>/g)].map(([, row]) =>
        [...row.matchAll(/<td[^>]*>(.*?)<\/td>/g)].map(([, cell]) => cell),
      ),
    );
  const start = number(text, /相位差从每天 00:00:00 后第 (\d+) s 起算/);
  const clearance = number(text, /黄灯 (\d+) s/) + number(text, /全红 (\d+) s/);
  const controllers = junctions.map(([, name, , , , C, sequence, offset]): [string, Controller] => {
    const phases = sequence.split(' + ').map((phase) => {
      const [, name, time] = /^(.*) (\d+)s$/.exec(phase)!;
      return { name, time: Number(time) };
    });
    return [name, { C: Number(C), from: start + Number(offset), phases, clearance }];
  });
  const headings = /上行往(.)，下行往(.)。/.exec(text)!.slice(1);
  const elsewhere = [...text.matchAll(ELSEWHERE)];
  return {
    controllers,
    headings,
    travel: ways.map((row) => row.slice(4).map(Number)),
    C: number(text, / · C=(\d+)s/),
    ...hoursOn(text),
    /** Whether the wave of each direction ends somewhere at a time of day. */
    ended: (time = ANY) =>
      ['下行', '上行'].map((other) =>
        elsewhere.some(([, , hours, , , , end, only]) => end && only !== other && holds(hours, time)),
      ),
    /** Junctions that this sheet doesn't set up at a time of day, and which sheet does. */
    elsewhere: (time = ANY) =>
      elsewhere.flatMap(([, names, hours, line, its, C]) =>
        holds(hours, time)
          ? names.split('、').map((name) => ({ name, sheet: line && { line, its, C } }))
          : [],
      ),
  };
}

const sheetsOf = async (page: Page) => {
  const names = await page.evaluate(() => qv.state.lines.map(({ name }) => name));
  const sheets = [];
  for (const name of names)
    sheets.push({ name, claims: await claimed(page, name), ...read(await exported(page, name)) });
  return sheets;
};

type Sheets = Awaited<ReturnType<typeof sheetsOf>>;

/** Sets up each controller once, by the sheets that hold at a time of day. */
function setUp(sheets: Sheets, time: string): Map<string, Controller> {
  const street = new Map<string, Controller>();
  const running = sheets.filter(({ runs }) => runs(time));
  for (const { name, controllers, elsewhere } of running) {
    const others = elsewhere(time);
    for (const { sheet } of others) {
      if (!sheet) continue;
      const { line, its, C } = sheet;
      const meant = sheets.filter(
        (one) => one.name === line && one.C === Number(C) && (!its || one.hours === its),
      );
      expect(meant, `${name} ${time}`).toHaveLength(1);
      expect(running, `${name} ${time}`).toContain(meant[0]);
    }
    for (const [junction, controller] of controllers) {
      const { from, phases, C } = controller;
      const known = street.get(junction) ?? controller;
      if (others.some((other) => other.name === junction)) continue;
      // Where arterials cross, both sheets give the same setting, or one of them leads to the other.
      expect(phases, `${junction} ${name}`).toEqual(known.phases);
      expect(Math.abs(from - known.from) % C, `${junction} ${name}`).toBe(0);
      street.set(junction, known);
    }
  }
  return street;
}

/** Where cars of a claimed band meet red. `told` leaves out the waves of which the sheets say that they end. */
function drive(sheets: Sheets, time = ANY, told = true): string[] {
  const street = setUp(sheets, time);
  const running = sheets.filter(({ runs }) => runs(time));
  return running.flatMap(({ name, claims, controllers, headings, travel, ended }) =>
    claims.flatMap(({ from, width }, dir) => {
      if (told && ended(time)[dir]) return [];
      const approach = OPPOSITE[headings[dir]];
      const way = dir ? controllers.toReversed() : controllers;
      const times = dir ? travel.toReversed() : travel;
      const stopped = new Set<string>();
      // Its last seconds are yellow and all-red, and sheets tell whole seconds.
      for (let second = from + 1; second < from + width - 6; second++) {
        let moment = second;
        for (const [i, [junction]] of way.entries()) {
          if (i) moment += times[i - 1][dir];
          if (!isGreen(street.get(junction)!, approach, moment)) stopped.add(junction);
        }
      }
      return [...stopped].map((junction) => `${name}往${headings[dir]}：${junction}`);
    }),
  );
}

/** What the Word report says of each arterial, by the names in its headings. */
async function reported(page: Page): Promise<Map<string, string>> {
  await page.evaluate(() => {
    for (const mask of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(mask.id);
    qv.switchTab('monitor');
  });
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '导出 Word' }).click();
  const file = readFileSync(await (await download).path(), 'utf8');
  const said = new Map<string, string>();
  let name = '';
  for (const [, paragraph] of file.matchAll(/<w:p>(.*?)<\/w:p>/g)) {
    const text = paragraph.replace(/<[^>]+>/g, '');
    if (paragraph.includes('"Heading')) name = /^\d\.\d+ (\S*)/.exec(text)?.[1] ?? '';
    else said.set(name, (said.get(name) ?? '') + text);
  }
  return said;
}

test('controllers set up from the sheets alone keep every green wave that is claimed', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const shipped = await sheetsOf(page);
  expect(shipped.flatMap(({ claims }) => claims).every(({ width }) => width > 6)).toBe(true);
  expect(shipped.flatMap(({ ended }) => ended())).not.toContain(true);
  expect(drive(shipped)).toEqual([]);
  // Most crossings are timed by another arterial, just as their own sheets have it: the report says no more than those.
  const report = await reported(page);
  for (const { name, elsewhere } of shipped) {
    const [, others = ''] = /((?:「[^」]*」)+)不按本干线的方案运行/.exec(report.get(name)!) ?? [];
    expect(others, name).toBe(
      elsewhere()
        .map((other) => `「${other.name}」`)
        .join(''),
    );
  }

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
    expect(sheets.flatMap(({ ended }) => ended())).toContain(true);
    expect(drive(sheets), `${name} ${speed}`).toEqual([]);
  }
});

test('a plan for the evening says in the morning which waves it ends, and so do the sheets', async ({
  open,
}) => {
  const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T10:00:00+08:00') });
  const { page } = await open({ work: null, seed: true, before });
  await seeded(page);
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    qv.onCommonCycleChange('100');
    qv.qvLineScheduleSet('start', '17:00');
    qv.qvLineScheduleSet('end', '19:00');
    qv.saveCurrentPlan();
  });
  const CROSSING = ['解放', '芳华', '云台'];
  const message = await page.locator('#toast').innerText();
  for (const road of CROSSING) expect(message).toContain(`「${road}大道」17:00–19:00（${road}红旗路口）`);

  const sheets = await sheetsOf(page);
  const without = (time: string) =>
    sheets.filter(({ ended }) => ended(time).includes(true)).map(({ name }) => name);
  expect(without('10:00')).toEqual([]);
  expect(without('18:00').sort()).toEqual(CROSSING.map((road) => `${road}大道`).sort());
  expect([drive(sheets, '10:00'), drive(sheets, '18:00')]).toEqual([[], []]);
  const stops = drive(sheets, '18:00', false).join();
  for (const road of CROSSING) expect(stops).toContain(`：${road}红旗路口`);

  // Its figures are those of the morning, when all waves run.
  const report = await reported(page);
  for (const { name } of sheets) {
    const road = CROSSING.find((road) => name.startsWith(road));
    const [, hours = ''] = /绿波中断的时段：(.*?)。/.exec(report.get(name)!) ?? [];
    expect(hours, name).toBe(road ? `17:00–19:00（${road}红旗路口）` : '');
  }

  const texts = async () => [await exported(page, '红旗大道'), await exported(page, '解放大道')];
  const morning = await texts();
  await page.clock.setSystemTime('2026-12-24T18:00:00+08:00');
  await page.clock.runFor(2000);
  expect(await texts()).toEqual(morning);
  // Its own wave, which the other plan ends, is told as well.
  await page.evaluate(() => qv.saveCurrentPlan());
  expect(await page.locator('#toast').innerText()).toContain(
    '绿波因此中断：「解放大道」17:00–19:00（解放红旗路口）',
  );

  // A sheet is taken from the form that saves the plan: it holds once that is done, also where the save takes a crossing.
  await page.evaluate(() => {
    qv.configShowDetail(qv.state.lines.find(({ name }) => name === '解放大道')!.id);
    qv.onCommonCycleChange('90');
    Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start: '17:00', end: '19:00' });
  });
  const early = await exported(page, '解放大道');
  await page.evaluate(() => qv.saveCurrentPlan());
  expect(early).toContain('（尚未下发）');
  expect(await exported(page, '解放大道')).toBe(early.replace('（尚未下发）', ''));
});

test('the sheets of an arterial with several plans set up the controllers for the whole day', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const plan = (cycle: number, start: string, end: string) =>
    page.evaluate(
      ([C, start, end]) => {
        qv.switchTab('config');
        qv.configShowDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
        qv.onCommonCycleChange(C);
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
      },
      [cycle, start, end] as const,
    );
  const form = page.locator('#savePlanModal');
  const question = page.locator('#savePlanReplaceModal');
  const confirm = async () => {
    await form.getByRole('button', { name: '确定并保存' }).click();
    const asked = await question.innerText();
    await question.getByRole('button', { name: '取消' }).click();
    return asked;
  };
  const openForm = () => page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
  await plan(95, '00:00', '23:59');
  await page.evaluate(() => qv.saveCurrentPlan());
  await page.getByRole('button', { name: '我知道了' }).click();
  await plan(80, '07:00', '09:00');
  const OTHER = '；00:00–07:00、09:00–24:00 按本干线周期 95s 的另一方案运行，按该方案的配时信息表设置。';
  expect(await exported(page, '红旗大道')).toContain(`07:00–09:00 · 每日（尚未下发）${OTHER}`);
  // The form offers the former name, under which the other sheet would be lost.
  const GOES_ON = '原方案在其余时段继续运行；如需其配时信息表，请改名保存。';
  await openForm();
  expect(await confirm()).toContain(GOES_ON);
  await form.getByLabel('方案名称').fill('红旗大道 · 方案99');
  await form.getByRole('button', { name: '确定并保存' }).click();
  expect(await exported(page, '红旗大道')).toContain(`07:00–09:00 · 每日${OTHER}`);
  await page.evaluate(() => qv.configShowDetail(qv.state.currentLineId!));
  await openForm();
  expect(await confirm()).not.toContain(GOES_ON);
  await form.getByRole('button', { name: '取消' }).click();

  // The evening has the morning's cycle, and other greens.
  await plan(80, '17:00', '19:00');
  await page.evaluate(() => {
    for (const { phases } of qv.qvCurLine().intersections) {
      phases[0].time += 4;
      phases[1].time -= 4;
    }
    qv.saveCurrentPlan();
  });

  // It runs all day already, and a save would give it what the other arterial has at its crossing in the same hours.
  const crossing = await exported(page, '解放大道');
  const ofOther = (hours: string, C: number) =>
    `随「红旗大道」运行，按其运行时段为 ${hours} 的配时信息表（C=${C}s）设置，绿波在此中断`;
  const peaks = ['07:00–09:00', '17:00–19:00'].map(
    (hours) => `<p>「解放红旗路口」${hours} ${ofOther(hours, 80)}。</p>`,
  );
  expect(crossing).toContain(
    `<p>「解放红旗路口」00:00–07:00、09:00–17:00、19:00–24:00 ${ofOther('00:00–23:59', 95)}，保存方案后随本干线运行。</p>${peaks.join('')}`,
  );
  const papers = await sheetsOf(page);
  for (const cycle of [80, 95]) {
    await page.evaluate(
      (cycle) =>
        qv.applyPlan(qv.state.savedPlans.findIndex((one) => one.schedule && one.cycleTime === cycle)),
      cycle,
    );
    papers.push((await sheetsOf(page)).find(({ name }) => name === '红旗大道')!);
    expect(await exported(page, '解放大道')).toBe(crossing);
  }

  const times = Array.from({ length: 48 }, (_, i) => {
    return `${String(i >> 1).padStart(2, '0')}:${i % 2 ? '30' : '00'}`;
  });
  /** The cycle of each junction, when that begins, and its phases. */
  const running = await page.evaluate((times) => {
    const all = qv.state.lines.flatMap(({ intersections }) => intersections);
    return times.map((time) => {
      const at = new Date(`2026-12-24T${time}`);
      const runs = all.map((it) => {
        const { C, base, offset, phases } = qv.qvRunsNow(qv.qvEntryOf(it)!, at);
        return [it.name, [C, (base + offset) % C, ...phases.list.map(({ time }) => time)]];
      });
      return Object.fromEntries(runs);
    });
  }, times);
  for (const [i, time] of times.entries()) {
    const set = [...setUp(papers, time)].map(([junction, { C, from, phases }]) => {
      return [junction, [C, from % C, ...phases.map((phase) => phase.time)]];
    });
    expect(Object.fromEntries(set), time).toEqual(running[i]);
    expect(drive(papers, time), time).toEqual([]);
  }

  // The plan for the evening leaves that for the morning its own hours, and the day its others.
  await plan(90, '17:00', '19:00');
  await openForm();
  expect(await confirm()).toContain(GOES_ON);
  await form.getByLabel('方案名称').fill('红旗大道 · 方案99');
  expect(await confirm()).toContain('原方案在其原有时段继续运行；如需');
});

test('the sheet tells what differs from junction to junction, whose hours these are, and where the wave ends', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const notes = async () =>
    [...(await exported(page, '红旗大道')).matchAll(/<p>(.*?)<\/p>/g)].map(([, note]) => note);
  const [clock, clearance, , , hours, ...more] = await notes();
  expect(clock).toMatch(/^时钟基准：相位差从每天 00:00:00 后第 \d+ s 起算，每 \d+ s 一次；/);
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
  const [, differing, , , issued, end] = await notes();
  expect(differing).toBe('相位时间包含黄灯 3 s、全红 2 s；「梧桐红旗路口」黄灯 4 s、全红 3 s。');
  expect(issued).toBe('运行时段：07:00–09:00 · 每日。');
  expect(end).toBe('「春晓红旗路口」按自身配时运行，不按本表设置，绿波在此中断。');

  // In its hours, crossings run with it as it is now; the sheet of the other arterial says so at any time of day.
  await page.evaluate(() => {
    qv.openLineDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    qv.ldSetSpeed('up', '52');
    qv.applyLineDetail();
  });
  expect(await exported(page, '芳华大道')).toContain(
    '「芳华红旗路口」07:00–09:00 随「红旗大道」运行，按其运行时段为 07:00–09:00 的配时信息表（C=85s）设置，上行绿波在此中断。',
  );

  // Controllers count what lies after midnight to the new day.
  await page.evaluate(() => {
    qv.selectLine(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    for (const [field, entered] of [
      ['start', '22:00'],
      ['end', '02:00'],
      ['mode', 'workday'],
    ] as const)
      qv.qvLineScheduleSet(field, entered);
  });
  const [, , , , late, ...days] = await notes();
  expect(late).toBe(
    '运行时段：22:00–02:00 · 工作日（尚未下发）；07:00–09:00 也按本表运行；零点后的时段按当天日期判断。',
  );
  expect(days.at(-1)).toBe('工作日为周一至周五，节假日为周六和周日，法定假日和调休不另作区分。');

  // The plan for the whole day leaves the morning to the one that has been issued for that.
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    qv.onCommonCycleChange('100');
    for (const [field, entered] of [
      ['start', '00:00'],
      ['end', '23:59'],
      ['mode', 'daily'],
    ] as const)
      qv.qvLineScheduleSet(field, entered);
    qv.saveCurrentPlan();
  });
  expect((await notes())[4]).toBe(
    '运行时段：00:00–23:59 · 每日；07:00–09:00 按本干线周期 85s 的另一方案运行，只能按此前导出的配时信息表设置（方案记录中没有该方案）。',
  );
});

test('sheets and Word report name the other plans of an arterial, and the junctions that lack one', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  /** Saves a plan; tells the message. */
  const plan = async (name: string, cycle: string, speed: string, hours: object) => {
    await page.evaluate(
      ([name, cycle, speed, hours]) => {
        for (const mask of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(mask.id);
        qv.switchTab('config');
        qv.configShowDetail(qv.state.lines.find((line) => line.name === name)!.id);
        qv.ldSetSpeed('up', speed);
        qv.onCommonCycleChange(cycle);
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), hours);
        qv.saveCurrentPlan();
      },
      [name, cycle, speed, hours] as const,
    );
    return page.locator('#toast').innerText();
  };
  const others = async (name: string) => /运行时段：[^；。]*；(.*?)。/.exec(await exported(page, name))?.[1];
  const by = (which: string) => `按本干线${which}的另一方案运行，按该方案的配时信息表设置`;

  // A cycle doesn't tell which of two sheets is meant.
  await plan('红旗大道', '90', '40', { start: '07:00', end: '09:00' });
  await plan('红旗大道', '85', '52', { start: '17:00', end: '19:00' });
  await plan('红旗大道', '85', '40', { start: '00:00', end: '24:00' });
  const peaks = `07:00–09:00 ${by('周期 90s ')}；17:00–19:00 ${by('周期 85s ')}`;
  expect(await others('红旗大道')).toBe(peaks);
  expect((await reported(page)).get('红旗大道')).toContain(`形成绿波带。${peaks}。`);
  await page.evaluate(() =>
    qv.applyPlan(qv.state.savedPlans.findLastIndex(({ cycleTime }) => cycleTime === 90)),
  );
  expect(await others('红旗大道')).toBe(
    `00:00–07:00、09:00–17:00、19:00–24:00 ${by(' 00:00–24:00（周期 85s）')}；17:00–19:00 ${by(' 17:00–19:00（周期 85s）')}`,
  );

  // A junction joins that has been away while the plans were made.
  const NAME = '解放光明路口';
  const edit = (change: 'leaves' | 'joins', name = NAME, of = '解放大道') =>
    page.evaluate(
      ([change, name, of]) => {
        qv.openLineDetail(qv.state.lines.find((line) => line.name === of)!.id);
        if (change === 'joins') qv.archivePickApply(qv.spotLedgerFind(name)!.id, false, true);
        else qv.ldDelIt(qv.qvCurLine().intersections.findIndex((it) => it.name === name));
        if (change === 'joins') qv.closeLineDetail(true);
        else qv.applyLineDetail();
      },
      [change, name, of] as const,
    );
  const ALL_DAY = { start: '00:00', end: '24:00' };
  await edit('leaves');
  await plan('解放大道', '90', '40', { ...ALL_DAY, mode: 'holiday' });
  await plan('解放大道', '80', '40', { ...ALL_DAY, mode: 'workday' });
  await edit('joins');
  const without = `节假日 00:00–24:00 ${by('周期 90s ')}，「${NAME}」除外`;
  expect(await others('解放大道')).toBe(without);
  expect(await plan('解放大道', '80', '40', {})).toContain(
    `本干线 节假日 00:00–24:00（周期 90s）方案不含「${NAME}」`,
  );
  expect(await others('解放大道')).toBe(without);
  const lacking = await page.evaluate(() => {
    const { intersections } = qv.state.lines.find(({ name }) => name === '解放大道')!;
    const saturday = new Date('2026-12-26T10:00');
    return intersections.filter((it) => qv.qvRunsNow(qv.qvEntryOf(it)!, saturday).C !== 90);
  });
  expect(lacking.map(({ name }) => name)).toEqual([NAME]);

  // Once it has both, it gets them back whenever it returns.
  await plan('解放大道', '90', '40', { mode: 'holiday' });
  await edit('leaves');
  await edit('joins');
  expect(await others('解放大道')).toBe(`工作日 00:00–24:00 ${by('周期 80s ')}`);
  expect(await plan('解放大道', '90', '40', {})).not.toContain('不含');
  expect(await others('解放大道')).toBe(`工作日 00:00–24:00 ${by('周期 80s ')}`);

  // Until the save, a crossing that joins runs each plan of the other arterial in its hours; the peaks stay there afterwards.
  const END = ['芳华红旗路口', '芳华大道'] as const;
  await plan(END[1], '85', '40', ALL_DAY);
  await edit('leaves', ...END);
  await edit('joins', ...END);
  const told = (await exported(page, END[1])).matchAll(
    /「芳华红旗路口」(\S+) 随「红旗大道」运行，按其运行时段为 (\S+) 的配时信息表（C=(\d+)s）设置，.{0,2}绿波在此中断(.*?)。/g,
  );
  expect([...told].map(([, ...words]) => words)).toEqual([
    ['00:00–07:00、09:00–17:00、19:00–24:00', '00:00–24:00', '85', '，再次保存本方案后才改随本干线运行'],
    ['07:00–09:00', '07:00–09:00', '90', ''],
    ['17:00–19:00', '17:00–19:00', '85', ''],
  ]);

  // One that lacks a plan which times it as this one does is still set up from this sheet in the other hours.
  const LACKING = '东门创新路口';
  await plan('创新大道', '85', '40', { start: '07:00', end: '09:00' });
  await plan('创新大道', '85', '40', { start: '17:00', end: '19:00' });
  await page.evaluate((name) => {
    globalThis.confirm = () => true;
    qv.openSpotFromLedger(qv.spotLedgerFind(name)!.id);
    qv.spotSchemeDelete(
      qv.spotEnsure().schemes.find((s) => s.source === 'arterial' && s.start === '07:00')!.id!,
    );
  }, LACKING);
  const sheet = await exported(page, '创新大道');
  expect(sheet).toContain(`07:00–09:00 也按本表运行，「${LACKING}」除外`);
  expect(sheet).toContain(`<p>「${LACKING}」07:00–09:00 按自身配时运行`);
});
