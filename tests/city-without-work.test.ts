/** A city without work shows none of another city's, and leads to the first piece of its own. */
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test, WORK_STATE } from './support.ts';

/**
 * Has a type here but no value: it exists in the browser, where the callbacks of page.evaluate
 * run.
 */
declare const qv: Registry;

/**
 * The arterial whose name must not turn up under another city.
 */
const [LINE] = WORK_STATE.lines as { name: string; intersections: { name: string }[] }[];
/**
 * Its five junctions as archive entries E0 to E4, all in 上海市. The counts below start from these
 * five.
 */
const spotLedger = LINE.intersections.map((it, i) => ({ ...it, id: `E${i}`, city: '上海市' }));

test('every tab of a city without work is empty, and the first arterial is made from there', async ({
  open,
}) => {
  const { page } = await open({ work: { spotLedger } });
  await page.evaluate(() => qv.onCityChange('福州市'));
  for (const [tab, id] of [
    ['config', 'tab-config'],
    ['evaluation', 'tab-evaluation'],
    ['solution', 'tab-solution'],
    ['spot', 'tab-spot'],
    ['archive', 'tab-archive'],
    ['monitor', 'tab-monitor'],
  ]) {
    await page.evaluate((name) => qv.switchTab(name), tab);
    const text = () => page.locator(`#${id}`).innerText();
    await expect.poll(text, { message: tab }).toMatch(/福州市/);
    // Neither the arterial's name, a score nor its number of junctions may show. The name goes
    // into the pattern as it is, so it must not contain signs with a meaning there.
    expect(await text(), tab).not.toMatch(new RegExp(`${LINE.name}|AI 打分 \\d|路口 5 个`));
  }
  // The chat panel leaves the other city's arterial alone.
  await page.evaluate(() => qv.parseCommand('3个路口'));
  expect(await page.locator('#toastMsg').textContent()).toContain('「福州市」还没有干线');
  // Carried out on the wrong arterial, the command would have left three junctions of the five.
  expect(await page.evaluate(() => qv.state.lines[0].intersections.length)).toBe(5);

  await page.evaluate(() => qv.switchTab('evaluation'));
  await page.getByRole('button', { name: '+ 新建干线' }).click();
  // The new arterial belongs to the city that is selected, not to that of the existing one.
  await expect.poll(() => page.evaluate(() => qv.qvCurLine().city)).toBe('福州市');
  // The figures of another city lead to its first junction, not to one here.
  await page.evaluate(() => {
    qv.switchTab('evaluation');
    qv.qvEvalCitySet('南昌市');
  });
  await page.locator('#tab-evaluation').getByText('单点评价').first().click();
  await page.locator('#evalSpotLeft').getByRole('button', { name: '＋ 新建路口' }).click();
  const typed = (id: string) => page.locator(id).inputValue();
  // Latitude 28 and longitude 115 lie in 南昌市; 福州市, still selected above, is near 26 and 119.
  expect([await typed('#awLat'), await typed('#awLng')].join()).toMatch(/^28\.\d+,115\./);
  await page.getByRole('button', { name: '确定', exact: true }).click();
  expect(await typed('#awCity')).toBe('南昌市');
  await page.evaluate(() => qv.archWizClose());
  // A junction that nobody has placed is looked for in its own city, also while all are shown.
  await page.evaluate(() => {
    // Has no coordinates, so only its city can tell the map where to begin.
    qv.state.spotLedger.push({ id: 'nowhere', name: '人民路口', city: '南昌市' });
    qv.onCityChange('全国');
    qv.archiveEditWizard('nowhere');
  });
  expect([await typed('#awLat'), await typed('#awLng')].join()).toMatch(/^28\.\d+,115\./);
  await page.evaluate(() => qv.archWizClose());
  // Back home, the city's own arterial is the current one again.
  await page.evaluate(() => qv.onCityChange('上海市'));
  expect(await page.evaluate(() => qv.qvCurLine().name)).toBe(LINE.name);
});

test('the list of junctions shows what there is, whatever was picked before', async ({ open }) => {
  const { page } = await open({ work: { spotLedger } });
  await page.evaluate(() => qv.switchTab('spot'));
  const rows = page.locator('#spotHomeList .sh-row');
  await page.locator('#spotTree').getByText(spotLedger[1].name).click();
  await expect.poll(() => rows.count()).toBe(1);
  await rows.getByRole('button', { name: '删除' }).click();
  const question = page.getByRole('dialog', { name: '删除路口档案' });
  expect(await question.innerText()).toContain('车道与流量');
  await question.getByRole('button', { name: '删除' }).click();
  // The picked junction is gone and the choice with it: the other four appear, not an empty list.
  await expect.poll(() => rows.count()).toBe(4);
  await page.locator('#spotTree').getByText(spotLedger[2].name).click();
  await expect.poll(() => rows.count()).toBe(1);
  await page.evaluate(() => qv.onCityChange('全国'));
  // Changing the city also drops the choice made in the tree.
  await expect.poll(() => rows.count()).toBe(4);
  await page.locator('#spotTreeSearch').fill('上海');
  // The search finds junctions by their city as well, so all four stay.
  await expect.poll(() => rows.count()).toBe(4);
  await page.locator('#spotTreeSearch').fill('');
  await page.evaluate(() => {
    // Copies an entry without its coordinates; with an empty city it then belongs under 未分配.
    const { lat: _, lng: __, ...entry } = structuredClone(qv.state.spotLedger[0]);
    qv.state.spotLedger.push({ ...entry, id: 'nowhere', name: '无处', city: '' });
    qv.renderSpotHome();
  });
  await page.locator('#spotTree .at-l2').getByText('未分配').click();
  await expect.poll(() => rows.allInnerTexts()).toEqual([expect.stringContaining('无处')]);

  await page.evaluate(() => qv.switchTab('archive'));
  await page.locator('#archTree').getByText('无处').click();
  const listed = () => page.locator('#archTable .arch-name').count();
  await expect.poll(listed).toBe(1);
  await page.evaluate(() => qv.onCityChange('上海市'));
  // Four again: the choice is dropped, and the entry without a city does not count for 上海市.
  await expect.poll(listed).toBe(4);
});

test('a dialog with a map closes while the map is zooming', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => qv.archiveGotoNew());
  const map = page.locator('#archWizMap');
  // Everything happens inside the page, because the animation could be over before a second call
  // from the test arrives.
  await map.evaluate(async (element) => {
    // Watching starts before the click, so that the class which marks the zoom cannot be missed.
    const zooming = new Promise<void>((begun) => {
      new MutationObserver((_, watch) => {
        if (!element.querySelector('.leaflet-zoom-anim')) return;
        watch.disconnect();
        begun();
      }).observe(element, { subtree: true, attributeFilter: ['class'] });
    });
    element.querySelector<HTMLElement>('[title="放大"]')!.click();
    await zooming;
    qv.archWizCancel();
  });
  // Leaflet's zoom takes about a quarter of a second, so its end comes while the dialog is already
  // closed.
  await page.waitForTimeout(600);
  expect(await map.isVisible()).toBe(false);
});
