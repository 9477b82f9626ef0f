/**
 * What identifies the records that operations take by their place in a list. Controls carry that, and it is looked up at
 * the click (`lookedUp`).
 */
import { type Arg, lookedUp } from '../../core/kit/events.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { archSchemeKey } from '../schemes/running.ts';

const entryById = (id: string): ArchiveEntry | undefined => state.spotLedger.find((entry) => entry.id === id);

const findScheme = lookedUp(
  '该配时计划',
  (id: string, key: string) => entryById(id)?.schemes?.findIndex((s) => archSchemeKey(s) === key) ?? -1,
);
/** The place of an entry's plan among its plans. */
export const schemeNow = ({ id }: ArchiveEntry, scheme: TimingScheme): Arg<number> =>
  findScheme(id, archSchemeKey(scheme));
