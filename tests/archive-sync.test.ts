/** Arterials, the archive and the open design: what one of them times reaches the others. */

import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Intersection, Line } from '../app/core/model/line.ts';
import type { SpotShape } from '../app/core/model/spot.ts';
import { atRest, expect, seeded, test, WORK_STATE } from './support.ts';

/**
 * Type information for the compiler alone. The name resolves inside functions that page.evaluate
 * sends to the browser, where the application has set it. Those functions are serialised, so
 * whatever they need from this file has to be passed to them as an argument.
 */
declare const qv: Registry;

test('a junction that follows its arterial goes along with every new timing', async ({ open }) => {
  const { page } = await open();
  const before = await page.evaluate(() => {
    const { state } = qv;
    qv.optimizeNow();
    // The solver's offsets may have fractions and the ledger has whole numbers, which is why the
    // solved rows are rounded before the two lists are compared. Both have to be in the order of
    // the arterial's junctions.
    const offsets = state.spotLedger.map((entry) => entry.linePhases!.offset);
    const solved = state.lines[0].solution!.rows.map((row) => Math.round(row.offsetRel));
    const schemes = state.spotLedger.map((entry) => entry.schemes?.map((s) => s.name).join());
    qv.openSpotFromLedger(state.spotLedger[1].id);
    qv.spotApplyLinePhases();
    qv.spotLedgerSave();
    return { offsets, solved, schemes };
  });
  const count = (WORK_STATE.lines[0] as Line).intersections.length;
  expect(before.offsets).toEqual(before.solved);
  // Joining the names of a single scheme gives just that name, so this holds only if each junction
  // has exactly one scheme. An entry without schemes would give undefined and fail as well.
  expect(before.schemes).toEqual(Array(count).fill('全天'));
  const note = page.locator('#spotLineSyncTip');
  await expect.poll(() => note.textContent()).toMatch(/周期 100s.*生效中/);
  // The arterial goes on with other phases, which nobody has sent.
  await page.evaluate(() => qv.ldPhaseTime(1, 0, '60'));
  await expect.poll(() => note.textContent()).toMatch(/周期 100s.*干线现按另一套配时运行，该配时未生效/);

  const after = await page.evaluate(() => {
    const { state } = qv;
    const [line] = state.lines;
    line.commonCycle = 120;
    qv.unifyAllCycles();
    // Taken before the junction is opened again. Opening loads from the ledger, which would hide
    // whether the design that was already open had followed the new cycle by itself. The clean
    // flag shows that following doesn't count as an edit.
    const followed = { C: qv.__spotRes!.Cact, dirty: qv.qvSpotDirty() };
    const { id } = state.spotLedger[1];
    qv.openSpotFromLedger(id);
    const reopened = qv.__spotRes!.Cact;
    const entry = qv.spotLedgerSave();
    return { followed, reopened, saved: entry?.C, line: qv.itCycle(line.intersections[1]) };
  });
  // 台账配时 has nothing new for the arterial whose times the junction has, and brings them to any other.
  const told = await page.evaluate(() => {
    const [line] = qv.state.lines;
    // The deep copy has phases of its own. With a shallow one, writing to the second arterial
    // would change the first too, and the two results couldn't be told apart.
    const crossing = { ...structuredClone(line), id: 'crossing', name: '世纪大道' };
    qv.state.lines.push(crossing);
    return [line, crossing].map(({ id, intersections }) => {
      for (const phase of intersections[1].phases) phase.time += 0.4;
      // Taken after the times have been raised by 0.4 s, so "kept" means that even the fraction is
      // still there. A phase of 40 s is at 40.4 by now, which still rounds to 40 and therefore
      // counts as the same timing; writing the ledger's times would bring back the whole number.
      const before = JSON.stringify(intersections);
      qv.spotLedgerApplyToLine(id, 1);
      const isKept = JSON.stringify(intersections) === before;
      return [isKept, document.getElementById('toastMsg')!.textContent];
    });
  });
  expect(told).toEqual([
    [true, expect.stringContaining('沿用本干线的配时，未改动')],
    [false, expect.stringContaining('已应用台账配时')],
  ]);
  // Who controls the junction needs no saving.
  const mode = await page.evaluate(() => {
    qv.spotCtrlToStandalone();
    const dirty = qv.qvSpotDirty();
    // Loads the design from the ledger once more without saving first, so the mode that is read
    // next can only be standalone if the switch itself has stored it.
    qv.openSpotFromLedger(qv.state.spotLedger[1].id);
    return [dirty, qv.spotEnsure().ctrlMode];
  });
  expect(mode).toEqual([false, 'standalone']);
  expect(after).toEqual({ followed: { C: 120, dirty: false }, reopened: 120, saved: 120, line: 120 });
});

