/** The one measure of green-wave quality: band width by the shortest coordinated green along the line. */

import { tolerate } from '../kit/registry.ts';
import { DIRECTIONS, type Heading, type Intersection, type Line } from '../model/line.ts';
import { num, sum } from '../model/numbers.ts';
import type { Headed } from '../model/phase-serve.ts';
import { itWindows } from './windows.ts';

interface BandGradeRow {
  key: 'excellent' | 'good' | 'fair' | 'poor' | 'bad';
  text: string;
  min: number;
  /** Badge ground, under white text. */
  color: string;
  /** Corridors and legends. */
  line: string;
}

export const QV_BAND_GRADES: readonly BandGradeRow[] = [
  { key: 'excellent', text: '优秀', min: 0.8, color: '#0b7a43', line: '#0fa958' },
  { key: 'good', text: '良好', min: 0.5, color: '#3f7f1c', line: '#6cc832' },
  { key: 'fair', text: '一般', min: 0.2, color: '#8a6d00', line: '#f2c500' },
  { key: 'poor', text: '较差', min: 0.1, color: '#c14a10', line: '#f2762a' },
  { key: 'bad', text: '差', min: -1, color: '#c0392b', line: '#e33a3a' },
];

interface GradedBand {
  bandwidth?: number;
  /** False where it is the mean of sections: drivers find no band through the line. */
  through?: boolean;
}

/** Whatever holds a plan: a saved one, or a line as it is shown. */
export interface GradedPlan {
  intersections: readonly Intersection[];
  lineId?: string;
  upDir?: Heading;
  downDir?: Heading;
  outBand?: GradedBand | null;
  inBand?: GradedBand | null;
  cycleTime?: number;
  /** The directions that it coordinates; where it isn't known, those that have a band. */
  direction?: string;
}

export interface CoordMin {
  up: number;
  down: number;
  min: number;
  nU: number;
  nD: number;
  noPhase: number;
}

export interface BandGrade {
  ratio: number;
  pct: number;
  level: BandGradeRow['key'];
  text: string;
  color: string;
  line: string;
  band: number;
  coordMin: number;
  dir: 'up' | 'down' | 'avg';
  /** Estimated from the cycle for want of phases. */
  approx: boolean;
  win: CoordMin;
  outBand: number;
  inBand: number;
}

/** The shortest main green of each direction along a plan. `line` is the one it belongs to, if that still exists. */
export function coordMinOf(plan: GradedPlan, line?: Line | null): CoordMin {
  const headed: Headed = line ?? { upDir: plan.upDir || '东', downDir: plan.downDir || '西' };
  const found = { up: [] as number[], down: [] as number[] };
  let noPhase = 0;
  for (const it of plan.intersections ?? []) {
    const windows = tolerate('qvBandCoordMin', () => itWindows(it, headed));
    if (!windows) {
      noPhase++;
      continue;
    }
    for (const dir of DIRECTIONS) if (windows[dir].len > 0) found[dir].push(windows[dir].len);
  }
  const least = (lengths: readonly number[]) => (lengths.length ? Math.min(...lengths) : 0);
  const min = least([...found.up, ...found.down]);
  return {
    up: least(found.up),
    down: least(found.down),
    min,
    nU: found.up.length,
    nD: found.down.length,
    noPhase,
  };
}

export function planGradeOf(plan: GradedPlan, line?: Line | null): BandGrade {
  const outBand = num(plan.outBand?.bandwidth, 0);
  const inBand = num(plan.inBand?.bandwidth, 0);
  const win = coordMinOf(plan, line);
  const { direction = '' } = plan;
  const [onlyUp, onlyDown] = [direction.startsWith('outbound'), direction.startsWith('inbound')];
  const met = (band: GradedBand | null | undefined, width: number) => (band?.through === false ? 0 : width);
  const [up, down] = [met(plan.outBand, outBand), met(plan.inBand, inBand)];
  const coordinated = [
    ...(onlyDown ? [] : [{ dir: 'up' as const, band: up, coordMin: win.up }]),
    ...(onlyUp ? [] : [{ dir: 'down' as const, band: down, coordMin: win.down }]),
  ];
  const candidates = coordinated.filter(({ band, coordMin }) => coordMin > 0 && (band > 0 || !!direction));
  candidates.sort((a, b) => a.band / a.coordMin - b.band / b.coordMin);
  const estimate = {
    dir: 'avg' as const,
    band: sum(coordinated, 'band') / coordinated.length,
    coordMin: (num(plan.cycleTime, 0) || 120) / 2,
  };
  const { dir, band, coordMin } = candidates[0] ?? estimate;
  const quotient = band / coordMin;
  const ratio = Number.isFinite(quotient) && coordMin > 0 ? Math.max(0, quotient) : 0;
  const row = QV_BAND_GRADES.find((r) => ratio >= r.min - 1e-9) ?? QV_BAND_GRADES[4];
  const { key: level, text, color, line: lineColor } = row;
  const look = { level, text, color, line: lineColor };
  return {
    ratio,
    pct: ratio * 100,
    ...look,
    band,
    coordMin,
    dir,
    approx: !candidates.length,
    win,
    outBand,
    inBand,
  };
}

export function qvBandGradeTip(grade: BandGrade | null | undefined): string {
  if (!grade) return '';
  const { band, coordMin, pct, approx, dir, text } = grade;
  const note = approx ? '（该线路缺路口相位数据，按周期 ½ 估算）' : dir === 'up' ? '（上行）' : '（下行）';
  return `绿波带宽 ${band.toFixed(1)}s ÷ 最小协调相位 ${coordMin.toFixed(1)}s = ${Math.round(pct)}%${note} · ${text}`;
}
