/** The name of a crossing from a reverse-geocoding reply. */

/** The fields that are read; the service sends `[]` where it has no text. */
export interface Regeocode {
  addressComponent?: { streetNumber?: { street?: unknown }; street?: unknown; township?: unknown };
  roads?: { name?: unknown; distance?: unknown }[];
  roadinters?: { first_name?: unknown; second_name?: unknown }[];
}

/**
 * A list, null or object gives the empty text, which the filters further down drop.
 */
export const cleanText = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).replace(/\s+/g, ' ').trim() : '';

const listOf = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : []);

/** A road and a side road named after it count as one. */
const sameRoad = (a: string, b: string): boolean => !!a && !!b && (a.includes(b) || b.includes(a));

/**
 * Of two names for the same road the first is kept: 金海路 with 金海路辅路 gives 金海路. With one name empty,
 * the other stands alone.
 */
function joined(a: string, b: string): string {
  return a && b && !sameRoad(a, b) ? `${a}与${b}交叉口` : a || b;
}

export function qvAmapCrossName(place: Regeocode | null | undefined): string {
  if (!place) return '';
  const address = place.addressComponent;
  const street =
    [address?.streetNumber?.street, address?.street, address?.township].map(cleanText).find(Boolean) ?? '';
  // Nearest first. A distance that is missing or not a number counts as 0 and so comes to the
  // front.
  const roads = listOf(place.roads)
    .map((road) => ({ name: cleanText(road.name), distance: Number(road.distance) || 0 }))
    .filter((road) => road.name)
    .sort((a, b) => a.distance - b.distance)
    .map((road) => road.name);
  const crossing = listOf(place.roadinters)
    .flatMap((inter) => [cleanText(inter.first_name), cleanText(inter.second_name)])
    .filter(Boolean);

  if (street) {
    // 0 for a name among the roads and 1 for others, so the sort puts known ones first and
    // otherwise keeps the reply's order. With 乙路 as the only road, 丙路, 乙路 becomes 乙路, 丙路.
    const known = (name: string) => Number(!roads.includes(name));
    const others = crossing.filter((name) => !sameRoad(name, street)).sort((a, b) => known(a) - known(b));
    return joined(others[0] ?? roads.find((name) => !sameRoad(name, street)) ?? '', street);
  }
  // Takes the first name that has a different road after it: in 甲路, 甲路辅路, 甲路, 丁路 the first is
  // paired with 丁路.
  for (let i = 0; i < crossing.length; i++) {
    const other = crossing.slice(i + 1).find((name) => !sameRoad(name, crossing[i]));
    if (other) return joined(crossing[i], other);
  }
  return joined(roads[0] ?? '', roads[1] ?? '');
}