test('what is saved after 载入 goes into an arterial as long as the junction stands on one, also before that is optimised', async ({
  open,
}) => {
  const hours = { name: '全天', start: '00:00', end: '23:59', days: 'all' };
  // Each entry takes its name and position from a junction of the arterial, which ties the two
  // together although nothing has been optimised and the entries have no phases from the arterial
  // yet.
  const spotLedger = (WORK_STATE.lines[0] as Line).intersections.slice(0, 2).map(({ name, lat, lng }) => {
    const schemes = [{ ...hours, id: 'SC1', fromPeriod: true, C: 60 }];
    return { id: name, name, lat, lng, plan: spotDefault(), periods: [hours], schemes };
  });
  // The second arterial has no junctions. It is what remains after the first is deleted, so by
  // then neither entry stands on any arterial.
  const lines = [...WORK_STATE.lines, { id: 'b', name: '二路', city: '上海市', intersections: [] }];
  const { page } = await open({ work: { spotLedger, lines } });
  // Playwright dismisses dialogs when nobody listens, which would answer a confirmation with no
  // and stop the save or the deletion halfway.
  page.on('dialog', (question) => question.accept());
  const save = (i: number) =>
    page.evaluate((i) => {
      qv.switchTab('evaluation');
      qv.spotLedgerLoad(qv.state.spotLedger[i].id);
      // Makes the design differ from what is filed. Saved unchanged, it would have nothing to
      // bring to the arterial.
      qv.spotEnsure().arms.E.lanes[1].q += 300;
      qv.spotLedgerSave();
      return document.getElementById('toastMsg')!.textContent;
    }, i);
  expect(await save(0)).toContain('已同步到干线 1 处');
  await page.evaluate(() => qv.deleteLine('line-yanggao'));
  expect(await save(1)).toContain(`${spotLedger[1].name} · 全天`);
});

test('a saved arterial puts its run window into force, and says whose it replaced', async ({ open }) => {
  const [line] = WORK_STATE.lines as Line[];
  // Bears the name of the arterial's first junction but lies far away from it. An entry must not
  // be taken for a junction because of the name alone, so the arterial has to file one of its own
  // beside it.
  const stranger = { id: 'far', name: line.intersections[0].name, lat: 30, lng: 120, C: 70 };
  const { page } = await open({ work: { spotLedger: [stranger] } });
  const running = await page.evaluate(() => {
    const { state } = qv;
    qv.optimizeNow();
    // The stranger keeps the first place, so the entry that the optimisation has added for the
    // arterial's first junction comes second.
    const [, entry] = state.spotLedger;
    const { offset } = entry.linePhases!;
    qv.openSpotFromLedger(entry.id);
    qv.spotLedgerSave();
    qv.openLineDetail(state.lines[0].id);
    // From here on the arterial has no solution from which an offset could be taken. Saving it has
    // to leave the offset that the ledger already has.
    delete state.lines[0].solution;
    // Picked once for 自定义日期, which isn't chosen any more.
    qv.qvLineSchedule(state.lines[0]).dates = ['2027-05-01'];
    qv.applyLineDetail();
    // The moment asked about below is a Wednesday in March, as Date counts months from zero. It
    // isn't the day in the leftover list, so a scheme still bound to that list wouldn't be the
    // active one.
    const saved = state.spotLedger[1];
    return {
      offset: saved.linePhases!.offset === offset,
      mode: saved.ctrlMode,
      now: qv.archiveActiveScheme(saved, new Date(2026, 2, 4, 8))?.name,
      stranger: state.spotLedger[0],
      dirty: qv.qvLineDirty(state.lines[0]),
    };
  });
  expect(running).toMatchObject({
    offset: true,
    mode: '干线绿波',
    now: `${line.name} 00:00–23:59（干线下发）`,
    dirty: false,
  });
  expect(running.stranger).not.toHaveProperty('linePhases');
  const notice = page.getByRole('dialog', { name: '单点方案被替换提醒' });
  await expect.poll(() => notice.textContent()).toContain('单点全天方案');
  // An element of the page, unlike the browser's own dialogs, so it must be closed by its button.
  // The next check doesn't wait, which means that the click has to hide it at once.
  await notice.getByRole('button', { name: '我知道了' }).click();
  expect(await notice.isVisible()).toBe(false);

  // Earlier versions have issued such dates.
  await page.evaluate(() => {
    for (const scheme of qv.state.spotLedger.flatMap(({ schemes = [] }) => schemes))
      if (scheme.source === 'arterial') Object.assign(scheme, { dateMode: 'workday', dates: ['2027-05-01'] });
    Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { mode: 'workday', dates: [] });
    qv.saveCurrentPlan();
  });
  const told = page.locator('#toastMsg');
  // Waits for the message of this save before the next line looks for what must be missing.
  // Checked too early, an older message would pass that test without proving anything.
  await expect.poll(() => told.textContent()).toContain('方案已保存');
  expect(await told.textContent()).not.toContain('就此结束');

  // A junction whose plan of the arterial somebody has deleted isn't said to run that.
  page.on('dialog', (dialog) => dialog.accept());
  const save = async () => {
    await page.evaluate(() => {
      qv.openSpotFromLedger(qv.state.spotLedger[1].id);
      qv.spotLedgerSave();
    });
    return told.textContent();
  };
  expect(await save()).toContain(`「${line.name}」下发的时段内仍按干线运行`);
  await page.evaluate(() => qv.spotSchemeDelete(qv.spotEnsure().schemes.find((s) => s.fromLine)!.id!));
  // The lookahead sits right after the opening words and rejects the phrase anywhere later in the
  // line, so the save has to succeed and also stay silent about the arterial.
  expect(await save()).toMatch(/^已保存到路口台账(?!.*按干线运行)/);
});

