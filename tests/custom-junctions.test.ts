/** Junctions with more approaches than there are compass points: each is released alone, wherever its timing goes. */
import type { Page } from 'playwright-core';
import { crossingPaths } from '../app/core/junction/crossing-paths.testing.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { SpotShape } from '../app/core/model/spot.ts';
import { exported } from './sheet.ts';
import { expect, test } from './support.ts';

/**
 * Stands for an object in the page, so it can be used inside functions that run there, among them
 * the small ones handed to `page.evaluate` further down.
 */
declare const qv: Registry;

/** The seconds for which each approach shows green in a cycle of what the junction runs, as its drawing has it. */
const greens = (page: Page, name: string): Promise<Record<string, number>> =>
  page.evaluate((junction) => {
    const entry = qv.qvEntryOf({ name: junction })!;
    const lamps = qv.qvLiveCtxOfEntry(entry)!;
    // The drawing is made anew on each call, and a second element with the same id would leave the
    // painting to find the old one.
    document.querySelector('#fork')?.remove();
    document.body.insertAdjacentHTML('beforeend', '<svg id="fork" viewBox="0 0 560 560"></svg>');
    // Solves a copy of the stored plan, so that measuring can't change the junction that is
    // measured.
    qv.renderSpotDiagram(qv.spotSolveOf(structuredClone(entry.plan!)), 'fork');
    const green = document.createElement('i').style;
    // A colour reads back from a style in the browser's own notation. Sending the palette's colour
    // through a style makes it comparable with the strokes of the lanes, however the palette
    // writes it.
    green.color = qv.qvDiagPal().liveG;
    const lanes = [...document.querySelectorAll<SVGElement>('#fork .sp-lane-ic')];
    const isLit = (lane: SVGElement) => lane.querySelector('path')!.style.stroke === green.color;
    const seconds: Record<string, number> = {};
    // Takes one sample for each second of the cycle, so the counts add up to the cycle: five times
    // 15 and 25 without green make 100.
    for (let t = 0; t < lamps.C; t++) {
      qv.qvLivePaintDiagram('fork', qv.qvLiveState(lamps, t as never));
      // Approaches that are green together share a key such as "c0+c1". The expected objects have
      // no such key, so two at once make the comparison fail.
      const lit =
        [...new Set(lanes.flatMap((lane) => (isLit(lane) ? lane.dataset.arm! : [])))].join('+') || 'none';
      seconds[lit] = (seconds[lit] ?? 0) + 1;
    }
    return seconds;
  }, name);

