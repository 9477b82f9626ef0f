/**
 * Plans of the versions in which a phase key that names one direction stood for the traffic that travels there. They keep
 * what was issued, and what is said of them is what drivers meet.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line, SavedPlan } from '../app/core/model/line.ts';
import { drivenBand } from './drive.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

const work = JSON.parse(
  readFileSync(join(import.meta.dirname, 'stored', 'work-state-2026-12-24.json'), 'utf8'),
) as { lines: Line[]; savedPlans: SavedPlan[]; spotLedger: object[] };

test('former plans keep what was issued, and claim what drivers meet', async ({ open }) => {
  const { page } = await open({ work: structuredClone(work), storage: { qvYlw3v1: '1' } });
  const read = () =>
    page.evaluate(() => {
      qv.switchTab('config');
      qv.onMinBandChange(5);
      qv.updateAll();
      const { lines, savedPlans } = qv.state;
      return {
        text: JSON.stringify({ lines, savedPlans }),
        plans: lines.map((line) => {
          const { C, rows, bandUp, bandDown } = qv.qvLineSolution(line)!;
          const offsets = rows.map(({ offsetRel }) => offsetRel);
          const { name, upDir, downDir, intersections } = line;
          const claimed = [bandUp!.rawWidth, bandDown!.rawWidth];
          return { name, upDir, downDir, intersections, cycleTime: C, offsets, claimed };
        }),
      };
    });
  const { text, plans } = await read();
  // What is written is what is sent: nothing of it has changed.
  expect(JSON.parse(text).savedPlans).toEqual(work.savedPlans);
  expect(JSON.parse(text).lines).toEqual(work.lines);
  for (const plan of plans) {
    const before = work.lines.find(({ name }) => name === plan.name)!.solution!;
    expect(plan.offsets).toEqual(before.rows.map(({ offsetRel }) => offsetRel));
    const driven = (['up', 'down'] as const).map((dir) => drivenBand(plan as unknown as SavedPlan, dir));
    // Less than half a second is no band.
    for (const [i, claimed] of plan.claimed.entries())
      expect(Math.abs(claimed - driven[i])).toBeLessThan(0.6);
  }

  for (const [index, { name, offsets }] of work.savedPlans.entries()) {
    const loaded = await page.evaluate((index) => {
      globalThis.confirm = () => true;
      qv.applyPlan(index);
      qv.updateAll();
      const { rows, bandUp, bandDown } = qv.qvLineSolution(qv.qvCurLine())!;
      const texts = qv.schemeListHTML().text.match(/上行 \d+s \/ 下行 \d+s/g)!;
      const listed = texts[index].match(/\d+/g)!.map(Number);
      return {
        offsets: rows.map(({ offsetRel }) => Math.round(offsetRel)),
        listed,
        runs: [bandUp!.width, bandDown!.width],
      };
    }, index);
    expect([name, loaded.offsets]).toEqual([name, offsets]);
    // Offsets are saved in whole seconds.
    for (const [i, width] of loaded.listed.entries())
      expect(Math.abs(width - loaded.runs[i])).toBeLessThan(1.6);
  }
});
