/** What the manual and the assistant say of the page has to be there: every label that they quote is looked up. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { AI_KNOWLEDGE_BASE } from '../app/assistant/knowledge.ts';
import { AI_GUIDE } from '../app/assistant/offline.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

/**
 * Type only: the name exists in the page, not in this process. Functions that use it are sent to
 * the browser as source, so they can't reach variables of this module.
 */
declare const qv: Registry;

const MANUAL = join(import.meta.dirname, '../app/manual/text');

/**
 * The order matters, since each stop starts from the page that the one before left. The
 * archWizStep calls, for instance, come between archiveNew and archWizCancel.
 */
const TOUR: (() => unknown)[] = [
  () => qv.switchTab('monitor'),
  () => qv.monitorMap?.setView([31.2304, 121.465], 16, { animate: false }),
  () => document.querySelector<HTMLElement>('#monitorMap .qv-sig-live')?.click(),
  () => qv.switchTab('solution'),
  () => qv.solmonToggleQv(),
  () => qv.solmonOpenTsdp(0),
  () => qv.openSchemeListPop(),
  () => qv.qvOpenQuilvaneRun(),
  () => qv.switchTab('archive'),
  () => qv.archiveOpenDetail(qv.state.spotLedger[0].id),
  () => qv.archEnableScheme(qv.state.spotLedger[0].id, 0),
  () => qv.archiveNew(),
  () => qv.archWizStep(2),
  () => qv.archWizStep(3),
  () => qv.archWizStep(4),
  () => qv.archWizStep(5),
  () => qv.archWizCancel(),
  () => qv.switchTab('spot'),
  () => qv.spotLedgerLoad(qv.state.spotLedger[0].id),
  () => qv.openSpotFromLedger(qv.state.spotLedger[0].id, qv.state.spotLedger[0].periods?.[0] ?? null),
  () => qv.spotSchemeLoad(qv.spotEnsure().schemes[0].id!),
  // The city's first junction lies on an arterial, whose timing it can adopt.
  () => qv.openSpotFromLedger(qv.state.spotLedger[0].id, null),
  () => qv.spotNameEditOpen('N', 280, 90),
  () => qv.spotApplyLinePhases(),
  () => qv.qvSpotMarkSaved(),
  () => qv.switchTab('config'),
  () => qv.qvAskAddPoint({ lat: 31.2304, lng: 121.4737 }, null),
  () => qv.openLineDetail(qv.state.lines[0].id),
  () => qv.closeLineDetail(),
  () => qv.qvWizOpen(5),
  () => qv.configShowDetail(qv.state.lines[0].id),
  () => qv.toggleAdaptive(),
  () => qv.toggleChat(),
  () => qv.saveCurrentPlanConfirm(),
  () => qv.qvOpenHistory(),
  () => qv.qvOpenBeforeAfter(),
  () => qv.switchTab('evaluation'),
  () => qv.qvOpenItEval(0),
  () => qv.evalSwitchSub('spot'),
  () => qv.switchTab('videoanalysis'),
  () => qv.switchTab('usermgmt'),
  () => qv.qvUmNav('org'),
  () => qv.qvUmNav('perm'),
  () => qv.qvUmNav('region'),
  () => qv.qvUmNav('audit'),
  () => Object.assign(qv.qvDataSync, { shared: () => [{ kind: 'point', owner: 'u_2', name: '共享路口' }] }),
  () => qv.qvSharedOpen(),
  () => qv.openHeaderCityPicker(),
  () => qv.qvOpenHelp(),
  // They tell of the page as well.
  () => document.querySelector('.help-notes')?.remove(),
  () => qv.qvGateShow(),
];

test('every label that the manual and the assistant quote stands in the page', { timeout: 180_000 }, async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  // With no listener Playwright dismisses dialogs, and a stop that asks for confirmation would get
  // a no.
  page.on('dialog', (question) => question.accept());
  // Text piles up over the whole tour, as a label need only be visible at one stop. innerText
  // leaves out what is hidden by styles.
  let seen = '';
  for (const stop of TOUR) {
    await page.evaluate(stop);
    // One frame and a further 100 ms let the stop's drawing and short timers finish before the
    // text is read.
    await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn, 100))));
    // What the page itself quotes proves nothing.
    seen += (await page.evaluate(() => document.body.innerText)).replace(/「.+?」/g, '');
  }
  const manual = readdirSync(MANUAL).map((file) => readFileSync(join(MANUAL, file), 'utf8'));
  const told = [...manual, AI_KNOWLEDGE_BASE, ...Object.values(AI_GUIDE).map(({ tip }) => tip.text)].join();
  // The lazy match keeps neighbours apart: 「甲」和「乙」 yields 甲 and 乙, not one long label. The dot
  // stops at a line break, so a label counts only if it stands on one line.
  const quoted = new Set([...told.matchAll(/「(.+?)」/g)].map(([, label]) => label));
  // Without a lower bound, an empty set of labels would pass the next check.
  expect(quoted.size).toBeGreaterThan(150);
  // Comparing lists makes a failure name the missing labels. A label also counts as found inside
  // longer text, as 保存 is in 保存方案.
  expect([...quoted].filter((label) => !seen.includes(label))).toEqual([]);
});
