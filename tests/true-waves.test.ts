/** What is claimed of a green wave is what drivers meet: cars drive through the lamps that the program itself shows. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { atRest, expect, seeded, test } from './support.ts';

/**
 * A type for a global of the page. It doesn't exist in the test process, so code that uses it has
 * to run inside `page.evaluate`, and values from this file reach that code as arguments.
 */
declare const qv: Registry;

const CARS = 40;

/** For each arterial and direction: whether a wave is claimed, and how many cars in the middle of its band met red. */
const drive = (page: Page) =>
  page.evaluate((cars) => {
    const now = qv.qvClockSec();
    type Lamps = NonNullable<ReturnType<typeof qv.qvLiveCtxNow>>;
    // In green the lamps of the running phase decide, in other segments those in `staying`. A car
    // that arrives during a change of phase therefore meets red unless its lamp stays on. A
    // missing approach counts as red, too.
    const mayGo = (lamps: Lamps, approach: ReturnType<typeof qv.qvLiveApproachOf>, time: number): boolean => {
      const { phase, seg, staying } = qv.qvLiveState(lamps, time as typeof now)!;
      return !!approach && !!(seg === 'green' ? phase.lamps : staying)?.[approach]?.str;
    };
    type Place = { lat: number; lng: number };
    /** The side on which the map has another place. */
    const sideOf = (it: Place, other: Place) => {
      const north = other.lat - it.lat;
      // A degree of longitude is shorter than one of latitude, at 31° north by a factor of about
      // 0.86, so it is scaled before the two are compared.
      const east = (other.lng - it.lng) * Math.cos((it.lat * Math.PI) / 180);
      if (Math.abs(north) > Math.abs(east)) return north > 0 ? 'N' : 'S';
      return east > 0 ? 'E' : 'W';
    };
    const ACROSS = { N: 'S', S: 'N', E: 'W', W: 'E' } as const;
    return qv.state.lines.flatMap((line) => {
      const { intersections: its, name } = line;
      const { C, bandUp, bandDown } = qv.qvLineSolution(line)!;
      const claim = qv.qvWaveNow(line);
      const lamps = its.map((it) => qv.qvLiveCtxNow(it, line));
      return (
        [
          ['up', bandUp],
          ['down', bandDown],
        ] as const
      ).flatMap(([dir, band]) => {
        // A direction without a usable band gives no entry, so callers see it neither as claimed
        // nor as withdrawn.
        if (!band?.ok) return [];
        // The middle of the band at the first junction, moved to clock time by the base: a start
        // of 10 and a width of 20 give 20 plus the base.
        const first = band.segs[0].start + band.width / 2 + qv.qvCoordBase(line);
        const order = its.map((_, i) => (dir === 'up' ? i : its.length - 1 - i));
        let stopped = 0;
        // Cars leave whole cycles apart, so they share one place in the band. With C = 85 and now
        // = 1000, Math.ceil gives 12, and car 0 leaves 17 cycles, 1445 s, after `first`, car 1 at
        // 1530 s.
        for (let car = 0; car < cars; car++) {
          // Lamps that still glide to a new offset have arrived by then.
          let time = first + (Math.ceil(now / C) + 5 + car) * C;
          // `time` runs on from one junction to the next inside this callback, so the junctions
          // must be visited in driving order.
          const isRed = order.map((i, n) => {
            // The distance is stored with the junction that ends the stretch, the speed is that of
            // the junction just left. Dividing by 3.6 turns km/h into m/s: 500 m at 50 km/h add 36
            // s.
            if (n && dir === 'up') time += its[i].distance / (its[i - 1].outSpeed / 3.6);
            // Downwards the junction just left, `i + 1`, holds both the distance of the stretch
            // and the speed.
            if (n && dir === 'down') time += its[i + 1].distance / (its[i + 1].inSpeed / 3.6);
            // A car comes from the side where the previous junction lies. The first has none, so
            // the side opposite the next one is taken: if that lies to the east, the car comes
            // from W.
            const from = n ? sideOf(its[i], its[order[n - 1]]) : ACROSS[sideOf(its[i], its[order[1]])];
            return !mayGo(lamps[i]!, from, time);
          });
          // Counts cars, not stops: one that meets red at three junctions adds one.
          if (isRed.includes(true)) stopped++;
        }
        return [{ wave: `${name} ${dir}`, claimed: claim[dir], stopped, text: claim.text }];
      });
    });
  }, CARS);

