/**
 * The open design is a copy of its archive entry. When that comes anew from another window or machine, an untouched copy
 * follows: its next save would otherwise bring the former timing back. One with changes goes on under the new name.
 */
import { tellGone } from '../../core/kit/events.ts';
import { byId } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { amendDesign } from '../../shell/unsaved.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { archSchemeKey } from '../schemes/running.ts';
import { designToEdit, openedFor, takeTiming } from '../schemes/scheme-design.ts';

/** The small editors beside the drawing know a lane by its number, and an approach by its own. */
const lanesOf = (design: SpotDesign | undefined): string =>
  JSON.stringify(archPeriodArmList(design).map(({ ref, arm }) => [ref, arm.lanes.map(({ t }) => t)]));

function closeEditors(): void {
  const isOpen = ['spotLanePop', 'spotNamePop'].some((id) => byId(id)?.checkVisibility());
  attempt('spotCloseLanePop');
  attempt('spotNameClose');
  if (isOpen) tellGone('该路口的车道', '更改');
}

const operations = {
  /** The entry of the open design, as long as the user has not changed anything there. */
  spotUntouchedEntry(): ArchiveEntry | null {
    if (!state.spot || qv.qvSpotDirty()) return null;
    return qv.spotOpenEntry();
  },

  /** To be asked before others' changes come in; what it gives is to be called when they are here. */
  spotAwaitArrival(): () => void {
    const entry = state.spot ? qv.spotOpenEntry() : null;
    const before = JSON.stringify(entry);
    const { id, name, lat, lng } = entry ?? {};
    const untouched = !!entry && !qv.qvSpotDirty();
    const design = JSON.stringify(state.spot);
    const lanes = lanesOf(state.spot);
    const { __period, __scheme } = state.spot ?? {};
    const part = entry && openedFor({ __period, __scheme }, entry)?.name;
    const followEntry = (): void => {
      const now = entry && state.spotLedger.find((other) => other.id === id);
      if (!now || JSON.stringify(now) === before) return;
      if (part && !openedFor({ __period, __scheme }, now)) tellGone(`时段「${part}」`, '删除或改名');
      if (untouched && !qv.qvSpotDirty()) {
        qv.spotFollowEntry(now);
        return;
      }
      amendDesign((design) => {
        if (design.name?.trim() === name) design.name = now.name;
        if (design.lat === lat && design.lng === lng) Object.assign(design, { lat: now.lat, lng: now.lng });
      });
      if (page.__qvOptFromLedgerId === id) page.__qvOptFromLedgerName = now.name;
      // They are the entry's: whoever has just signed in has found those of the former user's.
      qv.spotSchemesHydrate();
    };
    return () => {
      followEntry();
      if (lanesOf(state.spot) !== lanes) closeEditors();
      // Another window may have the same design open as well, and what is edited there counts here too.
      if (state.spot && JSON.stringify(state.spot) !== design) qv.renderSpot();
    };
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
