/** Takes over what another window, or another machine, has changed since both knew the same. Pure. */

import { same } from '../core/model/same.ts';

/** Field by field: what was changed here stays, all else is as the other side has it. */
export function mergeFields<T extends object>(base: T, theirs: T, mine: T): T {
  const merged: Record<string, unknown> = {};
  const [b, t, m] = [base, theirs, mine] as Record<string, unknown>[];
  for (const key of new Set([...Object.keys(theirs), ...Object.keys(mine)])) {
    const value = same(b[key], m[key]) ? t[key] : m[key];
    if (value !== undefined) merged[key] = value;
  }
  return merged as T;
}

/** Records that one of the two has removed are gone; new ones of both are there. */
export function mergeRecords<T extends { id: string }>(
  base: readonly T[],
  theirs: readonly T[],
  mine: readonly T[],
): T[] {
  const before = new Map(base.map((record) => [record.id, record]));
  const here = new Map(mine.map((record) => [record.id, record]));
  const there = new Map(theirs.map((record) => [record.id, record]));
  const kept = theirs.flatMap((record) => {
    const old = before.get(record.id);
    const own = here.get(record.id);
    if (own) return [mergeFields(old ?? ({} as T), record, own)];
    return old ? [] : [record];
  });
  return [...kept, ...mine.filter(({ id }) => !there.has(id) && !before.has(id))];
}
