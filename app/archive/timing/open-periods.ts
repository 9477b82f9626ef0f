/** What the timing dialogs have open: an entry, and of its periods the one being edited and the one looked at. */
import { type Arg, lookedUp } from '../../core/kit/events.ts';
import { byId } from '../../core/kit/markup.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { editCommon, editPeriod } from '../sync/period-write-back.ts';
import { noteEdit } from './taken-back.ts';

export const TIMING_DIALOG = 'archiveTimingModal';
export const VIEW_DIALOG = 'archPeriodViewModal';

/**
 * The entry by its id, periods by their names: the records may be exchanged while a dialog is open, and others may come
 * or go before them. `worked` names the periods that were opened for editing, which the save times anew.
 */
export const open = {
  entry: '',
  edited: null as string | null,
  viewed: null as string | null,
  worked: new Set<string>(),
};

/** A period on drawings of its own. Only its flows can be edited where `ro` is set. */
export interface Stage {
  e: ArchiveEntry;
  pr: ArchivePeriod;
  i: number;
  ro: boolean;
}

export const openEntry = (): ArchiveEntry | null =>
  state.spotLedger.find(({ id }) => id === open.entry) ?? null;

/** A period of the open entry. */
export function periodAt(i: number): Pick<Stage, 'e' | 'pr'> | null {
  const e = openEntry();
  const pr = e?.periods?.[i];
  return e && pr ? { e, pr } : null;
}

const placeOf = (name: string | null): number =>
  name === null ? -1 : (openEntry()?.periods?.findIndex((period) => period.name === name) ?? -1);

export function periodNamed(name: string | null): Omit<Stage, 'ro'> | null {
  const i = placeOf(name);
  const own = periodAt(i);
  return own && { ...own, i };
}

/** What controls call a period: it stays when the period gets another name here. */
const keys = new Map<string, number>();
let lastKey = 0;
export function keyOf({ name }: Pick<ArchivePeriod, 'name'>): number {
  const key = keys.get(name) ?? ++lastKey;
  keys.set(name, key);
  return key;
}

const findPeriod = lookedUp(
  '该时段',
  (key: number) => openEntry()?.periods?.findIndex(({ name }) => keys.get(name) === key) ?? -1,
);
/** The place of a period of the open entry, for its controls. */
export const here = (period: ArchivePeriod): Arg<number> => findPeriod(keyOf(period));

/** What is open goes on with a period that has got another name. */
export function followName(before: string, name: string): void {
  keys.set(name, keyOf({ name: before }));
  if (before !== name) keys.delete(before);
  if (open.worked.delete(before)) open.worked.add(name);
  if (open.edited === before) open.edited = name;
  if (open.viewed === before) open.viewed = name;
}

/** Changes a period, or what all periods of its entry share. */
export function edit({ e, pr }: Pick<Stage, 'e' | 'pr'>, change: () => void, common = false): void {
  if (common) editCommon(e, change, pr);
  else editPeriod(e, pr, change);
  noteEdit(e);
  open.worked.add(pr.name);
  changed('archive');
}

/** What the ids of a stage's elements begin with. */
export const idpOfStage = ({ ro }: Pick<Stage, 'ro'>): 'ae' | 'av' => (ro ? 'av' : 'ae');

/** A stage lasts as long as its drawing is in sight, so it ends however its dialog is closed. */
function stage(name: string | null, ro: boolean): Stage | null {
  const shown = byId(`${idpOfStage({ ro })}Diag`)?.checkVisibility() ? periodNamed(name) : null;
  return shown && { ...shown, ro };
}

/** The period being edited, if it is this one. */
export const editedStage = (i = placeOf(open.edited)): Stage | null =>
  i === placeOf(open.edited) ? stage(open.edited, false) : null;

/** The stage that the user can reach: the view dialog covers the editor. */
export const frontStage = (): Stage | null => stage(open.viewed, true) ?? editedStage();
