/*
 * Checks in a real page that drawing a dialog or panel anew loses nothing the user has typed,
 * opened, focused or just clicked. The first two tests build a list of their own and draw it
 * repeatedly into one dialog, so that each drawing meets the state left by the last. The others
 * work on the program's own panels: they type without confirming, go on at once with a click or
 * key, and read from the page's records what was stored. Within a test the steps build on each
 * other, so their order matters.
 */
import type { Page } from 'playwright-core';
import type { Markup } from '../app/core/kit/markup.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

interface Item {
  id: string;
  speed: number;
  note?: string;
  closed?: boolean;
}

/** A list with whatever has a state of its own in the page, drawn by way of a dialog. */
function draw(page: Page, items: Item[], notice = ''): Promise<void> {
  // A row has four kinds of state that markup alone would reset: an open `details`, a number being
  // typed, a note, and live content that a script fills. The number field has no name and is told
  // by its change arguments, the note by its name. Values go in unescaped, so they must be free of
  // quotes and markup.
  const rows = items.map(
    ({ id, speed, note = '', closed }) =>
      `<div class="row" data-key="${id}"><details><summary>${id}</summary>…</details>
        <input type="number" value="${speed}"${closed ? ' disabled' : ''} data-change="ldSetSpeed" data-change-args='["${id}"]'>
        <input name="note-${id}" value="${note}"><i data-live="${id}">new</i></div>`,
  );
  // The banner stands before the list and pushes it down. At 150 px the list is too low for 30
  // rows, so its scroll position is put to the test as well.
  const text = `${notice && `<p class="banner">${notice}</p>`}
    <div class="list" style="height:150px;overflow:auto">${rows.join('')}</div>`;
  return page.evaluate((markup) => {
    // The import is of a type and leaves nothing at run time, so the page's own class is taken
    // from an object that the page has made.
    const MarkupOfPage = qv.qvTrafficErrHtml('').constructor as typeof Markup;
    qv.qvModal('list', '列表', new MarkupOfPage(markup));
  }, text);
}

test('a redraw keeps what the user is doing, wherever its item moves', async ({ open }) => {
  const { page } = await open();
  const items = Array.from({ length: 30 }, (_, i): Item => ({ id: `r${i}`, speed: 40 }));
  const row = (id: string) => page.locator(`#list [data-key="${id}"]`);
  await draw(page, items);
  await row('r20').locator('summary').click();
  await row('r20')
    .locator('[data-live]')
    .evaluate((el) => el.replaceChildren('lit'));
  await row('r19').locator('[name]').fill('晚高峰');
  // Filled last, so that the focus stays here and the number is still unconfirmed when the list is
  // drawn again.
  await row('r20').locator('[type="number"]').fill('55');
  const state = async () => ({
    focus: await page.evaluate(() => document.activeElement?.getAttribute('data-change-args')),
    typed: await row('r20').locator('[type="number"]').inputValue(),
    note: await row('r19').locator('[name]').inputValue(),
    open: await page.locator('#list details[open]').allTextContents(),
    live: await row('r20').locator('[data-live]').textContent(),
  });
  /** Where the row stands in its list, on screen. */
  const place = async () =>
    (await row('r20').boundingBox())!.y - (await page.locator('#list .list').boundingBox())!.y;
  const kept = { focus: '["r20"]', typed: '55', note: '晚高峰', open: ['r20…'], live: 'lit' };
  // Measured from the top of the list, so a banner above it makes no difference, whereas a row
  // added or removed above `r20` does unless the scrolling makes up for it.
  const placed = await place();
  const [first, ...others] = items;
  // Drawn one after the other in the same dialog. `r20` has 20 rows above it at first, 19 once
  // `r0` is gone, and 21 when `r0` is back with a new row behind it. As `others` begins with `r1`,
  // index 3 is `r4`.
  const changes: [string, Item[], string?][] = [
    ['the same again', items],
    ['a line above', items, '已保存'],
    ['one item less', others],
    [
      'one more, and another value',
      [first, { id: 'new', speed: 30 }, ...others.with(3, { id: 'r4', speed: 60 })],
    ],
  ];
  for (const [name, next, notice] of changes) {
    await draw(page, next, notice);
    expect({ name, ...(await state()), place: await place() }).toEqual({ name, ...kept, place: placed });
  }
  // Now `r20` has nine rows above it instead of twenty. Its place on screen isn't compared here,
  // but focus, typing and the open row must have moved with it.
  await draw(page, items.toReversed());
  expect(await state()).toEqual(kept);

  // What the record says anew counts more than what was typed.
  await draw(page, [
    { id: 'r19', speed: 40, note: '平峰' },
    { id: 'r20', speed: 50 },
  ]);
  // In the drawings before, the markup gave `r20` a speed of 40 and `r19` no note each time, which
  // is why the typed values could stay.
  expect(await state()).toMatchObject({ typed: '50', note: '平峰' });
});

