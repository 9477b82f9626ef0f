/** Registers this folder's operations, in the order in which they build on each other. */
import * as diagramClicks from './diagram-clicks.ts';
import * as ledger from './ledger.ts';
import * as schemes from './schemes.ts';

export function install(): void {
  for (const part of [schemes, ledger, diagramClicks]) part.install();
}
