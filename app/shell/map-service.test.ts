/*
 * Checks the two functions of the map service that work on plain values, so nothing is installed
 * and no request is sent.
 */
import { expect, test } from 'vitest';
import { qvTrafficErrText, unwrapReply } from './map-service.ts';

test('traffic errors are explained by their cause', () => {
  // The second and third cases each fit the key pattern too, so they fail if the table's order
  // changes.
  const cases: [Parameters<typeof qvTrafficErrText>[0], RegExp][] = [
    [{ info: 'INVALID_USER_KEY', code: '10001' }, /服务密钥异常/],
    [{ info: 'DAILY_QUERY_OVER_LIMIT', code: '10003' }, /调用量已达上限/],
    [{ info: 'INVALID_USER_KEY', code: 20003 }, /暂未开放/],
    ['网络错误', /连接超时/],
    [{ info: '接口错误', code: '30001' }, /返回：接口错误（30001），请稍后/],
    [undefined, /返回：未知错误，请稍后/],
  ];
  for (const [error, text] of cases) expect(qvTrafficErrText(error)).toMatch(text);
});

test('a wrapped reply is parsed, never run', () => {
  expect(unwrapReply(' cb({"a":")"}) ; \n', 'cb')).toEqual({ a: ')' });
  // The second body passes the check of its ends; `JSON.parse` then rejects `{}) + alert(1`.
  for (const body of ['other({})', 'cb({}) + alert(1)', 'cb(alert(1))', '<html>', '{"status":"1"}', '']) {
    expect(() => unwrapReply(body, 'cb'), body).toThrow();
  }
});