test('a field whose change was refused shows again what holds, and a closed dialog forgets', async ({
  open,
}) => {
  const { page } = await open();
  await draw(page, [{ id: 'a', speed: 40 }]);
  const speed = page.locator('#list [type="number"]');
  const note = page.locator('#list [name]');
  await note.fill('草稿');
  await speed.fill('99');
  // Enter confirms the 99. The next drawing still says 40, so the change was not accepted and the
  // field goes back, while the draft of the note stays.
  await page.keyboard.press('Enter');
  await draw(page, [{ id: 'a', speed: 40 }]);
  expect([await speed.inputValue(), await note.inputValue()]).toEqual(['40', '草稿']);
  await speed.fill('99');
  // This 99 was not confirmed, but a field that is now disabled can't be finished by the user, so
  // it shows the value of the record.
  await draw(page, [{ id: 'a', speed: 40, closed: true }]);
  expect(await speed.inputValue()).toBe('40');
  await page.evaluate(() => qv.qvCloseModal('list'));
  await draw(page, [{ id: 'a', speed: 40 }]);
  expect(await note.inputValue()).toBe('');
});

test('what is clicked or chosen right after typing counts, beside what was typed', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.openLineDetail();
    qv.ldSetPhaseMode(0, 'custom');
  });
  // Locators are looked up at each use: once a phase has been moved, `row` is whichever stands
  // first by then.
  const row = page.locator('#ldBody .ld-card').first().locator('tbody tr').first();
  const coordinated = row.getByLabel('协调相位');
  const allDay = page.locator('#qvSchedBoxLd').getByText('全天(24:00)');
  /** Types a time for the first phase, goes on elsewhere, and tells what holds then. */
  const after = async (seconds: number, next: () => Promise<unknown>) => {
    // `fill` doesn't confirm the value as Enter would. It is what `next` does that must get it
    // stored, without losing its own effect.
    await row.getByLabel('相位时间').fill(String(seconds));
    await next();
    const [{ k, time, coord }] = await page.evaluate(() => qv.qvCurLine().intersections[0].phases);
    return [k, time, coord, await allDay.locator('input').isChecked()];
  };
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const choose = () =>
    row
      .getByRole('combobox')
      .click()
      .then(() => press('ArrowDown', 'Enter'));

  expect(await after(31, () => coordinated.click())).toEqual(['ew_str', 31, false, false]);
  expect(await after(32, () => allDay.click())).toEqual(['ew_str', 32, false, true]);
  expect(await after(33, () => press('Shift+Tab', 'Space'))).toEqual(['ew_str', 33, true, true]);
  expect(await after(34, choose)).toEqual(['ns_str', 34, false, true]);
  // The 35 went down with the phase for which it was typed. What stands first now is the former
  // second phase, with its own 25 s untouched.
  expect(await after(35, () => row.getByRole('button', { name: '下移' }).click())).toEqual([
    ...['ew_left', 25, false, true],
  ]);
  // In a window, the list or menu that opens takes the rest of the press: the page isn't told that the mouse was let go.
  const openList = () =>
    row.getByRole('combobox').evaluate((list) => {
      // No `pointerup` follows, so the 36 has to be stored without waiting for the release.
      list.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
      list.focus();
    });
  expect(await after(36, openList)).toEqual(['ew_left', 36, false, true]);
  const openMenu = () =>
    page.getByLabel('干线名称').evaluate((name) => {
      name.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
      name.focus();
      name.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
    });
  expect(await after(38, openMenu)).toEqual(['ew_left', 38, false, true]);
  // A box that closes with what was typed shows what counts.
  await page.evaluate(() => {
    // Set in the record alone, so the box on screen can still be clicked until the panel is drawn
    // again. The click then must not switch the coordination on.
    qv.qvCurLine().intersections[0].phaseMode = 'system';
  });
  expect(await after(37, () => coordinated.click())).toEqual(['ew_left', 37, false, true]);
  expect([await coordinated.isDisabled(), await coordinated.isChecked()]).toEqual([true, false]);
});

