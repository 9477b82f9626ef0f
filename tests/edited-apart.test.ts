/** Two machines edit the same work, each without knowing of the other, and keep what was done on both. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { ArchWizState } from '../app/archive/wizard/wizard-state.ts';
import { whyUnfitFromLine } from '../app/core/junction/phases-fit.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { junctions, lineNames, noted, onEach, plugIn, pull, tip, twoComputers, unplug } from './computers.ts';
import { atRest, expect, type Opened, test } from './support.ts';

/**
 * Functions handed to page.evaluate are sent to the browser as text and run there. They can use
 * the page's own globals, such as this one, but no variable of the test, so indexes and ids go in
 * as arguments. The declaration gives the compiler a type and creates nothing.
 */
declare const qv: Registry;

test('what one computer has saved stays, though another writes on closing what it has read before that', async ({
  open,
}) => {
  const { office, home } = await twoComputers(open);
  // Taken before the edit, so that the poll below can wait until the office shows something else.
  // Without that wait, home might write before the office has saved, and the order in the title
  // would not be tested.
  const saved = await tip(office.page);
  await office.page.evaluate(() => qv.ldSetIt(1, 'distance', '512'));
  await expect.poll(() => tip(office.page)).not.toBe(saved);
  const read = () =>
    office.page.evaluate(async () => {
      await qv.qvDataSync.pull();
      // Junction 1 gives the distance that the office sets and junction 2 the road width that home
      // sets, so one read covers both edits. They are typed as the strings '512' and '37' and
      // expected back as numbers.
      const [, { distance }, { roadWidth }] = qv.qvCurLine().intersections;
      return [distance, roadWidth];
    });
  await read();
  // The edit and the leaving share one call, so no other step of the test comes between them. Home
  // is not told to pull first: it writes with what it had read before the office changed the
  // distance.
  await home.page.evaluate(() => {
    qv.ldSetIt(2, 'roadWidth', '37');
    location.assign('about:blank');
  });
  await expect.poll(read).toEqual([512, 37]);
});

test('arterials that got one name on two computers keep their junctions, whichever is renamed', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  const machines = [office, home];
  // Both are cut off before either adds anything, so neither can take account of the name that the
  // other's new arterial gets.
  await unplug(...machines);
  for (const [i, { page }] of machines.entries())
    await page.evaluate((i) => {
      qv.addLine();
      // Junctions lie 0.005 degrees of latitude apart and the two arterials 0.1: the first
      // machine's begin at 31.3, 31.305 and 31.31, the second's at 31.4. Their names differ too,
      // as 甲0路口 and 乙0路口 do, so just the arterials' names can clash.
      for (const n of [0, 1, 2])
        qv.qvDoAddPoint({ lat: 31.3 + i / 10 + n / 200, lng: 121.4 }, 'add', `${'甲乙'[i]}${n}路口`);
      Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start: '07:00', end: '09:00' });
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
    }, i);
  await plugIn(...machines);
  // Tells for one junction of each new arterial whether its entry names the arterial that now
  // holds it, both in the scheme issued from there and in its line phases. A rename that reached
  // the arterial but not the entry gives false.
  const issuers = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return ['甲1路口', '乙1路口'].map((name) => {
        const entry = qv.spotLedgerFind(name);
        const line = qv.state.lines.find((own) => own.intersections.some((it) => it.name === name));
        const issued = entry?.schemes?.find(({ source }) => source === 'arterial')?.fromLine;
        // The order of the checks matters: without an entry, issued is undefined and differs from
        // the name, so the part that takes the entry for granted is not reached.
        return !!line && issued === line.name && entry!.linePhases!.line === line.name;
      });
    });
  const issued = [true, true];
  await expect
    .poll(() => onEach(machines, issuers), { timeout: 30_000, interval: 1500 })
    .toEqual([issued, issued]);
  const names = await lineNames(office.page);
  // One arterial was there before and each computer added one. A set of three means that none was
  // lost and no two share a name.
  expect(new Set(names).size).toBe(3);
  await expect.poll(() => lineNames(home.page)).toEqual(names);
});

