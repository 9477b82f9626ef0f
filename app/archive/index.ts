/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as ledger from './entries/ledger.ts';
import * as designToLine from './sync/design-to-line.ts';
import * as lineBanner from './sync/line-banner.ts';
import * as linePush from './sync/line-push.ts';
import * as scheduleIssue from './sync/schedule-issue.ts';
import * as schemeSync from './sync/scheme-sync.ts';
import * as diagramClicks from './timing/diagram-clicks.ts';

export function install(): void {
  for (const part of [calculations, ledger, schemeSync, diagramClicks]) part.install();
  for (const part of [linePush, lineBanner, scheduleIssue, designToLine]) part.install();
}
