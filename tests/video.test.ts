/** Dashcam recordings, from the camera's files to the trip on the map. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { computeAnalysis, type TrackAnalysis } from '../app/video/drive/track.ts';
import { driveOf, pickClips, recordClips } from './dashcam.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

const RUN = { timeout: 60_000 };
const enter = (page: Page) => page.locator('[data-tab=videoanalysis]').click();
/**
 * Relies on the click disabling the button at once; otherwise the wait would end before the run
 * had begun.
 */
const run = async (page: Page) => {
  await page.locator('#vaAutoBtn').click();
  await page.locator('#vaAutoBtn:enabled').waitFor(RUN);
};
async function save(page: Page, button: string): Promise<{ name: string; path: string; text: string }> {
  // The wait is set up before the click, or a quick download could be missed.
  const waiting = page.waitForEvent('download');
  await page.getByText(button, { exact: true }).click();
  const file = await waiting;
  // Resolves only once the download has finished, so the file can be read in full.
  const path = await file.path();
  return { name: file.suggestedFilename(), path, text: readFileSync(path, 'utf8') };
}

test('three recordings are put in order, merged and analysed; the files bring the trip back', async ({
  open,
}) => {
  const asked: string[] = [];
  const { page } = await open({
    before: async (page) => page.on('request', (request) => asked.push(request.url())),
  });
  const [{ intersections }] = WORK_STATE.lines as {
    intersections: { name: string; lat: number; lng: number }[];
  }[];
  const junction = intersections[2];
  // It stands for 12 s some 40 m before the junction.
  const speeds = [36, 40, 0, 0, 0, 0, 30, 41, 36, 30];
  // The first two speeds, 36 and 40 km/h, each count for 4 s: 76 / 3.6 × 4 is about 84 m, and with
  // the 40 m left over the start lies some 124 m away.
  const metres = 40 + ((36 + 40) / 3.6) * 4;
  // A degree of latitude is about 111,195 m, so 124 m is roughly 0.0011 degrees. The start is due
  // south of the junction, as the longitude is the same.
  const drive = driveOf(speeds, { lat: junction.lat - metres / 111_195, lng: junction.lng });
  await recordClips(page, [
    { name: 'REC_1.mp4', pictures: drive.slice(0, 16) },
    { name: 'REC_2.mp4', pictures: drive.slice(16, 28) },
    { name: 'REC_3.mp4', pictures: drive.slice(28) },
  ]);
  await enter(page);
  // Merely entering the tab must not load the recognition or merging parts, so this is checked
  // before a recording is picked.
  expect(asked.filter((url) => /onnx|wasm|ocr|join/.test(url))).toEqual([]);

  // Picked as 2, 3, 1, which puts REC_1 last; two moves up bring it to the front.
  await pickClips(page, 'REC_2.mp4', 'REC_3.mp4');
  await pickClips(page, 'REC_1.mp4');
  await page.locator('#vaList').getByText('REC_1').click();
  await page.getByText('↑ 上移').click();
  await page.getByText('↑ 上移').click();
  expect(await page.locator('#vaList b').allTextContents()).toEqual(['REC_1.mp4', 'REC_2.mp4', 'REC_3.mp4']);
  await page.getByText('② 合并为标准录像').click();
  await page.getByText('下载合并视频.mp4').waitFor();
  await run(page);

  // Computed from the points that were drawn into the pictures, one for every 4 s. The comparison
  // thus tests how they are read back from the video, not the arithmetic, which is the same
  // function on both sides.
  const expected = computeAnalysis(
    drive.filter(({ t }) => t % 4 === 0),
    4,
  );
  const json = await save(page, '下载 analysis.json');
  const { meta, ...found } = JSON.parse(json.text) as TrackAnalysis;
  // `meta` is taken from the expected side, which leaves it out of the comparison.
  expect({ ...found, meta: expected.meta }).toEqual(expected);
  expect(await page.locator('#vaSrc').textContent()).toBe('自动解析 · 合并视频.mp4');
  expect(await page.locator('#vaStops tbody').innerText()).toContain(`${junction.name} · 杨高中路`);
  const sections = await page.locator('.va-segments tbody').innerText();
  // One stop divides the trip into two sections. The `s` flag lets the dot match the line break
  // between their rows.
  expect(sections).toMatch(/起点 → 停车 1\s.*停车 1 → 终点/s);
  const kml = await save(page, '下载 track.kml');
  expect([json.name, kml.name]).toEqual(['analysis.json', 'track.kml']);

  // What is said of the merged video holds for the merged list only.
  const use = page.getByText('将解析合并后的录像');
  await use.waitFor();
  // Changes the list, so the merged video no longer stands for it and the notice has to go.
  await page.getByText('移除选中').click();
  await use.waitFor({ state: 'hidden' });

  const shown = () => page.locator('.va-column').allInnerTexts();
  // The name of the source is the one text allowed to differ after the import, so it is replaced
  // beforehand.
  const before = (await shown()).join().replace('自动解析 · 合并视频.mp4', 'analysis.json');
  await page.reload();
  await enter(page);
  // Gives the import something to replace: traces of the sample would show up in the comparison.
  await page.getByText('载入演示数据').click();
  await page.getByText('备用：手动导入').click();
  await page.getByLabel('导入 analysis.json').setInputFiles({
    ...{ name: json.name, mimeType: 'application/json', buffer: Buffer.from(json.text) },
  });
  await expect.poll(async () => (await shown()).join()).toBe(before);

  // The sample's track went with the sample; one from a KML file stays.
  const track = async () => {
    // Sent straight to the path, because an ordinary click aims at the middle of its bounding box,
    // where a bent line may not be. An earlier popup may still be fading out, hence the last one.
    await page.locator('#vaMap path.leaflet-interactive').first().dispatchEvent('click');
    return page.locator('.leaflet-popup-content').last().textContent();
  };
  await expect.poll(track).toBe('行车轨迹 · 10 个定位点');
  // Other programs' files open with a blank line and use prefixes that they don't declare.
  const foreign = `\n${kml.text.replace('<Document>', '<Document xsi:type="trip"><gx:Tour/>')}`;
  const kmlFile = { name: kml.name, mimeType: 'text/xml', buffer: Buffer.from(foreign) };
  await page.getByLabel('导入 track.kml').setInputFiles(kmlFile);
  await page.getByText('轨迹已载入：12 个坐标点').waitFor();
}, 90_000);

