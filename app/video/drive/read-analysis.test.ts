/*
 * Feeds the reader texts whose fields have wrong types or are missing, and pins what is left of
 * them. Unsound figures vanish one by one; a text without a summary is refused as a whole.
 */
import { expect, test } from 'vitest';
import { readAnalysis } from './read-analysis.ts';

test('whatever a file holds, its figures are numbers or missing', () => {
  const trip = readAnalysis(
    JSON.stringify({
      summary: { totalKm: '4.9', stopCount: '<b>', elapsedSec: null },
      stops: [null, 7, { idx: 1, lat: 'x', type: 5, note: {} }],
      segments: { idx: 1 },
      points: [{ t: 0, lat: 31, lng: 121.5, kmh: [] }],
    }),
  );
  // The text '4.9' becomes a number and the number 5 a text, while null and 7, being no records,
  // are no stops.
  expect(trip).toEqual({
    summary: { totalKm: 4.9 },
    stops: [{ idx: 1, type: '5' }],
    segments: [],
    points: [{ t: 0, lat: 31, lng: 121.5 }],
  });
  // `true` passes the check for a summary but is no record, so it yields no figures and no error.
  expect(readAnalysis('{"summary":true}')).toEqual({ summary: {}, stops: [], segments: [], points: [] });
});

test.each(['{}', 'null', '[1]', '{"summary":null}', '{"summary":""}'])('%s is no analysis', (text) => {
  expect(() => readAnalysis(text)).toThrow('缺少 summary 字段');
});
