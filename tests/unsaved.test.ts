/*
 * Opens the app in a browser page, makes edits through its global `qv`, then tries to close,
 * switch or leave, and checks whether a question appears and what state each answer leaves.
 * Callbacks given to `page.evaluate` run in the page and hand back plain values, which are
 * compared out here. Edits carry over from one step to the next within a test, so the steps can't
 * be reordered freely.
 */
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

/**
 * Exists in the page, not in the test process: it may be named only inside functions that are sent
 * to the page, and these can't see the test's own variables.
 */
declare const qv: Registry;

/**
 * A locator is looked up again at each use, so it can be built before the modal is there.
 */
const question = (page: Page) => page.locator('#qvAskSaveModal .qv-modal');
const answer = (page: Page, label: string) => question(page).getByRole('button', { name: label }).click();

test('closing the line editor without saving takes the changes back, and only those', async ({ open }) => {
  const { page } = await open();
  const [name, junctions] = await page.evaluate(() => {
    const before = qv.qvCurLine();
    return [before.name, before.intersections.length] as const;
  });
  const line = () =>
    page.evaluate(() => {
      const { name: now, intersections, history } = qv.qvCurLine();
      return [now, intersections.length, history, qv.qvLineDirty()];
    });
  await page.evaluate(() => {
    const current = qv.qvCurLine();
    // Sets the state to go back to, so it must come before the edits. `history` is also changed
    // after it, yet has to survive the discard and not count as dirty.
    qv.qvLineMarkSaved();
    current.history = ['快照'];
    // Markup in the name shows that the question escapes it: parsed as HTML, the tags would be
    // gone from `textContent`.
    current.name = '<i>改名</i>';
    current.intersections.pop();
    // Each callback leaves a word at the end of the body, so the text's ending tells which one ran
    // last.
    qv.qvGuardLineClose(
      current,
      () => document.body.append('saved'),
      () => document.body.append('closed'),
    );
  });
  expect(await line()).toEqual(['<i>改名</i>', junctions - 1, ['快照'], true]);
  expect(await question(page).textContent()).toContain(
    `干线「<i>改名</i>」（${junctions - 1} 个路口）的配置已修改但还没保存。`,
  );
  await answer(page, '不保存关闭');
  expect(await line()).toEqual([name, junctions, ['快照'], false]);
  expect(await page.locator('body').textContent()).toMatch(/closed$/);

  // Of two approaches in one direction, a phase has released one alone: its type names the direction instead.
  const types = await page.evaluate(() => {
    const current = qv.qvCurLine();
    current.intersections[0].phases = ['c0', 'c1'].map((dir) => ({ k: 'e_thru', dir, time: 50 }));
    qv.qvLineMarkSaved();
    // Phase 1 already has the type `e_thru`, so a dirty line here means that something besides `k`
    // has changed.
    qv.ldPhaseType(0, 1, 'e_thru');
    return qv.qvLineDirty();
  });
  expect(types).toBe(true);
});