test('each approach has its own green, in an arterial, in a period and after another one has gone', {
  timeout: 120_000,
}, async ({ open }) => {
  const { page } = await open();
  // Playwright dismisses dialogs that nobody listens to. Here each question of the page is
  // answered with yes, so the saves go through.
  page.on('dialog', (question) => void question.accept());
  const [five, six] = await page.evaluate(() => {
    const line = qv.qvCurLine();
    // Two or three of them lie to the south.
    const shapes = [
      [0, 70, 145, 215, 290],
      [0, 60, 150, 180, 210, 300],
    ];
    const names = shapes.map((angles, i) => {
      const it = line.intersections[i];
      qv.spotSyncFromJunction(it, line.id, i);
      qv.onSpotTypeChange('custom');
      // Clears the approaches before adding those of the list, so that their references follow its
      // order: the first angle becomes c0, the second c1.
      qv.spotEnsure().carms = [];
      for (const angle of angles) qv.spotAddCustomArm(angle);
      // Two approaches get the same road name. The phases then need something besides the name to
      // be told apart, which the texts below check.
      for (const ref of ['c2', 'c3']) qv.spotSetArmName(ref, '解放路');
      qv.spotLedgerSave();
      return it.name;
    });
    qv.optimizeNow();
    qv.saveCurrentPlanExec(0, '早高峰');
    return names;
  });
  // Each phase lasts 20 seconds, of which 15 are green. Five phases thus leave 25 seconds without
  // green, and the six of the next junction leave 30 of its 100.
  const inLine = { c0: 15, c1: 15, c2: 15, c3: 15, c4: 15, none: 25 };
  expect(await greens(page, five)).toEqual(inLine);
  expect(await greens(page, six)).toEqual({ c0: 11, c1: 11, c2: 12, c3: 12, c4: 12, c5: 12, none: 30 });
  // Picks the third and fourth phases, those of c2 and c3, which carry the same road name. The
  // second of them gets a number.
  const sheet = () => qv.qvPhaseSeqCn(qv.qvNamedPhases(qv.qvCurLine().intersections[0]).slice(2, 4));
  expect(await page.evaluate(sheet)).toBe('解放路通行 20s + 解放路通行（2） 20s');
  const paper = await exported(page, await page.evaluate(() => qv.qvCurLine().name));
  // The exported sheet has to say which approach each of the two names means, by its direction and
  // angle.
  expect(paper).toContain('「解放路通行」放行东南进口（145°），「解放路通行（2）」放行西南进口（215°）');

  // A period with phases of its own, then without the arterial.
  await page.evaluate((name) => {
    const { id } = qv.qvEntryOf({ name })!;
    qv.switchTab('archive');
    qv.archiveOpenTiming(id);
    for (const i of [0, 1, 2, 3]) {
      qv.archPeriodEdit(i);
      qv.archPhaseModeSet(i, 'custom');
    }
    qv.archiveTimingSave(id);
    qv.openSpotFromLedger(id);
    qv.spotCtrlLeaveLine();
  }, five);
  // Off the arterial the junction runs a cycle of its own: 11 and four times 10 seconds of green
  // with 25 between them make 76.
  expect(await greens(page, five)).toEqual({ c0: 11, c1: 10, c2: 10, c3: 10, c4: 10, none: 25 });

  // Those behind the second one move up, in its periods and in the arterial. What was typed there stays whole.
  await page.evaluate((name) => {
    const entry = qv.qvEntryOf({ name })!;
    qv.ldPhaseTime(0, 0, '20');
    // The optimiser is opened by the index of a period, while what runs now is known by name, so
    // the index is looked up first.
    const now = entry.periods!.findIndex((period) => period.name === qv.qvRunsNow(entry).name);
    qv.archiveGoOptimize(entry.id);
    qv.archOptPeriodPick(entry.id, now);
    // Takes out c1. The former c2, c3 and c4 become c1, c2 and c3, and all that refers to them has
    // to follow: the drawing, the periods and the phases of the arterial.
    qv.spotDelCustomArm(1);
    qv.spotLedgerSave();
  }, five);
  expect(await greens(page, five)).toEqual({ c0: 11, c1: 10, c2: 10, c3: 10, none: 20 });
  // Reads the same things again from what was stored, so that a renumbering done in memory alone
  // would show.
  await page.reload();
  await page.waitForFunction(() => typeof qv === 'object' && !!qv.qvCurrentUser());
  const refs = () => qv.qvCurLine().intersections[0].phases.map(({ dir }) => dir);
  expect(await page.evaluate(refs)).toEqual(['c0', 'c1', 'c2', 'c3']);
  const typed = () => qv.qvCurLine().intersections[0].typed!.map(({ dir = '', time }) => `${dir} ${time}`);
  // What was typed keeps its five rows. The row of the approach that went has lost its direction
  // but not its time, which gives the entry that begins with a space.
  expect(await page.evaluate(typed)).toEqual(['c0 20', ' 20', 'c1 20', 'c2 20', 'c3 20']);
  expect(await greens(page, five)).toEqual({ c0: 11, c1: 10, c2: 10, c3: 10, none: 20 });
});

