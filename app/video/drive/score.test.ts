/*
 * Runs made-up trips through the scoring and compares score, grade, loss and advice in one go. The
 * advice texts are written out here, with their figures filled in, so a change of wording or
 * rounding in the scoring shows up too.
 */
import { expect, test } from 'vitest';
import { driveScore } from './score.ts';

const LOW = '行程平均速度偏低，建议优先核查沿线信号灯协调与绿灯带连续性。';
const GOOD = '整体通行连续性较好，建议保持现有配时并按季度复核。';
const STOPS = '每公里停车约 4.0 次，停车偏频繁，建议结合路口相位差逐点排查。';
const WAITS = '等灯损失约 67%，说明行驶段速度尚可、主要时间消耗在停车等待。';

// The first row adds up to 46.5 for the trip speed, 5.5 for the gap to the driving speed, 10 for
// 0.5 stops per km and 14 for a short wait: 76.
test.each<[trip: number, moving: number, stops: number, km: number, wait: number, ...made: unknown[]]>([
  [30, 40, 2, 4, 120, 76, '良好', 25, [GOOD]],
  [10, 30, 12, 3, 700, 27, '待优化', 67, [LOW, STOPS, WAITS]],
  [40, 40, 0, 5, 0, 82, '优秀', 0, [GOOD]],
  // An imported file may say that the trip was faster than its driving.
  [30, 20, 0, 5, 0, 65, '良好', 0, [GOOD]],
  [0, 0, 3, 0, 0, 24, '待优化', 0, [LOW]],
])(
  'a trip of %s km/h, %s km/h while driving, with %s stops on %s km',
  (tripAvgKmh, movingAvgKmh, stopCount, totalKm, stopTotalSec, ...made) => {
    const summary = { tripAvgKmh, movingAvgKmh, stopCount, totalKm, stopTotalSec };
    const { score, grade, loss, advice } = driveScore(summary);
    expect([score, grade.name, Math.round(loss * 100), advice]).toEqual(made);
  },
);
