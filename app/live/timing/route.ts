/** Whether cars get through an arterial from end to end, whatever the lamps show. */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { armRefs, compassOf, spotArmRef } from '../../core/junction/design.ts';
import { TURNS } from '../../core/junction/open-turns.ts';
import { bendOf, courseOf, headingTo, turnsBackAt } from '../../core/model/course.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Direction, Intersection, Line, Solution } from '../../core/model/line.ts';
import type { Compass, SpotDesign } from '../../core/model/spot.ts';
import { approachesOf, qvLiveApproachOf } from '../signal/lamps.ts';

/** Whether a junction is drawn with an approach by which nobody goes straight on. */
function allTurn(plan: SpotDesign, approach: Compass | ''): boolean {
  const own = armRefs(plan).filter((ref) => compassOf(plan, ref) === approach);
  const lanes = own.flatMap((ref) => spotArmRef(plan, ref)?.lanes ?? []);
  return lanes.length > 0 && !lanes.some(({ t }) => TURNS[t]?.includes('T'));
}

/** A junction that the archive draws without the road towards a neighbour, by the line's directions and by the map. */
function deadEndOf(line: Line, solution: Solution | null): Intersection | undefined {
  const approach = approachesOf(line);
  const { wUp = 0, wDn = 0, bandUp, bandDown } = solution ?? {};
  const claims = { up: wUp > 0 && !!bandUp?.ok, down: wDn > 0 && !!bandDown?.ok };
  return line.intersections.find((it, i, all) => {
    const plan = entriesOf(it)[0]?.plan;
    const roads = plan ? armRefs(plan).map((ref) => compassOf(plan, ref)) : [];
    const isBetween = i > 0 && i < all.length - 1;
    const lacks = (dir: Direction, neighbour: Intersection | undefined): boolean => {
      if (!neighbour || !plan || !roads.length) return false;
      // Custom drawings have no road by which cars only leave: there may be one where somebody goes straight on.
      const mayLeave = !isBetween || !allTurn(plan, approach[dir === 'up' ? 'down' : 'up']);
      if (plan.type === 'custom' && !claims[dir] && mayLeave) return false;
      const leads = (way: Compass | ''): boolean => roads.some((road) => road === way);
      return !leads(approach[dir]) && !leads(qvLiveApproachOf(headingTo(it, neighbour)));
    };
    return lacks('up', all[i - 1]) || lacks('down', all[i + 1]);
  });
}

/** Why nobody does; empty while cars get through. Behind a corner, a line's directions coordinate the streets that cross it. */
export function whyImpassable(line: Line, solution: Solution | null): string {
  const named = (it: Intersection) => `「${junctionName(it, line.intersections.indexOf(it))}」`;
  const back = turnsBackAt(line);
  if (back) return `路线在${named(back)}折返，请检查路口顺序`;
  const bend = bendOf(line);
  if (bend) {
    const corner = named(line.intersections[bend.corner]);
    return `道路在${corner}转为${bend.into === 'ns' ? '南北' : '东西'}走向，请分成两条干线`;
  }
  const end = courseOf(line) === line.upDir && deadEndOf(line, solution);
  return end ? `${named(end)}没有通往相邻路口的道路` : '';
}