test('a junction that is drawn anew keeps no phases of its arterial that it has outgrown', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => {
    const line = qv.qvCurLine();
    // Saves a plan for one part of the day. The two plans get the cycles 90 and 100, so the cycle
    // that is read at an hour tells which of them runs then.
    const save = (cycle: string, start: string, end: string) => {
      qv.onCommonCycleChange(cycle);
      Object.assign(qv.qvLineSchedule(line), { start, end, mode: 'daily', dates: [], allDay: false });
      qv.saveCurrentPlanExec(0, `${start}方案`);
    };
    save('90', '07:00', '09:00');
    save('100', '17:00', '19:00');
    const it = line.intersections[1];
    qv.openSpotFromLedger(qv.qvEntryOf(it)!.id, null);
    qv.onSpotTypeChange('custom');
    // The fifth approach lies at 45 degrees, between the first two. Phases made for a plain cross
    // don't fit such a junction. The design stays open and unsaved when this step ends.
    for (const angle of [0, 90, 180, 270, 45]) qv.spotAddCustomArm(angle);
  });
  /** What crosses at each hour, and in which cycle the junction runs then. */
  const runs = async () => {
    const { plan, at } = await page.evaluate(() => {
      const entry = qv.qvEntryOf(qv.qvCurLine().intersections[1])!;
      const at = ['08:00', '18:00'].map((time) => {
        const { C, phases } = qv.qvRunsNow(entry, new Date(`2026-12-25T${time}`));
        return { C, list: phases.list.map(({ key, dir }) => ({ key, dir })) };
      });
      return { plan: structuredClone(entry.plan!), at };
    });
    // The check for crossing paths runs on the test's side, so the plan and the phases are brought
    // over from the page. With nothing crossing, the text ends after the space, as in "90 ".
    return at.map(({ C, list }) => `${C} ${crossingPaths(plan, list).join()}`);
  };
  const save = async (answer: boolean) => {
    // The wait for the dialog begins before the save that opens it. The save can't finish until
    // the question is answered, so awaiting it first would block the test.
    const asked = page.waitForEvent('dialog');
    const saved = page.evaluate(() => !!qv.spotLedgerSave());
    const question = await asked;
    await (answer ? question.accept() : question.dismiss());
    return [question.message(), await saved, await page.locator('#toastMsg').textContent()];
  };
  const [question, isSaved] = await save(false);
  expect([question, isSaved]).toEqual([expect.stringContaining('「方向2」与「方向5」同时放行'), false]);
  // After a refusal the stored plan is still the old cross: the drawing on the screen has changed
  // nothing in the ledger.
  expect(await page.evaluate(() => qv.qvEntryOf(qv.qvCurLine().intersections[1])!.plan!.type)).toBe('cross');

  expect((await save(true))[2]).toContain('干线相位不再适合');
  // Both plans go on running at their hours with their own cycles, and neither lets paths cross
  // any more.
  expect(await runs()).toEqual(['90 ', '100 ']);
  // Nor does an earlier plan bring them back.
  await page.evaluate(() => qv.applyPlan(0));
  expect(await page.locator('#toastMsg').textContent()).toContain(
    '在该方案中的相位不适合档案中的路口，保留现有相位',
  );
  expect(await runs()).toEqual(['90 ', '100 ']);
});

test('a design sends its arterials the phases that it has, unless they belong to a drawing that is not saved', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const [keys, sent, refused, saved] = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const [, it] = line.intersections;
    qv.optimizeNow();
    const entry = qv.qvEntryOf(it)!;
    // Sends the design's phases and gives the message together with what the arterial then has.
    // The keys are sorted, as the comparison is about which phases there are and not about their
    // order.
    const send = () => {
      qv.spotToLineSync();
      return [document.querySelector('#toastMsg')!.textContent, it.phases.map(({ k }) => k).sort()];
    };
    qv.archiveOpenTiming(entry.id);
    qv.archPeriodEdit(0);
    qv.archPhaseModeSet(0, 'custom');
    qv.archiveTimingSave(entry.id);
    const keys = entry.periods![0].customPhases!.map(({ k }) => k).sort();
    qv.archOptPeriodPick(entry.id, 0);
    const sent = send();
    qv.openSpotFromLedger(entry.id, null);
    qv.spotClearLinePhases();
    qv.onSpotTypeChange('T_north');
    // The open drawing has no approach from the south, while the saved junction still has one.
    // Sending its phases would leave that approach without green, so the arterial keeps what it
    // has.
    const refused = send();
    qv.spotLedgerSave();
    // The last entry is worked out after the save. The same phases that were refused before now
    // fit the stored junction and go through.
    return [keys, sent, refused, send()];
  });
  expect(sent).toEqual([expect.stringContaining('已把'), keys]);
  expect(refused).toEqual([expect.stringMatching(/未同步到干线：.*「南进口」没有绿灯.*请先保存路口/), keys]);
  expect(saved).toEqual([expect.stringContaining('已把'), ['ew_perm', 'n_left']]);
});

