/**
 * The AI score: a solution's quality as one number from 20 to 100. It rests on the band's share of the shortest
 * coordinated green along the line, mapped to points piece by piece. For display only.
 */
import { bandStat, coordinatedMode } from '../../core/engine/index.ts';
import type { Band, CoordMode, Line, Solution } from '../../core/model/line.ts';
import { clamp } from '../../core/model/numbers.ts';
import { effectiveWidth } from './band-verdict.ts';

interface AiScoreBand {
  /** From this share in percent on, up to `max`, the score rises from `lo` to `hi`. */
  min: number;
  max: number;
  lo: number;
  hi: number;
  text: string;
  color: string;
  bg: string;
}

export const QV_AI_SCORE_BANDS: readonly AiScoreBand[] = [
  { min: 80, max: 100, lo: 90, hi: 100, text: '优秀', color: '#0b7a43', bg: '#e8f7ee' },
  { min: 50, max: 80, lo: 60, hi: 90, text: '良好', color: '#3f7f1c', bg: '#f0f8e4' },
  { min: 10, max: 50, lo: 40, hi: 60, text: '一般', color: '#8a6d00', bg: '#fff8dd' },
  { min: 0, max: 10, lo: 20, hi: 30, text: '待优化', color: '#c0392b', bg: '#fdecec' },
];

type Points = Pick<AiScore, 'score' | 'pct' | 'text' | 'color' | 'bg'>;

export interface AiScore {
  ok: boolean;
  score: number;
  /** The band's share of the shortest coordinated green, in percent. */
  pct: number;
  text: string;
  color: string;
  bg: string;
  band: number;
  coordMin: number;
  /** Which direction decided. */
  dir: string;
  /** Its band doesn't run through: the score rests on the sections between two junctions. */
  sections: boolean;
  /** A green had to be estimated from the cycle. */
  approx: boolean;
  tip: string;
}

export const NO_SCORE: Readonly<AiScore> = {
  ok: false,
  score: 0,
  pct: 0,
  text: '—',
  color: '#909399',
  bg: '#f5f7fa',
  band: 0,
  coordMin: 0,
  dir: '',
  sections: false,
  approx: false,
  tip: '',
};

export function qvAiScoreFromPct(percent: number): Points {
  const value = Number(percent);
  const pct = Number.isFinite(value) ? clamp(value, 0, 100) : 0;
  const band = QV_AI_SCORE_BANDS.find((b) => b.min <= pct) ?? QV_AI_SCORE_BANDS.at(-1)!;
  const along = Math.min(1, (pct - band.min) / (band.max - band.min));
  const score = Math.round(band.lo + (band.hi - band.lo) * along);
  return { score, pct, text: band.text, color: band.color, bg: band.bg };
}

interface Side {
  name: string;
  band: number;
  green: number;
  through: boolean;
}

const ratio = (side: Side): number => (side.green ? side.band / side.green : 0);

/** Which ratio counts, by the coordination mode of the solution. */
function decide(
  mode: string,
  up: Side,
  down: Side,
): { ratio: number; band: number; green: number; dir: string; through: boolean } {
  if (mode === 'two-way') {
    const worst = [up, down].filter((side) => side.band > 0).sort((a, b) => ratio(a) - ratio(b))[0];
    if (!worst)
      return { ratio: 0, band: 0, green: Math.max(up.green, down.green), dir: '双向', through: false };
    return { ...worst, ratio: ratio(worst), dir: `双向·${worst.name}控制` };
  }
  const single = mode.startsWith('out') ? up : mode.startsWith('in') ? down : null;
  if (single) return { ...single, ratio: ratio(single), dir: `${single.name}（单向）` };
  return {
    ratio: Math.min(ratio(up), ratio(down)),
    band: Math.min(up.band, down.band),
    green: Math.min(up.green, down.green),
    dir: '双向',
    through: up.through && down.through,
  };
}

/** `greens` are the shortest coordinated greens along the line, 0 where there is none. */
export function aiScore(
  line: Line | null | undefined,
  solution: Solution | null | undefined,
  greens: { up: number; down: number },
  direction: CoordMode = 'two-way',
): AiScore {
  if (!line || !solution?.ok || line.intersections.length < 2) return { ...NO_SCORE };
  const half = Math.max(1, solution.C) / 2;
  const side = (name: string, data: Band | undefined, green: number): Side => {
    const stat = bandStat(data);
    return { name, band: effectiveWidth(stat), green: green || half, through: stat.ok };
  };
  const up = side('上行', solution.bandUp, greens.up);
  const down = side('下行', solution.bandDown, greens.down);
  const chosen = decide(coordinatedMode(solution) || direction, up, down);
  const approx = !greens.up || !greens.down;
  const points = qvAiScoreFromPct(chosen.ratio * 100);
  const estimate = approx ? '（缺路口相位，按周期 ½ 估算）' : '';
  return {
    ok: true,
    ...points,
    band: chosen.band,
    coordMin: chosen.green,
    dir: chosen.dir,
    sections: !chosen.through,
    approx,
    tip: `绿波带 ${chosen.band.toFixed(1)}s ÷ 最小协调相位 ${chosen.green.toFixed(1)}s = ${Math.round(points.pct)}% · ${points.text}${estimate}`,
  };
}
