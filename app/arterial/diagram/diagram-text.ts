/** Texts of drawings: their width without a page to measure them on, cutting, and labels that keep apart. */
import { sum } from '../../core/model/numbers.ts';

/** Two decimals are finer than any screen shows. */
export const fix = (n: number): number => Math.round(n * 100) / 100;

/** Width in drawing units: full for Chinese and emoji, a good half for Latin letters and figures. */
export function textWidth(text: string, size: number): number {
  let ems = 0;
  for (const char of text) ems += char.codePointAt(0)! >= 0x2e80 ? 1 : char === ' ' ? 0.3 : 0.63;
  return ems * size;
}

/** The first characters of a text, with "…" when some are missing. Never splits a character in two. */
export function cut(text: string, most: number): string {
  const chars = [...text];
  return chars.length > most ? `${chars.slice(0, most).join('')}…` : text;
}

/**
 * Centres for labels that want to stand at `wanted` (ascending) and are `widths` wide: as close to it as they
 * can without touching each other or leaving [from, to]. Labels too wide for that share the lack.
 */
export function spread(
  wanted: readonly number[],
  widths: readonly number[],
  from: number,
  to: number,
): number[] {
  const share = Math.min(1, (to - from) / sum(widths));
  const half = (i: number) => (widths[i] * share) / 2;
  const apart = (i: number) => half(i) + half(i + 1);
  const last = wanted.length - 1;
  const right = [...wanted];
  const left = [...wanted];
  for (let i = 1; i <= last; i++) right[i] = Math.max(right[i], right[i - 1] + apart(i - 1));
  for (let i = last - 1; i >= 0; i--) left[i] = Math.min(left[i], left[i + 1] - apart(i));
  // Each of the two keeps the labels apart, so their mean does too, and it moves them least.
  const placed = wanted.map((_, i) => (left[i] + right[i]) / 2);
  placed[last] = Math.min(placed[last], to - half(last));
  for (let i = last - 1; i >= 0; i--) placed[i] = Math.min(placed[i], placed[i + 1] - apart(i));
  placed[0] = Math.max(placed[0], from + half(0));
  for (let i = 1; i <= last; i++) placed[i] = Math.max(placed[i], placed[i - 1] + apart(i - 1));
  return placed;
}