test('an older plan is loaded without green for a road that has gone, and with offsets for what runs', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const [optimised, loaded] = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const [, it] = line.intersections;
    // Saves the new shape and then optimises and saves a plan, so each shape has a plan made for
    // it: the first for the cross, the second for the T.
    const drawAs = (shape: SpotShape) => {
      qv.openSpotFromLedger(qv.qvEntryOf(it)!.id, null);
      qv.onSpotTypeChange(shape);
      qv.spotLedgerSave();
      qv.optimizeNow();
      qv.saveCurrentPlanExec(0, `${line.name} · 方案${qv.state.savedPlans.length + 1}`);
    };
    const now = () => {
      const { bandUp, bandDown } = qv.qvLineSolution(line)!;
      const keys = line.intersections[1].phases.map(({ k }) => k).join(' ');
      // Rounds the figures of both bands, so that the comparison is about the coordination and not
      // about the last decimals.
      return [keys, ...[bandUp, bandDown].map((band) => Math.round(qv.bandStat(band).full))];
    };
    qv.optimizeNow();
    drawAs('cross');
    drawAs('T_north');
    const optimised = [now()];
    // Loads the plan of the cross while the junction is a T. The result has to equal what was
    // optimised for the T, in phases and in both bands.
    qv.applyPlan(0);
    const loaded = [now()];
    drawAs('cross');
    optimised.push(now());
    // The other way round: the plan of the T is loaded on what is a cross again.
    qv.applyPlan(1);
    return [optimised, [...loaded, now()]];
  });
  expect(loaded).toEqual(optimised);
});

test('a loaded plan leaves phases that were set by hand, and the timing that plans are compared with', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const { keys, before, loaded } = await page.evaluate(() => {
    const line = qv.qvCurLine();
    const it = line.intersections[1];
    // The cycles of the timing that plans are compared with. Loading a plan is only a look at it
    // and must not shift this base.
    const today = () => qv.qvBaseSolution(line)!.rows.map(({ C }) => C);
    const optimise = (C: string) => {
      qv.onCommonCycleChange(C);
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
    };
    optimise('100');
    qv.openSpotFromLedger(qv.qvEntryOf(it)!.id, null);
    qv.onSpotTypeChange('T_south');
    qv.spotLedgerSave();
    // Pedestrians cross where no road leads north.
    qv.openLineDetail(line.id);
    qv.ldSetPhaseMode(1, 'custom');
    qv.ldPhaseAdd(1);
    // The new phase is appended, so its index is that of the last one.
    qv.ldPhaseType(1, it.phases.length - 1, 'n_thru');
    qv.applyLineDetail();
    optimise('90');
    qv.openLineDetail(line.id);
    line.intersections.forEach((_, i) => {
      qv.ldSetPhaseMode(i, 'custom');
      // The first phase of each junction gets a time of its own, 40, 41 and so on, so the last
      // plan differs from the second in its timing.
      qv.ldPhaseTime(i, 0, String(40 + i));
    });
    qv.applyLineDetail();
    const before = today();
    optimise('110');
    const loaded = qv.state.savedPlans.map((plan, i) => {
      qv.applyPlan(i);
      // Cuts off the part that is the same in each message, which leaves the remark, or nothing
      // where the plan fits.
      const told = document.querySelector('#toastMsg')!.textContent!.replace(`已载入方案：${plan.name}`, '');
      return { told, keys: line.intersections[1].phases.map(({ k }) => k), today: today() };
    });
    return { keys: it.phases.map(({ k }) => k), before, loaded };
  });
  // Makes sure that the phase set by hand exists at all. The comparison below would also hold if
  // it had been lost from the start.
  expect(keys).toContain('n_thru');
  const redrawn = expect.stringContaining('在该方案中的相位不适合档案中的路口，保留现有相位');
  const other = '；该时段已下发的配时与本方案不同，保存会用本方案取代它';
  // The first plan was made for the cross and doesn't suit the T. The second differs from the
  // timing issued since, and the third is the newest and calls for no remark. Phases and base stay
  // the same under all three.
  expect(loaded).toEqual([redrawn, other, ''].map((told) => ({ told, keys, today: before })));
});

