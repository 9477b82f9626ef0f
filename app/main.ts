/**
 * The page from its empty body to the first render, in this order: the frame behind the login gate, every subsystem's operations,
 * wrappers and guards, the boot of the work state, the first render, and what waits for it.
 * But for the first two, importing a module has no effect; everything happens in the `install` functions called here.
 */
import './core/kit/older-browsers.ts';
import './styles/index.ts';
import * as accounts from './accounts/index.ts';
import { accountsTab } from './accounts/tab.ts';
import * as archive from './archive/index.ts';
import { archiveTab } from './archive/tab.ts';
import * as arterial from './arterial/index.ts';
import { arterialTab, arterialWizard } from './arterial/tab.ts';
import * as assistant from './assistant/index.ts';
import * as cloud from './cloud/index.ts';
import * as core from './core/index.ts';
import { listen } from './core/kit/events.ts';
import { html } from './core/kit/markup.ts';
import { attempt } from './core/kit/registry.ts';
import { firstPicture } from './core/kit/time.ts';
import { runReady } from './core/work/page.ts';
import { workAtHand } from './core/work/persistence.ts';
import * as evaluation from './evaluation/index.ts';
import { evaluationTab } from './evaluation/tab.ts';
import * as geo from './geo/index.ts';
import * as live from './live/index.ts';
import * as monitor from './monitor/index.ts';
import { monitorTab } from './monitor/network/tab.ts';
import { solutionTab } from './monitor/waves/tab.ts';
import { mountFrame } from './shell/frame.ts';
import * as shell from './shell/index.ts';
import * as spot from './spot/index.ts';
import { spotPopups, spotTab } from './spot/tab.ts';
import * as video from './video/index.ts';
import { videoTab } from './video/tab.ts';

const tabs = {
  monitor: monitorTab,
  solution: solutionTab,
  archive: archiveTab,
  spot: spotTab,
  config: arterialTab,
  evaluation: evaluationTab,
  videoanalysis: videoTab,
  usermgmt: accountsTab,
};

mountFrame(tabs, html`${arterialWizard}${spotPopups}`);
listen();
accounts.standAtGate();
for (const subsystem of [
  core,
  geo,
  cloud,
  shell,
  accounts,
  live,
  arterial,
  spot,
  archive,
  monitor,
  video,
  evaluation,
  assistant,
])
  subsystem.install();
arterial.wrapOperations();
accounts.wrapOperations();
// Last, so that it lies outside all guards: a refused call leaves no gap in the history.
evaluation.wrapOperations();
// The gate shows before the first render, which takes its time in a large city.
await firstPicture();
await accounts.accountsAtHand();
await workAtHand();
attempt('qvBootV2');
attempt('init');
runReady();
// For whoever drives the page from outside: from here on it answers, and stays.
await attempt('qvSeedDecided');
document.documentElement.dataset.ready = '';
