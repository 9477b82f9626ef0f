/** Level of service by control delay, or by saturation. */
import { hcmLos } from '../core/junction/delay.ts';

export type LosStandard = 'delay' | 'sat';

/**
 * Ascending, because the first row that fits wins. Bounds are inclusive: 0.7 is still C, 0.71 is
 * D.
 */
const BY_SATURATION: readonly (readonly [upTo: number, los: string])[] = [
  [0.25, 'A'],
  [0.5, 'B'],
  [0.7, 'C'],
  [0.85, 'D'],
  [0.95, 'E'],
  [Number.POSITIVE_INFINITY, 'F'],
];
/** Beyond it a junction is judged by its delay. */
const FULL = 0.85;

type Figure = number | null | undefined;
/**
 * Zero passes, NaN doesn't. Unchecked, NaN would fail every comparison in the table and come out
 * as 'F' instead of '?'.
 */
const isNumber = (x: Figure): x is number => typeof x === 'number' && !Number.isNaN(x);

export function qvLosBySat(saturation: Figure): string {
  if (!isNumber(saturation)) return '?';
  return BY_SATURATION.find(([upTo]) => saturation <= upTo)?.[1] ?? 'F';
}

/**
 * Under 'sat', a saturation of 0.9 with a delay of 30 gives hcmLos(30), not the table's E. The
 * rows for E and F thus count here only when the delay is missing or not positive.
 */
export function losOf(standard: LosStandard, delay: Figure, saturation: Figure): string {
  const byDelay = isNumber(delay) ? hcmLos(delay) : '?';
  if (standard === 'delay') return byDelay;
  return isNumber(saturation) && saturation > FULL && isNumber(delay) && delay > 0
    ? byDelay
    : qvLosBySat(saturation);
}

export const STANDARD_NAME: Readonly<Record<LosStandard, string>> = { delay: '延误时间', sat: '饱和度' };
/** For hover texts. */
export const STANDARD_SHORT: Readonly<Record<LosStandard, string>> = {
  delay: '延误标准',
  sat: '饱和度标准',
};
