/** What the report says of one arterial: its plan, the one without coordination, and what a head car meets under each. */
import { lineTotalDist } from '../../core/engine/index.ts';
import type { Markup } from '../../core/kit/markup.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import {
  type BaselineSolution,
  type ComparedPlan,
  type PlanRuns,
  qvBaseSolution,
} from '../../live/cars/baseline.ts';
import { throughLamps } from '../../live/cars/driven-plan.ts';
import { longestGreen } from '../../live/cars/trip.ts';
import { ON_PAPER } from '../../live/diagram/car-diagram.ts';
import { qvBaDiagram } from '../../live/diagram/comparison-diagram.ts';
import type { WaveNow } from '../../live/timing/wave.ts';
import {
  type ComparedFigure,
  changeOf,
  comparedFigures,
  departureText,
  lampsText,
  sharedSpan,
  shownValue,
  sideOf,
} from '../compare/comparison.ts';

interface BothWays {
  up: number;
  dn: number;
}

export interface BarGroup {
  label: string;
  before: number;
  after: number;
  /** Decimals shown. */
  digits?: number;
}

export interface LineReportData {
  error?: undefined;
  l: Line;
  sol: Solution;
  base: BaselineSolution;
  sB: PlanRuns;
  sO: PlanRuns;
  /** Seconds that both diagrams show. */
  TOT: number;
  svgB: Markup;
  svgO: Markup;
  /** Travel times up and down, before and after. */
  ttB: number;
  ttO: number;
  ttBd: number;
  ttOd: number;
  stopsB: BothWays;
  stopsO: BothWays;
  waitB: BothWays;
  waitO: BothWays;
  /** Of the bands that run through; 0 where none does. */
  bwB: BothWays;
  bwO: BothWays;
  /** When the cars in the diagrams leave. */
  leaveB: string;
  leaveO: string;
  /** What ends the wave; nothing where it runs through. */
  wave: string;
  /** At so many junctions. */
  ended: number;
  /** Whose lamps both plans meet in place of their own; nothing where all junctions run the plan. */
  lamps: string;
  /** m. */
  totalDist: number;
  rows: string[][];
  kpiRows: string[][];
  barGroups: BarGroup[];
}
export interface ReportFailure {
  error: string;
}

/** In words: "▼ 35% 改善". */
export function qvFmtDelta(before: number, after: number, better: 'low' | 'high'): string {
  const { text, tone } = changeOf(before, after, better);
  return tone === 'none' ? text : `${text[0]} ${text.slice(1).trim()} ${tone === 'ok' ? '改善' : '恶化'}`;
}

function kpiRow(figure: ComparedFigure): string[] {
  const { label, before, after, unit, better, none } = figure;
  const shown = [before, after].map((value) => shownValue(figure, value));
  const change = none && !(before && after) ? '—' : qvFmtDelta(Number(shown[0]), Number(shown[1]), better);
  return [`${label}(${unit})`, ...shown, change];
}

/** The figures that are drawn as bars too, under names that fit there. */
const BARS: readonly (readonly [label: string, short: string])[] = [
  ['行程时间', '行程'],
  ['停车次数', '停车'],
  ['等红灯', '等红'],
];

function barGroups(figures: readonly ComparedFigure[]): BarGroup[] {
  return BARS.flatMap(([name, short]) =>
    figures
      .filter(({ label }) => label.endsWith(name))
      .map(({ label, unit, before, after }) => ({
        label: label.replace(name, short),
        before,
        after,
        digits: unit === '次' ? 1 : 0,
      })),
  );
}

export function lineReportData(
  line: Line,
  plan: Solution | null,
  leastBand = 5,
  wave?: WaveNow,
): LineReportData | ReportFailure {
  const base = plan && qvBaseSolution(line);
  if (!plan || !base) return { error: '绿波方案计算失败，请检查相位配置' };
  const [former, met] = [base, plan].map((one: ComparedPlan) => throughLamps(one, wave?.others ?? []));
  const [before, after] = [former, met].map((one) => sideOf(line, one, leastBand));
  // A wave that ends on the way has no width, nor has one along a route that nobody can drive.
  if (wave?.up === false) after.band.up = 0;
  if (wave?.down === false) after.band.dn = 0;
  const TOT = sharedSpan(before, after);
  const many = plan.rows.length > 8;
  const style = many ? { ...ON_PAPER, nameSize: 13, textSize: 12.5 } : ON_PAPER;
  const shown = { TOT, showBand: true, bandSol: met, style };
  const figures = comparedFigures(before, after);
  const whole = (value: number | undefined) => String(Math.round(value ?? 0));
  const both = (side: typeof before, key: 'stops' | 'wait'): BothWays => ({
    up: side.up[key],
    dn: side.dn[key],
  });
  return {
    l: line,
    sol: plan,
    base,
    sB: before.runs,
    sO: after.runs,
    TOT,
    svgB: qvBaDiagram(line, former, before.runs, { ...shown, tag: 'base' }),
    svgO: qvBaDiagram(line, met, after.runs, { ...shown, tag: 'opt' }),
    ttB: before.up.time,
    ttO: after.up.time,
    ttBd: before.dn.time,
    ttOd: after.dn.time,
    stopsB: both(before, 'stops'),
    stopsO: both(after, 'stops'),
    waitB: both(before, 'wait'),
    waitO: both(after, 'wait'),
    bwB: before.band,
    bwO: after.band,
    leaveB: departureText(before),
    leaveO: departureText(after),
    wave: wave?.text ?? '',
    ended: wave?.ends.length ?? 0,
    lamps: wave ? lampsText(line, wave, wave.text) : '',
    totalDist: lineTotalDist(line),
    rows: line.intersections.map((it, i) => {
      const [was, is] = [base.rows[i], plan.rows[i]];
      return [
        String(i + 1),
        junctionName(it, i),
        whole(was.C),
        whole(was.offset),
        whole(longestGreen(was, 'up')),
        whole(plan.C),
        whole(is.offsetShown),
        whole(longestGreen(is, 'up')),
      ];
    }),
    kpiRows: figures.map(kpiRow),
    barGroups: barGroups(figures),
  };
}
