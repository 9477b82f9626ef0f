/*
 * Checks the wording of the hours in which each plan really runs once others take precedence. The
 * callback given to `hoursByText` answers for a moment with the name of the first covering plan in
 * the order of `before`, or an empty string if none covers it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { TimingScheme } from '../../core/model/archive.ts';
import { hoursByText } from './hours-in-words.ts';
import { before } from './running.ts';
import { covers } from './windows.ts';

// Runs after a failed assertion too, so the fixed clock can't leak into another test.
afterEach(() => void vi.useRealTimers());

test('hours are told for each kind of day, and for chosen dates that have others or none', () => {
  vi.useFakeTimers({ now: new Date('2026-12-24T10:00') });
  const plan = (
    name: string,
    start: string,
    end: string,
    days: Partial<TimingScheme> = {},
  ): TimingScheme => ({
    ...{ name, start, end, dateMode: 'daily', source: 'arterial' },
    ...days,
  });
  const told = (...plans: TimingScheme[]) =>
    Object.fromEntries(
      hoursByText(plans, (at) => plans.filter((one) => covers(one, at)).sort(before)[0]?.name ?? ''),
    );
  const all = plan('day', '00:00', '23:59');
  const peak = plan('peak', '07:00', '09:00', { dateMode: 'workday' });
  // A Friday and a Saturday, so the chosen dates touch both a workday and a weekend.
  const dates = ['2027-01-01', '2027-01-02'];
  // A plan that nothing interrupts gets an empty text.
  expect(told(all)).toEqual({ day: '' });
  expect(told(all, peak)).toEqual({
    day: '工作日 00:00–07:00、09:00–24:00、节假日 00:00–24:00',
    peak: '工作日 07:00–09:00',
  });
  // Dates lost as a whole are worded as an exception; in the next case only 10:00 to 12:00 is
  // lost, so the dates get hours of their own.
  expect(told(all, plan('feast', '00:00', '24:00', { dateMode: 'custom', dates }))).toEqual({
    day: '00:00–24:00（2027-01-01~2027-01-02 除外）',
    feast: '2027-01-01~2027-01-02 00:00–24:00',
  });
  expect(told(all, plan('feast', '10:00', '12:00', { dateMode: 'custom', dates }))).toEqual({
    day: '2027-01-01~2027-01-02 00:00–10:00、12:00–24:00、其他日期 00:00–24:00',
    feast: '2027-01-01~2027-01-02 10:00–12:00',
  });
  // Only the Friday is chosen, a day on which the peak plan runs as well: it keeps 07:00 to 08:00
  // there, and its full window on other workdays.
  expect(
    told(peak, plan('feast', '08:00', '09:00', { dateMode: 'custom', dates: dates.slice(0, 1) })),
  ).toEqual({
    peak: '2027-01-01 07:00–08:00、其他工作日 07:00–09:00',
    feast: '2027-01-01 08:00–09:00',
  });
});