test('what is renamed or deleted on one computer stays so, though another gives it a new name because an arterial of the same has come', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  const begin = ({ page }: typeof office, i: number) =>
    page.evaluate((i) => {
      qv.addLine();
      for (const n of [0, 1, 2])
        qv.qvDoAddPoint({ lat: 31.3 + i / 10 + n / 200, lng: 121.4 }, 'add', `${'甲乙'[i]}${n}路口`);
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
      return qv.qvCurLine().id;
    }, i);
  // The three lists are sorted, because the order in which records arrive differs between the
  // computers and is not what this test is about.
  const names = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const { lines, savedPlans, spotLedger } = qv.state;
      return [lines, savedPlans, spotLedger].map((all) => all.map(({ name }) => name).sort());
    });
  // Reading all the time would hold up what is to be sent.
  const calmly = { timeout: 30_000, interval: 1500 };
  const isSent = ({ page }: typeof office) =>
    expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll())), calmly).toBe(true);

  // The first one comes last to the computer at home.
  await unplug(office);
  // Only the office is cut off here. Home sends its arterial while connected and is cut off before
  // the office returns, so the office learns of home's arterial and home does not yet know of the
  // office's.
  await begin(office, 0);
  // The id is kept because the name cannot identify this arterial later: two arterials began with
  // the same name, and one of them has to give way.
  const id = await begin(home, 1);
  await isSent(home);
  await unplug(home);
  await plugIn(office);
  const both = ['干线1', '干线2', '杨高中路'];
  await expect.poll(() => names(office).then(([lines]) => lines), calmly).toEqual(both);
  await isSent(office);
  await unplug(office);
  // Home is offline while the office deletes a plan and an entry of home's arterial and renames
  // it. Home still has the old state of all three, and must not bring it back when it makes room
  // for the other arterial. The confirm is replaced so that no question holds up the deletion.
  await office.page.evaluate((id) => {
    globalThis.confirm = () => true;
    qv.deletePlan(qv.state.savedPlans.findIndex((plan) => plan.lineId === id));
    qv.archiveDeleteDo(qv.spotLedgerFind('乙2路口')!.id);
    qv.qvLineRenameApply(id, '人民大道');
  }, id);
  await plugIn(home);
  await expect.poll(() => names(home).then(([lines]) => lines), calmly).toEqual(both);
  await isSent(home);
  await plugIn(office);
  // Of three arterials one has its new name. Of two plans the one of home's arterial is gone, and
  // of six new junctions 乙2路口 is gone, which leaves five entries. Each list is in the sorted order
  // that names gives.
  const left = [
    ['人民大道', '干线1', '杨高中路'],
    ['干线1 · 方案1'],
    ['乙0路口', '乙1路口', '甲0路口', '甲1路口', '甲2路口'],
  ];
  await expect.poll(() => onEach([office, home], names), calmly).toEqual([left, left]);
});

test('a plan deleted on one computer stays deleted, though another gives it the new name of its arterial meanwhile', async ({
  open,
}) => {
  const { office, home } = await twoComputers(open);
  const plans = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return qv.state.savedPlans.map(({ name }) => name);
    });

  // Lists the names of the plans among the rows of the data sync. An empty array adds nothing in
  // flatMap, so rows of other kinds drop out.
  const sent = ({ page }: typeof office) =>
    page.evaluate(() => qv.qvDataSync.rows().flatMap(({ kind, name }) => (kind === 'plan' ? name : [])));

  await unplug(office);
  await office.page.evaluate(() => qv.qvLineRenameApply('line-yanggao', '杨高南路'));
  await home.page.evaluate(() => qv.saveCurrentPlanExec(0, '杨高中路 · 早高峰'));
  // The plan must be among the rows before home is cut off. Otherwise the office would have no
  // plan to rename, and the deletion at home would meet no later change.
  await expect.poll(() => sent(home)).toEqual(['杨高中路 · 早高峰']);
  await unplug(home);
  await home.page.evaluate(() => {
    globalThis.confirm = () => true;
    qv.deletePlan(0);
  });
  await plugIn(office);
  // The plan was saved under the arterial's old name and reaches an office that has renamed the
  // arterial. The office passes the new name on to the plan, and the next line waits until its row
  // has that name as well, so that the deletion meets a newer record.
  await expect.poll(() => plans(office), { interval: 1000 }).toEqual(['杨高南路 · 早高峰']);
  await expect.poll(() => sent(office)).toEqual(['杨高南路 · 早高峰']);
  await plugIn(home);
  // Each round pulls at home first and then at the office, so that the deletion can travel from
  // one to the other. Home is read once more afterwards, because the office's renamed plan might
  // have come back to it.
  await expect.poll(() => plans(home).then(() => plans(office)), { interval: 1000 }).toEqual([]);
  expect(await plans(home)).toEqual([]);
});

