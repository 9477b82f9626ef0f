/** What the user can change of a design, and how it was when the design was last saved or opened. */
import type { SpotDesign } from '../model/spot.ts';

/** Stored signatures hold them in this order. */
export const SPOT_FIELDS = [
  'name',
  'type',
  'mode',
  'algo',
  'k',
  'allowOverlap',
  'yellow',
  'allRed',
  'lost',
  'phf',
  'satFlow',
  'leftTh',
  'manualC',
  'waitArea',
  'median',
  'chanIsle',
  'arms',
  'carms',
  'sub',
  'lat',
  'lng',
] satisfies (keyof SpotDesign)[];

/** What the signature calls by another name. */
export interface Signed {
  __mg?: SpotDesign['__manualGreen'];
  __ltm?: SpotDesign['lineTimeMap'];
}

/** The open design's fields as last saved or opened; none for a new junction that is in no list yet. */
export function savedFields(s: SpotDesign): Partial<SpotDesign> {
  if (!s.__savedSig) return {};
  const { __mg, __ltm, ...fields } = JSON.parse(s.__savedSig) as Partial<SpotDesign> & Signed;
  return { ...fields, __manualGreen: __mg, lineTimeMap: __ltm };
}
