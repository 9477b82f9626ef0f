/** Registers this folder's operations, in the order in which they build on each other. */
import * as lines from './lines.ts';

export function install(): void {
  lines.install();
}
