/** What cars meet under a line's plan while junctions on their way run something else. */
import { modC } from '../../core/engine/index.ts';
import type { Band, Direction, GreenWindow } from '../../core/model/line.ts';
import type { WaveEnd, WaveNow } from '../timing/wave.ts';
import type { CarPlan, PlanRow } from './trip.ts';

function windowAt({ greens, C }: WaveEnd, dir: Direction): GreenWindow {
  const [start, len] = greens[dir].reduce((best, next) => (next[1] > best[1] ? next : best), [0, 0]);
  return { start, len, C, segs: greens[dir].map(([from, length]) => [from, from + length]) };
}

/** The part of a band that is met: as far as the stop line at which it ends. */
function metPart(band: Band | null | undefined, now: WaveNow, dir: Direction): Band | null {
  if (!band) return null;
  const at = now.ends.filter(({ cut }) => cut.includes(dir)).map(({ i }) => i);
  if (!at.length) return band;
  const segs = band.segs.slice(0, band.segs.findIndex(({ i }) => at.includes(i)) + 1);
  return {
    ...band,
    ok: false,
    width: 0,
    segs,
    pairs: band.pairs.filter(({ i }) => !now.lost[dir].includes(i)),
  };
}

/** The plan with the timings that run in place of its own where its wave ends, each in its own cycle. */
export function drivenPlan<Row extends PlanRow>(plan: CarPlan<Row>, now: WaveNow): CarPlan<Row> {
  if (!now.ends.length) return plan;
  const rows = plan.rows.map((row, i) => {
    const end = now.ends.find((one) => one.i === i);
    if (!end) return { ...row, C: plan.C };
    const { C, begin } = end;
    const windows = { upWin: windowAt(end, 'up'), downWin: windowAt(end, 'down') };
    const offset = modC(begin, C);
    return { ...row, ...windows, C, offset, offsetRel: offset, offsetShown: offset, planned: row };
  });
  const bands = { bandUp: metPart(plan.bandUp, now, 'up'), bandDown: metPart(plan.bandDown, now, 'down') };
  return { ...plan, ...bands, rows, base: true };
}
