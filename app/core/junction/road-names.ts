/** Road names read off junction names, and given to the approaches. */
import { withoutNumber } from '../kit/texts.ts';
import type { Line } from '../model/line.ts';
import { lineAxis } from '../model/phase-types.ts';
import { COMPASS, type Compass, type SpotDesign } from '../model/spot.ts';
import { editApproaches } from './approaches.ts';
import { armRefs, spotArmRef, spotNearestDir } from './design.ts';

/** These never occur in a road's name. 和 and x do (和平路, X552). */
const SEPARATORS = /[与×*、/／～~\-－—]+/;
const AMBIGUOUS = /[和xX]/g;

function splitBetweenRoads(name: string): string[] {
  for (const { index } of name.matchAll(AMBIGUOUS)) {
    if (index >= 2 && name.length - index > 2) return [name.slice(0, index), name.slice(index + 1)];
  }
  return [name];
}

/** The roads that meet at a junction, as far as its name tells: at most two. */
export function spotParseRoadNames(junction: string): string[] {
  const name = withoutNumber(junction.replace(/\s+/g, '')).replace(/(?:交叉路口|交叉口|路口)$/, '');
  const parts = name.split(SEPARATORS).filter(Boolean);
  const roads = parts.length === 1 ? splitBetweenRoads(parts[0]) : parts;
  return roads.filter((road) => road.length >= 2).slice(0, 2);
}

/**
 * Which of a junction's roads a line runs along: the one that most of its junctions are named after. None where the street
 * bears another name here, or only this junction bears it.
 */
function roadAlong(line: Line, roads: readonly string[]): string | null {
  const counts = new Map<string, number>();
  for (const { name } of line.intersections)
    for (const road of spotParseRoadNames(name)) counts.set(road, (counts.get(road) ?? 0) + 1);
  let corridor: string | null = null;
  let most = 1;
  for (const [road, count] of counts) {
    if (count > most) [corridor, most] = [road, count];
  }
  return corridor && roads.includes(corridor) ? corridor : null;
}

/** Whether a line can tell which way the roads of a junction run. */
export const knowsRoads = (line: Line, junction: string): boolean =>
  roadAlong(line, spotParseRoadNames(junction)) !== null;

/** Whether the approaches bear all roads of the junction's name already. */
export function bearsRoads(s: SpotDesign): boolean {
  const names = armRefs(s).map((ref) => spotArmRef(s, ref)?.name);
  return spotParseRoadNames(s.name).every((road) => names.includes(road));
}

/**
 * Names the approaches after the two roads of the junction's name, but for those that the user named. The line
 * that the junction belongs to tells which road is which. False when the name holds no two roads.
 */
export function nameApproaches(s: SpotDesign, line: Line | null, name = s.name): boolean {
  const roads = spotParseRoadNames(name);
  if (roads.length < 2) return false;
  let [northSouth, eastWest] = roads;
  const corridor = line && roadAlong(line, roads);
  if (corridor) {
    const other = roads[0] === corridor ? roads[1] : roads[0];
    [northSouth, eastWest] = lineAxis(line) === 'ns' ? [corridor, other] : [other, corridor];
  }
  // The road that a T junction lacks may come later.
  const refs = s.type === 'custom' ? armRefs(s) : COMPASS;
  editApproaches(s, () => {
    for (const ref of refs) {
      const arm = spotArmRef(s, ref);
      if (!arm || arm.nameAuto === false) continue;
      const dir = 'ang' in arm ? spotNearestDir(arm.ang) : (ref as Compass);
      const road = dir === 'N' || dir === 'S' ? northSouth : eastWest;
      if (arm.name === road) continue;
      arm.name = road;
      arm.nameAuto = true;
    }
  });
  return true;
}