/** What cars meet on average that leave the first junction of an arterial within an hour, up. */
const driveHour = (page: Page, name: string) =>
  page.evaluate((name) => {
    const line = qv.state.lines.find((one) => one.name === name)!;
    const its = line.intersections;
    const lamps = its.map((it) => qv.qvLiveCtxNow(it, line)!);
    const approach = qv.qvLiveApproachOf(qv.DIR_OPPOSITE[line.upDir]);
    // Unlike its namesake in `drive`, this doesn't look at `seg`: the lamps of a phase count for
    // as long as the phase runs.
    const mayGo = (i: number, time: number) =>
      !!approach &&
      !!qv.qvLiveState(lamps[i], time as ReturnType<typeof qv.qvClockSec>)!.phase.lamps[approach]?.str;
    // Lamps that still glide to a new offset have arrived by then.
    const start = qv.qvClockSec() + 1000;
    const sum = { cars: 0, stops: 0, wait: 0 };
    for (let departure = start; departure < start + 3600; departure++) {
      // Whoever can't leave at once isn't counted as a car, so waiting at the first junction
      // enters neither average.
      if (!mayGo(0, departure)) continue;
      sum.cars++;
      let time: number = departure;
      for (let i = 1; i < its.length; i++) {
        time += its[i].distance / (its[i - 1].outSpeed / 3.6);
        const arrival = time;
        // Goes on in steps of 0.25 s, so a measured wait can be up to one step too long. It ends
        // only at a junction that gives this approach green at some time. The wait stays in `time`
        // and delays the next arrival.
        while (!mayGo(i, time)) time += 0.25;
        sum.wait += time - arrival;
        // A wait of a single step adds to the sum but is no stop.
        if (time - arrival > 0.5) sum.stops++;
      }
    }
    const report = qv.qvLineReportData(line);
    if (report.error !== undefined) throw new Error(report.error);
    return {
      driven: [sum.stops / sum.cars, sum.wait / sum.cars],
      told: [report.stopsO.up, report.waitO.up],
    };
  }, name);

/** Saves an arterial for these hours. */
const issue = (page: Page, name: string, start: string, end: string) =>
  page.evaluate(
    ([name, start, end]) => {
      const line = qv.state.lines.find((one) => one.name === name)!;
      // `applyLineDetail` isn't told which arterial is meant, so the editor has to be opened for
      // this one first.
      qv.openLineDetail(line.id);
      line.schedule = { ...qv.qvLineSchedule(line), start, end };
      qv.applyLineDetail();
      qv.qvCloseModal('qvSchemeReplacedModal');
    },
    [name, start, end],
  );

