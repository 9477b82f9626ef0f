/** What the timing dialogs have open: an entry, and of its periods the one being edited and the one looked at. */
import { byId } from '../../core/kit/markup.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { editCommon, editPeriod } from '../sync/period-write-back.ts';
import { noteEdit } from './taken-back.ts';

export const TIMING_DIALOG = 'archiveTimingModal';
export const VIEW_DIALOG = 'archPeriodViewModal';

/**
 * The entry by its id: the record itself may be exchanged while a dialog is open. `worked` names the periods that were
 * opened for editing, which the save times anew.
 */
export const open = { entry: '', edited: -1, viewed: -1, worked: new Set<string>() };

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
function stage(i: number, ro: boolean): Stage | null {
  const shown = byId(`${idpOfStage({ ro })}Diag`)?.checkVisibility() ? periodAt(i) : null;
  return shown && { ...shown, i, ro };
}

/** The period being edited, if it is this one. */
export const editedStage = (i = open.edited): Stage | null => (i === open.edited ? stage(i, false) : null);

/** The stage that the user can reach: the view dialog covers the editor. */
export const frontStage = (): Stage | null => stage(open.viewed, true) ?? editedStage();
