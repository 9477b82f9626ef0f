/** Whatever is changed on a solved line: what is shown, saved and exported is what the street then has. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { drivenBand } from './drive.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

/** Edits in the dialog 干线详情, which count once it is closed. */
const inEditor = (edit: () => void) => async (page: Page) => {
  await page.evaluate(() => {
    qv.openLineDetail();
    qv.ldSetPhaseMode(1, 'custom');
  });
  await page.evaluate(edit);
  await page.locator('#lineDetailModal').getByRole('button', { name: '保存并关闭' }).click();
};
const atOnce = (edit: () => void) => (page: Page) => page.evaluate(edit);

/**
 * The edits run in this order on one line, each on the result of those before. The order matters:
 * the phase deleted at index 4 is the fifth, which exists because one was added to the four, and
 * the older plan at index 1 needs plans saved in earlier rounds.
 */
const EDITS: [name: string, edit: (page: Page) => Promise<void>][] = [
  ['the editor opened and closed', inEditor(() => undefined)],
  ['a phase time', inEditor(() => qv.ldPhaseTime(1, 0, '47'))],
  ['the order of phases', inEditor(() => qv.ldPhaseMove(1, 0, 1))],
  ['the type of a phase', inEditor(() => qv.ldPhaseType(1, 1, 'ew_perm'))],
  ['a phase more', inEditor(() => qv.ldPhaseAdd(1))],
  ['a phase less', inEditor(() => qv.ldPhaseDel(1, 4))],
  ['coordination taken off and given back', inEditor(() => qv.ldPhaseCoord(1, 1, true))],
  ['the standard order', inEditor(() => qv.ldAutoOrderAll())],
  ['the former order', inEditor(() => qv.ldAutoOrderAll())],
  ['a junction more', inEditor(() => qv.ldAddIt())],
  ['a junction less', inEditor(() => qv.ldDelIt(2))],
  ['a spacing', atOnce(() => qv.schSetSeg(2, 'dist', '610'))],
  ['a speed', atOnce(() => qv.schSetSeg(1, 'upSpeed', '52'))],
  ['all speeds', atOnce(() => qv.ldSetSpeed('down', '45'))],
  ['the directions', atOnce(() => qv.ldSetUpDir('西'))],
  ['the common cycle', atOnce(() => qv.onCommonCycleChange('96'))],
  ['overlaps cleared', atOnce(() => qv.clearArrangements())],
  ['the least width', atOnce(() => qv.onMinBandChange('9'))],
  ['an overlap chosen', atOnce(() => qv.setOverlapChoice(1, 'up_after'))],
  ['overlaps tried', atOnce(() => qv.toggleItOverlap(0))],
  ['an older plan', atOnce(() => qv.applyPlan(1))],
];

/**
 * The timing sheet as the page hands it over. The browser holds back a download now and then when so many follow
 * each other without a click on an export.
 */
async function exportedTiming(): Promise<string> {
  const handOver = URL.createObjectURL;
  let file = new Blob();
  // Catches the file on its way to the download and still passes it on. The former function is put
  // back right after the export, so this works for a file made before that call returns; otherwise
  // the text would be empty.
  URL.createObjectURL = (content: Blob) => {
    file = content;
    return handOver(content);
  };
  qv.qvExportTimingXls('plan');
  URL.createObjectURL = handOver;
  return file.text();
}

test('plans, figures and exports follow every edit of a solved line', { timeout: 120_000 }, async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => {
    const line = qv.qvCurLine();
    line.upDir = '东';
    line.dirManuallySet = true;
    line.intersections.forEach((it, i) => {
      // The phases add up to 100 s at the first junction, 103 s at the second and so on, so the
      // junctions start with different cycles.
      it.phases = [
        { k: 'ew_str', time: 38 + 3 * i, coord: true },
        { k: 'ew_left', time: 18, coord: false },
        { k: 'ns_str', time: 30, coord: false },
        { k: 'ns_left', time: 14, coord: false },
      ];
    });
    qv.switchTab('config');
    qv.configShowDetail();
    qv.optimizeNow();
  });

  for (const [name, edit] of EDITS) {
    await edit(page);
    // Views are drawn with the next picture.
    await page.evaluate(
      () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
    );
    const shown = await page.locator('#cfgSolSummary').innerText();
    const exported = await page.evaluate(exportedTiming);
    // Saving puts the plan at the end of savedPlans, where it is read at once. The least width
    // falls back to 5 s if none is set.
    const { plan, least } = await page.evaluate(() => {
      qv.saveCurrentPlanExec();
      return { plan: qv.state.savedPlans.at(-1)!, least: qv.state.minBandWidth ?? 5 };
    });
    for (const [dir, { bandwidth }] of [
      ['up', plan.outBand],
      ['down', plan.inBand],
    ] as const) {
      // Offsets are issued in whole seconds, which may cost or give one. Below the least width a band counts as none.
      const driven = drivenBand(plan, dir);
      // A band told as 24 s may be driven at 23 s but not at 22.5 s. If none is told, the driven
      // band may still reach just under the least width plus 1.3 s, so 10.3 s after the width is
      // set to 9.
      const isTrue = bandwidth ? Math.abs(bandwidth - driven) < 1.3 : driven < least + 1.3;
      expect({ name, dir, bandwidth, driven, isTrue }).toMatchObject({ isTrue: true });
      if (bandwidth) expect(shown).toContain(`${Math.round(bandwidth)} s`);
    }
    // Takes the rows that begin with a number, which skips the headings. Index 6 is the seventh
    // cell after that number.
    const offsets = [...exported.matchAll(/<tr><td>\d+<\/td>(.*?)<\/tr>/g)].map(([, cells]) =>
      Number(cells.split('</td><td>')[6]),
    );
    expect([name, offsets]).toEqual([name, plan.rows.map((row) => row.offset)]);
  }

  const [saved, loaded] = await page.evaluate(() => {
    const plans = qv.state.savedPlans.map(({ offsets, rows }) => [offsets, rows.map((row) => row.combo)]);
    // Loads each saved plan in turn and calculates anew. The offsets, rounded to whole seconds as
    // they are issued, and the overlap chosen at each junction have to come out as they were
    // saved, whatever was edited in between.
    const again = plans.map((_, i) => {
      qv.applyPlan(i);
      const { rows } = qv.calculate();
      return [rows.map((row) => Math.round(row.offsetRel)), rows.map((row) => row.cand.label)];
    });
    return [plans, again];
  });
  expect(loaded).toEqual(saved);
});