test('every claim of a green wave is kept by the lamps, or withdrawn', { timeout: 120_000 }, async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const check = async () => {
    const waves = await drive(page);
    // This works both ways: a claimed wave fails if one of the forty cars meets red, and a
    // withdrawn one fails if none does. The name stands on both sides so that a failure tells
    // which wave it was.
    for (const { wave, claimed, stopped } of waves)
      expect({ wave, claimed, isMet: stopped === 0 }).toEqual({ wave, claimed, isMet: claimed });
    return waves.filter(({ claimed }) => !claimed);
  };
  // Besides reading the text, this leaves the arterial open in the config tab. Later steps rely on
  // it: `onCommonCycleChange` and `optimizeNow` take no arterial and are called right after the
  // summary of the one they are meant for.
  const summary = (name: string) =>
    page.evaluate((name) => {
      qv.switchTab('config');
      qv.configShowDetail(qv.state.lines.find((line) => line.name === name)!.id);
      return document.getElementById('cfgSolSummary')!.textContent;
    }, name);

  expect(await check()).toEqual([]);
  expect(await summary('红旗大道')).toContain('双向全长贯通');

  // A band of 13.6 s that no longer counts as through still passes.
  expect(await summary('解放大道')).toContain('双向全长贯通');
  await page.evaluate(() => qv.onMinBandChange('15'));
  await expect.poll(() => summary('解放大道')).toContain('仅下行全长贯通');
  // The minimum changes what counts as through, not the lamps, so no wave may be reported as
  // broken.
  expect(await page.evaluate(() => qv.state.lines.map((line) => qv.qvWaveNow(line).text).join(''))).toBe('');
  await page.evaluate(() => qv.onMinBandChange('5'));

  // Nothing is saved, but the crossings run with the arterial that was optimised last.
  await summary('解放大道');
  // Waves that cross need one cycle. With 100 s here and 85 s on 红旗大道, the crossing's green shifts
  // by 15 s against the other junctions from one cycle to the next, so some cars must meet red
  // there.
  await page.evaluate(() => {
    qv.onCommonCycleChange('100');
    qv.optimizeNow();
  });
  await expect.poll(() => page.locator('#toast').innerText()).toMatch(/解放红旗路口.*不再随「红旗大道」/);
  // Those that ran with it already end the waves of the lines that cross there.
  await expect
    .poll(() => page.locator('#toast').innerText())
    .toMatch(/已生成方案.*绿波因此中断：.*「创新大道」（解放创新路口）/);
  const lost = await check();
  expect(lost.map(({ wave }) => wave)).toContain('红旗大道 up');
  expect(lost[0].text).toMatch(/解放红旗路口.*「解放大道」.*100s.*85s/);
  const shown = await summary('红旗大道');
  expect(shown).toContain(lost[0].text);
  expect(shown).not.toContain('双向全长贯通');

  // The report must describe the lamps as they run now, with the broken wave: less than 0.2 stops
  // and 4 s of waiting per car away from what was driven.
  const { driven, told } = await driveHour(page, '红旗大道');
  expect(Math.abs(told[0] - driven[0])).toBeLessThan(0.2);
  expect(Math.abs(told[1] - driven[1])).toBeLessThan(4);

  // Both sides of a comparison meet these lamps: against itself, no plan gets better or worse.
  const { changes, before, after } = await page.evaluate(() => {
    const { id } = qv.qvHistSave('manual', '', true)!;
    qv.qvOpenBeforeAfter(id);
    const texts = (selector: string) =>
      [...document.querySelectorAll(`#qvBeforeAfterModal ${selector}`)].map((el) => el.textContent);
    const told = { changes: texts('.change-tiles em'), before: texts('td.before'), after: texts('td.after') };
    qv.qvCloseModal('qvBeforeAfterModal');
    return told;
  });
  // The fixed lengths keep the comparisons from passing on empty lists, as they would if a
  // selector matched nothing.
  expect(before).toHaveLength(27);
  expect(after).toEqual(before);
  expect(changes).toHaveLength(8);
  // Both permitted texts are put into the left set as well, so it equals the right one exactly
  // when no other text occurs, even if one of the two is absent. A tile with any other text would
  // add a third member.
  expect(new Set([...changes, '', '持平'])).toEqual(new Set(['', '持平']));

  // The direction that is chosen for the next search grades nobody's wave.
  const [chosen, two] = await page.evaluate(() => {
    const grades = () => qv.monitorLinePlans().map((plan) => [plan.name, qv.qvBandGrade(plan).text]);
    const two = grades();
    qv.state.direction = 'outbound';
    const chosen = grades();
    // The direction is state of the page that later steps share, so it is put back.
    qv.state.direction = 'two-way';
    return [chosen, two];
  });
  expect(chosen).toEqual(two);

  /** What 交通评价 says of a wave on each section, up and down, and on the map. */
  const sections = async () => {
    await page.evaluate(() => qv.switchTab('evaluation'));
    // Two cells of each row match, and they come in document order. Even places are therefore up
    // and odd ones down: 0 and 1 belong to the first section, 2 and 3 to the second.
    const cells = '#evalBandGrade tbody td:is(:nth-child(5), :nth-child(8))';
    const ends = (await page.locator(cells).allInnerTexts()).map((text) => text.includes('中断'));
    const labels = (await page.locator('#evalMap .band-label').allTextContents()).join('');
    return { up: ends.filter((_, k) => k % 2 === 0), down: ends.filter((_, k) => k % 2), labels };
  };
  const withdrawn = await sections();
  // The crossing is the fourth of nine junctions.
  const around = [false, false, true, true, false, false, false, false];
  // Nine junctions have eight sections. The fourth junction ends the third section and begins the
  // fourth, so the places 2 and 3 are true in both directions.
  expect([withdrawn.up, withdrawn.down]).toEqual([around, around]);
  expect(withdrawn.labels.match(/中断/g)).toHaveLength(4);

  // Optimised anew in the old cycle, it gives the others their waves back.
  await summary('解放大道');
  await page.evaluate(() => {
    qv.onCommonCycleChange('85');
    qv.optimizeNow();
  });
  expect((await check()).map(({ wave }) => wave)).not.toContain('红旗大道 up');
  await summary('红旗大道');
  expect(Object.values(await sections()).join()).not.toMatch(/true|中断/);

  // A junction that runs alone ends the waves of its arterial.
  await page.evaluate(() => {
    const [line] = qv.state.lines;
    qv.openIntersectionSpot(line.id, 1);
    qv.spotFollowLine(false);
  });
  expect((await check()).map(({ wave }) => wave)).toContain('红旗大道 up');
  await expect
    .poll(() => page.locator('#toast').innerText())
    .toContain('绿波因此中断：「红旗大道」（春晓红旗路口）');
});

