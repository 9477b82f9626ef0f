import type { ArchiveEntry } from '../../core/model/archive.ts';
import { followRecord } from '../../shell/dialogs.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { isForeign } from '../entries/own-entries.ts';

/** `followRecord` for a dialog about an entry, which may be one that a colleague shares. */
export function followEntryIn(dialog: string, entry: ArchiveEntry, draw: () => void): void {
  const { id, name } = entry;
  const how = isForeign(entry) ? '删除或取消共享' : undefined;
  followRecord(dialog, `路口「${name}」`, () => !!entryById(id), draw, how);
}