test('a junction that runs on its own and its arterial leave each other alone until it comes back', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (dialog) => void dialog.accept());
  const steps = await page.evaluate(() => {
    const { state } = qv;
    const [line] = state.lines;
    // Looked up anew each time, since a save may put another object into the ledger. A reference
    // kept from the start could go on showing the old one.
    const entry = () => state.spotLedger[1];
    const running = () => {
      const { by, C } = qv.qvRunsNow(entry());
      return [by, C];
    };
    const timing = () => JSON.stringify(line.intersections.map((it) => it.phases));
    qv.optimizeNow();
    qv.openSpotFromLedger(entry().id);
    qv.spotCtrlLeaveLine();
    // A copy, because the steps that follow could change the entry in place, and comparing it with
    // itself would then prove nothing.
    const left = structuredClone(entry());
    line.commonCycle = 120;
    qv.unifyAllCycles();
    qv.openLineDetail(line.id);
    qv.applyLineDetail();
    const kept = [structuredClone(entry()), running()[0]];
    // The arterial has its cycle of 120 s by now. This one snapshot serves for the save on its
    // own, for the return to the arterial and for both rounds of the wizard, none of which may
    // alter the arterial's phases.
    const before = timing();
    qv.openSpotFromLedger(entry().id);
    qv.spotLedgerSave();
    const isLineKept = timing() === before && entry().standalone;
    qv.spotCtrlToArterial();
    const back = running();
    const issued = entry().schemes!.at(-1)!.fromLine;
    // 时段方案 lists what the design has.
    const listed = qv.spotEnsure().schemes.at(-1)!.C;

    // 编辑 brings it back as well, and its next recount leaves the arterial's phases alone.
    qv.spotCtrlLeaveLine();
    qv.archiveEditWizard(entry().id);
    qv.archWizStep(2);
    // Read before the mode is set, to show that the wizard starts from the junction's present
    // state and not from the arterial's.
    const shown = document.querySelector<HTMLSelectElement>('#awCtrl')!.value;
    qv.archWizInfoSet('ctrl', '干线绿波');
    qv.archWizFinalGo();
    const edited = running();
    qv.archiveEditWizard(entry().id);
    // Heavy traffic on one lane gives the recount a reason to choose other phases. The junction
    // follows the arterial again at this point, so a recount that wrote its result there would
    // show in the final comparison.
    qv.archWizLaneSet('E', 1, 'q', '900');
    qv.archWizFinalGo();
    return { left, kept, isLineKept, back, issued, listed, edited, shown, isStillKept: timing() === before };
  });
  expect(steps.kept).toEqual([steps.left, 'scheme']);
  expect(steps).toMatchObject({
    isLineKept: true,
    back: ['arterial', 120],
    issued: (WORK_STATE.lines[0] as Line).name,
    listed: 120,
    shown: '单点优化',
    edited: ['arterial', 120],
    isStillKept: true,
  });
});

test('a deleted arterial times none of its former junctions', async ({ open }) => {
  const [line] = WORK_STATE.lines as Line[];
  const other = { ...line, id: 'other', name: '别的干线', intersections: [] };
  const { page } = await open({ work: { lines: [line, other] } });
  page.on('dialog', (dialog) => void dialog.accept());
  const [before, after, opened, left] = await page.evaluate(() => {
    const { state } = qv;
    const timing = () =>
      state.spotLedger.map((entry) => {
        // Together with the next line this sums up an entry in one string: who times it, whether
        // it has phases from an arterial, whether it has a scheme issued by one, and whether a
        // scheme was picked by hand. Deleting the arterial has to clear the last three.
        const issued = entry.schemes?.some(({ source }) => source === 'arterial');
        return [qv.qvRunsNow(entry).by, !!entry.linePhases, !!issued, !!entry.manualScheme].join();
      });
    qv.optimizeNow();
    qv.openLineDetail(state.lines[0].id);
    qv.applyLineDetail();
    // Puts the arterial's scheme into force by hand at every junction. That is the hardest case
    // for the deletion, as a manual choice left behind would point to a scheme that is gone.
    for (const { id, schemes } of state.spotLedger)
      qv.archEnableScheme(
        id,
        schemes!.findIndex(({ source }) => source === 'arterial'),
      );
    const governed = timing();
    // The open design has adopted its times, and nobody has edited it.
    qv.openSpotFromLedger(state.spotLedger[0].id);
    const isEdited = () => [`${!!qv.spotEnsure().lineTimeMap}, ${qv.qvSpotDirty()}`];
    const opened = isEdited();
    qv.deleteLine(state.lines[0].id);
    return [governed, timing(), opened, isEdited()];
  });
  expect([opened, left]).toEqual([['true, false'], ['false, false']]);
  // A set of one string means that all junctions agree. It says nothing about how many there are,
  // so the length is checked apart: the deletion must leave the entries themselves in the ledger.
  expect(new Set(before)).toEqual(new Set(['arterial,true,true,true']));
  expect(new Set(after)).toEqual(new Set(['scheme,false,false,false']));
  expect(after).toHaveLength(line.intersections.length);
});