test('arrow keys go on with the phase on which they began, past the types of others and wherever it moves', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.openLineDetail();
    qv.ldSetPhaseMode(0, 'custom');
  });
  const types = () =>
    page.evaluate(() => {
      const { phases } = qv.qvCurLine().intersections[0];
      return phases.map(({ k }) => k).join(' ');
    });
  /** Faster than the page is drawn, as from a key that is held. */
  const press = (key: string, times: number) =>
    Promise.all(Array.from({ length: times }, () => page.keyboard.press(key)));
  const first = page.locator('#ldBody .ld-card').first().locator('tbody tr').first();
  await first.getByLabel('相位类型').focus();
  expect(await types()).toBe('ew_str ew_left ns_str ns_left');
  await press('ArrowDown', 1);
  await press('ArrowDown', 1);
  expect(await types()).toBe('e_str ew_left ns_str ns_left');
  // One up and four down make three steps below `e_str`, with the types that the other three
  // phases hold left out.
  await press('ArrowUp', 1);
  await press('ArrowDown', 4);
  expect(await types()).toBe('n_str ew_left ns_str ns_left');
  // With `n_str` in focus, the first move gives `ew_left n_str ns_str ns_left`, the deletion takes
  // `ew_left` away, and the second move gives `ns_str n_str ns_left`. The next arrow key must
  // therefore change the second phase, though the focus began on the first.
  await page.evaluate(() => {
    qv.ldPhaseMove(0, 0, 1);
    qv.ldPhaseDel(0, 0);
    qv.ldPhaseMove(0, 0, 1);
    qv.updateAll();
  });
  await press('ArrowUp', 1);
  expect(await types()).toBe('ns_str s_str ns_left');
  // Reaching a field by Tab selects its content, so the 47 replaces the old time instead of being
  // added to it.
  await press('Tab', 2);
  await page.keyboard.type('47');
  await press('Tab', 1);
  expect(await page.evaluate(() => qv.qvCurLine().intersections[0].phases[1].time)).toBe(47);
});

test('an overlap that is clicked right after typing a cycle is the one that is adopted', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    const times = { ew_str: 40, ew_left: 15, ns_str: 25, ns_left: 20 };
    for (const it of qv.qvCurLine().intersections)
      it.phases = Object.entries(times).map(([k, time]) => ({ k, time, coord: k === 'ew_str' }));
    qv.switchTab('config');
    qv.configShowDetail();
  });
  /** Begins with 110 s, types another cycle, and clicks on a control of a junction. */
  const after = async (cycle: number, i: number, control: string) => {
    await page.evaluate(() => {
      // Choices of the run before would otherwise still count. Setting 110 also makes sure that
      // the cycle typed next is a change.
      qv.clearAllOverlapChoices();
      qv.onCommonCycleChange(110);
    });
    await page.locator('#cycleSingle').fill(String(cycle));
    // The cycle is still unconfirmed here: the click falls on a panel drawn for 110 s, and both
    // the new cycle and the click have to be dealt with.
    await page.locator('#cfgSolOverlap .ol-junction').nth(i).locator(control).click();
    return page.evaluate((i) => {
      const { commonCycle, intersections } = qv.qvCurLine();
      return [commonCycle, intersections[i].overlapChoice, intersections[i].overlap];
    }, i);
  };
  const option = '[data-key="down_after"]';
  expect(await after(130, 2, `${option} input`)).toEqual([130, 'down_after', true]);
  expect(await after(130, 2, `${option} label`)).toEqual([130, 'down_after', true]);
  // So short a cycle doesn't offer it.
  expect((await after(70, 2, `${option} input`)).slice(0, 2)).toEqual([70, undefined]);
  expect((await after(70, 2, `${option} label`)).slice(0, 2)).toEqual([70, undefined]);
  // A click on the one that runs chooses nothing: the new cycle brings another, and the panel shows that.
  const running = page.locator('#cfgSolOverlap .ol-junction').nth(2).locator('tr.on');
  expect(await after(130, 2, 'tr.on input')).toEqual([130, undefined, true]);
  expect(await running.locator('input').isChecked()).toBe(true);
  // With this cycle the system tries overlaps here, as the click asks for: it doesn't end that.
  expect(await after(120, 1, '.ol-head input')).toEqual([120, undefined, true]);

  // Boxes that are set without their markup being drawn anew take both clicks.
  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotOpenCalc();
  });
  // The box begins unchecked, so one click turns it on and the next off. A click that was lost or
  // counted twice would show in `median`, a lost number in `yellow`.
  for (const [yellow, median] of [
    [4, true],
    [5, false],
  ]) {
    await page.locator('#spotYellow').fill(String(yellow));
    await page.getByLabel('中央分隔带').click();
    expect(await page.evaluate(() => qv.spotEnsure())).toMatchObject({ yellow, median });
  }
});