test('a plan and an entry deleted on one computer stay deleted, though another renames the arterial and a junction later', {
  timeout: 100_000,
}, async ({ open }) => {
  const office = await open();
  await office.page.evaluate(() => {
    qv.optimizeNow();
    qv.saveCurrentPlanExec(0, '杨高中路 · 早高峰');
    qv.saveCurrentPlanExec(0, '杨高中路 · 晚高峰');
  });
  const holdsAll = () => office.page.evaluate(() => qv.qvDataSync.holdsAll());
  // Home is opened without work of its own and gets the plans from the account, so the office must
  // have handed over everything first.
  await expect.poll(() => atRest(holdsAll)).toBe(true);
  const home = await open({ beside: office, work: null });
  await expect.poll(() => home.page.evaluate(() => qv.state.savedPlans.length)).toBe(2);
  await unplug(office, home);
  await home.page.evaluate(() => {
    globalThis.confirm = () => true;
    qv.deletePlan(qv.state.savedPlans.findIndex(({ name }) => name.endsWith('早高峰')));
    qv.archiveDeleteDo(qv.qvEntryOf(qv.qvCurLine().intersections[4])!.id);
    // The office renames this same junction below. The width from here and the name from there
    // must end up in one record, which the expected 37 and 东站路口 check.
    qv.ldSetIt(0, 'roadWidth', '37');
  });
  // Waits for home's edits to be noted before the office makes its own, so that the renames are
  // the later change. The deletions must hold even against something newer.
  await noted(home);
  await office.page.evaluate(() => {
    qv.qvLineRenameApply('line-yanggao', '杨高南路');
    qv.qvJunctionRename(qv.qvCurLine().intersections[0], '东站路口');
  });
  await plugIn(office, home);
  const left = ({ page }: Opened) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const [it] = qv.qvCurLine().intersections;
      const plans = qv.state.savedPlans.map(({ name, intersections }) => `${name} ${intersections[0].name}`);
      return [
        ...plans,
        qv.state.spotLedger.length,
        it.name,
        it.roadWidth,
        qv.qvEntryOf(it)?.linePhases?.line,
      ];
    });
  // Two plans less one, with both the arterial and its first junction renamed inside it; then five
  // entries less one, the junction's name and width, and the arterial's new name in its entry.
  const expected = ['杨高南路 · 晚高峰 东站路口', 4, '东站路口', 37, '杨高南路'];
  await expect
    .poll(() => onEach([office, home], left), { timeout: 30_000, interval: 1500 })
    .toEqual([expected, expected]);
});

