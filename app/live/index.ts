/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';

export function install(): void {
  calculations.install();
}
