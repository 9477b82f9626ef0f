/*
 * Drives the dialogs of the page with mouse and keyboard and checks where they sit, what they
 * cover and where the focus goes. Dialogs are mostly opened through the page's global `qv`, then
 * measured and operated from outside with Playwright. Functions given to `evaluate` run in the
 * page, so values of the test have to be passed to them as arguments. Many checks poll, because
 * the page may settle its layout or focus only after the action has returned.
 */
import type { Page } from 'playwright-core';
import type { ArchWizState } from '../app/archive/wizard/wizard-state.ts';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

/**
 * Only a type for the compiler: the object lives in the page, so it can be used only inside
 * functions that are sent there.
 */
declare const qv: Registry & { __archWiz: ArchWizState | null };

/** Opens a dialog whose body is longer than any window and ends in a button. */
const openLong = (page: Page, id: string) =>
  page.evaluate((name) => {
    qv.qvModal(name, `对话框 ${name}`, qv.qvTrafficErrHtml('行\n'.repeat(60)));
    const foot = document.createElement('button');
    foot.textContent = `完成 ${name}`;
    // The button goes into the body of the dialog, not below it, so it is the last thing reached
    // by scrolling.
    document.querySelector(`#${name} .qv-modal-b`)?.append(foot);
  }, id);

const panel = (page: Page, id: string) => page.locator(`#${id} .qv-modal`);
/**
 * There is a box only while the panel is visible, so the dialog must be open.
 */
const box = async (page: Page, id: string) => (await panel(page, id).boundingBox())!;
const level = (page: Page, selector: string) =>
  page.locator(selector).evaluate((el) => Number(getComputedStyle(el).zIndex));

async function drag(page: Page, id: string, x: number, y: number): Promise<void> {
  // The position is read afresh for each drag, as an earlier one may have moved the panel. The
  // grip is 30 px right and 12 px down from its corner, within the title bar.
  const { x: left, y: top } = await box(page, id);
  await page.mouse.move(left + 30, top + 12);
  await page.mouse.down();
  await page.mouse.move(left + 30 + x, top + 12 + y, { steps: 4 });
  await page.mouse.up();
}

test('three dialogs stack, can be dragged to each edge and come back centred', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  await page.evaluate(() => {
    const dialog = document.createElement('div');
    dialog.className = 'modal open';
    dialog.id = 'markupDialog';
    dialog.innerHTML = '<div class="modal-content"><div class="modal-header">甲</div></div>';
    // The dialog starts inside other content, but is expected below as a direct child of the body,
    // at level 1420 and so under the two others at 1480.
    document.querySelector('.tab-content, #toast')?.append(dialog);
  });
  await openLong(page, 'first');
  await openLong(page, 'second');
  await expect.poll(() => level(page, '#markupDialog')).toBe(1420);
  expect(await page.locator('body > #markupDialog').count()).toBe(1);
  expect([await level(page, '#first'), await level(page, '#second')]).toEqual([1480, 1480]);

  const centred = await box(page, 'second');
  // Every drag of 2000 px overshoots the 1100 by 680 window, so the limits show: 152 px of the
  // panel stay in view at the left, 140 at the right and 44 at the bottom, while the top stops at
  // 4.
  const edges = [
    { by: [-2000, 0], at: { x: 152 - centred.width } },
    { by: [2000, 0], at: { x: 1100 - 140 } },
    { by: [0, 2000], at: { y: 680 - 44 } },
    { by: [0, -2000], at: { y: 4 } },
  ];
  for (const { by, at } of edges) {
    await drag(page, 'second', by[0], by[1]);
    expect(await box(page, 'second')).toMatchObject(at);
    // Closing forgets the place: the same id opens centred again, which also gives the next drag a
    // fresh start.
    await page.evaluate(() => qv.qvCloseModal('second'));
    await openLong(page, 'second');
    expect(await box(page, 'second')).toEqual(centred);
  }
  await drag(page, 'second', 200, 40);
  expect((await box(page, 'second')).x).toBe(centred.x + 200);
  // A double click on the title brings a moved dialog back to the centre without closing it.
  await panel(page, 'second').locator('.qv-modal-h span').dblclick();
  expect(await box(page, 'second')).toEqual(centred);

  await page.keyboard.press('Escape');
  expect([await panel(page, 'second').isVisible(), await panel(page, 'first').isVisible()]).toEqual([
    false,
    true,
  ]);
});

