/** What the seed loader, the page and the seed builder must agree on. Pure: the loader is a script of its own. */

/** Local storage: the work state. */
export const WORK = 'quilvane_v2_data';
/** Session storage: set while the stored work state is newer than the one in memory, until the page reloads. */
export const SEED_SKIP = 'qv-seed-skip';

/** A mark of a text, by which earlier seeds are known again. */
export function seedHash(text: string): string {
  let hash = 5381;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) + text.charCodeAt(i)) >>> 0;
  return String(hash);
}

/** True when there is no business data in a work state. What can't be read may hold some. */
export function isEmptyWork(text: string | null): boolean {
  if (!text) return true;
  let work: { spotLedger?: unknown; savedPlans?: unknown; lines?: unknown } | null;
  try {
    work = JSON.parse(text);
  } catch {
    return false;
  }
  if (typeof work !== 'object' || work === null) return true;
  const size = (list: unknown): number => (Array.isArray(list) ? list.length : 0);
  const lines = Array.isArray(work.lines)
    ? (work.lines as { intersections?: unknown; ints?: unknown }[])
    : [];
  const junctions = lines.some((line) => size(line?.intersections ?? line?.ints));
  return !size(work.spotLedger) && !size(work.savedPlans) && !junctions;
}
