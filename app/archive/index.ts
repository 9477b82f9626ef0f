/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as ledger from './entries/ledger.ts';
import * as diagramClicks from './timing/diagram-clicks.ts';

export function install(): void {
  for (const part of [calculations, ledger, diagramClicks]) part.install();
}
