/**
 * Requests to the map service. They go through the local server, which adds the service key; the page never
 * holds one.
 */
import { html, join, type Markup } from '../core/kit/markup.ts';
import { define, qv, tolerate } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import { fromOutside } from './outside.ts';

type Parameter = string | number | null | undefined;

export interface TrafficError {
  info?: string;
  code?: string | number;
}

/** Read from top to bottom. A used-up daily quota carries the code of a bad key, so quotas come first. */
const TRAFFIC_ERRORS: [pattern: RegExp, explanation: string][] = [
  [
    /UNKNOWN_ERROR|20003/,
    '该城市暂未开放高德实时路况数据（高德返回 UNKNOWN_ERROR / 20003）。这是高德服务侧的城市覆盖缺口，不是网络或密钥故障，重试也不会有数据。请改用手动填写路段速度，或把城市切换到已覆盖地区（如上海市、北京市）后再读取；地图与已保存档案不受影响。',
  ],
  [
    /OVER_QUOTA|DAILY_QUERY_OVER_LIMIT|ABOVE_QUOTA|10005|10019|10020|CUQPS/,
    '实时路况接口调用量已达上限，请稍后再试；也可先用手动填写的路段速度继续设计。',
  ],
  [
    /INVALID_USER_KEY|USERKEY|INVALID_USER_SCODE|10001|10003|SIGNATURE/,
    '实时路况服务密钥异常，请联系管理员检查服务端 Key 配置；手动填写路段速度与已保存档案不受影响。',
  ],
  [
    /NETWORK|网络错误|TIMEOUT|超时/,
    '实时路况服务连接超时，请检查网络后点「重新读取」；地图与已保存档案不受影响。',
  ],
];

export function qvTrafficErrText(error: TrafficError | string | null | undefined): string {
  const { info = '', code = '' } = typeof error === 'string' ? { info: error } : (error ?? {});
  const text = `${info} ${code}`.toUpperCase();
  const known = TRAFFIC_ERRORS.find(([pattern]) => pattern.test(text));
  if (known) return known[1];
  const from = code === '' ? '' : `（${code}）`;
  return `实时路况服务返回：${info || '未知错误'}${from}，请稍后重试，或改用手动填写路段速度。`;
}

/** A text with its line breaks. */
function qvTrafficErrHtml(text: string | null | undefined): Markup {
  return join((text ?? '').split('\n'), html`<br>`);
}

/** The JSON value of a reply of the form `callback(…)`. Parsed, never executed. */
export function unwrapReply(body: string, callback: string): unknown {
  const text = body.trim().replace(/;$/, '').trimEnd();
  if (!text.startsWith(`${callback}(`) || !text.endsWith(')')) throw new Error('unexpected reply');
  return JSON.parse(text.slice(callback.length + 1, -1));
}

const operations = {
  amapApiUrl(path: string, params: Record<string, Parameter>): string {
    const query = Object.entries(params)
      .filter(([, value]) => value !== null && value !== undefined)
      .map(([name, value]) => `${encodeURIComponent(name)}=${encodeURIComponent(value!)}`);
    return `/.amap${path}?${query.join('&')}`;
  },

  /** Calls back once: with the reply's object, or with nothing when there was no usable reply. */
  amapJsonp(url: string, done: (reply?: unknown) => void): void {
    const callback = `qvAmapCb${Date.now()}${Math.floor(Math.random() * 1000)}`;
    const signal = AbortSignal.timeout(35_000);
    const ask = async (): Promise<unknown> => {
      const address = `${url}${url.includes('?') ? '&' : '?'}callback=${callback}`;
      const response = await fetch(address, { signal });
      if (!response.ok) throw new Error(`status ${response.status}`);
      return unwrapReply(await response.text(), callback);
    };
    const answer = (reply?: unknown): void => {
      tolerate('amapJsonp', () => done(reply));
    };
    fromOutside(ask).then(answer, () => answer());
  },

  /** There is one as far as the page can tell: the real key stays with the server. */
  getAmapKey: (): string => 'server',

  /**
   * For whoever wants to check the key or has replaced it. There is nothing to ask for here: the server reads its
   * configuration anew for every request, so the work goes on at once.
   */
  qvAmapKeyOpen(then?: () => void): void {
    if (then) after(0, then);
  },
  promptAmapKey(then?: () => void): true {
    qv.qvAmapKeyOpen(then);
    return true;
  },
};
const table = { ...operations, qvTrafficErrText, qvTrafficErrHtml };
type MapServiceOperations = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends MapServiceOperations {}
}

export function install(): void {
  define(table);
}
