/** What the timing dialogs have open: an entry, and of its periods the one being edited and the one looked at. */
import { type Arg, lookedUp } from '../../core/kit/events.ts';
import { byId } from '../../core/kit/markup.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { editCommon, editPeriod } from '../sync/period-write-back.ts';
import { noteEdit } from './taken-back.ts';

export const TIMING_DIALOG = 'archiveTimingModal';
export const VIEW_DIALOG = 'archPeriodViewModal';

/**
 * The entry by its id, periods by their keys: the records may be exchanged while a dialog is open, and others may come or
 * go before them. `worked` holds the periods that were opened for editing, which the save times anew.
 */
export const open = {
  entry: '',
  edited: null as ArchivePeriod | null,
  viewed: null as ArchivePeriod | null,
  worked: new Set<string>(),
};

/** A period on drawings of its own. `flowsOnly`: nothing else can be edited there. */
export interface Stage {
  e: ArchiveEntry;
  pr: ArchivePeriod;
  i: number;
  flowsOnly: boolean;
}

export const openEntry = (): ArchiveEntry | null => entryById(open.entry) ?? null;

/** A period of the open entry. */
export function periodAt(i: number): Pick<Stage, 'e' | 'pr'> | null {
  const e = openEntry();
  const pr = e?.periods?.[i];
  return e && pr ? { e, pr } : null;
}

const placeOf = (key: string): number =>
  openEntry()?.periods?.findIndex((period) => periodKey(period) === key) ?? -1;

/** A period of the open entry as it is now. */
export function periodNow(period: ArchivePeriod | null): Omit<Stage, 'flowsOnly'> | null {
  const i = period ? placeOf(periodKey(period)) : -1;
  const own = periodAt(i);
  return own && { ...own, i };
}

const findPeriod = lookedUp('该时段', placeOf);
/** The place of a period of the open entry, for its controls. */
export const here = (period: ArchivePeriod): Arg<number> => findPeriod(periodKey(period));

/** Changes a period, or what all periods of its entry share. */
export function edit({ e, pr }: Pick<Stage, 'e' | 'pr'>, change: () => void, common = false): void {
  if (common) editCommon(e, change, pr);
  else editPeriod(e, pr, change);
  noteEdit(e);
  open.worked.add(periodKey(pr));
  changed('archive');
}

/** What the ids of a stage's elements begin with. */
export const idpOfStage = ({ flowsOnly }: Pick<Stage, 'flowsOnly'>): 'ae' | 'av' => (flowsOnly ? 'av' : 'ae');

/** A stage lasts as long as its drawing is in sight, so it ends however its dialog is closed. */
function stage(period: ArchivePeriod | null, flowsOnly: boolean): Stage | null {
  const shown = byId(`${idpOfStage({ flowsOnly })}Diag`)?.checkVisibility() ? periodNow(period) : null;
  return shown && { ...shown, flowsOnly };
}

/** The period being edited, if it is this one. */
export function editedStage(i?: number): Stage | null {
  const shown = stage(open.edited, false);
  return i === undefined || i === shown?.i ? shown : null;
}

/** The stage that the user can reach: the view dialog covers the editor. */
export const frontStage = (): Stage | null => stage(open.viewed, true) ?? editedStage();