test('a click on its title bar moves no dialog, and a moved one comes back whole when it grows or the window shrinks', async ({
  open,
}) => {
  const { page } = await open({ size: [1920, 1080] });
  // Using the same id again changes the length of the dialog that is already open.
  const show = (lines: number) =>
    page.evaluate((n) => qv.qvModal('moved', '对话框', qv.qvTrafficErrHtml('行\n'.repeat(n))), lines);
  /** How far the panel reaches beyond the window or into the dock. */
  const outside = async () => {
    const { x, y, width, height } = await box(page, 'moved');
    const { top } = await page.locator('.tab-bar').evaluate((dock) => dock.getBoundingClientRect());
    // The largest overhang counts, and 0 means wholly visible. A panel at x 1500 with a width of
    // 600 in a window of 1920 gives 180. The lower limit is the top of the dock, not the window's
    // edge.
    return Math.max(-x, -y, x + width - page.viewportSize()!.width, y + height - top, 0);
  };
  await show(2);
  const centred = await box(page, 'moved');
  // Pressing and releasing without movement must not count as a move. The dialog then still grows
  // and shrinks about the centre, as the comparison after the next two sizes shows.
  await panel(page, 'moved').locator('.qv-modal-h span').click();
  await show(60);
  await expect.poll(outside).toBe(0);
  await show(2);
  expect(await box(page, 'moved')).toEqual(centred);

  await drag(page, 'moved', 900, 480);
  const left = await box(page, 'moved');
  expect(await outside()).toBeGreaterThan(100);
  await page.locator('#moved .qv-modal-b').click({ position: { x: 9, y: 9 } });
  // Fitting again at an unchanged size, like a click in the body, leaves the dialog where the user
  // put it, even partly out of view. Only growth or a smaller window brings it back.
  await page.evaluate(() => qv.qvFitOpenOverlays());
  expect(await box(page, 'moved')).toEqual(left);
  await show(60);
  await expect.poll(outside).toBe(0);
  await drag(page, 'moved', 300, 300);
  await page.setViewportSize({ width: 1100, height: 680 });
  await expect.poll(outside).toBe(0);
});

test('a message keeps clear of what is open, and outlasts a change of tab', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  const told = page.locator('#toast');
  const covered = async (selector: string) => {
    const [a, b] = [(await told.boundingBox())!, (await page.locator(selector).boundingBox())!];
    // Only the heights are compared, so the message has to lie above or below the panel. Spans of
    // 100 to 140 and 120 to 300 overlap, as 100 < 300 and 120 < 140.
    return a.y < b.y + b.height && b.y < a.y + a.height;
  };
  const CASES = [
    // It stays open beneath the next.
    ['#qvWiz', () => qv.qvWizOpen(3)],
    ['#long .qv-modal', () => qv.qvModal('long', '对话框', qv.qvTrafficErrHtml('行\n'.repeat(60)))],
    ['#lineDetailModal .modal-content', () => qv.openLineDetail()],
    ['.city-picker', () => qv.openHeaderCityPicker()],
  ] as const;
  await page.evaluate(() => qv.switchTab('config'));
  for (const [selector, show] of CASES) {
    await page.evaluate(show);
    // The text is repeated five times to make the message long, so that it needs more room beside
    // the open panel.
    await page.evaluate(() => qv.showToast('绿波方案已保存并下发到路口，其余时段照常执行。'.repeat(5)));
    // The selector stands on both sides only so that a failure names its case.
    expect([selector, await covered(selector)]).toEqual([selector, false]);
    await page.keyboard.press('Escape');
  }
  await page.evaluate(() => {
    qv.qvWizClose();
    qv.switchTab('archive');
  });
  expect((await told.boundingBox())!.y).toBeLessThan(100);
});

test('Escape ends a dialog first, then the panel below, but not while the user writes beside it', async ({
  open,
}) => {
  const { page } = await open();
  const chat = page.locator('#chatPanel');
  // Opening the panel by key puts the focus on its button first, which is where it has to return
  // at the end.
  await page.locator('#chatToggle').press('Enter');
  await openLong(page, 'above');
  await page.keyboard.press('Escape');
  expect([await panel(page, 'above').isVisible(), await chat.isVisible()]).toEqual([false, true]);
  // This field lies outside the chat panel, so Escape typed there must leave the panel open. In
  // the panel's own field it closes it.
  await page.locator('#monitorAiInput').press('Escape');
  expect(await chat.isVisible()).toBe(true);
  await page.locator('#chatInput').press('Escape');
  expect(await chat.isVisible()).toBe(false);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('chatToggle');
});

