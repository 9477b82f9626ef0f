/** What cars meet under a line's plan while junctions on their way run something else. */
import { modC } from '../../core/engine/index.ts';
import type { Band, Direction, GreenWindow } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { endsBand, type OtherLamps } from '../timing/ended-bands.ts';
import type { WaveNow } from '../timing/wave.ts';
import type { CarPlan, PlanRow } from './trip.ts';

function windowAt({ greens, C }: OtherLamps, dir: Direction): GreenWindow {
  const [start, len] = greens[dir].reduce((best, next) => (next[1] > best[1] ? next : best), [0, 0]);
  return { start, len, C, segs: greens[dir].map(([from, length]) => [from, from + length]) };
}

/** The part of a band that is met: as far as the stop line at which it ends. */
function metPart(plan: CarPlan, dir: Direction, others: readonly OtherLamps[]): Band | null {
  const band = dir === 'up' ? plan.bandUp : plan.bandDown;
  if (!band) return null;
  const at = others.filter((other) => endsBand(band, plan.C, dir, other)).map(({ i }) => i);
  if (!at.length) return band;
  const segs = band.segs.slice(0, band.segs.findIndex(({ i }) => at.includes(i)) + 1);
  const pairs = band.pairs.filter(({ i }) => !at.includes(i) && !at.includes(i + 1));
  return { ...band, ok: false, width: 0, segs, pairs };
}

/** A plan with the timings that run in place of its own, each in its own cycle. */
export function throughLamps<Row extends PlanRow>(
  plan: CarPlan<Row>,
  others: readonly OtherLamps[],
): CarPlan<Row> {
  if (!others.length) return plan;
  const rows = plan.rows.map((row, i) => {
    const other = others.find((one) => one.i === i);
    if (!other) return { ...row, C: (plan.base && num(row.C)) || plan.C };
    const { C, begin } = other;
    const windows = { upWin: windowAt(other, 'up'), downWin: windowAt(other, 'down') };
    const offset = modC(begin, C);
    return { ...row, ...windows, C, offset, offsetRel: offset, offsetShown: offset, planned: row };
  });
  const bands = { bandUp: metPart(plan, 'up', others), bandDown: metPart(plan, 'down', others) };
  return { ...plan, ...bands, rows, base: true };
}

/** The plan that a line runs, with the timings that run in place of its own where its wave ends. */
export const drivenPlan = <Row extends PlanRow>(
  plan: CarPlan<Row>,
  { ends }: Pick<WaveNow, 'ends'>,
): CarPlan<Row> => throughLamps(plan, ends);