test('a junction that is taken out of its arterial runs its own plan at once, whichever way it goes', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (dialog) => void dialog.accept());
  await page.evaluate(() => {
    qv.optimizeNow();
    // Gives the arterial an end, so that adding another one further on has something to replace.
    qv.qvCurLine().intersections.at(-1)!.pointType = 'end';
    qv.openLineDetail();
    qv.applyLineDetail();
  });
  // All of these run on the same page one after the other, each on what the previous one has left.
  // The order matters, and the key names the step in a failure. Being sent to the browser, the
  // functions can use nothing from this test.
  const ways: Record<string, () => void> = {
    '下一步 → 计算': () => {
      qv.openLineDetail();
      qv.ldDelIt(1);
      qv.gotoOptimize();
    },
    'another end': () => {
      const { lat, lng } = qv.qvCurLine().intersections.at(-1)!;
      qv.qvDoAddPoint({ lat: lat + 0.004, lng }, 'end', '新终点');
    },
    '-路口': () => qv.removeIntersection(),
    '2个路口': () => qv.parseCommand('2个路口'),
    重置: () => qv.resetAll(),
  };
  for (const [name, way] of Object.entries(ways)) {
    await page.evaluate(way);
    // Lists every junction that an arterial still governs in some respect: by timing it now, by an
    // issued scheme, or by phases left in its entry. Nothing is saved in between, so the step
    // itself must have cleared them.
    const governed = await page.evaluate(() =>
      qv.state.spotLedger.flatMap((entry) => {
        const { by } = qv.qvRunsNow(entry);
        const issued = entry.schemes?.some(({ source }) => source === 'arterial');
        return by === 'arterial' || issued || entry.linePhases ? entry.name : [];
      }),
    );
    const standing = await page.evaluate(() => qv.qvCurLine().intersections.map((it) => it.name));
    // The junctions that are still on the arterial may be governed by it. Any other name in the
    // list was let go without being released, and is shown by the failure.
    expect(
      governed.filter((junction) => !standing.includes(junction)),
      name,
    ).toEqual([]);
  }
});

