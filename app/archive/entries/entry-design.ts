/** The one way from an entry to the design that is opened and judged. */
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { designOfPeriod } from '../periods/period-plan.ts';
import { renewTimes } from '../sync/line-timing.ts';

/**
 * The design of a junction, or of one of its periods, as it opens: with what its arterial has sent, and with the times
 * that the arterial gives now where the design has adopted them. Whoever judges an entry solves this one. It shares its
 * lanes with the entry: copy it before you change any.
 */
export function designOf(entry: ArchiveEntry, period?: ArchivePeriod | null): SpotDesign | undefined {
  const { plan } = entry;
  if (!plan) return undefined;
  const linePhases = entry.linePhases ?? plan.linePhases;
  const ofPeriod = period && designOfPeriod(entry, period);
  if (ofPeriod) return { ...ofPeriod, linePhases };
  // Phases of a period's own are no part of the junction's.
  const design = { ...plan, __archCustomPhases: undefined, linePhases };
  renewTimes(design, entry, linePhases, state.lines);
  return design;
}