test('what is edited on several computers of an account comes together, also before its work has come to a new one', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await office.page.evaluate(() => qv.optimizeNow());
  // A copy of the work as it is now, before the edits below. The third computer starts with it
  // near the end of the test, as one that has old copies would.
  const work = await office.page.evaluate(() => {
    const { lines, spotLedger } = qv.state;
    return structuredClone({ lines: lines.map((line) => ({ ...line, solution: null })), spotLedger });
  });
  const home = await open({ beside: office, work: null });
  const count = () => pull(home).then(() => home.page.evaluate(() => qv.state.spotLedger.length));
  await expect.poll(count).toBe(5);

  // Flows are typed at home, and the arterial and a junction get other names, while the office measures and optimises it,
  // and saves the plan.
  await unplug(home);
  await home.page.evaluate(() => {
    qv.openSpotFromLedger(qv.state.spotLedger[0].id);
    qv.spotEnsure().arms.N.lanes[0].q = 321;
    qv.spotLedgerSave();
    qv.qvLineRenameApply('line-yanggao', '杨高南路');
    qv.qvJunctionRename(qv.qvCurLine().intersections[3], '东站路口');
  });
  await office.page.evaluate(() => {
    qv.qvCurLine().intersections[1].distance = 512;
    qv.onCommonCycleChange(130);
    qv.optimizeNow();
    qv.saveCurrentPlanExec();
  });
  // Home is still offline, so the office must have handed over its version before home comes back
  // with different edits to the same arterial and its entries.
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(() => qv.qvDataSync.holdsAll())))
    .toBe(true);
  await plugIn(home);
  const stateOf = ({ page }: typeof office) =>
    page.evaluate(() => {
      const { lines, savedPlans, spotLedger } = qv.state;
      const [{ plan, linePhases }] = spotLedger;
      // Brings records into a form that can be compared as text: keys are sorted at every depth,
      // since two computers may have built the same record in another order. Arrays keep their
      // order, because there it has a meaning.
      const tidy = (value: unknown): unknown => {
        if (Array.isArray(value)) return value.map(tidy);
        if (!value || typeof value !== 'object') return value;
        return Object.fromEntries(
          Object.entries(value)
            // An arterial that gives its junctions the same as before tells only them when.
            .filter(([name]) => name !== 'solutionAt')
            .sort()
            .map(([name, part]) => [name, tidy(part)]),
        );
      };
      return {
        facts: [
          ...[plan!.arms.N.lanes[0].q, linePhases!.C, linePhases!.line, lines[0].intersections[1].distance],
          savedPlans[0]?.intersections[3].name,
        ],
        texts: [...lines, ...spotLedger].flatMap((record) =>
          Object.entries(tidy(record) as object).map(([name, part]) => `${name}: ${JSON.stringify(part)}`),
        ),
      };
    });
  const both = async () => {
    // Home comes first and last: what it sends reaches the office in the second step, and what the
    // office makes of it comes back in the third.
    for (const machine of [home, office, home]) await pull(machine);
    const [here, there] = [await stateOf(home), await stateOf(office)];
    return [here.facts, there.facts, here.texts.filter((text) => !there.texts.includes(text))];
  };
  const facts = [321, 130, '杨高南路', 512, '东站路口'];
  // Reading all the time would hold up what is to be sent.
  await expect.poll(both, { timeout: 60_000, interval: 1500 }).toEqual([facts, facts, []]);

  // A new computer begins with copies of old. What is edited there before the account's own have come changes no more.
  let answer = () => {};
  // A promise that the test resolves by hand. Its executor runs at once, so answer is already the
  // resolving function when the page below is opened.
  const patience = new Promise<void>((done) => {
    answer = done;
  });
  const fresh = await open({
    ...{ beside: office, work },
    // Holds back each request for the account's data until answer is called; afterwards the
    // promise is settled and requests go straight through.
    before: (page) => page.route('**/qv_data*', (route) => patience.then(() => route.continue())),
  });
  // Two edits with different ends: the flow 7 stands against the 321 typed at home and must give
  // way, while the group was changed nowhere else and must reach the office.
  await fresh.page.evaluate(() => {
    const [entry] = qv.state.spotLedger;
    entry.group = '第九组';
    entry.plan!.arms.N.lanes[0].q = 7;
    qv.archListRender();
  });
  await fresh.page.waitForTimeout(1000);
  answer();
  await expect.poll(() => stateOf(fresh).then((state) => state.facts), { timeout: 20_000 }).toEqual(facts);
  expect(await fresh.page.textContent('#toastMsg')).toContain('已以账号中的为准');
  const group = () => pull(office).then(() => office.page.evaluate(() => qv.state.spotLedger[0].group));
  await expect.poll(group, { timeout: 20_000 }).toBe('第九组');
  expect((await stateOf(office)).facts).toEqual(facts);
});

