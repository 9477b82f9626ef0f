/** Fields of designs, plans and lines may hold text, or nothing. */

/** The number at the beginning of a value; `fallback` when there is none. */
export function num(value: unknown, fallback = 0): number {
  const n = typeof value === 'number' ? value : Number.parseFloat(String(value));
  return Number.isFinite(n) ? n : fallback;
}

export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}

/** The sum of numbers, or of one field of records. */
export function sum(values: readonly number[]): number;
export function sum<K extends string>(records: readonly Record<K, number>[], field: K): number;
export function sum(items: readonly unknown[], field?: string): number {
  let total = 0;
  for (const item of items) total += field ? (item as Record<string, number>)[field] : (item as number);
  return total;
}

/** The greatest whole number that divides both. */
export const commonDivisor = (a: number, b: number): number => (b ? commonDivisor(b, a % b) : a);

/** 0 where there are none. */
export const mean = (values: readonly number[]): number => (values.length ? sum(values) / values.length : 0);
