/**
 * The open design is a copy of its archive entry. When that comes anew from another machine, an untouched copy follows:
 * its next save would otherwise bring the former timing back.
 */
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { amendDesign } from '../../shell/unsaved.ts';
import { designToEdit, takeTiming } from '../scheme-panel/scheme-design.ts';
import { archSchemeKey } from '../schemes/running.ts';

const operations = {
  /** The entry of the open design, as long as the user has not changed anything there. */
  spotUntouchedEntry(): ArchiveEntry | null {
    if (!state.spot || qv.qvSpotDirty()) return null;
    return qv.spotOpenEntry();
  },

  /** Opens it once more as it is now, with the period or the scheme that was being looked at. */
  spotFollowEntry(entry: ArchiveEntry): void {
    const { __period, __scheme } = qv.spotEnsure();
    const period = entry.periods?.find(({ name }) => name === __period);
    if (page.__qvOptFromLedgerId === entry.id) optimisePeriod(period ?? null, entry.id, entry.name);
    qv.spotLedgerApplyToSpot(entry, period);
    const scheme = __scheme && entry.schemes?.find((own) => archSchemeKey(own) === __scheme);
    const design = scheme && designToEdit(scheme, entry);
    if (design) {
      qv.spotEnsure().__scheme = __scheme;
      amendDesign((s) => takeTiming(s, design));
      qv.renderSpot();
    }
    qv.spotSchemesHydrate();
  },
};
type DesignFollowOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DesignFollowOperations {}
}

export function install(): void {
  define(operations);
}
