/** Two plans of one line side by side: what a head car meets under each, on one axis of time. */
import type { Line } from '../../core/model/line.ts';
import {
  type ComparedPlan,
  figuresOf,
  type PlanRuns,
  qvBaBandW,
  qvBaSim,
  type RunFigures,
} from '../../live/baseline.ts';

export interface ComparedSide {
  plan: ComparedPlan;
  runs: PlanRuns;
  up: RunFigures;
  dn: RunFigures;
  /** s. */
  band: { up: number; dn: number };
}

export function sideOf(line: Line, plan: ComparedPlan): ComparedSide {
  const runs = qvBaSim(line, plan);
  const { up, down } = qvBaBandW(plan);
  return { plan, runs, up: figuresOf(runs.up), dn: figuresOf(runs.dn), band: { up, dn: down } };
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
}

/** Unrounded. */
export function comparedFigures(before: ComparedSide, after: ComparedSide): ComparedFigure[] {
  const pair = (
    label: string,
    of: (side: ComparedSide, dir: 'up' | 'dn') => number,
    unit: ComparedFigure['unit'] = 's',
    better: ComparedFigure['better'] = 'low',
  ) =>
    (['up', 'dn'] as const).map((dir) => ({
      label: `${dir === 'up' ? '上行' : '下行'}${label}`,
      before: of(before, dir),
      after: of(after, dir),
      unit,
      better,
    }));
  return [
    ...pair('行程时间', (side, dir) => side[dir].time),
    ...pair('停车次数', (side, dir) => side[dir].stops, '次'),
    ...pair('等红灯', (side, dir) => side[dir].wait),
    ...pair('绿波带宽', (side, dir) => side.band[dir], 's', 'high'),
  ];
}

const SAME = 1e-9;

export interface Change {
  /** "▼48%", "▲ 新增" or "持平". */
  text: string;
  tone: 'ok' | 'bad' | 'none';
}

/** Worked out on the values as shown. */
export function changeOf(before: number, after: number, better: 'low' | 'high'): Change {
  const d = after - before;
  if (Math.abs(d) < SAME) return { text: '持平', tone: 'none' };
  const amount = Math.abs(before) < SAME ? ' 新增' : `${Math.abs((d / before) * 100).toFixed(0)}%`;
  return { text: (d > 0 ? '▲' : '▼') + amount, tone: d < 0 === (better === 'low') ? 'ok' : 'bad' };
}