test('the focus goes back to where it was, also from a dialog that gives it to a field at once', async ({
  open,
}) => {
  const { page } = await open();
  await page.getByRole('button', { name: '修改密码' }).press('Enter');
  // The locator waits until the field has the focus, so Escape is pressed only after the dialog
  // has moved it there.
  await page.locator('#qvPwdOld:focus').press('Escape');
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('修改密码');
});

/** With one period for the whole day. */
function junction(): object {
  const [name, lat, lng] = ['解放路口', 31.2, 121.4];
  const plan = { ...spotDefault(), name, lat, lng };
  const periods = [{ name: '全天', start: '00:00', end: '24:00' }];
  return { id: 'J', name, city: '上海市', lat, lng, plan, periods, tplSeeded: true };
}

test('a question over a dialog takes the focus from a part of its drawing, and gives it back there', async ({
  open,
}) => {
  const { page } = await open({ work: { spotLedger: [junction()] } });
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveOpenTiming('J');
    qv.archPeriodEdit(0);
    // The changed name leaves something unsaved, so the Escape below raises the question instead
    // of closing the dialog.
    qv.archPeriodSet(0, 'name', '平日');
  });
  const lane = page.locator('#aeDiag .sp-lane-ic').first();
  await lane.press('Escape');
  // The second Escape dismisses the question, and the focus must return to the lane in the
  // drawing, not just to the dialog.
  await page.locator('#qvAskSaveModal :focus').press('Escape');
  await expect.poll(() => lane.evaluate((el) => el === document.activeElement)).toBe(true);
});

test('what was typed in a small editor counts, whether Escape or a click beside it ends that, and the focus goes back', async ({
  open,
}) => {
  const { page } = await open({ work: { spotLedger: [junction()] } });
  // Each entry opens a view, names the part that opens its small editor, the field in it and a
  // spot to click outside. The two typed values differ, so the second way of closing can't pass on
  // what the first one left.
  const EDITORS = [
    {
      begin: () => qv.openSpotFromLedger('J'),
      part: '#spotDiagram .sp-lane-ic',
      field: '#spotPopSat',
      beside: '#spotCalcName',
      typed: ['1410', '1420'],
    },
    {
      begin: () => {
        qv.switchTab('archive');
        qv.archiveOpenTiming('J');
        qv.archPeriodEdit(0);
      },
      part: '#aeDiag .sp-lane-ic',
      field: '#archLanePop input',
      beside: '#archiveTimingModal-title',
      typed: ['310', '320'],
    },
    {
      begin: () => {
        // The cases share one page, and the one before leaves its timing dialog open.
        qv.archTimingCancel();
        qv.archiveEditWizard('J');
        qv.archWizStep(4);
        qv.archWizPeriodPhaseMode(qv.__archWiz!.curPeriod, 'custom');
      },
      part: '#awBar .ph-seg',
      field: '#awPhasePop input',
      beside: '#archWizModal-title',
      typed: ['41', '42'],
    },
  ];
  for (const { begin, part, field, beside, typed } of EDITORS) {
    await page.evaluate(begin);
    const opener = page.locator(part).first();
    const editor = page.locator(field).first();
    const ways = [() => page.keyboard.press('Escape'), () => page.locator(beside).click()];
    for (const [i, end] of ways.entries()) {
      await opener.press('Enter');
      await editor.fill(typed[i]);
      await end();
      expect(await editor.isVisible()).toBe(false);
      // The editor is opened again to read the value back, which shows that it was kept and not
      // merely left in a hidden field.
      await opener.press('Enter');
      expect(await editor.inputValue(), `${field} ${i}`).toBe(typed[i]);
      await page.keyboard.press('Escape');
      await expect.poll(() => opener.evaluate((el) => el === document.activeElement)).toBe(true);
    }
  }
});