test('an end of an arterial that is taken out and comes back leads its wave on', {
  timeout: 120_000,
}, async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // A fingerprint of the route: direction, order, and distances in units of 20 m. The rounding can
  // absorb small differences of a recomputed distance: 950 and 955 both give 48.
  const street = () =>
    page.evaluate(() => {
      const { intersections, upDir } = qv.state.lines.find(({ name }) => name === '红旗大道')!;
      return [upDir, ...intersections.map(({ name, distance }) => `${name} ${Math.round(distance / 20)}`)];
    });
  // Stricter than the check in the first test: a withdrawn wave fails here even when cars do meet
  // red.
  const checkWaves = async () => {
    for (const { wave, claimed, stopped } of await drive(page))
      if (wave.startsWith('红旗大道'))
        expect({ wave, claimed, stopped }).toEqual({ wave, claimed: true, stopped: 0 });
  };
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.selectLine(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
  });
  const before = await street();
  const save = async () => {
    await button('保存并关闭').click();
    await page.evaluate(() => qv.qvCloseModal('qvSchemeReplacedModal'));
  };

  // Four rounds: each end is taken out and put back, first from the archive, then as a waypoint on
  // the map. A round has to restore the street, because the next one starts from it.
  for (const isWaypoint of [false, true])
    for (const end of [0, -1]) {
      const { name, lat, lng, next } = await page.evaluate((end) => {
        qv.switchTab('config');
        qv.openLineDetail();
        const its = qv.qvCurLine().intersections;
        const taken = { ...its.at(end)!, next: its[1].name };
        // For 0 the `&&` yields 0, for -1 the last index: 8 with nine junctions.
        qv.ldDelIt(end && its.length - 1);
        return taken;
      }, end);
      if (isWaypoint) {
        // The waypoint is added outside the editor, so the removal is saved first. The pick from
        // the archive happens in the open editor, and both changes are saved together afterwards.
        await save();
        await page.evaluate((at) => qv.qvAskAddPoint(at, 'waypoint'), { lat, lng });
        await button('确认添加途径点').click();
      } else {
        await button('从路口档案选取').click();
        await page.locator('.pick-rows button').filter({ hasText: name }).click();
      }
      const where = end ? '' : `，位于「${next}」之前`;
      expect(await page.locator('#toastMsg').textContent()).toContain(where);
      if (!isWaypoint) await save();
      await page.evaluate(() => qv.optimizeNow());
      expect(await street()).toEqual(before);
      await checkWaves();
    }
  await page.reload();
  await seeded(page);
  expect(await street()).toEqual(before);
  await checkWaves();

  // Put at the end, the first junction turns the route back, and no wave is claimed.
  const claim = await page.evaluate(() => {
    qv.switchTab('config');
    const line = qv.state.lines.find(({ name }) => name === '红旗大道')!;
    qv.selectLine(line.id);
    const { name } = line.intersections[0];
    qv.openLineDetail();
    qv.ldDelIt(0);
    qv.archivePickApply(qv.spotLedgerFind(name)!.id, false);
    qv.applyLineDetail();
    qv.optimizeNow();
    const { up, down, text } = qv.qvWaveNow(line);
    qv.switchTab('config');
    qv.configShowDetail(line.id);
    return [up, down, text];
  });
  expect(claim).toEqual([false, false, expect.stringMatching(/^路线在「.+」折返，请检查路口顺序$/)]);
  await expect.poll(() => page.locator('#cfgSolSummary').textContent()).toContain('无法贯通');
});

