/** Metres from one junction of an arterial to the next, as the map gives them. */
import { knownPlaceOf } from '../core/junction/positions.ts';
import { qvKm } from './distance.ts';

/** Beside a junction that nobody has placed, m. */
const USUAL_SPACING = 400;

type Placed = Parameters<typeof knownPlaceOf>[0];

export function spacingBetween(a: Placed, b: Placed, unknown = USUAL_SPACING): number {
  const [from, to] = [knownPlaceOf(a), knownPlaceOf(b)];
  return from && to ? Math.round(qvKm(from, to) * 1000) : unknown;
}