test('whatever is changed in 干线详情, × asks, or nothing has changed', { timeout: 120_000 }, async ({
  open,
}) => {
  const { page } = await open();
  const found = await page.evaluate(async () => {
    // Frame callbacks run in the order they were requested, so drawing that was queued for the
    // next frame before this call is done when it resolves.
    const drawn = async () => {
      await new Promise((done) => requestAnimationFrame(done));
    };
    // `shown()` reads the rows of `line.solution`, so there must be a solution before the first
    // snapshot.
    qv.optimizeNow();
    qv.switchTab('archive');
    const line = qv.qvCurLine();
    line.intersections[1].phaseMode = 'custom';
    // 台账配时 gives it another timing than it has.
    qv.qvEntryOf(line.intersections[1])!.plan!.ctrlMode = 'standalone';
    line.intersections[2].distance = 777;
    line.schedule = { ...qv.qvLineSchedule(line), start: '', end: '', mode: 'custom', dates: ['2027-01-01'] };

    // A second junction has all controls that any has.
    const fields = () => [
      ...document.querySelectorAll<HTMLInputElement>(
        '#ldBody > :not(.ld-card) *, #ldBody .ld-card:nth-of-type(2) *',
      ),
    ];
    /** Its fields differ, its junctions and phases don't. */
    const operation = (el: Element, event: string) =>
      `${el.getAttribute(`data-${event}`)} ${el.getAttribute(`data-${event}-args`)?.match(/"\w+"(?!:)/g) ?? ''}`;
    // Queried afresh on each call, because elements from before a redraw are no longer the ones on
    // screen. An element with both attributes gives two entries.
    const controls = () =>
      fields().flatMap((el) =>
        ['change', 'click']
          .filter((event) => el.hasAttribute(`data-${event}`) && !el.matches(':disabled'))
          .map((event) => ({ el, event, key: operation(el, event) })),
      );
    const shown = () => {
      const { solution, intersections, ...own } = line;
      const entered = [...document.querySelectorAll<HTMLInputElement>('#ldBody :is(input, select)')];
      return JSON.stringify([
        entered.map((el) => (el.type === 'checkbox' ? el.checked : el.value)),
        [own.upDir, own.commonCycle, intersections.length],
        solution!.rows.map((row) => [row.offsetShown, row.cand.key]),
      ]);
    };
    // Gives the control a value other than its present one, as an unchanged value would test
    // nothing. An empty number field becomes 7, and one with 50 becomes 57.
    const use = ({ el, event }: ReturnType<typeof controls>[number]) => {
      const typed = {
        time: '06:30',
        date: '2026-12-24',
        text: `${el.value}1`,
        number: `${Number(el.value) + 7}`,
      };
      // Wraps around: with three options, index 2 goes to 0.
      if (event === 'change' && el instanceof HTMLSelectElement)
        el.selectedIndex = (el.selectedIndex + 1) % el.options.length;
      else if (el.type === 'checkbox') el.checked = !el.checked;
      else if (event === 'change') el.value = typed[el.type as keyof typeof typed];
      // Setting a value by script fires no event, so these fields matter only to a handler that
      // reads them during the event sent below.
      for (const other of document.querySelectorAll<HTMLInputElement>('.ld-batch input[type=number]'))
        other.value = '45';
      document.querySelector<HTMLInputElement>('#qvSchedBoxLd #qvSchDatePick')!.value = '2027-01-05';
      // The event has to bubble to reach a listener on an ancestor.
      el.dispatchEvent(new MouseEvent(event, { bubbles: true }));
    };

    qv.openLineDetail();
    await drawn();
    const before = shown();
    // Numbers in the arguments are left out of a key, so `[0,"distance"]` and `[1,"distance"]`
    // under one handler count as one operation and only the first is tried.
    const keys = [...new Set(controls().map(({ key }) => key))];
    // They take effect at once, everywhere.
    const atOnce = /^(ldSetName|qvItRename|ldSetIt .*"name")/;
    const asked: string[] = [];
    const lost: string[] = [];
    for (const key of keys.filter((name) => !atOnce.test(name))) {
      // Found by key again, since earlier rounds closed and reopened the dialog.
      const control = controls().find((one) => one.key === key);
      if (!control) {
        lost.push(`${key} is gone`);
        continue;
      }
      use(control);
      await drawn();
      // A control may open a modal of its own. Closing those first means that a question seen
      // later was raised by the × button.
      for (const modal of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(modal.id);
      document.querySelector<HTMLElement>('#lineDetailModal .close-btn')!.click();
      await drawn();
      const question = document.getElementById('qvAskSaveModal');
      // The element may be in the document but hidden, so its presence alone proves nothing.
      if (question?.checkVisibility()) {
        asked.push(key.split(' ')[0]);
        qv.qvAskDo('discard');
      }
      await drawn();
      qv.openLineDetail();
      await drawn();
      // Holds on both paths: after a discard, and when no question came because nothing had
      // changed. `before` is never renewed, so one lost round can make later ones fail too.
      if (shown() !== before) lost.push(`${key}: ${shown()}`);
    }
    return { asked, lost, count: keys.length, before };
  });
  expect(found.lost, found.before).toEqual([]);
  // Without this, a dialog that drew no controls would pass with nothing lost.
  expect(found.count).toBeGreaterThan(30);
  expect(found.asked).toEqual(
    expect.arrayContaining([
      'ldSetSpeed',
      'qvLineScheduleSet',
      'ldSetIt',
      'ldSetPhaseMode',
      'spotLedgerApplyToLine',
    ]),
  );
});

test('an unsaved design holds back the switch of tabs and the end of the page', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    // The marks of two tabs are enough here.
    for (const button of document.querySelectorAll('.tab-btn')) button.remove();
    for (const tab of ['spot', 'archive']) {
      const button = document.createElement('button');
      button.className = 'tab-btn';
      button.dataset.tab = tab;
      document.body.append(button);
    }
    const design = Object.assign(qv.spotEnsure(), { name: '甲路口' });
    // The first save fails with `undefined`, the second succeeds. The rounds at the end of this
    // test use them up in this order.
    const saves = [undefined, { id: 'a', name: '甲路口' }];
    Object.assign(qv, {
      spotLedgerSave: () => {
        const saved = saves.shift();
        if (saved) qv.qvSpotMarkSaved();
        return saved;
      },
      design,
    });
    qv.qvSpotMarkSaved();
  });
  const change = (fields: object) =>
    page.evaluate((f) => Object.assign((qv as unknown as { design: object }).design, f), fields);
  const tab = () => page.locator('.tab-btn.active').getAttribute('data-tab');
  // Gives what `switchTab` returns: true if the switch went through, false if it was held back.
  const leave = () => page.evaluate(() => qv.switchTab('archive'));

  await page.evaluate(() => qv.switchTab('spot'));
  // A changed `ctrlMode` alone doesn't count as unsaved, while the changed `satFlow` below does.
  await change({ ctrlMode: 'arterial' });
  expect(await leave()).toBe(true);

  await page.evaluate(() => qv.switchTab('spot'));
  await change({ satFlow: 1600 });
  expect([await leave(), await tab()]).toEqual([false, 'spot']);
  await question(page).locator('.qv-modal-x').click();
  expect(await tab()).toBe('spot');

  // Listening has to start before the close. Dismissing the dialog keeps the page open for the
  // steps that follow.
  const asked = page.waitForEvent('dialog');
  await page.close({ runBeforeUnload: true });
  const dialog = await asked;
  expect(dialog.type()).toBe('beforeunload');
  await dialog.dismiss();

  // Leaving without saving must not mark the design as saved: the second round still needs a
  // question to answer. Its save fails, so it stays on `spot`; the third one's succeeds and moves
  // on.
  for (const [label, ends] of [
    ['不保存离开', 'archive'],
    ['保存并离开', 'spot'],
    ['保存并离开', 'archive'],
  ]) {
    await page.evaluate(() => qv.switchTab('spot'));
    await leave();
    await answer(page, label);
    expect([label, await tab()]).toEqual([label, ends]);
  }
  expect(await page.evaluate(() => qv.anyDirty())).toBe(false);
});

