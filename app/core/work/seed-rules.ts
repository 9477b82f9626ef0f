/** What the seed loader, the page and the seed builder must agree on. Pure: the loader is a script of its own. */

/** Local storage: the work state. */
export const WORK = 'quilvane_v2_data';
/** Session storage: set while the stored work state is newer than the one in memory, until the page reloads. */
export const SEED_SKIP = 'qv-seed-skip';

/** The shipped seed archive. Every entry of `storage` but the work state is an interface preference. */
export interface SeedPack {
  version?: number;
  /** The marks of the work states of all earlier versions. */
  prevHashes?: string[];
  source?: string;
  note?: string;
  storage?: Record<string, unknown>;
}

/**
 * Every workspace begins with the same archive entries, and so many accounts hold them. Their ids are a time alone; all
 * others have a random number behind it.
 */
export const isSeedEntry = (id: string): boolean => /^SL\d{13}$/.test(id);

/** A mark of a text, by which earlier seeds are known again. */
export function seedHash(text: string): string {
  let hash = 5381;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) + text.charCodeAt(i)) >>> 0;
  return String(hash);
}

const size = (list: unknown): number => (Array.isArray(list) ? list.length : 0);

/** What a work state holds. What can't be read may hold anything. */
function contents(text: string): { records: number; lines: number; junctions: number } {
  let work: { spotLedger?: unknown; savedPlans?: unknown; lines?: unknown } | null;
  try {
    work = text ? JSON.parse(text) : null;
  } catch {
    return { records: Infinity, lines: Infinity, junctions: Infinity };
  }
  const lines = Array.isArray(work?.lines)
    ? (work.lines as { intersections?: unknown; ints?: unknown }[])
    : [];
  return {
    records: size(work?.spotLedger) + size(work?.savedPlans),
    lines: lines.length,
    junctions: lines.reduce((sum, line) => sum + size(line?.intersections ?? line?.ints), 0),
  };
}

export interface Workspace {
  /** There was no work state when the page began to load. By now the page may have stored its default one. */
  fresh: boolean;
  /** The work state as it stands in storage. */
  text: string;
  /** The marks of the last installation; 0 and nothing without one. */
  version: number;
  hash: string;
}

/** Whether a seed may take the place of a workspace: not once the user has begun to work in it. */
export function mayInstall(seed: SeedPack, { fresh, text, version, hash }: Workspace): boolean {
  const mark = seedHash(text);
  const untouched = hash === mark || (!version && !!seed.prevHashes?.includes(mark));
  if (untouched) return version < (seed.version ?? 0);
  const { records, lines, junctions } = contents(text);
  return !records && (!junctions || (fresh && lines <= 1));
}