test('a phase for pedestrians alone stays with its plan, whatever is loaded and typed meanwhile', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const keys = await page.evaluate(() => {
    const line = qv.qvCurLine();
    // A function and not a stored list, because edits and loads may put another list in its place.
    const phases = () => line.intersections[1].phases;
    qv.optimizeNow();
    const entry = () => qv.qvEntryOf(line.intersections[1])!;
    const design = (edit: () => void) => {
      qv.openSpotFromLedger(entry().id, null);
      edit();
      qv.spotLedgerSave();
    };
    // Opens the arterial, sets the hours, edits and applies, and then saves a plan. It returns the
    // keys as they are after the save, so they can be compared with what runs and what is loaded
    // later.
    const save = (start: string, end: string, edit: () => void) => {
      qv.openLineDetail(line.id);
      Object.assign(qv.qvLineSchedule(line), { start, end });
      edit();
      qv.applyLineDetail();
      qv.saveCurrentPlanExec();
      return phases().map(({ k }) => k);
    };
    design(() => qv.onSpotTypeChange('T_south'));
    const morning = save('07:00', '09:00', () => {
      qv.ldSetPhaseMode(1, 'custom');
      qv.ldPhaseAdd(1);
      qv.ldPhaseType(1, phases().length - 1, 'n_thru');
    });
    // The evening plan drops the phase for pedestrians. The morning plan has to keep it all the
    // same, as each plan holds its own phases.
    save('17:00', '19:00', () => {
      qv.ldPhaseDel(1, phases().length - 1);
      qv.ldSetPhaseMode(1, 'system');
    });
    design(() => {
      // Changes a traffic volume and saves the junction, which touches the record that both plans
      // belong to. Neither may lose its phases by that.
      qv.spotEnsure().arms.E.lanes[0].q = 123;
    });
    const runs = qv.qvRunsNow(entry(), new Date('2026-12-28T08:00')).phases.list.map(({ k }) => k);
    qv.applyPlan(0);
    return { morning, runs, loaded: phases().map(({ k }) => k) };
  });
  expect(keys.morning).toContain('n_thru');
  expect(keys).toEqual({ morning: keys.morning, runs: keys.morning, loaded: keys.morning });
});

test('a junction that keeps its phases when an older plan is loaded releases them for the directions and ends of that plan', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const loaded = await page.evaluate(() => {
    const line = qv.qvCurLine();
    const save = () => {
      qv.optimizeNow();
      qv.saveCurrentPlanExec(0, `${line.name} · 方案${qv.state.savedPlans.length + 1}`);
    };
    const draw = (index: number, shape: SpotShape) => {
      qv.openSpotFromLedger(qv.qvEntryOf(line.intersections[index])!.id, null);
      qv.onSpotTypeChange(shape);
      qv.spotLedgerSave();
    };
    const load = (plan: number, index: number) => {
      qv.applyPlan(plan);
      // Gives the keys of the coordinated phases alone: an entry without `coord` turns into an
      // empty list and drops out.
      return line.intersections[index].phases.flatMap(({ k, coord }) => (coord ? k : []));
    };
    save();
    // The second plan lacks the first junction, so the junction that is second in the first plan
    // stands at the end of the arterial in this one.
    qv.ldDelIt(0);
    save();
    qv.applyPlan(0);
    draw(1, 'T_south');
    // The same T is read twice. At the end of the arterial in the second plan it coordinates its
    // left turn, and between two others in the first plan it has no phase to coordinate.
    const atEnd = load(1, 0);
    const between = load(0, 1);
    qv.applyPlan(1);
    draw(0, 'cross');
    qv.applyPlan(0);
    draw(2, 'T_east');
    // Turns the direction of the arterial round after the plan was saved. Loading the plan then
    // has to go by the direction it was saved with.
    qv.ldSetUpDir('东');
    return [atEnd, between, load(0, 2)];
  });
  expect(loaded).toEqual([['s_left'], [], ['ns_perm']]);
});

