/*
 * Checks the scoring in three layers: the mapping from percent to points, the choice of the
 * deciding direction for a whole solution, and the wording of the band verdict. The fixtures hold
 * just the fields that the scoring reads, hence the casts.
 */
import { describe, expect, it } from 'vitest';
import type { Band, Line, Solution } from '../../core/model/line.ts';
import { aiScore, qvAiScoreFromPct } from './ai-score.ts';
import { bandVerdict } from './band-verdict.ts';

// The pieces don't join at 10: 10 % gives 40, while 9.9 % gives 20 + 10 × 0.99 = 29.9, rounded to
// 30. Values outside the range are clamped, and NaN counts as 0.
it.each([
  [100, 100],
  [150, 100],
  [80, 90],
  [50, 60],
  [49.9, 60],
  [10, 40],
  [9.9, 30],
  [5, 25],
  [-3, 20],
  [Number.NaN, 20],
])('%d % scores %d', (percent, score) => {
  expect(qvAiScoreFromPct(percent).score).toBe(score);
});

describe('the score of a solution', () => {
  const line = { intersections: [{}, {}] } as Line;
  const band = (width: number): Band => ({
    ok: width > 0,
    dir: 'up',
    segs: [],
    pairs: [],
    width,
    rawWidth: width,
    C: 100,
  });
  const solution = (mode: string, up: number, down: number) =>
    ({ ok: true, C: 100, mode, rows: [], bandUp: band(up), bandDown: band(down) }) as unknown as Solution;

  // In the first case 30/40 is 75 % and 20/40 is 50 %, so down decides and 50 % scores 60.
  it.each([
    ['the narrower band decides', 'two-way', 30, 20, { up: 40, down: 40 }, 60, '双向·下行控制'],
    ['a direction without band takes no part', 'two-way', 0, 20, { up: 40, down: 40 }, 60, '双向·下行控制'],
    ['no band at all', 'two-way', 0, 0, { up: 40, down: 40 }, 20, '双向'],
    ['one way, whatever the other does', 'outbound', 40, 0, { up: 40, down: 0 }, 100, '上行（单向）'],
    ['one way down', 'inbound', 40, 20, { up: 40, down: 40 }, 60, '下行（单向）'],
  ])('%s', (_name, mode, up, down, greens, score, dir) => {
    expect(aiScore(line, solution(mode, up, down), greens)).toMatchObject({ ok: true, score, dir });
  });

  // Up decides with its real green, 30/60; the missing down green alone is enough for the note.
  it('says when a green had to be estimated', () => {
    const score = aiScore(line, solution('outbound', 30, 0), { up: 60, down: 0 });
    expect(score.tip).toBe('绿波带 30.0s ÷ 最小协调相位 60.0s = 50% · 良好（缺路口相位，按周期 ½ 估算）');
  });

  it('is empty below two junctions', () => {
    const single = { intersections: [{}] } as Line;
    expect(aiScore(single, solution('two-way', 30, 30), { up: 40, down: 40 })).toMatchObject({
      ok: false,
      score: 0,
    });
  });
});

it.each([
  [1, 0, true, false, '上行单向全长贯通'],
  [0, 1, true, false, '下行未贯通（两两路口）'],
  [0.5, 0.5, true, true, '双向全长贯通'],
  [0.5, 0.5, false, true, '仅下行全长贯通'],
  [0.5, 0.5, false, false, '未贯通（按两两路口显示）'],
])('verdict for weights %d and %d', (wUp, wDn, fullBandUp, fullBandDown, text) => {
  expect(bandVerdict({ wUp, wDn, fullBandUp, fullBandDown })).toBe(text);
});