test('no wave leads along a road that a junction lacks, and a T may end an arterial', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const claims = await page.evaluate(() => {
    const line = qv.state.lines.find(({ name }) => name === '红旗大道')!;
    /** What is said of the arterial, which runs east, with a junction that has these roads alone. */
    const drawn = (at: number, roads: string, lanes: { t: 'lr'; q: number }[] = []): string => {
      const plan = qv.qvEntryOf(line.intersections.at(at)!)!.plan!;
      // Type and roads are remembered and put back after the question, so that no drawing affects
      // the next one.
      const { type, carms } = plan;
      // Letters become bearings: NSW gives 0, 180 and 270. For a ready-made type such as T_west
      // the result goes unused.
      const angles = [...roads].map((road) => 'NESW'.indexOf(road) * 90);
      const own = angles.map((ang) => ({ name: '', ang, lanes }));
      Object.assign(plan, roads.startsWith('T_') ? { type: roads } : { type: 'custom', carms: own });
      const { up, down, text } = qv.qvWaveNow(line, new Date());
      Object.assign(plan, { type, carms });
      return up && down && !text ? 'holds' : text;
    };
    // From the first junction the arterial goes on to the east, from the last one back to the
    // west. These two drawings lack just that road.
    const [first, last] = [drawn(0, 'T_west'), drawn(-1, 'T_east')];
    const ends = [drawn(0, 'T_east'), drawn(-1, 'T_west'), drawn(3, 'T_north')];
    const { solution } = line;
    const twoWay = drawn(3, 'NSW');
    // With no width downwards, no wave comes from the east, the side that NSW leaves out. The
    // drawing that fails for two directions must hold now, until its lanes are all of type `lr`.
    line.solution = { ...solution!, wDn: 0 };
    const turning = drawn(3, 'NSW', [{ t: 'lr', q: 200 }]);
    return { first, last, ends, twoWay, oneWay: drawn(3, 'NSW'), turning };
  });
  const lacks = (name: string) => `「${name}」没有通往相邻路口的道路`;
  expect(claims).toEqual({
    first: lacks('芳华红旗路口'),
    last: lacks('源深红旗路口'),
    ends: ['holds', 'holds', 'holds'],
    twoWay: lacks('解放红旗路口'),
    oneWay: 'holds',
    turning: lacks('解放红旗路口'),
  });
});

