/*
 * Checks the pure parts of the log: filtering, paging, the saved table and the reading of network
 * places. No page or service is needed, since entries and answers are made up here. The filter
 * cases share one small log, whose entries sit on either side of midnight or have no time at all.
 */
import { expect, test } from 'vitest';
import type { AuditEntry } from '../../core/model/accounts.ts';
import { logFile } from './log-file.ts';
import { filterLog, type LogFilter, NO_FILTER, pageOf } from './log-filter.ts';
import { readFallback, readPrimary } from './net-place.ts';

const entry = (fields: Partial<AuditEntry>): AuditEntry => ({
  ...{ id: 'A1', ts: 0, at: '', user: 'admin', name: '', role: 'admin', org: '', cat: '账号' },
  ...{ act: '', detail: '', page: '', net: null },
  ...fields,
});
/**
 * Without a zone the time is local, as in the filter's own bounds, so the cases hold in every time
 * zone.
 */
const at = (day: string, time: string) => new Date(`${day}T${time}`).getTime();

const log = [
  entry({ id: 'late', ts: at('2026-03-05', '23:59:58'), net: place('10.1.2.3', '苏州市', '姑苏区') }),
  entry({ id: 'next', ts: at('2026-03-06', '00:00:01'), user: 'Li Lan', act: '登录成功', cat: '登录' }),
  entry({ id: 'untimed', ts: undefined, detail: '「解放路」Plan 3' }),
];

/**
 * Declared as a function because the log above already calls it while the module loads.
 */
function place(ip: string, city: string, district: string) {
  return { ip, prov: '江苏省', city, district, isp: '电信' };
}

// An entry without time counts as 0: it passes an upper bound and fails a lower one. Days that
// don't exist give NaN, and no comparison with that excludes anything. The district finds nothing,
// as the searched text has only address, province, city and provider.
test.each<[Partial<LogFilter>, string[]]>([
  [{}, ['late', 'next', 'untimed']],
  [{ to: '2026-03-05' }, ['late', 'untimed']],
  [{ from: '2026-03-06' }, ['next']],
  [{ from: 'soon', to: '2026-13-40' }, ['late', 'next', 'untimed']],
  [{ kw: '10.1.2' }, ['late']],
  [{ kw: '姑苏区' }, []],
  [{ kw: 'pLAN' }, ['untimed']],
  [{ user: 'Li Lan', cat: '登录' }, ['next']],
  [{ user: 'li lan' }, []],
])('the filter %j leaves %j', (filter, ids) => {
  expect(filterLog(log, { ...NO_FILTER, ...filter }).map(({ id }) => id)).toEqual(ids);
});

// Page 9 of 20 has two neighbours on each side; at page 20 the five numbers shift back to 16–20.
// Size 7 is raised to 10 and 500 lowered to 200. An empty log still has one page.
test.each([
  [25, 3, 10, { from: 20, to: 25, page: 3, pages: 3, numbers: [1, 2, 3] }],
  [200, 9, 10, { page: 9, numbers: [7, 8, 9, 10, 11] }],
  [200, 99, 10, { page: 20, numbers: [16, 17, 18, 19, 20] }],
  [200, 'x', 7, { page: 1, size: 10, numbers: [1, 2, 3, 4, 5] }],
  [0, 4, 500, { page: 1, pages: 1, size: 200, from: 0, to: 0 }],
])('%i entries, page %s of size %s', (count, page, size, expected) => {
  expect(pageOf(count, page, size)).toMatchObject(expected);
});

test('a saved log holds every text as it is, and no formula', () => {
  const labels = { role: () => '管理员', page: () => '系统', place: () => '' };
  const text = logFile([entry({ user: '=1+1', detail: 'a "b",\nc', act: ' @SUM(A1)', cat: '-2' })], labels);
  // Splitting at \r\n leaves the bare line break within the detail alone, so index 1 is the whole
  // entry after the heads. The apostrophe goes before the leading space too.
  expect(text.split('\r\n')[1]).toBe(`"","'=1+1","","管理员","","'-2","' @SUM(A1)","a ""b"",\nc","系统"`);
});

test('places are read from the answers of both services', () => {
  const location = ['中国', '江苏省', '苏州市', '姑苏区', '电信'];
  expect(readPrimary({ data: { ip: '1.2.3.4', location } })).toEqual(place('1.2.3.4', '苏州市', '姑苏区'));
  // With no province given, the country takes its place.
  expect(readPrimary({ data: { location: ['新加坡', '', '', '', ''] } })?.prov).toBe('新加坡');
  expect(readPrimary({ data: { ip: '1.2.3.4', location: ['中国'] } })).toMatchObject({
    prov: '中国',
    city: '',
  });
  expect(readPrimary({ data: { ip: '1.2.3.4', location: [] } })).toBeNull();
  expect(readPrimary({ ret: 'ok' })).toBeNull();
  // Number and address part are cut off, which leaves the provider's name.
  const org = 'AS4134  Chinanet Backbone, No.31';
  expect(readFallback({ ip: '1.2.3.4', region: 'Jiangsu', city: 'Suzhou', org })).toMatchObject({
    prov: 'Jiangsu',
    isp: 'Chinanet Backbone',
  });
  expect(readFallback({ org })).toBeNull();
});
