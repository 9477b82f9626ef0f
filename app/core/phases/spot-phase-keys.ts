/**
 * The two names of one phase: arterials know phases by their phase-type key (`ew_str`), single-intersection
 * designs by their own (`ew_T`). Both name an approach by the same letter.
 */
import type { PlannedPhase } from '../model/spot.ts';

const SPOT_KEY: Record<string, string> = {
  ew_str: 'ew_T',
  ew_perm: 'ew_T',
  ew_left: 'ew_L',
  ns_str: 'ns_T',
  ns_perm: 'ns_T',
  ns_left: 'ns_L',
};
const LINE_KEY: Record<string, string> = { ew_T: 'ew_str', ew_L: 'ew_left', ns_T: 'ns_str', ns_L: 'ns_left' };
const OWN_NAME = /^(?:(?:ew|ns)_perm|[ewsn]_(?:str|left|thru))$/;

/** The design phase that takes the time of an arterial phase; none for combined through-and-left phases. */
export function linePhaseKeyToSpot(key: string): string | null {
  if (Object.hasOwn(SPOT_KEY, key)) return SPOT_KEY[key];
  const single = /^([ewsn])_(?:thru|str|left)$/.exec(key);
  return single && `one_${single[1].toUpperCase()}`;
}

function thruKey(approach: string | undefined, otherwise: string): string {
  return `${/^[EWSN]$/.test(approach ?? '') ? approach!.toLowerCase() : otherwise}_thru`;
}

/** The phase-type key under which a design's phase is written into an arterial junction. */
export function spotPhaseKeyForLine(phase: Pick<PlannedPhase, 'key' | 'dir' | 'dkey'>): string {
  const { key, dir, dkey } = phase;
  if (Object.hasOwn(LINE_KEY, key)) return LINE_KEY[key];
  if (OWN_NAME.test(key)) return key;
  if (key.startsWith('one_')) return thruKey(key.slice(4), 'e');
  if (key === 'ew_ol' || key === 'ns_ol') return thruKey(dir, 'e');
  return thruKey(dkey, 'n');
}
