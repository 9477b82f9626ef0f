/** Lamps, cars and the head-car test, as the clock moves them. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { LeafletMap } from '../app/shell/maps.ts';
import { atRest, expect, seeded, test } from './support.ts';

/**
 * `declare` creates nothing at run time: `qv` exists in the browser page, so it can be used only
 * inside functions handed to `page.evaluate` or `page.waitForFunction`. In the test process itself
 * the name would throw a ReferenceError.
 */
declare const qv: Registry & { spotHomeMap: LeafletMap | null };

/**
 * A locator looks its element up anew at every use, so it still finds the lamp after the map has
 * redrawn its icons.
 */
const lamp = (page: Page) => page.locator('#spotHomeMap .qv-sig-icon').first();
const places = (page: Page) => page.evaluate(() => qv.state.lines[0].intersections.map((it) => it.lng));

test('a lamp on the map follows the clock with its popup, and moves only after a click and a question', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('spot'));
  const title = () => lamp(page).getAttribute('title');
  const before = await title();
  // The title carries the remaining seconds, so a clock that runs must change it without any
  // action by the user.
  await expect.poll(title).not.toBe(before);

  await lamp(page).click();
  expect(await page.locator('#toastMsg').textContent()).toContain('已进入移动模式');
  // Its tooltip has the lamp's title while the pointer rests on it.
  await page.mouse.move(5, 5);
  // Something else changes in the meantime.
  await page.evaluate(() => qv.spotHomeInitMap());
  // Popup and lamp change in one turn: whenever they are looked at, they tell the same.
  const told = await page.evaluate(async () => {
    // The loop runs inside the page and reads popup and icon in the same turn, so no tick can fall
    // between the two reads. Fifty rounds of 50 ms last at least 2.5 seconds, enough for the
    // countdown to change more than once.
    const seen: boolean[] = [];
    for (let n = 0; n < 50; n++) {
      const popup = document.querySelector('#qvSpotPopStatus .lv-now')?.textContent ?? '';
      const icon = document.querySelector<HTMLElement>('#spotHomeMap .qv-sig-movable .qv-sig-icon')?.title;
      // A popup text with "：A 绿 剩余 12s" yields A, 绿 and 12, and the icon's title must then end
      // with "· A 绿 12s". Without a match the empty array leaves `phase` undefined, and this round
      // isn't counted.
      const [, phase, word, seconds] = /：(\S+) (\S+) 剩余 (\d+)s/.exec(popup) ?? [];
      if (icon && phase) seen.push(icon.endsWith(`· ${phase} ${word} ${seconds}s`));
      await new Promise((next) => setTimeout(next, 50));
    }
    // `every` is true for an empty list, so the length is returned as well: a popup that never
    // showed a phase must not pass.
    return [seen.length > 0, seen.every((same) => same)];
  });
  expect(told).toEqual([true, true]);

  const from = await places(page);
  const box = (await page.locator('#spotHomeMap .qv-sig-movable').boundingBox())!;
  // `boundingBox` and the mouse both use viewport coordinates: a box at 100, 200 is grabbed at
  // 120, 255.
  const [x, y] = [box.x + 20, box.y + 55];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Four steps of 7.5 by 5 pixels give the drag a series of moves to follow instead of one jump.
  await page.mouse.move(x + 30, y + 20, { steps: 4 });
  await page.mouse.up();
  await page.getByRole('button', { name: '取消并还原' }).click();
  // Letting it go was no click: the lamp stays where it is until the next one.
  expect(await page.locator('#spotHomeMap .qv-sig-movable').count()).toBe(0);
  // The drag went sideways too, so an accepted move would show in the longitudes.
  expect(await places(page)).toEqual(from);

  // The map stays where the user has put it, whatever changes, until he comes back to the tab.
  const centre = () => page.evaluate(() => String(qv.spotHomeMap!.getCenter()));
  const fitted = await centre();
  // `panBy` returns the map itself, which can't be handed back to the test; `void` drops it.
  // Without animation the map has arrived before `moved` is read.
  await page.evaluate(() => void qv.spotHomeMap!.panBy([90, 40], { animate: false }));
  const moved = await centre();
  await page.evaluate(() => {
    qv.state.lines[0].intersections[0].lng += 0.0001;
    qv.updateAll();
  });
  expect(await centre()).toBe(moved);
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.switchTab('spot');
  });
  await expect.poll(centre).not.toBe(moved);
  // Twelve characters are "LatLng(" and five of the latitude, such as "31.23". The junction was
  // shifted by 0.0001 degrees above, so the new fit need not match the old one to the last digit.
  expect((await centre()).slice(0, 12)).toBe(fitted.slice(0, 12));
});

