/** What stays and what goes when the open design passes to another junction. */

import { spotDefault } from '../../core/junction/design.ts';
import { placeRoughly, positionOf } from '../../core/junction/positions.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { openedAs } from '../../shell/unsaved.ts';
import { isSameJunction, type NamedPlace } from './same-junction.ts';

interface JunctionPlace {
  name: string;
  lat?: number | null;
  lng?: number | null;
  sub?: string;
}

/** Nameless junctions are the same when they are the same place of a line. A new name counts once it is saved. */
export function isOpenJunction(s: SpotDesign, junction: NamedPlace, src?: SpotDesign['src']): boolean {
  const opened = openedAs(s);
  const [open, asked] = [opened.name || s.name.trim(), junction.name?.trim() ?? ''];
  if (open || asked) return isSameJunction(opened.name ? opened : s, junction);
  return !!src && s.src?.lineId === src.lineId && s.src.idx === src.idx;
}

/**
 * Hands the design to another junction. Lanes and timing parameters stay as a start; name, position, islands,
 * schemes, a cycle given by hand and whatever an arterial or the archive gave belong to the old junction and become
 * the new one's own, or nothing.
 */
export function passDesignTo(s: SpotDesign, junction: JunctionPlace, entry?: ArchiveEntry | null): void {
  const position = positionOf(junction) ?? positionOf(entry);
  s.name = junction.name;
  [s.lat, s.lng] = position ?? [null, null];
  s.sub = junction.sub?.trim() || entry?.sub?.trim() || '';
  s.schemes = [];
  s.manualC = 0;
  s.median = false;
  s.chanIsle = false;
  for (const key of [
    'src',
    'linePhases',
    'lineTimeMap',
    '__syncHidden',
    '__manualGreen',
    '__greensProposed',
    '__archCustomPhases',
    '__period',
    '__entry',
    '__scheme',
  ] as const)
    delete s[key];
  // What another junction was drawn as shows only in this one's shape, and never where this one brings its own.
  if (s.type !== 'custom' || entry?.plan) delete s.carms;
  if (entry?.plan) s.arms = spotDefault().arms;
  s.__savedSig = '';
  if (entry?.linePhases) s.linePhases = structuredClone(entry.linePhases);
}

/** A junction that nobody has placed lies where the user is working. */
export function placeDesign(s: SpotDesign): void {
  const here = positionOf(s) ? null : qv.qvCurrentLL();
  if (here) placeRoughly(s, [here.lat, here.lng]);
  s.sub = s.sub?.trim() || qv.qvCurCityName();
}