test('a dialog that waits for an entry or an answer has the focus there, and the Enter that opened it presses nothing', async ({
  open,
}) => {
  const { page } = await open();
  const opened = async (button: string, focused: string) => {
    // Takes the last button of that name, as the page may hold several.
    const opener = page.getByRole('button', { name: button }).last();
    await opener.focus();
    await page.keyboard.down('Enter');
    await page.locator(`${focused}:focus`).waitFor();
    // Further presses without a release arrive as key repeats, like a key held down. They must
    // neither press the focused button nor submit the field, so the dialog stays and no message
    // appears.
    for (let repeat = 0; repeat < 3; repeat++) await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
    const isOpen = await page.locator(`${focused}:focus`).isVisible();
    expect([isOpen, await page.locator('#toast').isVisible()], button).toEqual([true, false]);
    await page.keyboard.press('Escape');
    await expect.poll(() => opener.evaluate((el) => el === document.activeElement)).toBe(true);
  };
  await opened('绑定邮箱', '#qvBindEmail');
  await page.evaluate(() => qv.switchTab('usermgmt'));
  await opened('新增用户', '#qvEdU');
  await page.evaluate(() => qv.qvUmNav('perm'));
  await opened('初始密码 未设置', '#qvInitPwdInp');
  await page.evaluate(() => {
    qv.switchTab('spot');
    // Changing the yellow time leaves the design unsaved, so going to another tab brings up the
    // question.
    qv.spotEnsure().yellow = 5;
  });
  await opened('路网监控', '#qvAskSaveModal .main');
  // The design is still unsaved, so the held Enter did not set off the focused main button.
  expect(await page.evaluate(() => qv.qvSpotDirty())).toBe(true);
});

test('the last button of a long dialog stays above the dock, however high that is', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  await openLong(page, 'long');
  const bottom = async () => {
    const { y, height } = await box(page, 'long');
    return y + height;
  };
  const usual = await bottom();
  // The panel has to end above 596, leaving 84 px at the bottom of the window for the dock.
  expect(usual).toBeLessThan(680 - 84);
  // A second bar, 200 px high, stands in for a taller dock: its top is at 680 - 200 = 480. The
  // test calls no fitting function, so the page has to notice the bar by itself.
  await page.evaluate(() => {
    const bar = document.createElement('div');
    bar.className = 'tab-bar';
    bar.style.cssText = 'position:fixed;inset:auto 0 0;height:200px;transform:none';
    document.body.append(bar);
  });
  await expect.poll(bottom).toBeLessThan(480);
  await page.getByText('完成 long').scrollIntoViewIfNeeded();
  const button = (await page.getByText('完成 long').boundingBox())!;
  expect(button.y + button.height).toBeLessThan(480);
  await page.evaluate(() => document.body.lastElementChild?.remove());
});

test('a close hook decides about "×"; the program closes without asking', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    const asked = { times: 0 };
    Object.assign(globalThis, { asked });
    // The hook refuses the first time, as 1 > 1 is false, and agrees the second time, as 2 > 1 is
    // true. The title holds markup to show that it is displayed as plain text.
    qv.qvModal('wizard', '<b>向导</b>', qv.qvTrafficErrHtml('…'), { onClose: () => ++asked.times > 1 });
  });
  expect(await page.locator('#wizard .qv-modal-h span').textContent()).toBe('<b>向导</b>');
  await page.locator('#wizard .qv-modal-x').click();
  expect(await panel(page, 'wizard').isVisible()).toBe(true);
  await page.locator('#wizard .qv-modal-x').click();
  expect(await panel(page, 'wizard').isVisible()).toBe(false);
});

test('help opens with one key and is rebuilt, not doubled', async ({ open }) => {
  const { page, url } = await open({ size: [1100, 680] });
  await page.keyboard.press('F1');
  // The second press must replace the open help, so one mask is left and not two.
  await page.keyboard.press('F1');
  expect(await page.locator('.qv-modal-mask').count()).toBe(1);
  // Waiting for the new tab starts before the click; otherwise the tab could open before anyone
  // listens.
  const [chapter] = await Promise.all([
    page.context().waitForEvent('page'),
    page.locator('#qvHelpModal').getByText('绿波方案优化').click(),
  ]);
  await chapter.waitForLoadState();
  expect(decodeURI(chapter.url())).toBe(`${url}/manual/manual.html#5-绿波方案优化`);
  // A null `opener` means that the manual has no handle on the page it came from. The scroll
  // position shows that it jumped to the chapter and did not stay at the top.
  expect(await chapter.evaluate(() => [opener, scrollY > 0])).toEqual([null, true]);
});