test('one lamp can be moved at a time, its pop-up stays whole, and Escape ends one thing after the other', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await page.waitForFunction(() => qv.state.lines.length > 1);
  await page.evaluate(() => qv.switchTab('spot'));
  const lamps = page.locator('#spotHomeMap .qv-live-icon:visible');
  const popup = page.locator('#spotHomeMap .leaflet-popup');
  await expect.poll(() => lamps.count()).toBeGreaterThan(3);
  // Handles stay tied to these very elements, whereas a locator would pick again by position.
  // `highest` and `lowest` therefore mean the same two lamps to the end of the test.
  const all = await lamps.elementHandles();
  const tops = await Promise.all(
    all.map((lamp) => lamp.evaluate((el) => (el as Element).getBoundingClientRect().top)),
  );
  // `tops` has the order of `all`, so an index found in one fits the other. With tops of 300, 120
  // and 450, the minimum 120 gives `all[1]` as the highest lamp and the maximum 450 gives `all[2]`
  // as the lowest.
  const [highest, lowest] = [Math.min, Math.max].map((end) => all[tops.indexOf(end(...tops))]);
  const isMovable = (lamp: typeof highest) =>
    lamp.evaluate((el) => (el as Element).classList.contains('qv-sig-movable'));
  await lowest.click();
  expect(await isMovable(lowest)).toBe(true);
  await highest.click();
  expect([await isMovable(lowest), await isMovable(highest)]).toEqual([false, true]);
  // The former pop-up is still fading out.
  await expect.poll(() => popup.count()).toBe(1);

  // The map is fitted anew when the user comes back.
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.switchTab('spot');
  });
  // By how many pixels the popup sticks out of the map at the left, top or right; zero or less
  // means that it is inside there. A popup from 700 to 850 in a map from 0 to 800 gives 50. While
  // either box is missing the result is null.
  const beyond = async () => {
    const [part, map] = [await popup.boundingBox(), await page.locator('#spotHomeMap').boundingBox()];
    return part && map && Math.max(map.x - part.x, map.y - part.y, part.x + part.width - map.x - map.width);
  };
  expect(await atRest(beyond)).toBeLessThanOrEqual(0);

  await page.evaluate(() => qv.qvOpenHelp());
  const left = async () =>
    Promise.all(
      ['.qv-modal:visible', '#spotHomeMap .leaflet-popup', '.qv-sig-movable'].map((part) =>
        page.locator(part).count(),
      ),
    );
  // Keys go to the focused element, so the first Escape has to wait until the dialog has the
  // focus.
  await page.locator('.qv-modal:focus').waitFor();
  expect(await left()).toEqual([1, 1, 1]);
  // The counts stand for dialog, popup and movable lamp. One Escape may take away just one of
  // them, in this order; polling allows for a popup that fades out.
  for (const rest of [
    [0, 1, 1],
    [0, 0, 1],
    [0, 0, 0],
  ]) {
    await page.keyboard.press('Escape');
    await expect.poll(left).toEqual(rest);
  }
  expect(await page.locator('#toastMsg').textContent()).toBe('已退出移动模式');

  // Given up in the middle of a drag, the lamp goes back to where its junction still is.
  const place = () => lowest.boundingBox();
  await lowest.click();
  // Opening a popup can pan the map, so the starting place is measured after the click, once it
  // has settled.
  const before = (await atRest(place))!;
  await lowest.hover();
  await page.mouse.down();
  await page.mouse.move(before.x + 80, before.y + 10, { steps: 3 });
  expect(await place()).not.toEqual(before);
  for (let press = 0; press < 2; press++) await page.keyboard.press('Escape');
  // The place is read once, without polling and with the button still down: the lamp has to be
  // back as soon as the second Escape is handled, not when the mouse is released.
  expect(await place()).toEqual(before);
  await page.mouse.up();
});