test('junctions that two computers file when they optimise their arterial apart are one each, with what was typed on both', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  await unplug(office, home);
  for (const [i, { page }] of [office, home].entries()) {
    // Once a listener is set, Playwright leaves the dialog to it, and the page stands still until
    // it is answered.
    page.on('dialog', (dialog) => void dialog.accept());
    await page.evaluate(() => qv.optimizeNow());
    await page.waitForTimeout(1000);
    await page.evaluate((i) => {
      qv.openSpotFromLedger(qv.state.spotLedger[1].id);
      // The office types 111 for the north arm and home 112 for the east arm of the same junction,
      // so a merge that took either entry whole would lose one of them.
      qv.spotEnsure().arms[i ? 'E' : 'N'].lanes[0].q = 111 + i;
      qv.spotLedgerSave();
    }, i);
  }
  await plugIn(office, home);
  const flows = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const { N, E } = qv.qvEntryOf(qv.qvCurLine().intersections[1])!.plan!.arms;
      return [qv.state.spotLedger.length, N.lanes[0].q, E.lanes[0].q];
    });
  // Five entries and not ten: each junction was filed on both computers and has to become one
  // record, with both flows in it.
  const typed = [5, 111, 112];
  await expect
    .poll(() => onEach([office, home], flows), { timeout: 30_000, interval: 1500 })
    .toEqual([typed, typed]);
});

test('a junction that one computer renames keeps its entry on another, which saves its arterial before it has heard of it', async ({
  open,
}) => {
  const office = await open();
  await office.page.evaluate(() => qv.lineToSpotSync(qv.qvCurLine()));
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => junctions(home.page)).toHaveLength(5);
  const saved = await tip(office.page);
  await office.page.evaluate(() => qv.qvJunctionRename(qv.qvCurLine().intersections[0], '世纪广场'));
  await expect.poll(() => tip(office.page)).not.toBe(saved);
  // Home changes another junction of the same arterial straight after the office's rename. Saving
  // the arterial from here must not put the old name back or part the junction from its entry.
  await home.page.evaluate(() => qv.ldSetIt(1, 'roadWidth', '33'));
  const names = () =>
    home.page.evaluate(() => {
      const [it] = qv.qvCurLine().intersections;
      return [it.name, qv.qvEntryOf(it)?.name];
    });
  await expect.poll(names).toEqual(['世纪广场', '世纪广场']);
});

test('what was typed for an entry goes with it when another computer deletes it, also where its arterial files it anew', async ({
  open,
}) => {
  const { office, home } = await twoComputers(open);
  // Gives undefined while the junction has no entry, so a poll during the deletion goes on without
  // an error.
  const timeLeft = async (machine: Opened) => {
    await pull(machine);
    return machine.page.evaluate(() => qv.qvEntryOf(qv.qvCurLine().intersections[1])?.plan?.leftTh);
  };
  const both = () => onEach([office, home], timeLeft);
  await office.page.evaluate(() => qv.optimizeNow());
  await expect.poll(both).toEqual([100, 100]);
  await office.page.evaluate(() => {
    qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id);
    qv.spotEnsure().leftTh = 94;
    qv.spotLedgerSave();
  });
  await expect.poll(both).toEqual([94, 94]);
  await unplug(office);
  await home.page.evaluate(() => qv.archiveDeleteDo(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id));
  // The deletion must have become a row before home files the junction anew, and the second poll
  // waits until no row is marked deleted. The office then comes back to a new entry, with nothing
  // left to tell it that the old one went.
  const isToldGone = () => home.page.evaluate(() => qv.qvDataSync.rows().some(({ deleted }) => deleted));
  await expect.poll(isToldGone).toBe(true);
  await home.page.evaluate(() => qv.optimizeNow());
  await expect.poll(isToldGone).toBe(false);
  await plugIn(office);
  // 94 was typed before the deletion and 100 is what a newly filed entry has. If 94 came back, the
  // office's old copy would have been merged into the new entry.
  await expect.poll(both).toEqual([100, 100]);
});

