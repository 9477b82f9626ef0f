/** The interface preferences that follow an account: its one row of the kind `config`. */

import { readEntry, writeEntry } from '../../core/kit/local-storage.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import { isRecord } from '../../core/model/sound-records.ts';
import type { DataRow } from '../tables.ts';
import { type RowOwner, rowOf } from './rows.ts';

const KEYS = ['qv-city', 'qv-theme', 'qv-layer-vis', 'qvYlw3v1'] as const;
type Key = (typeof KEYS)[number];
const APPLIED_AT = 'qv-prefs-cloud-at';
const KEY = 'config|prefs';

type PrefsDoc = { _v: 1; _at: number } & Partial<Record<Key, string>>;

const signatureOf = (value: (key: Key) => unknown): string =>
  KEYS.map((key) => `${key}=${value(key) || ''}`).join('|');

/** Tells one state of the preferences here from the next. */
export const prefsHere = (): string => signatureOf(readEntry);

/** What each of them is here. */
export type PrefValues = Record<Key, string>;
export const prefValues = (): PrefValues =>
  Object.fromEntries(KEYS.map((key) => [key, readEntry(key)])) as PrefValues;

export function prefsRow(owner: RowOwner): DataRow {
  const at = serviceTime();
  const held = KEYS.map((key) => [key, readEntry(key)]).filter(([, value]) => value);
  const doc = { _v: 1, _at: at, ...Object.fromEntries(held) } as PrefsDoc;
  return rowOf(owner, KEY, { at, name: '界面配置', doc });
}

export const prefsRowIn = (rows: readonly DataRow[]): DataRow | undefined =>
  rows.find(({ kind, deleted }) => kind === 'config' && !deleted);

/** Whether a row holds the same preferences as this page. */
export const holdsPrefs = (row: DataRow | undefined): boolean =>
  isRecord(row?.doc) && signatureOf((key) => (row.doc as Partial<PrefsDoc>)[key]) === prefsHere();

/** The service and this page hold the same from now on. */
export const settlePrefs = (): void => writeEntry(APPLIED_AT, String(serviceTime()));

/** What a former user's choice must not stand in for. */
const LOOKS: readonly Key[] = ['qv-theme', 'qv-layer-vis'];

/**
 * Takes over an account's preferences: those missing here always, the others when they are newer than the last ones
 * taken over, or when those here are `anothers`. What is no longer as it `was` has just been chosen here, and stays.
 * Gives how many; only the theme shows at once. `mayWorkIn` tells whether the account is held to another city.
 */
export function applyPrefs(
  doc: unknown,
  was: PrefValues,
  mayWorkIn: (city: string) => boolean,
  anothers = false,
): number {
  if (!isRecord(doc)) return 0;
  const isNewer = anothers || Number(doc._at ?? 0) > (Number(readEntry(APPLIED_AT)) || 0);
  let written = 0;
  for (const key of KEYS) {
    const value = typeof doc[key] === 'string' ? doc[key] : '';
    const here = readEntry(key);
    if (value === here || (here && !isNewer) || here !== was[key]) continue;
    if (!value && !(anothers && LOOKS.includes(key))) continue;
    if (key === 'qv-city' && !mayWorkIn(cityOf(value))) continue;
    writeEntry(key, value || null);
    was[key] = value;
    written++;
  }
  settlePrefs();
  return written;
}

function cityOf(value: unknown): string {
  try {
    const { city } = JSON.parse(String(value));
    return typeof city === 'string' ? city : '';
  } catch {
    return '';
  }
}

/** The city that an account has chosen last. */
export const cityIn = (row: DataRow | undefined): string =>
  cityOf((row?.doc as Partial<PrefsDoc> | undefined)?.['qv-city']);