test('cars drive the green wave on the map, and the head-car test shows where they stop', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('config'));
  expect(await page.locator('#mapContainer .qv-car-ic').count()).toBe(2);
  const clock = () => page.locator('#qvCarHudClock').textContent();
  const before = await clock();
  await expect.poll(clock, { timeout: 3000 }).not.toBe(before);
  await page.getByRole('button', { name: '暂停 / 继续' }).click();
  const still = await clock();
  // The pause in the test gives a clock that is still running time to betray itself.
  await page.waitForTimeout(1500);
  expect([await clock(), await page.locator('#qvCarHudHead').textContent()]).toEqual([still, '⏸ 已暂停']);
  // If there is no diagnosis, `check` is undefined and the next expectation fails, so a missing
  // result can't pass for a good one.
  const check = await page.evaluate(() => qv.qvCoordDiagnose()?.check);
  expect(check).toMatchObject({ sameBasis: true, pass: true });

  expect(await page.evaluate(() => qv.qvHeadcarTest())).toBe(true);
  await page.getByRole('button', { name: '8×' }).click();
  await page.locator('#qvHcResult').waitFor();
  // `.` doesn't match a line break, so both directions have to stand in one line of text, up
  // before down.
  expect(await page.locator('#qvHcResult').textContent()).toMatch(/↑上行：行程 \d+s.*↓下行：行程 \d+s/);
  expect((await page.evaluate(() => qv.qvHcParallelCheck()))?.pass).toBe(true);
});

test('no car drives against a one-way street on any map', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.switchTab('config');
    const line = qv.qvCurLine();
    // Its last junction lies on a street for both directions.
    const key = qv.thruKeyFor(line.upDir);
    // The coordinated phase of these junctions now serves the through movement of the up
    // direction. `find` must succeed at each of them, or the assignment throws.
    for (const it of line.intersections.slice(0, -1)) it.phases.find(({ coord }) => coord)!.k = key;
    qv.state.direction = 'outbound';
    qv.optimizeNow();
    qv.configBackToMap();
  });
  const cars = (map: string) => page.locator(`${map} .qv-car-ic`).count();
  await expect.poll(() => cars('#mapContainer')).toBe(1);
  // "km" follows the up speed directly, so no speed for the way down may stand between them.
  await expect.poll(() => page.locator('#qvCarHud').textContent()).toMatch(/车速 ↑40 km/);
  await page.evaluate(() => {
    qv.saveCurrentPlan();
    qv.switchTab('solution');
    qv.solmonSelectLine(qv.qvCurLine().id);
  });
  await expect.poll(() => cars('#solutionMap')).toBe(1);
  // The `s` flag lets `.` cross line breaks, as speed and common departure may be on different
  // lines of the panel.
  expect(await page.locator('#qvSolSimHud').textContent()).toMatch(/车速 ↑40 km.*共同发车 t=\d+s · 周期/s);
});

