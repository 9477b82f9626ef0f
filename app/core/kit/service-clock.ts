/**
 * The data service's time. Edits are compared across machines, whose clocks may be wrong by days: each answer of the
 * service tells by how much.
 */
import { readEntry, writeEntry } from './local-storage.ts';

const OFFSET = 'qv-service-clock';

/** What the service's clock shows more than this machine's; without a network the last known difference counts. */
let offset = Number(readEntry(OFFSET)) || 0;

/** The service's time when this machine's clock shows `here`. */
export const serviceTime = (here = Date.now()): number => here + offset;
/** What this machine's clock showed at a time of the service. */
export const timeHere = (at: number): number => at - offset;
export const serviceDate = (): string => new Date(serviceTime()).toISOString();

/**
 * An answer says in which second it was made, and that was between its request and its arrival. A difference within
 * these limits stays, so that clocks that are right are left alone and the others come closer with each answer.
 */
export function heedClock(date: string | null, askedAt: number, arrivedAt = Date.now()): void {
  const second = Date.parse(date ?? '');
  const [least, most] = [second - arrivedAt, second + 1000 - askedAt];
  // Without a date, or with a clock that was set meanwhile.
  if (!(least <= most)) return;
  const next = Math.min(Math.max(offset, least), most);
  if (next === offset) return;
  offset = next;
  writeEntry(OFFSET, String(offset));
}