test('a junction keeps its own timing beside the one that its arterial gives it', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await expect.poll(() => page.evaluate(() => qv.state?.spotLedger.length)).toBeGreaterThan(1);
  page.on('dialog', (dialog) => void dialog.accept());
  const seen = await page.evaluate((name) => {
    const entry = () => qv.spotLedgerFind(name)!;
    const line = qv.state.lines.find(({ intersections }) => intersections.some((it) => it.name === name))!;
    const times = (phases: readonly { time: number }[]) => phases.map(({ time }) => time).join();
    const given = () => times(line.intersections.find((it) => it.name === name)!.phases);
    const shown = () => `${qv.spotEnsure().ctrlMode} ${times(qv.__spotRes!.phases)}`;
    // Without a period the search finds nothing and passes undefined, which opens the junction
    // without choosing a period. With a name it opens the design for those hours.
    const opened = (period?: string) => {
      qv.openSpotFromLedger(
        entry().id,
        entry().periods!.find((p) => p.name === period),
      );
      return shown();
    };
    const own = opened();
    const before = given();
    qv.spotApplyLinePhases();
    qv.spotLedgerSave();
    const kept = given() === before;

    // The arterial goes on to another cycle.
    qv.selectLine(line.id);
    line.commonCycle = 110;
    qv.unifyAllCycles();
    // The first value is read from the design that is already open, the second after loading it
    // again. Both must match the arterial's new phases, so following works at once and is also
    // filed.
    const adopted = [shown(), opened()].map((timing) => timing === `arterial ${given()}`);
    const morning = opened('早高峰');
    qv.spotLedgerSave();
    const still = opened() === `arterial ${given()}`;

    qv.spotClearLinePhases();
    const bar = document.getElementById('spotCtrlTip')!.textContent!;
    qv.spotLedgerSave();
    // Must equal the timing read at the very start. The arterial's phases have been shown, saved
    // and replaced since then, and none of that may overwrite the junction's own.
    const released = opened();
    Object.assign(qv.qvLineSchedule(line), { start: '07:00', end: '19:00' });
    qv.saveCurrentPlanExec(0, '日间');
    const issued = [shown(), opened(), qv.qvSpotDirty()];

    qv.spotCtrlToStandalone();
    // Asks what runs at a given time of day without opening the design. At eight it must be the
    // morning plan, once the arterial no longer governs the junction.
    const at = (time: string) => times(qv.qvRunsNow(entry(), new Date(`2026-12-25T${time}`)).phases.list);
    return { own, kept, adopted, morning, still, bar, released, issued, alone: at('08:00') };
  }, '春晓红旗路口');
  const { own, morning } = seen;
  expect(own).toMatch(/^standalone/);
  expect(seen).toMatchObject({ kept: true, adopted: [true, true], still: true, released: own });
  expect(seen.bar).toMatch(/路口现随「红旗大道」运行（周期 110s）；此处是它的单点配时/);
  expect(seen.issued).toEqual([own, own, false]);
  expect(`standalone ${seen.alone}`).toBe(morning);

  // Sent once more, the same phases leave the arterial the overlap that it has chosen for them.
  const sent = await page.evaluate((name) => {
    const entry = qv.spotLedgerFind(name)!;
    qv.openSpotFromLedger(entry.id);
    qv.spotCtrlToArterial();
    // The numbers only make it happen twice. The second sending brings back the phases that the
    // first one has left, and must not change them again.
    return [1, 2].map(() => {
      qv.spotToLineSync();
      return qv.qvRunsNow(entry).phases.list.map(({ time }) => time);
    });
  }, '中山创新路口');
  expect(sent[0]).toHaveLength(4);
  expect(sent[1]).toEqual(sent[0]);

  // The arterial's one timing takes over that of any period, also of hours in which it doesn't run, whichever way it was opened.
  for (const way of ['去优化', '时段方案']) {
    const told = await page.evaluate(
      ([name, way]) => {
        const entry = qv.spotLedgerFind(name)!;
        const line = qv.state.lines.find(({ intersections }) =>
          intersections.some((it) => it.name === name),
        )!;
        const morning = <T extends { name?: string }>(of?: T[]) => of!.find((own) => own.name === '早高峰')!;
        qv.openSpotFromLedger(entry.id, way === '去优化' ? morning(entry.periods) : null);
        if (way === '时段方案') qv.spotSchemeLoad(morning(entry.schemes).id!);
        // Only the first window agrees with the hours of the morning period, so it alone gives no
        // remark. A wider window, another part of the day and the whole day must each be pointed
        // out.
        return ['07:00–09:00', '07:00–19:00', '17:00–19:00', '00:00–24:00'].map((hours) => {
          const [start, end] = hours.split('–');
          Object.assign(qv.qvLineSchedule(line), { start, end });
          qv.spotToLineSync();
          return document
            .getElementById('toast')!
            .textContent.includes(`当前方案的运行时段是 ${hours}，不是「早高峰」`);
        });
      },
      ['中山创新路口', way],
    );
    expect(told, way).toEqual([false, true, true, true]);
  }

  // What is saved or sent waits for the arterial to let the junction go, or to get it back.
  const message = page.locator('#toastMsg');
  const STANDS_ALONE = '路口现为单点独立运行，恢复干线协调后才按此运行';
  expect(await message.textContent()).not.toContain(STANDS_ALONE);
  await page.getByRole('button', { name: '保存该时段' }).click();
  expect(await message.textContent()).toMatch(
    /^已保存时段方案：早高峰（已同步路口台账）；路口现随「创新大道」全天运行/,
  );
  await page.evaluate(() => {
    qv.spotFollowLine(false);
    qv.spotToLineSync();
  });
  expect(await message.textContent()).toContain(STANDS_ALONE);
  await page.evaluate(() => qv.spotFollowLine(true));

  // Nor does it run in a longer cycle than before, however much traffic comes with it.
  await page.evaluate((name) => {
    const lines = qv.state.lines.filter(({ intersections }) => intersections.some((it) => it.name === name));
    for (const { id } of lines) {
      // The change of cycle names no arterial and applies to the one whose detail is shown, so
      // each has to be shown first.
      qv.configShowDetail(id);
      qv.onCommonCycleChange(45);
    }
    qv.switchTab('spot');
    const entry = qv.spotLedgerFind(name)!;
    qv.openSpotFromLedger(
      entry.id,
      entry.periods!.find((p) => p.name === '早高峰'),
    );
  }, '中山创新路口');
  await page.getByLabel('启动损失(s)').fill('8');
  await page.getByRole('button', { name: '⇄ 同步到干线' }).click();
  await expect
    .poll(() => page.locator('#toastMsg').textContent())
    .toMatch(/公共周期 45s 放不完该路口的流量，至少需要 \d+s/);
  await expect.poll(() => page.locator('.spot-timing').textContent()).toContain('干线同步配时 45 s');

  // Its phases keep their shares there, so that the shortest cycle of all leaves one of them too short.
  const [shortest, needed] = await page.evaluate(() => {
    const { phases, L, Y, Cact } = qv.__spotRes!;
    // Tells whether every phase can carry its traffic in a cycle of C seconds. The phase is scaled
    // by its share, while the part that isn't green stays fixed. With 30 s of 60, 25 of them
    // green, and y of 0.3, a cycle of 24 gives 12 − 5 = 7 against 7.2 needed, and one of 25 gives
    // 7.5 against 7.5.
    const serves = (C: number) => phases.every(({ time, g, y }) => (time / Cact) * C - (time - g) >= y * C);
    // The limit if green could be divided freely: with 16 s lost and a flow ratio of 0.75 it is 16
    // / 0.25 = 64 s. The loop starts there and ends only if the share of each phase is larger than
    // its y.
    const shortest = Math.ceil(L / (1 - Y));
    let C = shortest;
    while (!serves(C)) C++;
    return [shortest, C];
  });
  // Makes sure that the two cycles differ here. If they were equal, the message would look right
  // even if it ignored the fixed shares.
  expect(needed).toBeGreaterThan(shortest);
  expect(await page.locator('#toastMsg').textContent()).toContain(`至少需要 ${needed}s`);
});