test('whoever moves a crossing reads which waves end by it, in each direction', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const held = () =>
    page.evaluate(() =>
      qv.state.lines.flatMap((line) => {
        const { up, down } = qv.qvWaveNow(line);
        return [up ? `${line.name} up` : [], down ? `${line.name} down` : []].flat();
      }),
    );
  await page.evaluate(() => qv.switchTab('spot'));
  const untold: string[] = [];
  let ended = 0;
  for (let step = 0; step < 14; step++) {
    const before = await held();
    await page.evaluate((step) => {
      const all = qv.state.lines.flatMap((line) => line.intersections.map((it) => ({ line, it })));
      // Keeps an entry whose name has occurred earlier in the list, as happens where arterials
      // share a junction. The arterial taken is thus not the first one that has it.
      const crossings = all.filter(({ it }, i) => all.findIndex((other) => other.it.name === it.name) < i);
      const { line, it } = crossings[(step * 3) % crossings.length];
      const to = { lat: it.lat + 0.0003 * (step % 3), lng: it.lng + 0.0004 * ((step % 2) - 0.5) };
      // Empties the message, so that the one of the previous step can't be taken for this one's.
      qv.showToast('');
      qv.qvAskMovePoint(line.intersections.indexOf(it), it, to, null, line);
      qv.qvMovePointConfirm();
    }, step);
    const told = await atRest(() => page.locator('#toastMsg').textContent());
    const now = await held();
    const lost = before.filter((wave) => !now.includes(wave));
    ended += lost.length;
    // The arterial's name must come after the words that announce a broken wave. Without a message
    // or these words the optional chain gives undefined, and the wave counts as untold.
    untold.push(...lost.filter((wave) => !told?.split('绿波因此中断')[1]?.includes(wave.split(' ')[0])));
  }
  // The second value makes sure that some wave did end; without it the test could pass for want of
  // a case.
  expect([untold, ended > 0]).toEqual([[], true]);
});

test('title, diagram, list and bar of 绿波监控 follow one choice, and the older plan that runs is the current one', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const shows = async (name: string) => {
    await expect.poll(() => page.locator('#solmonTsdpTitle').innerText()).toBe(`实时时距图 · ${name}`);
    await expect.poll(() => page.locator('#diagram').textContent()).toContain(`绿波时距图 · ${name}`);
    await expect.poll(() => page.locator('#resultsBar .rb-name').textContent()).toBe(name);
    await expect.poll(() => page.locator('#solmonList .on').first().innerText()).toContain(name);
  };
  const idOf = (name: string) =>
    page.evaluate((wanted) => qv.state.lines.find((line) => line.name === wanted)!.id, name);
  const inList = (name: string) => page.locator('#solmonList').getByText(name, { exact: true }).click();

  await page.evaluate(() => qv.switchTab('solution'));
  await inList('解放大道');
  await page.getByText('优化后路口清单').click();
  await expect.poll(() => page.locator('#qvQvList').innerText()).toContain('解放光明路口');
  await inList('创新大道');
  await expect.poll(() => page.locator('#qvQvList').innerText()).toContain('中山创新路口');
  await page.evaluate(() => qv.solmonOpenTsdp());
  await shows('创新大道');
  await inList('朝阳大道');
  await shows('朝阳大道');
  await page.evaluate(
    (id) => {
      qv.switchTab('config');
      qv.selectLine(id);
      qv.switchTab('solution');
    },
    await idOf('芳华大道'),
  );
  await shows('芳华大道');

  const current = await page.evaluate(
    (id) => {
      const own = qv.state.savedPlans.findIndex((plan) => plan.lineId === id && plan.cycleTime === 80);
      qv.applyPlan(own);
      return [own, qv.solmonGroupPlans().get(id)!.current.idx];
    },
    await idOf('芳华大道'),
  );
  expect(current[1]).toBe(current[0]);
  // The third plan of this arterial has the timing of the first.
  const loaded = await page.evaluate(
    (id) => {
      // Two plans of this arterial have equal timing, so comparing timings alone couldn't tell
      // which of them was applied.
      const own = qv.state.savedPlans.findIndex((plan) => plan.lineId === id);
      qv.applyPlan(own);
      const isCurrent = () => qv.solmonGroupPlans().get(id)!.current.idx === own;
      const found = [isCurrent()];
      // Another spacing gives it other offsets, and no other plan.
      const line = qv.lineById(id)!;
      const it = line.intersections[1];
      qv.qvJunctionMoved(it, line, it.lat + 0.0015, it.lng + 0.0015);
      qv.qvSettleLines();
      found.push(isCurrent());
      qv.openLineDetail(id);
      qv.ldDelIt(2);
      qv.applyLineDetail();
      qv.qvSettleLines();
      found.push(isCurrent());
      // Nor does a green that he changes there.
      qv.openLineDetail(id);
      qv.ldSetPhaseMode(1, 'custom');
      qv.ldPhaseTime(1, 0, String(line.intersections[1].phases[0].time + 6));
      qv.applyLineDetail();
      return [...found, isCurrent()];
    },
    await idOf('红旗大道'),
  );
  expect(loaded).toEqual([true, true, true, true]);
});