test('a junction that two computers add apart has one entry, with what was typed on both and what is open of it', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  const machines = [office, home];
  await unplug(...machines);
  /** Adds the junction if it isn't there, and types a flow. */
  const enter = ({ page }: Opened, arm: 'N' | 'E' | 'S', q: number) =>
    page.evaluate(
      ([arm, q]) => {
        const [{ lat, lng }] = qv.qvCurLine().intersections;
        if (!qv.spotLedgerFind('新桥路口')) {
          // The flow also shifts the spot a little: 111 gives 0.000111 degrees and 112 gives
          // 0.000112, roughly a tenth of a metre apart. The two computers thus add one junction at
          // almost, but not exactly, the same place.
          qv.qvDoAddPoint({ lat: lat + q / 1e6, lng: lng + 0.006 }, 'add', '新桥路口');
          qv.optimizeNow();
        }
        qv.openSpotFromLedger(qv.spotLedgerFind('新桥路口')!.id);
        qv.spotEnsure().arms[arm].lanes[0].q = q;
        qv.spotLedgerSave();
      },
      [arm, q] as const,
    );
  await enter(office, 'N', 111);
  await enter(home, 'E', 112);
  // The other computer reads the entry, and not what is typed there afterwards.
  await plugIn(home);
  const isSent = () =>
    home.page.evaluate(() =>
      qv.qvDataSync.rows().some(({ name, kind }) => kind === 'point' && name === '新桥路口'),
    );
  await expect.poll(isSent, { timeout: 20_000 }).toBe(true);
  await unplug(home);
  await enter(home, 'S', 113);
  // The yellow time, 4 at the office and 5 at home, is set without saving, so it exists only in
  // what is open. The timing and the wizard are opened on the same entry, to see whether all of
  // them follow when two entries become one.
  for (const [i, { page }] of machines.entries())
    await page.evaluate((i) => {
      const { id } = qv.spotLedgerFind('新桥路口')!;
      qv.spotEnsure().yellow = 4 + i;
      qv.archiveOpenTiming(id);
      qv.archiveEditWizard(id);
    }, i);
  const found = ({ page }: Opened) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const entries = qv.state.spotLedger.filter(({ name }) => name === '新桥路口');
      const { __archWiz } = qv as unknown as { __archWiz: ArchWizState };
      const { __entry, yellow, arms } = qv.spotEnsure();
      // One of the two entries loses its id in the merge. What is open in three places must point
      // to the id that is left, or a later save would go to an entry that no longer exists.
      const isOpen = [__entry, __archWiz.editId, qv.archiveCur()?.id].every((id) => id === entries[0].id);
      const flows = [entries[0].plan!.arms, arms].map(({ N, E, S }) =>
        [N, E, S].map(({ lanes }) => lanes[0].q),
      );
      return [entries.length, isOpen, yellow, ...flows];
    });
  await plugIn(office);
  // Nobody has typed a flow for the south arm at the office, and home's 113 was entered offline.
  // The value expected there is therefore whatever the office has now.
  const [{ q }] = await office.page.evaluate(() => qv.spotEnsure().arms.S.lanes);
  const first = [111, 112, q];
  await expect
    .poll(() => found(office), { timeout: 30_000, interval: 1500 })
    .toEqual([1, true, 4, first, first]);
  await plugIn(home);
  const all = [111, 112, 113];
  // The flows agree on both computers, saved as well as open, while each keeps its own unsaved
  // yellow time.
  await expect
    .poll(() => onEach(machines, found), { timeout: 30_000, interval: 1500 })
    .toEqual([4, 5].map((yellow) => [1, true, yellow, all, all]));
  const ids = ({ page }: Opened) => junctions(page);
  const [there, here] = await onEach(machines, ids);
  expect(here).toEqual(there);
});

test('junctions that nobody has placed keep their entries, though two arterials give them one name and one spot', {
  timeout: 100_000,
}, async ({ open }) => {
  const machines = Object.values(await twoComputers(open));
  await unplug(...machines);
  const add = async ({ page }: Opened) => {
    await page.evaluate(() => {
      qv.qvBeginLine('上海市');
      qv.ldAddIt();
      qv.optimizeNow();
    });
    return junctions(page);
  };
  // The entries of both computers together, noted before either hears of the other. Finding just
  // these on both later shows that none was merged, dropped or filed again.
  const filed = (await onEach(machines, add)).flat().sort();
  await plugIn(...machines);
  const found = async (machine: Opened) => {
    await pull(machine);
    // Both have the entry that comes first.
    await machine.page.evaluate(() => qv.optimizeNow());
    return junctions(machine.page);
  };
  await expect
    .poll(() => onEach(machines, found), { timeout: 30_000, interval: 1500 })
    .toEqual([filed, filed]);
  // Once more after both have settled: another pull and another optimisation must not file new
  // entries.
  expect(await onEach(machines, found)).toEqual([filed, filed]);
});