test('a T that was a cross gets its lanes back, and tells what its periods have lost', async ({ open }) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const [lanes, told, toldLater, ...toldAnew] = await page.evaluate(() => {
    qv.lineToSpotSync(qv.qvCurLine(), qv.qvCurLine().solution!);
    const entry = () => qv.state.spotLedger[0];
    entry().periods = ['早高峰', '夜间'].map((name) => ({ name, start: '07:00', end: '09:00' }));
    // The early period has traffic for two movements that need a road to the south: straight on
    // from the north and left from the east. 夜间 has none, and so should not be named in the
    // messages.
    entry().periodFlow = { 早高峰: { 'N.T': 300, 'E.L': 80 } };
    qv.openSpotFromLedger(entry().id, null);
    const { arms } = qv.spotEnsure();
    arms.N.lanes = [{ t: 'sl', q: 0 }];
    const kinds = () => qv.spotEnsure().arms.N.lanes.map(({ t }) => t);
    qv.onSpotTypeChange('T_north');
    // Copied at once, as the lanes change again with the next shape. The shared lane for straight
    // on and left becomes a left lane in the T, and comes back whole with the cross.
    const lanes = [...kinds()];
    qv.onSpotTypeChange('cross');
    lanes.push(...kinds());
    const drawAs = (...shapes: SpotShape[]) => {
      for (const shape of shapes) {
        qv.onSpotTypeChange(shape);
        qv.spotLedgerSave();
      }
      return document.querySelector('#toastMsg')!.textContent;
    };
    // Opens the junction again between the T and the cross. The cross is then drawn from what was
    // saved and not from what the open design still remembered.
    const drawAnew = () => {
      drawAs('T_north');
      qv.openSpotFromLedger(entry().id, null);
      return drawAs('cross');
    };
    // The three run in this order on the same junction, so each begins with what the one before
    // has left in the ledger.
    const toldInTurn = [drawAs('T_north', 'cross'), drawAs('T_north', 'custom', 'cross'), drawAnew()];
    // Without periods the message has none to name, so it lists the movements directly.
    entry().periods = [];
    return [lanes, ...toldInTurn, drawAnew()];
  });
  expect(lanes).toEqual(['left', 'sl']);
  expect(told).toContain('时段「早高峰」的北进口直行、东进口左转流量需重新录入');
  expect(toldLater).toContain('时段「早高峰」的东进口左转流量需重新录入');
  // No lane goes straight on any more.
  expect(toldAnew[0]).toContain('时段「早高峰」的北进口直行、东进口左转、西进口右转流量需重新录入');
  expect(toldAnew[1]).toContain('；东进口左转、西进口右转流量需重新录入');
});

test('an arterial that is laid over a junction with five approaches releases them as that has them', async ({
  open,
}) => {
  const { page } = await open();
  const found = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const [, it] = line.intersections;
    const { lat, lng } = it;
    // The junction is set 0.0005 degrees north of the one in the arterial, some 55 metres away, so
    // the two don't have the same coordinates.
    qv.spotPickStart('五岔路口', lat + 0.0005, lng);
    Object.assign(qv.spotEnsure(), { name: '五岔路口', lat: lat + 0.0005, lng });
    qv.onSpotTypeChange('custom');
    for (const angle of [0, 90, 180, 270, 45]) qv.spotAddCustomArm(angle);
    const { id } = qv.spotLedgerSave()!;
    // Giving the junction in the arterial the name of the one in the ledger joins them. The id is
    // compared later, to prove that no second record was made.
    qv.qvJunctionRename(it, '五岔路口');
    qv.optimizeNow();
    const entry = qv.qvEntryOf(it)!;
    return { isSame: entry.id === id, plan: entry.plan!, phases: qv.qvRunsNow(entry).phases.list };
  });
  expect(found.isSame).toBe(true);
  expect(crossingPaths(found.plan, found.phases)).toEqual([]);

  // What somebody sets by hand stays, and each save tells what is wrong with it.
  const [told, keys, loaded] = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const message = (save: () => void) => {
      save();
      return document.querySelector('#toastMsg')!.textContent;
    };
    qv.openLineDetail(line.id);
    qv.ldSetPhaseMode(1, 'custom');
    // Lets the east and west go straight on together. That releases the approach at 90 degrees
    // with the one at 45, the second and fifth in the drawing.
    qv.ldPhaseType(1, 1, 'ew_str');
    const told = [message(qv.applyLineDetail)];
    qv.optimizeNow();
    told.push(message(() => qv.saveCurrentPlanExec()));
    // Locking them again changes nothing of that.
    qv.ldSetPhaseMode(1, 'system');
    told.push(message(() => qv.saveCurrentPlanExec()));
    const keys = line.intersections[1].phases.map(({ k }) => k);
    // Saving keeps the faulty phases and tells of them, while loading the plan replaces them with
    // the junction's own.
    return [told, keys, message(() => qv.applyPlan(qv.state.savedPlans.length - 1))];
  });
  expect(keys).toContain('ew_str');
  expect(loaded).toContain('「五岔路口」的相位不适合档案中的路口，已改用路口自身的相位');
  const fault = expect.stringMatching(/已保存.*「五岔路口」的相位.*「方向2」与「方向5」同时放行/);
  expect(told).toEqual([fault, fault, fault]);
});