test('a crossing runs with the arterial whose hours it is, and a wave that rests says so', async ({
  open,
}) => {
  const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T10:25:00+08:00') });
  const { page } = await open({ work: null, seed: true, before });
  await seeded(page);
  // 创新大道 has issued nothing: it runs all day.
  await issue(page, '红旗大道', '00:00', '23:59');
  await issue(page, '云台大道', '17:00', '19:00');
  // Asks about a given moment without moving the page's clock. The result has the arterials that
  // time the two crossings, then for each wave its reason and rest notice in one text, empty when
  // there is neither.
  const runs = (time: string) =>
    page.evaluate((moment) => {
      const at = new Date(moment);
      const crossing = qv.state.spotLedger.find(({ name }) => name === '云台红旗路口')!;
      const waves = ['红旗大道', '云台大道'].map((name) =>
        qv.qvWaveNow(qv.state.lines.find((line) => line.name === name)!, at),
      );
      const other = qv.state.spotLedger.find(({ name }) => name === '云台创新路口')!;
      const lines = [crossing, other].map((entry) => qv.qvRunsNow(entry, at).place?.line.name);
      return [...lines, ...waves.map(({ text, rests }) => text + rests)];
    }, time);
  const rests = '本干线 17:00 起按绿波运行，现在各路口按各自方案运行';
  expect(await runs('2026-12-24T10:25:00+08:00')).toEqual(['红旗大道', '创新大道', '', rests]);
  // At 17:30 two arterials have hours that cover each crossing, and the one with the shorter hours
  // gets it. Neither wave breaks by that.
  expect(await runs('2026-12-24T17:30:00+08:00')).toEqual(['云台大道', '云台大道', '', '']);
  // The other arterial was the last to send its timing there.
  const listed = async () => {
    await page.evaluate(() => {
      qv.switchTab('evaluation');
      qv.evalSwitchSub('spot');
    });
    await page.clock.runFor(1000);
    return page.locator('#evalLedgerList li:has-text("云台红旗路口")').innerText();
  };
  const ofOther = await listed();
  expect(ofOther).toContain('来自干线云台大道');
  expect(ofOther).toContain('生效：干线绿波「红旗大道」 85s');
  expect(ofOther).not.toContain('绿波覆盖于');

  await page.evaluate(() => {
    qv.switchTab('solution');
    qv.solmonSelectLine(qv.state.lines.find(({ name }) => name === '云台大道')!.id);
  });
  await page.clock.runFor(2000);
  const panel = page.locator('#qvSolSimLive');
  expect(await panel.innerText()).toContain(`按方案演示`);
  expect(await panel.innerText()).toContain(rests);
  await page.evaluate(() => qv.solmonOpenTsdp());
  expect(await page.locator('#solmonTsdpMode').textContent()).toBe('按方案演示');

  // In another cycle it ends the wave of the line that it crosses, for as long as it runs.
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.onCommonCycleChange('100');
    qv.optimizeNow();
    qv.switchTab('monitor');
  });
  const grade = () =>
    page.evaluate(() => {
      const label = [...document.querySelectorAll('#monitorMap .mon-label .tag')];
      return label.find((el) => el.textContent === '红旗大道')!.className;
    });
  await page.clock.runFor(2000);
  // At 10:25 the other cycle does no harm yet: the arterial that has it rests until 17:00.
  expect(await grade()).toMatch(/grade-(excellent|good|fair)/);
  // Two seconds before the hours begin. Running on for four crosses 17:00 with the page open, so
  // the map has to pick up the change without a reload.
  await page.clock.setSystemTime('2026-12-24T16:59:58+08:00');
  await page.clock.runFor(4000);
  expect(await grade()).toContain('grade-bad');
  expect(await listed()).toMatch(/生效：干线绿波 100s.*绿波覆盖于/s);
  await page.evaluate(() => qv.switchTab('monitor'));
  await page.clock.setSystemTime('2026-12-24T18:59:58+08:00');
  await page.clock.runFor(4000);
  expect(await grade()).not.toContain('grade-bad');

  // Without a second junction it has nothing to time the crossing with.
  await page.evaluate(() => {
    const line = qv.state.lines.find(({ name }) => name === '云台大道')!;
    qv.openLineDetail(line.id);
    // Deletes from the front until the crossing is first, and then the one behind it: a, crossing,
    // b becomes crossing, b and at last the crossing alone.
    while (line.intersections.length > 1) qv.ldDelIt(line.intersections[0].name === '云台红旗路口' ? 1 : 0);
    qv.closeLineDetail(true);
  });
  expect((await runs('2026-12-24T17:30:00+08:00'))[0]).toBe('红旗大道');
});

