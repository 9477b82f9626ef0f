/** Keeps the schemes of the archive's entries and those of the open design in step. */
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed, prepares } from '../../core/kit/views.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { asOwn, isForeign } from '../entries/own-entries.ts';
import {
  qvEnsureAllDayScheme,
  qvMakeAllDayScheme,
  qvSyncPeriodsToSchemes,
  takeSchemes,
} from '../schemes/period-schemes.ts';
import { tieWaiting } from './filed-plans.ts';
import { qvOptPeriodWriteBack } from './period-write-back.ts';

const operations = {
  qvOptPeriodWriteBack,

  qvMakeAllDayScheme(entry: ArchiveEntry): TimingScheme {
    return qvMakeAllDayScheme(entry, state.spot);
  },

  qvEnsureAllDayScheme(entry: ArchiveEntry, force?: boolean): boolean {
    return qvEnsureAllDayScheme(entry, force, state.spot);
  },

  /** Sees to it that every entry has been given a scheme; tells how many got one now. */
  qvEnsureSchemesAll(): number {
    const seed = (entry: ArchiveEntry) =>
      tolerate('qvEnsureAllDayScheme', () => qv.qvEnsureAllDayScheme(entry));
    const made = state.spotLedger.filter((entry) => !entry.tplSeeded && seed(entry)).length;
    if (made) changed('archive');
    return made;
  },

  /** Takes the schemes of the design's entry into the design; tells how many periods the entry has. */
  spotSchemesHydrate(): number {
    const s = qv.spotEnsure();
    const found = qv.spotOpenEntry();
    if (!found) return 0;
    // Who may only look sees the schemes of the periods too, in a copy, each time under the same keys. Of a colleague's entry
    // these are the ones that the user's own copy will have, into which all edits go.
    const mayEdit = qv.qvPermOk(['archive', 'spot'], 'edit') && !isForeign(found);
    const entry = mayEdit ? found : structuredClone(asOwn(found));
    if (qv.qvEnsureAllDayScheme(entry)) changed('archive');
    tieWaiting(entry);
    const periods = qvSyncPeriodsToSchemes(entry, mayEdit ? undefined : 0);
    takeSchemes(s, entry);
    return periods;
  },
};
type SchemeSyncOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SchemeSyncOperations {}
}

export function install(): void {
  define(operations);
  prepares(['archive'], () => qv.qvEnsureSchemesAll());
  whenReady('schemes', () => {
    if (qv.qvEnsureSchemesAll()) changed('archive');
  });
}