test('a junction that is drawn as a custom one begins without the approaches of another', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const drawn = await page.evaluate(() => {
    qv.lineToSpotSync(qv.qvCurLine(), qv.qvCurLine().solution!);
    const [first, second] = qv.state.spotLedger;
    qv.openSpotFromLedger(first.id, null);
    qv.onSpotTypeChange('custom');
    for (const angle of [0, 120, 240]) qv.spotAddCustomArm(angle);
    qv.spotLedgerSave();
    qv.openSpotFromLedger(second.id, null);
    qv.onSpotTypeChange('custom');
    // Compares the name as well, so that an empty list can't come from having the wrong junction
    // open.
    return [qv.spotEnsure().name === second.name, qv.spotEnsure().carms];
  });
  expect(drawn).toEqual([true, []]);
});

test('a T drawn at the end of a saved arterial gives nobody a green that leads nowhere, and its wave turns', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const phases = await page.evaluate(() => {
    const line = qv.qvCurLine();
    qv.openLineDetail(line.id);
    // Applying the details saves the arterial, and with it the junctions that are looked up in the
    // ledger next.
    qv.applyLineDetail();
    const it = line.intersections.at(-1)!;
    qv.openSpotFromLedger(qv.qvEntryOf(it)!.id, null);
    qv.onSpotTypeChange('T_west');
    qv.spotLedgerSave();
    // Read straight after the junction is saved, with no new optimisation: the save itself has to
    // bring the arterial's phases in line with the new shape.
    return it.phases.map(({ k, coord }) => [k, coord]);
  });
  expect(phases).toEqual([
    ['w_left', true],
    ['ns_perm', false],
  ]);
});

test('an arterial that comes to end at a T because junctions beyond it are taken out has its wave turn there', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const [before, after] = await page.evaluate(() => {
    const line = qv.qvCurLine();
    qv.openLineDetail(line.id);
    qv.applyLineDetail();
    // Takes the second junction and the last but one. They become the ends of the arterial once
    // the outermost junctions are taken out, and holding on to them here avoids counting anew.
    const ends = [line.intersections[1], line.intersections.at(-2)!];
    (['T_east', 'T_west'] as const).forEach((shape, i) => {
      qv.openSpotFromLedger(qv.qvEntryOf(ends[i])!.id, null);
      qv.onSpotTypeChange(shape);
      qv.spotLedgerSave();
    });
    const marked = () =>
      ends.map(({ phases }) => phases.flatMap(({ k, coord }) => (coord ? k : [])).join(' '));
    const before = marked();
    qv.openLineDetail(line.id);
    qv.ldDelIt(0);
    qv.applyLineDetail();
    // Takes out the last junction, as the step before took out the first, so both T junctions now
    // stand at an end.
    qv.removeIntersection();
    const { bandUp, bandDown } = qv.qvLineSolution(line)!;
    return [before, [...marked(), qv.bandStat(bandUp).ok, qv.bandStat(bandDown).ok]];
  });
  expect(before).toEqual(['', '']);
  // In between, neither T had a phase to coordinate. At the ends the wave turns left out of the
  // arterial's road, and both directions have a band again.
  expect(after).toEqual(['e_left', 'w_left', true, true]);
});

test('a new plan of a redrawn junction ends what its open design has adopted of the arterial, too', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  const modes = await page.evaluate(() => {
    const line = qv.qvCurLine();
    qv.openLineDetail(line.id);
    qv.applyLineDetail();
    const { id } = qv.qvEntryOf(line.intersections[1])!;
    qv.openSpotFromLedger(id, null);
    qv.spotApplyLinePhases();
    qv.spotLedgerSave();
    // Kept now, because the same field changes with the steps that follow.
    const adopted = qv.spotEnsure().ctrlMode;
    qv.onSpotTypeChange('T_north');
    qv.spotSchemeAddOpen();
    qv.spotSchemeSave();
    // Looks at the open design and at the record in the ledger, since either could go on following
    // the arterial by itself.
    return [adopted, qv.spotEnsure().ctrlMode, qv.spotOpenEntry()!.plan!.ctrlMode];
  });
  expect(modes).toEqual(['arterial', 'standalone', 'standalone']);
});
