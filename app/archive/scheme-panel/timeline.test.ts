/*
 * Draws a timeline as markup, reads the left edge, width, layer and title of the bars back out of
 * it, and asks which bar is topmost at six sample hours. The plans overlap on purpose, so the
 * answer rests on their layers.
 */
import { expect, test, vi } from 'vitest';
import { timelineOf } from './panel-view.ts';

test('at every hour, the plan that runs lies on top', () => {
  // A Wednesday, so the weekend plan must not come out on top at 20 or 23 o'clock, though its
  // window covers both.
  vi.setSystemTime('2026-12-23T03:00');
  const plan = (name: string, start: string, end: string, days: 'all' | 'holiday' = 'all') => ({
    name,
    start,
    end,
    days,
    C: 60,
  });
  const own = [
    plan('全天', '00:00', '23:59'),
    plan('早高峰', '07:00', '09:00'),
    plan('夜间', '19:00', '07:00'),
    { ...plan('未配时', '11:00', '13:00'), C: 0 },
    plan('周末', '20:00', '08:00', 'holiday'),
  ];
  const onTop = (...given: Parameters<typeof timelineOf>) => {
    const drawn = timelineOf(...given).text;
    const parts = [
      ...drawn.matchAll(/left: ([\d.]+)%; width: ([\d.]+)%; z-index: (\d+)[^>]*title="([^"]+)/g),
    ].map(([, left, width, layer, name]) => ({
      from: Number(left),
      to: Number(left) + Number(width),
      layer: Number(layer),
      name,
    }));
    // A bar includes its left edge but not its right one, so at a shared boundary the later bar
    // counts. An hour that no bar covers throws here.
    const top = (hour: number) =>
      parts
        .filter(({ from, to }) => from <= (hour / 24) * 100 && (hour / 24) * 100 < to)
        .sort((a, b) => b.layer - a.layer)[0].name;
    return [0, 6, 8, 12, 20, 23].map(top).join(' ');
  };
  // At 12 the untimed plan (C is 0) covers the hour, yet the whole-day plan shows. The night plan
  // leads at both 0 and 23, on either side of midnight.
  expect(onTop(own)).toBe('夜间 夜间 早高峰 全天 夜间 夜间');

  // The name of the plan for the whole day stands between those of the morning and the night.
  const [, left, right] = /left: ([\d.]+)%; right: ([\d.]+)%">全天/.exec(timelineOf(own).text)!.map(Number);
  // Percent times 0.24 gives hours, and `right` counts from the end of the day: 37.5% is 9:00, and
  // about 20.83% is 5 hours before 24:00, so 19:00.
  expect([left * 0.24, 24 - right * 0.24]).toEqual([expect.closeTo(9), expect.closeTo(19)]);

  const issued = { ...plan('绿波', '06:00', '22:00'), source: 'arterial' as const, fromLine: '学府路' };
  expect(onTop([...own, issued], {})).toBe('夜间 绿波 绿波 绿波 绿波 夜间');
  expect(onTop([...own, issued], { standalone: true })).toBe(onTop(own));
  vi.useRealTimers();
});
