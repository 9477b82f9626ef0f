/** What the assistant says of the page has to be there: every label that it quotes is looked up on a tour. */

import { AI_KNOWLEDGE_BASE } from '../app/assistant/knowledge.ts';
import { AI_GUIDE } from '../app/assistant/offline.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

/**
 * This global exists in the page alone; the stops below are typed here but run there.
 */
declare const qv: Registry;

/**
 * The order counts: the wizard's steps need `archiveNew` before them, and details are closed or
 * left before the next tab. Each stop runs in the page by itself, so it may use nothing but `qv`.
 */
const TOUR: (() => unknown)[] = [
  () => qv.switchTab('monitor'),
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
  () => qv.switchTab('config'),
  () => qv.openLineDetail(qv.state.lines[0].id),
  () => qv.closeLineDetail(),
  () => qv.configShowDetail(qv.state.lines[0].id),
  () => qv.toggleAdaptive(),
  () => qv.switchTab('evaluation'),
  () => qv.evalSwitchSub('spot'),
  () => qv.qvOpenHelp(),
];

test('every label that the assistant quotes stands in the page', { timeout: 180_000 }, async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  // Questions of the browser are accepted, so that no stop is held up or refused.
  page.on('dialog', (question) => question.accept());
  let seen = '';
  for (const stop of TOUR) {
    await page.evaluate(stop);
    // The page gets a moment to draw before its visible text is added to `seen`.
    await page.waitForTimeout(100);
    // What the page itself quotes proves nothing.
    seen += (await page.evaluate(() => document.body.innerText)).replace(/「.+?」/g, '');
  }
  const told = [AI_KNOWLEDGE_BASE, ...Object.values(AI_GUIDE).map(({ tip }) => tip.text)].join();
  const quoted = new Set([...told.matchAll(/「(.+?)」/g)].map(([, label]) => label));
  // Without this floor, a pattern that matched nothing would leave an empty set, and the last
  // check would pass without having looked up a single label.
  expect(quoted.size).toBeGreaterThan(50);
  expect([...quoted].filter((label) => !seen.includes(label))).toEqual([]);
});
