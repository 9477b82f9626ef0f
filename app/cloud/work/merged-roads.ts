/**
 * Records are merged one by one. Where one machine has changed a junction's roads, and another the phases that an arterial
 * gives it, the two may not fit each other any more, though they did on both.
 */
import { whyUnfitFromLine } from '../../core/junction/phases-fit.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionsIn } from '../../core/model/identity.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { soundEntries } from '../../core/model/sound-archive.ts';
import { soundLines } from '../../core/model/sound-records.ts';
import { state } from '../../core/work/state.ts';

/** What one side had of an object. */
export type DocumentOf = (key: string) => object | undefined;

/** Whether a side's arterial gave the junction phases that fitted the roads which it had there. */
function fitted(docOf: DocumentOf, line: Line, it: Intersection, entry: ArchiveEntry): boolean {
  const [former] = soundLines([structuredClone(docOf(`line|${line.id}`) ?? line)]);
  const [{ plan }] = soundEntries([structuredClone(docOf(`point|${entry.id}`) ?? entry)]);
  const own = junctionsIn(former.intersections, [it]).get(it);
  return !own || !plan || !whyUnfitFromLine(plan, own.phases);
}

/** The entries whose arterials' phases have come to fit them no longer by merging these objects. */
export function unfitAfter(merged: readonly string[], sides: readonly DocumentOf[]): ArchiveEntry[] {
  const keys = new Set(merged);
  const found = new Set<ArchiveEntry>();
  for (const line of state.lines)
    for (const it of line.intersections) {
      const entry = qv.qvEntryOf(it);
      const isMerged = keys.has(`line|${line.id}`) || keys.has(`point|${entry?.id}`);
      if (!isMerged || !entry?.plan || qv.qvArchReadOnly(entry)) continue;
      if (!whyUnfitFromLine(entry.plan, it.phases)) continue;
      if (sides.every((docOf) => fitted(docOf, line, it, entry))) found.add(entry);
    }
  return [...found];
}