test('a run says what is wrong with a recording, and the next one works', async ({ open }) => {
  const { page } = await open({ allow: [/blob:/] });
  const said: string[] = [];
  // Once a listener is set, each dialog must be answered, or the page stays blocked.
  page.on('dialog', (dialog) => {
    said.push(dialog.message().split('\n')[0]);
    void dialog.accept();
  });
  const from = { lat: 31.2, lng: 121.5 };
  const drive = driveOf([30, 35, 40, 30, 30, 30], from);
  // A lost fix reads as position 0, 0 at speed 0, which could be mistaken for standing still.
  const lost = { lat: 0, lng: 0, kmh: 0 };
  await recordClips(page, [
    { name: '无字幕.mp4', pictures: drive.slice(0, 4).map((p) => ({ ...p, lat: null, wall: null })) },
    { name: '断电.mp4', pictures: drive, written: 0.5 },
    { name: '无车速.mp4', pictures: drive.slice(0, 4).map((p) => ({ ...p, kmh: null })) },
    { name: '高架下.mp4', pictures: drive.map((p) => (p.t < 4 || p.t > 19 ? p : { ...p, ...lost })) },
    {
      name: '红灯前.mp4',
      pictures: driveOf([30, 10, 0, 0, 0, 0, 10, 30], from).map((p) =>
        p.t < 12 || p.kmh ? p : { ...p, ...lost },
      ),
    },
  ]);
  await enter(page);
  // Nothing has been picked yet; this gives the first of the three messages.
  await run(page);
  await page.locator('#vaPick').setInputFiles([
    { name: '损坏.mp4', mimeType: 'video/mp4', buffer: Buffer.from('no video') },
    { name: '说明.txt', mimeType: 'text/plain', buffer: Buffer.from('no video') },
  ]);
  await pickClips(page, '无字幕.mp4');
  await page.getByText('② 合并为标准录像').click();
  await page.getByText('不可用：第 1 段「损坏.mp4」已损坏').waitFor();
  await run(page);
  const remarks = page.locator('#vaRemarks');
  expect(await remarks.innerText()).toBe('多段录像尚未合并，本次只解析第 1 段「损坏.mp4」');
  // Removing the broken clip brings up 无字幕.mp4, whose missing position gives the third message.
  // The text file between them was therefore not taken into the list.
  await page.getByText('移除选中').click();
  await run(page);
  expect(said).toEqual([
    '请先选择行车记录仪录像文件',
    '自动解析失败：视频读取失败',
    '自动解析失败：未识别到 GPS 位置，请确认画面左上角印有时间、经纬度与车速',
  ]);
  // Swaps the single recording, so that each run concerns the named one alone.
  const next = async (name: string) => {
    await page.getByText('移除选中').click();
    await pickClips(page, name);
    await run(page);
  };
  // The speeds up to the break are 30, 35 and 40, which puts the pace in the thirties. Dividing by
  // the full length of the recording would give far less.
  await next('断电.mp4');
  expect(await remarks.innerText()).toMatch(/^录像在 00:(08|1\d) 处中断，只解析到此处$/);
  // The trip ends there, too: its pace is that of the driving.
  expect(await page.locator('#vaAutoDone').innerText()).toMatch(
    /^✅ 解析完成：0 次停车，行程 3\d(\.\d)? km\/h$/,
  );
  await next('无车速.mp4');
  expect(await remarks.innerText()).toContain('未识别到车速');
  // The fix is lost from second 4 to 19, 16 s in all, in a drive that never stops. The zero speeds
  // of the gap must not make a stop.
  await next('高架下.mp4');
  expect(await remarks.innerText()).toBe('定位中断共 16 秒，其间的停车请人工核对');
  expect(await page.locator('#vaAutoDone').innerText()).toContain('0 次停车');
  // Here the car is already standing when the fix goes at second 12, so the stop counts although
  // its rest is hidden.
  await next('红灯前.mp4');
  expect(await remarks.innerText()).toBe('定位中断共 12 秒，其间的停车请人工核对');
  expect(await page.locator('#vaAutoDone').innerText()).toContain('1 次停车');
  // Still the three from before: none of the later recordings raised a dialog.
  expect(said).toHaveLength(3);
}, 90_000);

