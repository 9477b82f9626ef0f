/** A junction from the empty home map to its timing and back, by mouse. */
import type { Locator, Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { SpotDesign } from '../app/core/model/spot.ts';
import { expect, type Opened, type OpenOptions, test } from './support.ts';

/**
 * The name exists for the type checker alone: callbacks given to page.evaluate run in the browser,
 * where the page supplies qv. In the test process it has no value, so a use outside such a
 * callback throws.
 */
declare const qv: Registry;

/** A line without junctions: the home map has nothing to show. */
const EMPTY: OpenOptions = {
  work: { lines: [{ id: 'L1', name: '新干线', city: '上海市', intersections: [] }], currentLineId: 'L1' },
};

async function openTab(
  open: (options?: OpenOptions) => Promise<Opened>,
  options: OpenOptions,
): Promise<Page> {
  const { page } = await open(options);
  await page.evaluate(() => qv.switchTab('spot'));
  return page;
}

/**
 * Hands back a copy of that moment, so a design read before some steps can be compared with one
 * read after them.
 */
const design = (page: Page): Promise<SpotDesign> => page.evaluate(() => structuredClone(qv.spotEnsure()));

/**
 * The box is measured in the viewport, and mouse moves, unlike a locator's click, don't scroll, so
 * the target is brought into view first. A box at 100, 50 of 40 by 20 gives 120, 60. An element
 * that isn't rendered has no box, and the destructuring throws.
 */
async function middle(target: Locator): Promise<[x: number, y: number]> {
  await target.scrollIntoViewIfNeeded();
  const { x, y, width, height } = (await target.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

async function drag(page: Page, from: [number, number], to: [number, number]): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 5 });
  await page.mouse.up();
}

/** A place on the protractor, `angle` degrees clockwise from north. */
async function onRing(page: Page, angle: number): Promise<[x: number, y: number]> {
  const [x, y] = await middle(page.locator('#spotDiagram'));
  const { width, height } = (await page.locator('#spotDiagram').boundingBox())!;
  const rad = (angle * Math.PI) / 180;
  // The radius scales with the shorter side, which suits a drawing that is fitted whole into its
  // box and centred: 230 px at 560 by 560, and still 230 at 800 by 560. Sine goes to x and cosine,
  // subtracted, to y, because the angle starts at north and y grows downwards; 90 degrees lands
  // due right.
  const radius = (230 * Math.min(width, height)) / 560;
  return [x + radius * Math.sin(rad), y - radius * Math.cos(rad)];
}

test('an empty map, a pin, a shape, a timing, and back to the list', async ({ open }) => {
  const page = await openTab(open, EMPTY);
  await page.getByRole('button', { name: '＋ 新建单点路口' }).click();
  const pin = page.locator('.pick-pin');
  const [x, y] = await middle(pin);
  // Up and to the right on the screen is north-east on the map; the check of the latitude below
  // relies on the upward part.
  await drag(page, [x, y], [x + 80, y - 60]);
  await page.getByText('✓ 确定').click();
  await page.getByText('T形·朝东').click();
  await page.locator('#sw_flow_N').fill('500');
  await page.locator('#sw_flow_E').fill('300');
  await page.locator('#sw_flow_S').fill('500');
  await page.locator('#sw_lane_E').fill('2');
  await page.getByText('下一步：生成配时').click();
  await page.getByText('完成并保存').click();

  const made = await design(page);
  expect(Object.keys(made.arms)).toEqual(['N', 'E', 'S']);
  // The 300 typed for the east is shared by its two lanes, 300 / 2 = 150 each. With no western arm
  // there is nothing straight ahead, which leaves one lane for each turn.
  expect(made.arms.E.lanes).toMatchObject([
    { t: 'left', q: 150 },
    { t: 'right', q: 150 },
  ]);
  expect(made.lat).toBeGreaterThan(31.2304);
  await expect.poll(() => page.locator('#spotCycleRing').textContent()).toMatch(/C = \d+s/);

  await page.locator('#spotDiagram .sp-lane-add').first().click();
  expect((await design(page)).arms.N.lanes).toHaveLength(4);
  // The lane just added is an unsaved change, so leaving brings up the question that the next
  // click answers.
  await page.getByText('← 返回路口列表').click();
  await page.getByText('不保存离开').click();
  expect(await page.locator('#spotHome').isVisible()).toBe(true);
  expect(await page.locator('#spotCalc').isVisible()).toBe(false);
});

test('a wizard that is broken off leaves the open design and its storage as they were', async ({ open }) => {
  const page = await openTab(open, EMPTY);
  const before = await design(page);
  await page.getByRole('button', { name: '＋ 新建单点路口' }).click();
  await page.getByText('✓ 确定').click();
  await page.getByRole('button', { name: '环形交叉口' }).click();
  await page.getByText('下一步：生成配时').click();
  await page.locator('#spotNewWizard .close-btn').click();
  await page.getByText('不保存退出').click();
  expect(await design(page)).toEqual(before);
  // Memory and storage are checked apart: the open design could be back as it was while the
  // roundabout of the wizard had already been written to storage.
  const stored = () => page.evaluate(() => JSON.parse(localStorage.quilvane_v2_data).spot.type);
  await expect.poll(stored).toBe(before.type);
});

