/**
 * The work state as one package in local storage, for whoever reads it there or puts another in its place. The browser
 * writes local storage to disk minutes later, so after a crash an old one may be back. A mark beside the package tells
 * whether this program wrote it.
 */
import type { Found } from './database.ts';
import { seedHash, WORK } from './seed-rules.ts';

/** The package's hash, and the time of the parts in the database that hold the same; "+" when it holds more. */
export const MARK = 'qv-work-hash';
/** Begins the mark of a package that the user himself has put in the place of his work. */
export const CHOSEN = 'chosen';
/** Stands in local storage while a page is open, and as a cookie until the browser ends. */
const OPEN = 'qv-work-open';

export interface PackageCopy {
  text: string;
  own: boolean;
  at: number;
  ahead: boolean;
  /** No other package has the same: neither the same text put there once more. */
  sign: string;
}

/** The package as this page last saw it. */
let known: string | null = null;

const readMark = (): string => localStorage.getItem(MARK) ?? '';

const isOwn = (text: string): boolean => readMark().split(' ').slice(1).includes(seedHash(text));

/** Nothing when there is no package. */
export function readPackage(): PackageCopy | null {
  const text = localStorage.getItem(WORK);
  known = text;
  if (!text) return null;
  const mark = readMark();
  const [at] = mark.split(' ');
  return {
    text,
    own: isOwn(text),
    at: Number.parseFloat(at) || 0,
    ahead: at.endsWith('+'),
    sign: `${mark}|${seedHash(text)}`,
  };
}

/** Whether somebody else has put a package there since, which is to count at the next start. */
export function isPackageReplaced(): boolean {
  const text = localStorage.getItem(WORK);
  return !!text && text !== known && !isOwn(text);
}

/**
 * Whether the database has to be asked before the page begins: there is no package, because the work was too large for
 * one or the browser has dropped its local storage, or the browser ended while a page was open, so that the package may
 * be an old one.
 */
export function mustAskFirst(): boolean {
  const wasKilled = localStorage.getItem(OPEN) !== null && !document.cookie.includes(OPEN);
  return wasKilled || !localStorage.getItem(WORK);
}

export function markOpen(open: boolean): void {
  // biome-ignore lint/suspicious/noDocumentCookie: the cookie store answers later than the page begins
  if (open) document.cookie = `${OPEN}=1; SameSite=Strict`;
  try {
    if (open) localStorage.setItem(OPEN, '1');
    else localStorage.removeItem(OPEN);
  } catch {
    // Without the mark, an old copy would show for a moment after a crash.
  }
}

/** Fails when there is no room; the former package then stays. */
export function writePackage(text: string, at: number, ahead: boolean): void {
  const before = readMark();
  const mark = `${at}${ahead ? '+' : ''} ${seedHash(text)}`;
  // The two entries may reach the disk apart: meanwhile the mark fits both packages.
  localStorage.setItem(MARK, `${mark} ${before.split(' ')[1] ?? ''}`);
  try {
    localStorage.setItem(WORK, text);
    known = text;
  } catch (error) {
    localStorage.setItem(MARK, before);
    throw error;
  }
  localStorage.setItem(MARK, mark);
}

export function removePackage(): void {
  localStorage.removeItem(WORK);
  localStorage.removeItem(MARK);
}

/**
 * Whether the package counts rather than the parts in the database: when somebody else put it there and it has not
 * been taken in yet, and when the database could not be written.
 */
export function packageCounts(copy: PackageCopy | null, { texts, at }: Found): boolean {
  if (!copy) return false;
  if (!texts.has('order')) return true;
  if (!copy.own) return texts.get('taken') !== copy.sign;
  return at < copy.at || (copy.ahead && at === copy.at);
}
