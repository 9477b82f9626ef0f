/** Lanes that a junction begins with, made to lead where it has a road. */
import { COMPASS, type Compass, type LaneType, type SpotLane, type SpotShape } from '../model/spot.ts';
import { spotArmsOf } from './design.ts';

/**
 * A T junction lacks one road: those on the through road go straight on instead, and those that would go straight on
 * turn, the left half of the lanes to the left.
 */
export function leadOn(shape: SpotShape, dir: Compass, lanes: readonly SpotLane[]): SpotLane[] {
  const roads = spotArmsOf(shape);
  const isOpen = (quarters: number) => roads.includes(COMPASS[(COMPASS.indexOf(dir) + quarters) % 4]);
  const open: Partial<Record<LaneType, boolean>> = { left: isOpen(1), straight: isOpen(2), right: isOpen(3) };
  const middle = (lanes.length - 1) / 2;
  const turning = (i: number): LaneType => (i === middle ? 'lr' : i < middle ? 'left' : 'right');
  return lanes.map((lane, i) =>
    open[lane.t] === false ? { ...lane, t: open.straight ? 'straight' : turning(i) } : lane,
  );
}