test('where only people cross an arterial they keep their green there, and everywhere else a recount reaches it', async ({
  open,
}) => {
  const [{ intersections }] = WORK_STATE.lines as { intersections: Intersection[] }[];
  /** Filed with one phase for each road, set by hand. */
  const entryAt = (i: number, type: SpotShape, crossed: readonly ('N' | 'S')[]) => {
    const { name, lat, lng } = intersections[i];
    const plan = { ...spotDefault(), type, name, lat, lng };
    // Without vehicles from these approaches only people are left to cross the arterial there,
    // which is the case that the test is about.
    for (const dir of crossed) for (const lane of plan.arms[dir].lanes) lane.q = 0;
    // They add up to 70 s, not to the arterial's 100. Scaled to its cycle, 48 / 70 gives 68.6 and
    // 22 / 70 gives 31.4, hence the 69 and 31 expected below.
    const customPhases = Object.entries({ ew_str: 48, ns_str: 22 }).map(([k, time]) => ({ k, time }));
    const periods = [{ name: '全天', start: '00:00', end: '23:59', phaseMode: 'custom', customPhases }];
    return { id: String(i), name, lat, lng, city: '上海市', plan, periods };
  };
  const spotLedger = [
    entryAt(1, 'cross', ['N', 'S']),
    entryAt(2, 'T_south', ['S']),
    entryAt(3, 'cross', []),
    entryAt(4, 'T_south', ['S']),
  ];
  const { page } = await open({ work: { spotLedger } });
  page.on('dialog', (question) => void question.accept());
  const [told, recounted, optimised] = await page.evaluate(() => {
    const { intersections } = qv.qvCurLine();
    const greens = () =>
      [1, 2, 3, 4].map((i) => {
        const phases = intersections[i].phases.map(({ k, time }) => `${k} ${Math.round(time)}`);
        // Sorted, so that the comparison is about which phases there are and how long they last,
        // not about their order.
        return phases.sort().join();
      });
    // Leaves out the fourth junction on purpose: it goes into the recount with the phases that the
    // arterial had for it.
    const told = [1, 2, 3].map((i) => {
      qv.spotLedgerApplyToLine('', i);
      return document.getElementById('toastMsg')!.textContent;
    });
    for (const id of ['1', '2', '3', '4']) {
      qv.archiveEditWizard(id);
      qv.archWizLaneSet('E', 1, 'q', '900');
      qv.archWizFinalAsk();
    }
    const recounted = greens();
    qv.optimizeNow();
    return [told, recounted, greens()];
  });
  expect(told[0]).toContain('（全天 · 周期 100s · 2 相位）');
  // Nobody goes straight on across a missing road, and the third junction had 50 s for each of its own. The last one still had
  // phases of the arterial's own, of which one is for such a road.
  expect(recounted).toEqual([
    'ew_str 69,ns_str 31',
    'ew_str 69,ns_perm 31',
    'ew_perm 53,ns_perm 47',
    'ew_str 69,ns_perm 31',
  ]);
  // The optimisation has to arrive at the same phases and rounded times as the recounts, or every
  // run of it would undo them.
  expect(optimised).toEqual(recounted);
});

