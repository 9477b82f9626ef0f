/** Brings together what two machines have made of one object. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { soundEntries } from '../../core/model/sound-archive.ts';
import { soundLines, soundPlans } from '../../core/model/sound-records.ts';
import { mergeEntry } from './entries.ts';
import { type Outcome, type Sides, within } from './fields.ts';
import { mergeLine, mergePlan } from './lines.ts';

interface Merged extends Outcome {
  doc: object;
}

/** `key` is the object's, as `line|L1`. The documents stay as they are. */
export function mergeObjects(key: string, versions: Omit<Sides<object>, 'outcome'>): Merged {
  const sides = { ...versions, outcome: { kept: false, gaveWay: false } };
  // Machines have other versions of the program, too.
  const sound = <T>(read: (value: unknown) => T[]): Sides<T> =>
    within(sides, (record) => read([structuredClone(record)])[0]);
  const merge: Record<string, () => object> = {
    line: () => mergeLine(sound<Line>(soundLines)),
    plan: () => mergePlan(sound<SavedPlan>(soundPlans)),
    point: () => mergeEntry(sound<ArchiveEntry>(soundEntries)),
  };
  const doc = merge[key.slice(0, key.indexOf('|'))]();
  return { doc: sides.outcome.kept ? doc : sides.theirs, ...sides.outcome };
}