test('what an arterial has issued for the morning runs as it did when it is timed anew for the evening', async ({
  open,
}) => {
  const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T08:15:00+08:00') });
  const { page } = await open({ work: null, seed: true, before });
  await seeded(page);
  await issue(page, '红旗大道', '07:00', '09:00');
  // Takes the offset of the plan and the one shown, so that lamps which begin to glide are noticed
  // even if the plan stays equal.
  const lamps = () =>
    page.evaluate(() => {
      const its = qv.state.lines.find(({ name }) => name === '红旗大道')!.intersections;
      return its.map((it) => {
        const context = qv.qvLiveCtxNow(it)!;
        const { C, offset, phases } = context;
        const timed = phases.map(({ key, time, coord }) => [key, time, coord]);
        return [it.name, C, offset, qv.qvLiveShownOffset(context, offset), timed];
      });
    });
  const morning = await lamps();
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    qv.onCommonCycleChange('100');
  });
  // It is 08:15, within the hours issued first, so the new cycle of 100 s must not reach the lamps
  // yet.
  await issue(page, '红旗大道', '17:00', '19:00');
  expect(await lamps()).toEqual(morning);
  const broken = await page.evaluate(() => qv.state.lines.map((line) => qv.qvWaveNow(line).text).join(''));
  expect(broken).toBe('');

  // Somebody lets a junction run its arterial's morning plan all day: the arterial itself doesn't end its wave.
  const evening = await page.evaluate(() => {
    const line = qv.state.lines.find(({ name }) => name === '红旗大道')!;
    const { id, schemes = [] } = qv.qvEntryOf(line.intersections[1])!;
    qv.archEnableScheme(
      id,
      schemes.findIndex(({ source }) => source === 'arterial'),
    );
    // At 18:00 the arterial runs with 100 s, while this junction is held by hand at the morning's
    // 85 s. The wave ends there, and the reason has to name the manual choice.
    return qv.qvWaveNow(line, new Date('2026-12-24T18:00:00+08:00')).text;
  });
  expect(evening).toContain('该路口现按手动指定的方案「红旗大道 07:00–09:00（干线下发）」运行，周期 85s');
});