test('two junctions that got one name on two computers both stay, each with its entry and its saved plan', {
  timeout: 200_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  await unplug(office, home);
  for (const [i, { page }] of [office, home].entries()) {
    // Plans of one arterial go by the second in which they were saved.
    await page.waitForTimeout(i * 1000);
    await page.evaluate((i) => {
      const { lat, lng } = qv.qvCurLine().intersections.at(-1)!;
      // Both get the name 路口6 at different places, 0.006 and 0.0197 degrees east of the last
      // junction. Unlike junctions added at one spot, these are two and must both stay.
      qv.qvDoAddPoint({ lat, lng: lng + 0.006 + i * 0.0137 }, 'add', '路口6');
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
    }, i);
  }
  await plugIn(office, home);
  const added = ({ page }: Opened) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const { intersections } = qv.qvCurLine();
      const planned = qv.state.savedPlans.map((plan) => plan.intersections.at(-1)!.name).sort();
      return [...intersections.slice(5).map((it) => `${it.name} ${qv.qvEntryOf(it)?.name}`), ...planned];
    });
  // The first two pair each added junction with the name of its entry, and the last two are the
  // final junctions of the saved plans. The one that becomes 路口7 must take its entry and its plan
  // with it.
  const expected = ['路口6 路口6', '路口7 路口7', '路口6', '路口7'];
  await expect
    .poll(() => onEach([office, home], added), { timeout: 60_000, interval: 1500 })
    .toEqual([expected, expected]);
});

test('two computers that save a demonstration junction, and move or time a crossing, keep both edits in one record each', {
  timeout: 200_000,
}, async ({ open }) => {
  const { lines, spotLedger } = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8')).storage
    .quilvane_v2_data;
  // The work is the first arterial of the initial data and just those entries that bear the names
  // of its junctions.
  const names = lines[0].intersections.map(({ name }: { name: string }) => name);
  const held = spotLedger.filter(({ name }: { name: string }) => names.includes(name));
  const work = { lines: [lines[0]], spotLedger: held };
  // Everybody begins with these.
  const other = await open({ work, account: { id: 'u_2', username: 'li', role: 'user' } });
  await expect.poll(() => tip(other.page)).toContain('已保存');
  const office = await open({ beside: other, work });
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => junctions(home.page).then((list) => list.length)).toBe(held.length);

  for (const { page } of [office, home]) page.on('dialog', (dialog) => void dialog.accept());
  await unplug(office, home);
  const save = (page: Page, side: 'N' | 'E', q: number) =>
    page.evaluate(
      ([side, q]) => {
        qv.openSpotFromLedger(qv.state.spotLedger[0].id);
        qv.spotEnsure().arms[side].lanes[0].q = q;
        qv.spotLedgerSave();
      },
      [side, q] as const,
    );
  await save(office.page, 'N', 321);
  await save(home.page, 'E', 222);
  // Sets the first two phases of junction 2 to 44 and 45 seconds, while home moves and renames the
  // same junction. Its record must take all of these.
  await office.page.evaluate(() => {
    for (const i of [0, 1]) qv.ldPhaseTime(2, i, `${44 + i}`);
  });
  await home.page.evaluate(() => {
    const it = qv.qvCurLine().intersections[2];
    const to = { lat: it.lat + 0.001, lng: it.lng + 0.001 };
    qv.qvAskMovePoint(2, it, to, null);
    qv.qvMovePointConfirm();
    qv.qvJunctionRename(it, '东站路口');
  });
  await plugIn(office, home);
  const stateOf = ({ page }: typeof office) =>
    page.evaluate(async (id) => {
      await qv.qvDataSync.pull();
      // Shared entries are left out of the count, so it equals the number at the start only if
      // saving on two computers made no second copy.
      const entries = qv.state.spotLedger.filter((entry) => !entry.__sharedRef);
      const { N, E } = entries.find((entry) => entry.id === id)!.plan!.arms;
      const { name, phases } = qv.qvCurLine().intersections[2];
      // Takes the former time where a phase has one and its present time otherwise: a phase with
      // time 50 and formerTime 44 gives 44, and so does one with just time 44.
      const typed = phases.slice(0, 2).map(({ time, formerTime = time }) => formerTime);
      return [entries.length, N!.lanes[0].q, E!.lanes[0].q, name, ...typed];
    }, held[0].id);
  const both = [held.length, 321, 222, '东站路口', 44, 45];
  await expect
    .poll(() => onEach([office, home], stateOf), { timeout: 30_000, interval: 1500 })
    .toEqual([both, both]);
});