test('what stays open shows the lamps as they are, glides included, and no wave that has ended', {
  timeout: 90_000,
}, async ({ open }) => {
  // Playwright's clock replaces the page's time and timers. The offset +08:00 fixes the moment
  // whatever the time zone of the computer that runs the test.
  const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T10:25:00+08:00') });
  const { page } = await open({ work: null, seed: true, before });
  await seeded(page);
  /** The lamp of each junction's up direction, and what the first chip beside it says. */
  const lamps = (chips: string) =>
    page.evaluate((chips) => {
      const line = qv.qvCurLine();
      // Lamps are filed by the side that traffic comes from, which is opposite to where it is
      // heading.
      const approach = qv.qvLiveApproachOf(qv.DIR_OPPOSITE[line.upDir]);
      const words = { green: '绿', yellow: '黄', red: '红' };
      const street = line.intersections.map((it) => {
        const { phase, seg } = qv.qvLiveState(qv.qvLiveCtxNow(it, line))!;
        // The condition covers the whole `&&` term: an approach shows the segment of the running
        // phase if that phase has `str` for it, and red otherwise. In the yellow of a phase that
        // doesn't serve it, the word is therefore 红.
        return words[approach && phase.lamps[approach]?.str ? seg : 'red'];
      });
      const shown = [...document.querySelectorAll(chips)].map(
        (chip) => /[绿黄红]/.exec(chip.textContent!)![0],
      );
      // Both lists come from one call into the page, so they describe the same moment.
      return { street, shown };
    }, chips);
  /** Until a lamp is yellow, when the chips have followed. */
  const compare = async (chips: string) => {
    // The chips are compared after every simulated second, not just at the yellow that ends the
    // loop.
    for (let met = false, k = 0; k < 100 && !met; k++) {
      await page.clock.runFor(1000);
      const { street, shown } = await lamps(chips);
      met = street.includes('黄');
      expect(shown).toEqual(street);
    }
  };
  await page.evaluate(() => {
    qv.switchTab('solution');
    qv.solmonOpenTsdp();
  });
  // The clock jumps ahead a quarter of an hour and stands still; from here on `runFor` alone moves
  // it.
  await page.clock.pauseAt(new Date('2026-12-24T10:40:00+08:00'));
  await page.evaluate(() => {
    document.getElementById('diagram')!.parentElement!.style.display = 'none';
  });
  await compare('#solLiveStrip .lamp-chip.up');
  await page.evaluate(() => {
    qv.solmonCloseTsdp();
    qv.qvOpenQuilvaneRun();
  });
  await compare('#qvrStates0 .rp-lamp:nth-of-type(1)');
  await page.evaluate(() => {
    qv.qvEntryOf(qv.qvCurLine().intersections[2])!.standalone = true;
    qv.updateAll();
  });
  await page.clock.runFor(1000);
  expect(await page.locator('#qvrPanes').innerText()).toContain('中断');

  const offsets = () =>
    page.evaluate(() => {
      const its = qv.qvCurLine().intersections;
      return [
        [...document.querySelectorAll<HTMLInputElement>('#qvAnimGrid input')].map(({ value }) =>
          Number(value),
        ),
        its.map((it) => Math.round(qv.qvLiveOffsetAt(qv.qvLiveCtxNow(it, qv.qvCurLine())))),
      ];
    });
  await page.evaluate(() => {
    qv.qvCloseModal('qvRunModal');
    qv.qvAnimOpen(qv.qvCurLine().intersections.map((it) => qv.qvEntryOf(it)!.id));
    for (const it of qv.qvCurLine().intersections) it.outSpeed = 61;
    qv.optimizeNow();
  });
  const [former] = await offsets();
  await page.locator('#qvAnimGrid input').first().fill('33');
  // Leaving the field makes the browser fire `change`, which `fill` alone doesn't.
  await page.locator('#qvAnimGrid input').first().press('Tab');
  await page.clock.runFor(40_000);
  const [shown, street] = await offsets();
  expect(shown).not.toEqual(former);
  // The offset typed by hand has to survive the redraws of the dialog during those 40 seconds.
  expect(shown[0]).toBe(33);
  // The dialog is drawn once a second, in which a glide goes on.
  const apart = shown.slice(1).map((offset, i) => Math.abs(offset - street[i + 1]));
  // The first junction is left out, as its offset was typed in; `i + 1` makes up for the slice. A
  // dialog showing 47 beside a live 48 is 1 apart and passes.
  expect(Math.max(...apart)).toBeLessThan(2);
});

test('of two approaches to the south, only the one whose phase it is shows green', async ({ open }) => {
  const { page } = await open();
  const lit = await page.evaluate(() => {
    // The arms at 150 and 210 degrees both lie 30 degrees from due south, so a lamp found by
    // compass direction alone would light both.
    const carms = [0, 150, 210].map((ang) => ({
      ...{ name: '', ang, crossLen: 20 },
      lanes: [
        { t: 'left' as const, q: 200 },
        { t: 'straight' as const, q: 200 },
      ],
    }));
    const result = qv.spotSolveOf({ ...qv.spotDefault(), type: 'custom', carms });
    document.body.insertAdjacentHTML('beforeend', '<svg id="fork" viewBox="0 0 560 560"></svg>');
    qv.renderSpotDiagram(result, 'fork');
    const { phases } = qv.qvLiveCtx({ phases: result.phases })!;
    return phases.map((phase) => {
      qv.qvLivePaintDiagram('fork', { seg: 'green', remain: 5, phase });
      const green = document.createElement('i').style;
      // The browser rewrites colours when they are set, for example #00ff00 as rgb(0, 255, 0).
      // Passing the palette's green through a spare element gives it the same spelling as the
      // strokes it is compared with.
      green.color = qv.qvDiagPal().liveG;
      const lanes = [...document.querySelectorAll<SVGElement>('#fork .sp-lane-ic')];
      const isLit = (lane: SVGElement) => lane.querySelector('path')!.style.stroke === green.color;
      // A lit lane adds its arm and an unlit one adds nothing, so two green lanes of the first arm
      // give "c0,c0".
      return lanes.flatMap((lane) => (isLit(lane) ? lane.dataset.arm : [])).join();
    });
  });
  expect(lit).toEqual(['c0,c0', 'c1,c1', 'c2,c2']);
});
