/**
 * The open design is a copy of its archive entry. When that comes anew from another window or machine, the design follows: its
 * next save would otherwise bring back what it was. What the user has changed there stays.
 */
import { tellGone } from '../../core/kit/events.ts';
import { byId } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { forgetWorkedOut } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { advanceDesign, amendDesign } from '../../shell/unsaved.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { archSchemeKey } from '../schemes/running.ts';
import { designToEdit, openedFor, takeTiming } from '../schemes/scheme-design.ts';
import { asOpened, identityOf, takeNews } from './design-arrival.ts';

/** The small editors beside the drawing know a lane by its number, and an approach by its own. */
const lanesOf = (design: SpotDesign | undefined): string =>
  JSON.stringify(archPeriodArmList(design).map(({ ref, arm }) => [ref, arm.lanes.map(({ t }) => t)]));

function closeEditors(): void {
  const isOpen = ['spotLanePop', 'spotNamePop'].some((id) => byId(id)?.checkVisibility());
  attempt('spotCloseLanePop');
  attempt('spotNameClose');
  if (isOpen) tellGone('该路口的车道', '更改');
}

/** Brings what others have changed of its entry into the design that is being edited. Tells what the user has changed, too. */
function takeIn(was: SpotDesign, now: SpotDesign): string[] {
  let both: string[] = [];
  advanceDesign((s, saved) => {
    const taken = takeNews(s, saved, was, now);
    both = taken.both;
    return taken.saved;
  });
  return both;
}

const operations = {
  /** To be asked before an entry changes elsewhere than in its design; what it gives is to be called afterwards. */
  spotAwaitArrival(): () => void {
    const entry = state.spot ? qv.spotOpenEntry() : null;
    const before = JSON.stringify(entry);
    const untouched = !!entry && !qv.qvSpotDirty();
    const design = JSON.stringify(state.spot);
    const lanes = lanesOf(state.spot);
    const part = entry && openedFor(state.spot!, entry);
    const period = part?.period && { key: periodKey(part.period), name: part.name };
    const opened = entry && asOpened(entry, state.spot!);
    const identity = entry && identityOf(entry);
    const id = entry?.id;
    /** Tells what of the design others have changed as well. */
    const followEntry = (): string[] => {
      const now = entryById(id);
      if (!now || JSON.stringify(now) === before) return [];
      const s = qv.spotEnsure();
      const renamed = now.periods?.find((own) => periodKey(own) === period?.key);
      if (renamed && s.__period === period?.name) s.__period = renamed.name;
      if (part && !openedFor(s, now)) tellGone(`时段「${part.name}」`, '删除或改名');
      if (untouched && !qv.qvSpotDirty()) {
        qv.spotFollowEntry(now);
        return [];
      }
      const next = opened && asOpened(now, s);
      const both = next
        ? takeIn(opened, next)
        : takeIn({ ...s, ...identity }, structuredClone({ ...s, ...identityOf(now) }));
      if (page.__qvOptFromLedgerId === now.id)
        optimisePeriod(renamed ?? page.__qvOptFromPeriod, now.id, now.name);
      // They are the entry's: whoever has just signed in has found those of the former user's.
      qv.spotSchemesHydrate();
      return both;
    };
    return () => {
      // Others' records may have come without a word so far, arterials with fewer junctions among them.
      forgetWorkedOut();
      const both = followEntry();
      if (lanesOf(state.spot) !== lanes) closeEditors();
      if (both.length)
        qv.toastAlso(`单点优化中的该路口已随档案更新，其中${both.join('、')}你也改过，保留你的修改`);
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
