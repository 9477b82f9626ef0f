/** How junctions leave their arterial: the user takes one out, or the arterial is deleted and governs nothing more. */
import { define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { isForeign, ownEntry } from '../entries/own-entries.ts';
import { archManualScheme } from '../schemes/running.ts';
import { archiveLatestScheme } from '../schemes/schemes.ts';

/** An entry, or a design. */
interface Governed {
  linePhases?: LineSyncRecord | null;
  lineTimeMap?: unknown;
  schemes?: TimingScheme[];
}

/** Takes out what an arterial has given; true when there was anything. */
function release(record: Governed | null | undefined, { name }: Line): boolean {
  if (!record) return false;
  const { linePhases, schemes = [] } = record;
  const isTimed = !!linePhases && (linePhases.line || linePhases.lineName) === name;
  if (isTimed) {
    delete record.linePhases;
    delete record.lineTimeMap;
  }
  const kept = schemes.filter((scheme) => scheme.source !== 'arterial' || scheme.fromLine !== name);
  const hadSchemes = kept.length < schemes.length;
  if (hadSchemes) record.schemes = kept;
  return isTimed || hadSchemes;
}

const operations = {
  /** Lets the open design's junction follow its arterial, or takes it out of it. */
  spotFollowLine(follows: boolean): void {
    const found = qv.spotOpenEntry();
    if (!found) return;
    const entry = ownEntry(found);
    if (follows) delete entry.standalone;
    else {
      entry.standalone = true;
      if (archManualScheme(entry)?.source === 'arterial') delete entry.manualScheme;
    }
    changed('archive');
  },

  /** The junctions that a line times now. */
  qvLineGoverned: (line: Line): ArchiveEntry[] =>
    state.spotLedger.filter((entry) => !isForeign(entry) && qv.qvRunsNow(entry).place?.line === line),

  /** Takes a line's phases and issued schemes out of the user's entries and the open design. */
  qvLineRelease(line: Line): void {
    release(state.spot, line);
    const released = state.spotLedger.filter((entry) => {
      if (isForeign(entry) || !release(entry, line)) return false;
      release(entry.plan, line);
      const latest = archiveLatestScheme(entry);
      if (latest?.C) entry.C = latest.C;
      if (entry.ctrlMode === '干线绿波' && latest?.source !== 'arterial') entry.ctrlMode = '单点优化';
      return true;
    });
    if (released.length) changed('archive');
  },
};
type LineReleaseOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineReleaseOperations {}
}

export function install(): void {
  define(operations);
}
