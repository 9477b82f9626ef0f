/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as currentLocation from './current-location.ts';
import * as openDesign from './open-design.ts';

export function install(): void {
  for (const part of [calculations, currentLocation, openDesign]) part.install();
}