test('a junction whose roads one computer changes, while another times it in its arterial, gets phases that fit it', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await office.page.evaluate(() => qv.optimizeNow());
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => junctions(home.page).then((list) => list.length)).toBe(5);
  for (const { page } of [office, home]) page.on('dialog', (dialog) => void dialog.accept());
  await unplug(office, home);
  await office.page.evaluate(() => {
    qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, null);
    qv.onSpotTypeChange('custom');
    for (const angle of [0, 90, 180, 270, 45]) qv.spotAddCustomArm(angle);
    qv.spotLedgerSave();
  });
  // The later edit.
  await noted(office);
  // Junction 1 is the one whose roads the office changes, so the phases timed here no longer fit
  // it. Junction 2 is not touched there, and its 45 seconds must survive.
  await home.page.evaluate(() => {
    qv.ldPhaseTime(1, 0, '44');
    qv.ldPhaseTime(2, 0, '45');
  });
  await plugIn(office);
  // Reading all the time would hold up what is to be sent.
  const calmly = { timeout: 30_000, interval: 1500 };
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(() => qv.qvDataSync.holdsAll())), calmly)
    .toBe(true);
  await plugIn(home);
  await expect
    .poll(() => pull(home).then(() => home.page.locator('#toastMsg').textContent()), calmly)
    .toContain('已改用路口自身的相位');
  const timed = async ({ page }: typeof office) => {
    await pull(page === home.page ? home : office);
    const { plan, phases, typed } = await page.evaluate(() => {
      const [, it, next] = qv.qvCurLine().intersections;
      const [{ time, formerTime = time }] = next.phases;
      return structuredClone({ plan: qv.qvEntryOf(it)!.plan!, phases: it.phases, typed: formerTime });
    });
    // The number of approaches, the phases with their directions, the time typed for the next
    // junction, and the reason why the phases do not fit the plan, which is empty when they do.
    // That last check runs in the test itself, on copies taken from the page.
    return [
      plan.carms?.length,
      phases.map(({ k, dir }) => `${k} ${dir}`),
      typed,
      whyUnfitFromLine(plan, phases),
    ];
  };
  const expected = await timed(home);
  // Which phases home has chosen is left open here, but the office must then come to exactly the
  // same ones.
  expect(expected).toEqual([5, expect.anything(), 45, '']);
  await expect.poll(() => timed(office), calmly).toEqual(expected);

  // One takes a road out, the other adds one: the approaches get other numbers than either had.
  await unplug(office, home);
  // The change is itself sent to the page, so it may use qv but nothing from the test around it.
  // The void before the saving keeps evaluate from waiting for a result or copying one back.
  const redraw = async ({ page }: typeof office, change: () => void) => {
    await page.evaluate(() => qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, null));
    await page.evaluate(change);
    await page.evaluate(() => void qv.spotLedgerSave());
  };
  await redraw(office, () => qv.spotDelCustomArm(1));
  await noted(office);
  await redraw(home, () => qv.spotAddCustomArm(135));
  await plugIn(office, home);
  // Five approaches less one at the office and plus one at home make five again. Each computer
  // must have five phases that fit its plan, and the 45 seconds of the next junction are still
  // there.
  const fitting = [5, expect.toSatisfy((list: string[]) => list.length === 5), 45, ''];
  await expect.poll(() => onEach([office, home], timed), calmly).toEqual([fitting, fitting]);
});
