/*
 * Plays answers with a 40 ms round trip to `heedClock` and measures how far `serviceTime` is still
 * off; the offset lives in the module, so each step starts from the one before.
 */
import { expect, test } from 'vitest';
import { heedClock, serviceTime } from './service-clock.ts';

test('a machine learns from the answers how far its clock is off', () => {
  const start = Date.parse('2026-12-23T08:00:00.000Z');
  /** The clock of this machine, at a time of the service. */
  const answer = (ahead: number, at: number) =>
    heedClock(new Date(start + at).toUTCString(), start + at + ahead - 20, start + at + ahead + 20);
  const error = (ahead: number, at: number) => Math.abs(serviceTime(start + at + ahead) - (start + at));

  for (const at of [0, 400, 990]) answer(0, at);
  expect(error(0, 1000)).toBe(0);

  const day = 86_400_000;
  for (const ahead of [day, -day]) {
    answer(ahead, 300);
    expect(error(ahead, 300)).toBeLessThan(1100);
    // With the clock a day ahead, the upper limit cuts the error from 720 ms to 520 at 2500 and 30
    // at 3990.
    for (const at of [1010, 2500, 3990]) answer(ahead, at);
    expect(error(ahead, 4000)).toBeLessThan(100);
  }

  heedClock(null, start);
  heedClock('nonsense', start);
  expect(error(-day, 4000)).toBeLessThan(100);
});