test('a night cycle that is too short to cross in is named when it is saved, and in the design that takes it', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  /** Saves 创新大道 with another cycle. Tells for how many junctions that is too short, and which cycle would do. */
  const saveWith = async (cycle: number): Promise<[junctions: number, needed: number]> => {
    await page.evaluate((cycle) => {
      qv.switchTab('config');
      qv.configShowDetail(qv.state.lines.find(({ name }) => name === '创新大道')!.id);
      qv.onCommonCycleChange(cycle);
      qv.applyLineDetail();
    }, cycle);
    const message = await atRest(() => page.locator('#toast').innerText());
    // Without a warning the pattern doesn't match, and the defaults give no names and NaN as the
    // cycle.
    const [, names = '', needed] = /；((?:「[^」]+」)+)的行人来不及过街.*加到 (\d+)s/.exec(message) ?? [];
    // Splitting at the opening bracket gives one part more than there are names: 「A」「B」 makes
    // three parts, so two junctions. An empty string makes one part, so none.
    return [names.split('「').length - 1, Number(needed)];
  };
  const [junctions, needed] = await saveWith(56);
  expect(junctions).toBe(6);
  // One second less must still be too short while the cycle itself is enough, which proves that
  // the message names the smallest whole cycle and not just some sufficient one.
  expect((await saveWith(needed - 1))[0]).toBeGreaterThan(0);
  for (const cycle of [needed, 85]) expect((await saveWith(cycle))[0]).toBe(0);

  // A save of the longest arterial names each junction twice, and what ends on the roads that it crosses. All can be read.
  await page.evaluate(() => {
    qv.configShowDetail(qv.state.lines.find(({ name }) => name === '红旗大道')!.id);
    qv.onCommonCycleChange(45);
    for (const [start, end] of [
      ['22:00', '05:00'],
      ['23:00', '06:00'],
    ]) {
      Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
      // Builds a new time for each junction and round from the hour of the end and the index: at
      // index 3 it is 53 in the first round and 63 in the second. The phases so no longer fit the
      // cycle, and the save has that to report too.
      for (const i of qv.qvCurLine().intersections.keys()) qv.ldPhaseTime(i, 0, `${end.slice(1, 2)}${i}`);
      qv.applyLineDetail();
    }
  });
  const told = page.locator('#toastMsg');
  await expect.poll(() => told.textContent()).toMatch(/归一.*就此结束.*来不及过街.*不再随「云台大道」$/);
  await page.getByRole('button', { name: '我知道了' }).click();
  // The difference is what would be hidden below the edge of the message. Zero means that even
  // this long text is shown completely.
  expect(await told.evaluate((line) => line.scrollHeight - line.clientHeight)).toBe(0);

  await saveWith(56);
  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.openSpotFromLedger(qv.state.spotLedger.find(({ name }) => name === '民生创新路口')!.id);
    // Too few to ask for the phase that the arterial has for them.
    for (const dir of ['E', 'W'] as const) qv.spotEnsure().arms[dir].lanes[0].q = 30;
    qv.spotApplyLinePhases();
  });
  const rows = await page.locator('#spotPhaseTable tbody tr').allInnerTexts();
  // Splits each row at white space and keeps three of its cells. In the last one 17 s stand
  // against 20 s marked as insufficient, so the design that takes the arterial's phases must show
  // the shortage as well.
  expect(rows.map((row) => row.split(/\s+/).filter((_, i) => [1, 7, 8].includes(i)))).toEqual([
    ['东西直行', '29s', '14s'],
    ['东西左转', '10s', '—'],
    ['南北通行', '17s', '20s（不足）'],
  ]);
  expect(await page.locator('#spotTip').innerText()).not.toContain('强制');
});

test('the roads of a junction stay with their approaches until somebody knows better', async ({ open }) => {
  const [line] = WORK_STATE.lines as Line[];
  const name = '白云路与解放大道交叉口';
  // Three junctions in a line to the north, 0.004 degrees of latitude apart, which is about the
  // 445 m given as distance. The first has the distance 0, since i && 445 yields i itself when
  // that is zero.
  const { page } = await open({
    work: {
      lines: [
        {
          ...{ ...line, id: 'north', name: '解放大道', upDir: '北', downDir: '南' },
          intersections: ['南口', name, '北口'].map((name, i) => ({
            ...{ ...line.intersections[0], name, distance: i && 445 },
            lat: line.intersections[0].lat + i * 0.004,
          })),
        },
      ],
      currentLineId: 'north',
    },
  });
  const roads = () =>
    page.evaluate(() => {
      // Searches for a part of the name that all the renaming below leaves alone. One approach of
      // each road is enough to see which way round they are.
      const { arms } = qv.state.spotLedger.find((entry) => entry.name.includes('白云'))!.plan!;
      return [arms.N, arms.E].map((arm) => arm!.name).join('、');
    });
  const rename = async (to: string) => {
    await page.locator('#spotJnameTop').fill(to);
    await page.locator('#spotJnameTop').press('Enter');
    await page.evaluate(() => qv.spotLedgerSave());
  };
  // At once, not with the next save.
  await page.evaluate(() => qv.optimizeNow());
  expect(await roads()).toBe('白云路、解放大道');
  await page.evaluate((name) => {
    const { arms } = qv.state.spotLedger.find((entry) => entry.name === name)!.plan!;
    // Swaps the roads by hand. The next optimisation must respect that, although it would have put
    // them the other way round by itself.
    for (const [dir, arm] of Object.entries(arms)) arm.name = 'NS'.includes(dir) ? '解放大道' : '白云路';
    qv.optimizeNow();
  }, name);
  expect(await roads()).toBe('解放大道、白云路');
  // Opened from its arterial, and named otherwise there.
  await page.evaluate(() => qv.juncOpenSpot('line', 'north', 1));
  await rename('白云路与解放大道路口');
  expect(await roads()).toBe('解放大道、白云路');
  // Only one of the two roads gets a new name. The approaches that had the old one must take it
  // over, while the other road stays where it is.
  await rename('白云路与解放北路');
  expect(await roads()).toBe('解放北路、白云路');
  await rename('白云路与解放大道');
  // The same two roads in reverse order. The order within the name must not turn the junction
  // round once its approaches are named.
  await rename('解放大道与白云路');
  expect(await roads()).toBe('解放大道、白云路');
  // Once a second junction bears the road's name, the arterial knows better.
  await page.evaluate(() => {
    const { plan } = qv.state.spotLedger.find((entry) => entry.name.includes('白云'))!;
    for (const [dir, arm] of Object.entries(plan!.arms))
      arm.name = 'NS'.includes(dir) ? '白云路' : '解放大道';
    // The names are now the wrong way round for an arterial to the north, yet they stay: so far
    // just one junction bears the name of its road, which isn't enough to overrule them.
    qv.optimizeNow();
  });
  expect(await roads()).toBe('白云路、解放大道');
  await page.evaluate(() => {
    qv.qvJunctionRename(qv.qvCurLine().intersections[2], '解放大道与云台路');
    qv.optimizeNow();
  });
  expect(await roads()).toBe('解放大道、白云路');
});

