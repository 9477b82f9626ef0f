/** How smoothly a trip along an arterial ran, judged by its summary alone. */
import { clamp } from '../../core/model/numbers.ts';
import type { TrackSummary } from './track.ts';

/**
 * Highest first, because the grade is the first entry whose `from` the score reaches. The last
 * entry must start at 0, the lowest score that clamping leaves, or a poor trip would have no
 * grade.
 */
const GRADES = [
  { from: 80, name: '优秀', colour: '#15803d' },
  { from: 65, name: '良好', colour: '#3f7f1c' },
  { from: 50, name: '一般', colour: '#b45309' },
  { from: 0, name: '待优化', colour: '#c0392b' },
] as const;

interface DriveScore {
  score: number;
  grade: (typeof GRADES)[number];
  trip: number;
  moving: number;
  /** The share of the driving speed that waiting costs, 0 to 1. */
  loss: number;
  stopsPerKm: number;
  waitPerKm: number;
  advice: string[];
}

export function driveScore(summary: Partial<TrackSummary>): DriveScore {
  // Missing figures count as 0, so an empty summary still gets 24 points: 10 for few stops and 14
  // for a short wait.
  const { tripAvgKmh: trip = 0, movingAvgKmh: moving = 0, stopCount: stops = 0 } = summary;
  const { totalKm: km = 0, stopTotalSec: wait = 0 } = summary;
  // Without a distance the rates are 0 rather than infinite.
  const perKm = (n: number) => (km > 0 ? n / km : 0);
  const stopsPerKm = perKm(stops);
  // Never below 0, even where a file gives a trip speed above the driving speed. At 10 against 30
  // km/h it is 0.67.
  const loss = moving > 0 ? Math.max(0, (moving - trip) / moving) : 0;
  // The four parts reach at most 58 + 18 + 10 + 14 = 100. The second turns negative when the trip
  // is faster than its driving.
  const points =
    Math.min(58, trip * 1.55) +
    Math.min(18, (moving - trip) * 0.55) +
    (stopsPerKm < 2 ? 10 : stopsPerKm < 4 ? 6 : 0) +
    (wait < 180 ? 14 : wait < 600 ? 8 : 0);
  const score = clamp(Math.round(points), 0, 100);

  // A condition that fails leaves `false` in the list, which the filter takes out; several pieces
  // of advice may stand together.
  const advice = [
    trip < 20 && '行程平均速度偏低，建议优先核查沿线信号灯协调与绿灯带连续性。',
    stopsPerKm >= 3 && `每公里停车约 ${stopsPerKm.toFixed(1)} 次，停车偏频繁，建议结合路口相位差逐点排查。`,
    loss > 0.45 && `等灯损失约 ${(loss * 100).toFixed(0)}%，说明行驶段速度尚可、主要时间消耗在停车等待。`,
  ].filter((text) => text !== false);
  if (!advice.length) advice.push('整体通行连续性较好，建议保持现有配时并按季度复核。');
  return {
    score,
    trip,
    moving,
    loss,
    stopsPerKm,
    advice,
    grade: GRADES.find(({ from }) => score >= from)!,
    waitPerKm: perKm(wait),
  };
}
