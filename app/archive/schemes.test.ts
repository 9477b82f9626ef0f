/*
 * Checks when two scheme windows meet, which takes both shared hours and shared days, and which
 * scheme is in force after several pushes. The pushes change one record in place, so their order
 * decides the result.
 */
import { expect, test } from 'vitest';
import type { TimingScheme } from '../core/model/archive.ts';
import {
  archiveActiveScheme,
  archiveLatestScheme,
  archiveSchemePush,
  qvSchemeSameWindow,
} from './schemes.ts';

const scheme = (name: string, fields: TimingScheme = {}): TimingScheme => ({
  name,
  start: '07:00',
  end: '09:00',
  source: 'self',
  issuedAt: 1000,
  ...fields,
});

// Hours compare as half-open minutes: 09:00 is 540 on both sides, and 540 < 540 fails. A window
// from 22:00 to 08:00 ends before it starts, so it meets nothing. A custom day meets a workday
// plan as soon as one date is listed.
test.each([
  ['one begins where the other ends', {}, { start: '09:00', end: '11:00' }, false],
  ['over midnight', {}, { start: '22:00', end: '08:00' }, false],
  ['whole day', {}, { start: '00:00', end: '24:00' }, true],
  ['workdays and weekends', { dateMode: 'workday' }, { dateMode: 'holiday' }, false],
  [
    'a chosen day on a workday plan',
    { dateMode: 'workday' },
    { dateMode: 'custom', dates: ['2026-03-02'] },
    true,
  ],
  ['no day chosen', { dateMode: 'workday' }, { dateMode: 'custom', dates: [] }, false],
] as [string, TimingScheme, TimingScheme, boolean][])('windows meet: %s', (_name, a, b, meet) => {
  expect(qvSchemeSameWindow(scheme('a', a), scheme('b', b))).toBe(meet);
});

test('the scheme issued last runs, and a save replaces the save before it', () => {
  // The first push fills in source and issue time from `savedAt`. Only then does the template
  // count as the junction's own, so that 单点一 can replace it.
  const entry = {
    schemes: [scheme('模板', { source: undefined, issuedAt: undefined, savedAt: '2026/3/2 08:00:00' })],
  };
  const later = Date.parse('2026-03-03T00:00');
  archiveSchemePush(entry, scheme('干线', { source: 'arterial', fromLine: '学府路', issuedAt: later }));
  archiveSchemePush(entry, scheme('单点一', { issuedAt: later + 1 }));
  archiveSchemePush(entry, scheme('单点二', { issuedAt: later + 2 }));
  expect(entry.schemes.map((s) => `${s.name} ${s.active}`)).toEqual(['干线 false', '单点二 true']);
  const at = (time: string) => archiveActiveScheme(entry, new Date(`2026-03-04T${time}`))?.name;
  // The end minute is excluded: 08:59 is 539 and still inside, 09:00 is 540 and outside.
  expect([at('07:00'), at('08:59'), at('09:00')]).toEqual(['单点二', '单点二', undefined]);
  expect(archiveLatestScheme({ schemes: [] })).toBe(null);
});
