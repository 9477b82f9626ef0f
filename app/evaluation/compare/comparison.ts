/** Two plans of one line side by side: what cars meet under each, on one axis of time. */
import { bandForDir } from '../../core/engine/index.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Direction, GreenWindow, Line } from '../../core/model/line.ts';
import {
  type ComparedPlan,
  meanFigures,
  type PlanRuns,
  qvBaSim,
  type RunFigures,
} from '../../live/cars/baseline.ts';
import type { WaveNow } from '../../live/timing/wave.ts';

export interface ComparedSide {
  plan: ComparedPlan;
  /** The cars that are drawn. */
  runs: PlanRuns;
  up: RunFigures;
  dn: RunFigures;
  /** Of the bands that run through, s; 0 where none does. */
  band: { up: number; dn: number };
}

/** In a few words, whose figures a comparison shows. */
export const WHOSE =
  '行程、停车和等红灯为平均值：车辆在一小时内均匀地于首个路口绿灯期间驶出，优化前后算法相同。';
/**
 * Where junctions run something else than the line's plan: all plans meet their lamps. `wave` tells what ends there, or that
 * the line's street bends.
 */
export function lampsText(line: Line, { others }: WaveNow, wave = '', plans = '优化前后'): string {
  if (!others.length) return wave && `${wave}。`;
  const names = others.map(({ i }) => `「${junctionName(line.intersections[i], i)}」`).join('');
  return `${wave || `${names}不按本干线的方案运行`}。${plans}均按该处的实际灯态计算。`;
}
/** In a few words, when the cars in the diagrams leave. */
export const departureText = ({ plan, runs }: ComparedSide): string => {
  const bands = [plan.bandUp, plan.bandDown].flatMap((band) => (band && band.segs.length > 1 ? band : []));
  const all = [runs.up, runs.dn].filter(Boolean).length;
  if (!bands.length) return '图中车辆在首个路口绿灯亮起时驶出';
  // Where lamps on the way cut a band, it lacks sections.
  const narrow = bands.filter(({ ok, pairs }) => !ok && pairs.length === plan.rows.length - 1);
  const which = narrow.length > 1 ? '上下行' : narrow[0]?.dir === 'up' ? '上行' : '下行';
  return `图中车辆随绿波带驶出${bands.length < all ? '，无绿波带的方向在绿灯亮起时驶出' : ''}${
    narrow.length ? `，${which}绿波带窄于最小带宽` : ''
  }`;
};

/** Junctions that nobody has coordinated have a band by chance where they share a cycle. */
function throughBand(line: Line, plan: ComparedPlan, dir: Direction, least: number): number {
  const own = dir === 'up' ? plan.bandUp : plan.bandDown;
  if (own || !plan.base) return own?.width ?? 0;
  if (plan.rows.some((row) => row.C !== plan.rows[0].C)) return 0;
  const rows = plan.rows.map(({ upWin, downWin }) => ({
    upWin: { ...upWin } as GreenWindow,
    downWin: { ...downWin } as GreenWindow,
  }));
  const offsets = plan.rows.map((row) => row.offsetRel ?? row.offset);
  return bandForDir(line, plan.rows[0].C ?? plan.C, offsets, dir, rows, least).width;
}

const NONE: RunFigures = { time: 0, stops: 0, wait: 0 };

/** `least` is the width from which a band counts as one that runs through, s. */
export function sideOf(line: Line, plan: ComparedPlan, least = 5): ComparedSide {
  return {
    plan,
    runs: qvBaSim(line, plan),
    up: meanFigures(line, plan, 'up') ?? NONE,
    dn: meanFigures(line, plan, 'down') ?? NONE,
    band: { up: throughBand(line, plan, 'up', least), dn: throughBand(line, plan, 'down', least) },
  };
}

const STEP = 30;

/** Seconds that show both pairs of cars to their end, and two cycles at least. */
export function sharedSpan(...sides: readonly ComparedSide[]): number {
  const ends = sides.flatMap(({ runs }) => [runs.up, runs.dn].map((trip) => (trip ? trip.t0 + trip.end : 0)));
  const longest = Math.max(...ends, ...sides.map(({ plan }) => 2 * (plan.C || 60)));
  return Math.ceil(longest / STEP) * STEP + STEP;
}

export interface ComparedFigure {
  label: string;
  before: number;
  after: number;
  unit: 's' | '次';
  better: 'low' | 'high';
  /** Stands where there is no value. */
  none?: string;
}

/** A value as it is shown: stops are means too. */
export const shownValue = ({ unit, none }: Pick<ComparedFigure, 'unit' | 'none'>, value: number): string =>
  none && !value ? none : value.toFixed(unit === '次' ? 1 : 0);

/** Unrounded. */
export function comparedFigures(before: ComparedSide, after: ComparedSide): ComparedFigure[] {
  const pair = (
    label: string,
    of: (side: ComparedSide, dir: 'up' | 'dn') => number,
    unit: ComparedFigure['unit'] = 's',
    better: ComparedFigure['better'] = 'low',
    none?: string,
  ) =>
    (['up', 'dn'] as const).map((dir) => ({
      label: `${dir === 'up' ? '上行' : '下行'}${label}`,
      before: of(before, dir),
      after: of(after, dir),
      unit,
      better,
      none,
    }));
  return [
    ...pair('行程时间', (side, dir) => side[dir].time),
    ...pair('停车次数', (side, dir) => side[dir].stops, '次'),
    ...pair('等红灯', (side, dir) => side[dir].wait),
    ...pair('绿波带宽', (side, dir) => side.band[dir], 's', 'high', '未贯通'),
  ];
}

const SAME = 1e-9;
/** Beyond so many times the former value nobody asks for the percentage. */
const MANY = 10;

interface Change {
  /** "▼48%", "▲ 新增" or "持平". */
  text: string;
  tone: 'ok' | 'bad' | 'none';
}

/** Of a figure as it is shown; none where one side has no value. */
export function shownChange(figure: ComparedFigure): Change {
  const { before, after, better, none } = figure;
  if (none && !(before && after)) return { text: '', tone: 'none' };
  return changeOf(Number(shownValue(figure, before)), Number(shownValue(figure, after)), better);
}

/** Worked out on the values as shown. */
export function changeOf(before: number, after: number, better: 'low' | 'high'): Change {
  const d = after - before;
  const share = Math.abs(before) < SAME ? Number.POSITIVE_INFINITY : Math.abs(d / before);
  // Nothing gets better or worse by "0%".
  if (Math.abs(d) < SAME || share < 0.005) return { text: '持平', tone: 'none' };
  const amount = Number.isFinite(share)
    ? after > MANY * before
      ? ` ${MANY} 倍以上`
      : `${(share * 100).toFixed(0)}%`
    : ' 新增';
  return { text: (d > 0 ? '▲' : '▼') + amount, tone: d < 0 === (better === 'low') ? 'ok' : 'bad' };
}