test('junctions that are saved as they are, or under another name, leave their arterials alone', {
  timeout: 60_000,
}, async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const found = await page.evaluate(() => {
    const phases = () =>
      JSON.stringify(qv.state.lines.map((line) => line.intersections.map((it) => [it.phases, it.overlap])));
    const before = phases();
    const said = qv.state.spotLedger.map(({ id, name }, i) => {
      qv.openSpotFromLedger(id, null);
      // Every third junction gets another name before it is saved, so both kinds of save are
      // covered in one pass over the ledger.
      if (i % 3 === 0) qv.spotSetJname(`新${name}`);
      qv.spotLedgerSave();
      return document.querySelector('#toastMsg')!.textContent!.includes('配时未改动，未写入干线');
    });
    const stays = phases() === before;
    qv.onSpotParamChange();
    qv.spotEnsure().arms.N.lanes[0].q += 200;
    const asked: string[] = [];
    // Records the question and declines it: push returns the new length, which is at least 1, and
    // its negation is false.
    globalThis.confirm = (question) => !asked.push(question!);
    // The order of the elements counts. The save runs before the questions are counted and the
    // phases compared, and it returns null because the question was declined.
    return [said.every(Boolean), stays, qv.spotLedgerSave(), asked.length, phases() === before];
  });
  expect(found).toEqual([true, true, null, 1, true]);
});

test('an arterial that was made one-way by hand stays one, whichever way the counts of a period reach it', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const asked: string[] = [];
  page.on('dialog', (question) => {
    // Every question is accepted, so none can hold up a step, but it is also noted. The test later
    // requires that none was asked while the arterial stayed one-way.
    asked.push(question.message());
    void question.accept();
  });
  const phases = () =>
    page.evaluate(() =>
      qv
        .qvCurLine()
        .intersections[1].phases.map(({ k }) => k)
        .join(' '),
    );
  await page.evaluate(() => {
    const line = qv.state.lines.find(({ upDir }) => upDir === '东')!;
    qv.selectLine(line.id);
    for (const it of line.intersections) {
      it.phaseMode = 'custom';
      // Green along the arterial for one direction only, and this phase is the coordinated one.
      // That is what has to survive the recounts.
      it.phases = ['w_thru', 'ns_perm'].map((k) => ({ k, time: 40, coord: k === 'w_thru' }));
    }
    qv.optimizeNow();
  });
  /** Counts who comes from the east in one of the four periods, or in all. */
  const count = (q: number, periods = [0, 1, 2, 3]) =>
    page.evaluate(
      ([q, periods]) => {
        for (const i of periods) {
          qv.archOptPeriodPick(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, i);
          for (const lane of qv.spotEnsure().arms.E.lanes) lane.q = q;
          qv.spotShow();
          qv.spotToLineSync();
          qv.spotLedgerSave();
        }
      },
      [q, periods] as const,
    );
  await count(0);
  expect(await phases()).toBe('w_thru ns_perm');
  await page.evaluate(() => {
    const entry = qv.qvEntryOf(qv.qvCurLine().intersections[1])!;
    // Three more ways by which phases could be recounted: the wizard, saving the plan, and
    // applying the saved plan again.
    qv.archiveEditWizard(entry.id);
    qv.archWizFinalAsk();
    qv.saveCurrentPlanExec(0, '单行');
    qv.applyPlan(qv.state.savedPlans.findIndex(({ name }) => name === '单行'));
  });
  expect(await phases()).toBe('w_thru ns_perm');
  expect(asked).toEqual([]);

  // Traffic from the east in a single period is enough to end the one-way timing, which shows that
  // the phases above were kept because of the counts and not because nothing could change them.
  await count(200, [0]);
  expect(await phases()).toMatch(/^ew_/);
});
