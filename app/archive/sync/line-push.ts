/** Sends an arterial's timing to its junctions: into their archive entries and into the open design. */
import { attempt, define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, LineSyncRecord } from '../../core/model/archive.ts';
import type { Intersection, Line, Solution } from '../../core/model/line.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { amendDesign } from '../../shell/unsaved.ts';
import { filedId, idsOf, isForeign, noteEdit, ownEntry } from '../entries/own-entries.ts';
import { qvEnsureAllDayScheme } from '../schemes/period-schemes.ts';
import { catchUp, isBack, standingOf } from './catch-up.ts';
import { isOpenJunction } from './junction-change.ts';
import {
  completeRecord,
  entryOfLineJunction,
  lineRecords,
  nameAlong,
  namesLine,
  renewTimes,
} from './line-timing.ts';
import { entryOfJunction, formerEntryOf } from './same-junction.ts';

/** Whether the open design is the one of an arterial's junction. */
export const isOpenDesignOf = (it: Intersection): boolean =>
  !!state.spot && !!it.name.trim() && isOpenJunction(state.spot, it);

function giveEntry(entry: ArchiveEntry, record: Partial<LineSyncRecord>): void {
  const own = ownEntry(entry);
  own.linePhases = completeRecord(record, own.linePhases);
  if (!own.plan) return;
  renewTimes(own.plan, own, own.linePhases, state.lines);
  if (own.planSig) own.planSig = qv.qvSpotSigOf(own.plan);
}

/** What the design was saved with follows the arterial too, so that a saved design stays saved. */
function giveDesign(it: Intersection, record: Partial<LineSyncRecord>, plan?: SpotDesign): void {
  const s = qv.spotEnsure();
  const linePhases = completeRecord(structuredClone(record), s.linePhases);
  s.linePhases = linePhases;
  amendDesign((design) => renewTimes(design as SpotDesign, it, linePhases, state.lines, plan));
  attempt('spotLineSyncBanner');
  if (s.ctrlMode !== 'arterial') return;
  tolerate('spotShow', () => qv.spotShow());
  qv.showToast(`干线同步配时已更新：本路口周期重置为 ${linePhases.C}s（干线协调控制）`);
}

/** A junction's entry, which takes the junction's new name with all that it holds; so does the open design. */
function entryFor(it: Intersection, line: Line): ArchiveEntry | undefined {
  const known = entryOfJunction(state.spotLedger, it);
  const name = it.name.trim();
  if (known || !name) return known;
  const own = state.spotLedger.filter((entry) => !isForeign(entry));
  const entry = formerEntryOf(own, it, line, state.lines);
  if (!entry) return undefined;
  if (isOpenDesignOf({ ...it, name: entry.name }))
    amendDesign((design) => {
      if (design.name === entry.name) design.name = name;
    });
  noteEdit(entry);
  entry.name = name;
  if (entry.plan) entry.plan.name = name;
  return entry;
}

/** Brings a junction's entry, and its open design, to what the line does now. */
export function giveJunction(it: Intersection, record: Partial<LineSyncRecord>, entry?: ArchiveEntry): void {
  if (entry) giveEntry(entry, record);
  if (isOpenDesignOf(it)) giveDesign(it, record, entry?.plan);
}

const operations = {
  /**
   * Tells how many entries were written. Entries of other junctions that bear the same name are left alone, and so are
   * junctions that run on their own. `isIssued`: all have this timing already, and crossings keep what another line has sent.
   */
  lineToSpotSync(line: Line | null | undefined, solution?: Solution | null, isIssued = false): number {
    if (!Array.isArray(line?.intersections)) return 0;
    qv.qvLineStampSaved(line);
    const records = lineRecords(line, solution);
    const former = qv.qvCrossingsOf(line);
    let written = 0;
    line.intersections.forEach((it, i) => {
      const record = records[i];
      if (!record.phases?.length) return;
      const known = entryFor(it, line);
      if (known?.standalone) return;
      const entry = known && ownEntry(known);
      const named = (design?: Partial<SpotDesign>) =>
        design?.name && design.arms && nameAlong(design as SpotDesign, line, state.spotLedger);
      if (entry) named(entry.plan);
      if (isOpenDesignOf(it)) amendDesign(named);
      const isCatchingUp = !!entry && isBack(entry, line);
      const isOthers = !!entry?.linePhases && !namesLine(entry.linePhases, line);
      if (!isIssued || !isOthers) giveJunction(it, record, entry);
      if (isCatchingUp) catchUp(entry, { it, line });
      if (entry || qv.qvLedgerAutoCreate(it, line, completeRecord(record, null))) written++;
    });
    if (written) changed('archive');
    qv.qvLineRelease(line);
    // The act may go on to issue the hours in which the line runs.
    queueMicrotask(() => tolerate('tellTaken', () => qv.qvTellTaken(line, former)));
    return written;
  },

  /** The entry of an arterial's junction, made when there is none. A junction without a name has none. */
  qvLedgerAutoCreate(
    it: Intersection,
    line: Line,
    record: LineSyncRecord | null = null,
  ): ArchiveEntry | null {
    if (!it.name.trim()) return null;
    const known = entryOfJunction(state.spotLedger, it);
    if (known) return known;
    const id = filedId(it, idsOf(state.spotLedger));
    const entry = entryOfLineJunction(it, line, record, { id, city: qv.qvCurCityName() }, state.spotLedger);
    qvEnsureAllDayScheme(entry);
    state.spotLedger.push(entry);
    for (const place of standingOf(entry)) catchUp(entry, place);
    return entry;
  },
};
type LinePushOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LinePushOperations {}
}

export function install(): void {
  define(operations);
}
