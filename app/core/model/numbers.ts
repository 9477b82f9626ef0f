/** Fields of designs, plans and lines may hold text, or nothing. */

/** The number at the beginning of a value; `fallback` when there is none. */
export function num(value: unknown, fallback = 0): number {
  const n = typeof value === 'number' ? value : Number.parseFloat(String(value));
  return Number.isFinite(n) ? n : fallback;
}

export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}