test('no way to another junction gives up an unsaved design unasked', async ({ open }) => {
  const entries = ['甲路口', '乙路口'].map((name, i) => ({
    id: `e${i}`,
    name,
    city: '上海市',
    plan: spotDefault(),
  }));
  const { page } = await open({ work: { spotLedger: entries } });
  await page.evaluate(() => {
    qv.openSpotFromLedger('e0');
    qv.spotEnsure().satFlow = 1234;
  });
  // Each function is sent to the page as source text, so it may use `qv` and literals but nothing
  // from this test.
  const ways: Record<string, () => unknown> = {
    openSpotFromLedger: () => qv.openSpotFromLedger('e1'),
    spotLedgerLoad: () => qv.spotLedgerLoad('e1'),
    archiveGoOptimize: () => qv.archiveGoOptimize('e1'),
    openIntersectionSpot: () => qv.openIntersectionSpot('line-yanggao', 1),
    spotMapJunctionCalc() {
      qv.renderSpotHome();
      qv.spotMapJunctionCalc(0);
    },
    juncOpenSpot: () => qv.juncOpenSpot('line', 'line-yanggao', 1),
    spotPickStart: () => qv.spotPickStart(),
    qvMonitorSpotConfig: () => qv.qvMonitorSpotConfig('e1'),
  };
  for (const [name, way] of Object.entries(ways)) {
    await page.evaluate(way);
    // Polled, since a way may raise the question only after some asynchronous work.
    await expect.poll(() => question(page).isVisible(), { message: name }).toBe(true);
    // The toast must not report a switch that is still waiting for an answer.
    expect(await page.locator('#toastMsg').textContent()).not.toContain('已切到');
    // Puts the page back to the same unsaved design, so that each way starts alike.
    await answer(page, '取消');
    const design = await page.evaluate(() => [qv.spotEnsure().name, qv.spotEnsure().satFlow]);
    expect(design, name).toEqual(['甲路口', 1234]);
  }

  // What comes up under the pointer, or gets the focus, has not been answered by what brought it up.
  const stays = async () => {
    // Both values are read before the cancel, which would hide the question.
    const seen = [await question(page).isVisible(), await page.evaluate(() => qv.spotEnsure().name)];
    await answer(page, '取消');
    return seen;
  };
  await page.evaluate(() => {
    const control = document.createElement('button');
    control.id = 'opens';
    control.dataset.click = 'openSpotFromLedger';
    control.dataset.clickArgs = '["e1"]';
    // Covers the whole viewport, so a click at any point hits this button while no modal lies
    // above it.
    control.style.cssText = 'position: fixed; z-index: 1; inset: 0';
    document.body.append(control);
  });
  const opens = page.locator('#opens');
  // Opened once just to measure where the discard button will appear.
  await page.evaluate(() => qv.openSpotFromLedger('e1'));
  const box = (await question(page).getByRole('button', { name: '不保存离开' }).boundingBox())!;
  await answer(page, '取消');
  // The first click brings up the question and the second lands where its discard button is. That
  // second click must not count as an answer.
  await page.mouse.dblclick(box.x + box.width / 2, box.y + box.height / 2);
  expect(await stays()).toEqual([true, '甲路口']);
  await opens.focus();
  // Pressing a key again without releasing it sends repeats, as a held key does. With the focus
  // moved to the discard button, the later ones land there.
  for (let i = 0; i < 4; i++) {
    await page.keyboard.down('Enter');
    await question(page).getByRole('button', { name: '不保存离开' }).focus();
  }
  await page.keyboard.up('Enter');
  expect(await stays()).toEqual([true, '甲路口']);
});