test("the merge that was begun last counts, and the next user waits for nobody's analysis", async ({
  open,
}) => {
  const { page } = await open();
  const drive = driveOf([30, 35, 40, 30, 30, 30, 30, 30], { lat: 31.2, lng: 121.5 });
  const names = ['甲.mp4', '乙.mp4', '丙.mp4'];
  await recordClips(
    page,
    names.map((name) => ({ name, pictures: drive })),
  );
  await enter(page);
  await pickClips(page, ...names);
  // The first merge hangs until the test lets it go on; what that gives ends when its video is given up.
  await page.evaluate(() => {
    // Bound because the browser's method fails when called without its own object.
    const request = navigator.locks.request.bind(navigator.locks) as (...args: unknown[]) => Promise<unknown>;
    // Catches one request only: it puts the real method back first, so the second merge runs
    // unhindered.
    const hold = (...args: unknown[]) => {
      Object.assign(navigator.locks, { request });
      return new Promise((resolve) => {
        const goOn = () => {
          // The same promise goes to the app and to the test, which can thus wait until the held
          // merge has ended.
          const ended = request(...args);
          resolve(ended);
          return ended;
        };
        // Its appearance also tells the test that the first merge has reached the lock.
        Object.assign(globalThis, { goOn });
      });
    };
    Object.assign(navigator.locks, { request: hold });
  });
  const merge = page.getByText('② 合并为标准录像');
  await merge.click();
  await page.waitForFunction(() => 'goOn' in globalThis);
  // The second merge covers a shorter list, so the held one is out of date from here on.
  await page.getByText('移除选中').click();
  await merge.click();
  const use = page.getByText('将解析合并后的录像');
  await use.waitFor();
  // The older merge now ends after the newer one and must not take its place.
  await page.evaluate(() => (globalThis as unknown as { goOn: () => Promise<void> }).goOn());
  expect(await use.isVisible()).toBe(true);

  const button = page.locator('#vaAutoBtn');
  await button.click();
  expect(await button.isDisabled()).toBe(true);
  await page.evaluate(() => {
    qv.qvLogout();
    qv.qvGateGuest();
  });
  // Reads the state once, without waiting, so the button has to be free right after the change of
  // user rather than when the analysis ends.
  expect(await button.isDisabled()).toBe(false);
}, 90_000);