test("the wizard's own figures, beyond every formula, still give a timing that is kept", async ({ open }) => {
  const page = await openTab(open, EMPTY);
  await page.getByRole('button', { name: '＋ 新建单点路口' }).click();
  await page.getByText('✓ 确定').click();
  await page.getByRole('button', { name: '十字路口' }).click();
  await page.getByText('下一步：生成配时').click();
  expect(await page.locator('#spotNewWizardBody').innerText()).toMatch(/120 s[\s\S]*Y ≥ 1/);
  await page.getByText('完成并保存').click();
  const cycle = () => page.locator('#spotPhaseTable tfoot b').innerText();
  expect(await cycle()).toBe('120s');
  // The proposed greens follow the flows.
  const greens = () => page.locator('#spotPhaseTable tbody td:nth-child(4)').allInnerTexts();
  const before = await greens();
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="E"][data-turn="straight"]').click();
  await page.locator('#spotPopFlow').fill('900');
  expect(await cycle()).toMatch(/^1\d\ds$/);
  expect(await greens()).not.toEqual(before);
  // The flow goes back to its first value and the greens must follow exactly, so the proposal
  // depends on the flows as they stand and not on the steps that led to them.
  await page.locator('#spotPopFlow').fill('480');
  expect(await greens()).toEqual(before);
  await page.keyboard.press('Escape');
  await page.locator('#spotJnameTop').fill('民生路与张杨路');
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  await page.getByText('← 返回路口列表').click();
  await page.locator('#spotHomeList').getByRole('button', { name: '优化' }).click();
  expect(await cycle()).toBe('120s');
  // Once the flows allow it, the formula takes over.
  await page.locator('#spotPhf').fill('1');
  await page.locator('#spotPhf').press('Enter');
  expect(await page.locator('#spotSummary').innerText()).toContain('计算周期 C0');
  expect(await page.locator('#spotPhaseTable').innerText()).not.toContain('清除人工配时');
});

test('approaches of a custom junction are added, turned and deleted on the drawing', async ({ open }) => {
  const page = await openTab(open, EMPTY);
  await page.getByRole('button', { name: '＋ 新建单点路口' }).click();
  await page.getByText('✓ 确定').click();
  await page.getByRole('button', { name: '自定义路口' }).click();
  await page.getByText('下一步：生成配时').click();
  await page.getByText('完成并保存').click();
  // The clicks miss round angles on purpose. The expected values fit rounding to the nearest 5
  // degrees: 122 gives 120, 241 gives 240, and 358 gives 360, which is kept as 0.
  for (const angle of [358, 122, 241]) await page.mouse.click(...(await onRing(page, angle)));
  const angles = async () => (await design(page)).carms?.map(({ ang }) => ang);
  expect(await angles()).toEqual([0, 120, 240]);

  // `data-i` is the place in `carms`, so 1 is the arm at 120 degrees. Dropped at 94 it settles at
  // 95, and the others keep their places, which lets index 2 below still mean the arm at 240.
  const handle = page.locator('#spotDiagram .sp-arm-rot[data-i="1"]').last();
  await drag(page, await middle(handle), await onRing(page, 94));
  expect(await angles()).toEqual([0, 95, 240]);
  await page.locator('#spotDiagram .sp-arm-del-btn[data-i="2"]').click();
  expect(await angles()).toEqual([0, 95]);
});

test('both drawings take the colours of a new theme, and one that fails holds up none', async ({ open }) => {
  const { page } = await open({ ...EMPTY, allow: [/renderSpotDiagram/] });
  await page.evaluate(() => {
    for (const id of ['gone', 'broken', 'flowing'])
      document.body.insertAdjacentHTML('beforeend', `<svg id="${id}"></svg>`);
    const res = qv.spotSolve();
    // A shallow copy, so that emptying its `s` later spoils this drawing alone; the other two
    // share `res` itself.
    const broken = { ...res };
    qv.renderSpotDiagram(res, 'gone');
    qv.renderSpotDiagram(broken, 'broken');
    qv.renderSpotFlow(res, 'flowing');
    document.getElementById('gone')?.remove();
    // All three are drawn with a whole result first. The failure therefore comes in the redraw
    // that the new theme sets off, not in the first drawing.
    Object.assign(broken, { s: null });
    qv.setTheme('dark');
  });
  // This drawing was made last, after the removed one and the broken one, so a dark ground here
  // shows that neither stopped the redraw.
  const ground = page.locator('#flowing > rect').first();
  expect(await ground.getAttribute('fill')).toBe('#08131f');
});

test('the design view shows its drawings whole, with figures that can be read, and nothing runs sideways', async ({
  open,
}) => {
  const page = await openTab(open, EMPTY);
  await page.evaluate(() => {
    // Eight times the flow makes for longer figures to fit into the drawings: 70 becomes 560.
    for (const { lanes } of Object.values(qv.spotEnsure().arms)) for (const lane of lanes) lane.q *= 8;
    qv.spotOpenCalc();
  });
  for (const [width, height] of [
    [1440, 900],
    [1100, 680],
    [1920, 1080],
  ]) {
    await page.setViewportSize({ width, height });
    const seen = await page.locator('#spotCalc').evaluate((view) => {
      const texts = [...view.querySelectorAll<SVGTextElement>(':is(#spotDiagram, #spotFlow) text')];
      const sizes = texts.map((text) => {
        // The length of (a, b) is the scale from drawing units to screen pixels, also for turned
        // text: at 90 degrees `a` is 0 and `b` carries it all. A 12 px font at a scale of 0.95 is
        // seen at 11.4 px.
        const { a, b } = text.getScreenCTM()!;
        return Number.parseFloat(getComputedStyle(text).fontSize) * Math.hypot(a, b);
      });
      const wide = [...view.querySelectorAll('*')].filter(
        (el) =>
          /auto|scroll/.test(getComputedStyle(el).overflowX) &&
          el.scrollWidth > el.clientWidth &&
          el.checkVisibility(),
      );
      return { smallest: Math.min(...sizes), sideways: wide.map((el) => el.id || el.className) };
    });
    expect(seen.sideways).toEqual([]);
    expect(seen.smallest).toBeGreaterThanOrEqual(10.9);
  }
});
