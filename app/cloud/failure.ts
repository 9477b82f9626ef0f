/** Why the data service or the model did not answer as hoped, in words for the status lines. */
import { isChinese, UNEXPECTED } from '../core/kit/reasons.ts';

export interface CloudError {
  /** For the user: what is wrong, and what to do. */
  message: string;
  code?: string;
  /** What was said originally, by whoever said it: for a tooltip and the log. */
  detail?: string;
}

/** The `error` member is what callers read; the text alone serves everybody else. */
export class CloudFailure extends Error {
  readonly error: CloudError;
  /** The whole reply of a service that refused a request. */
  readonly reply: string;
  constructor(error: CloudError, reply = '') {
    super(error.message);
    this.error = error;
    this.reply = reply;
  }
}

/** What the local server says when the configured service does not answer, and what it means for the user. */
const UNREACHABLE: [pattern: RegExp, message: string][] = [
  [
    /self.signed certificate|unable to (verify|get)/,
    '数据服务的证书不受信任，请在配置文件的 cloudCertificate 中填写其证书文件',
  ],
  [/altnames/, '数据服务的证书与 cloudUpstream 中的地址不符，请核对该地址'],
  [/certificate has expired|certificate is not yet valid/, '数据服务的证书不在有效期内，请联系管理员更换'],
  [/must be an https address/, '配置文件中的 cloudUpstream 必须以 https 开头'],
  [/Invalid URL/, '配置文件中的 cloudUpstream 不是有效的地址，请核对'],
  [/ENOENT/, '配置文件中 cloudCertificate 所指的证书文件不存在，请核对路径'],
  [/timeout|ETIMEDOUT|ECONNRESET|socket hang up/, '数据服务没有应答，请检查网络后重试'],
  [/^cloud proxy upstream error/, '无法连接数据服务，请检查网络与 cloudUpstream'],
];

const UNCONNECTED = '无法连接数据服务，请检查网络后重试';

/** By the reply's status. Keys are named as the configuration has them. */
function refusalOf(status: number, asked: string): string {
  const isModel = asked !== SERVICE;
  if (status === 401 || status === 403)
    return `${asked}拒绝了访问，请核对配置文件中的 ${isModel ? 'modelKey' : 'publishableKey'}`;
  if (status === 404)
    return isModel
      ? `${asked}没有所需的接口或模型，请核对 modelUpstream`
      : `${asked}缺少所需的数据表，请联系管理员`;
  if (status === 413) return `${asked}不接受这么大的数据，请联系管理员`;
  if (status === 429) return `${asked}请求过多或额度已用完，请稍后重试`;
  if (status >= 400 && status < 500) return `${asked}不接受这次请求（错误 ${status}），请联系管理员`;
  return `${asked}返回错误${status < 400 ? '' : ` ${status}`}，请稍后重试`;
}

const SERVICE = '数据服务';

const fieldOf = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined;

/**
 * The failure that a reply tells, whoever wrote it: the service, a model, or the local server on the way. `asked` names
 * the one that was asked.
 */
export function failureIn(status: number, body: string, asked = SERVICE): CloudError {
  let told: unknown;
  try {
    told = JSON.parse(body);
  } catch {
    const known = UNREACHABLE.find(([pattern]) => pattern.test(body));
    return { message: known?.[1] ?? refusalOf(status, asked), detail: body.trim().slice(0, 500) };
  }
  const inner = fieldOf(told, 'error') ?? told;
  const words = fieldOf(inner, 'message') ?? fieldOf(told, 'error_description') ?? inner;
  const text = typeof words === 'string' ? words : '';
  const code = fieldOf(inner, 'code');
  const detail = fieldOf(inner, 'detail') ?? text;
  return {
    message: isChinese(text) ? text : refusalOf(status, asked),
    ...(typeof code === 'string' && { code }),
    ...(typeof detail === 'string' && detail !== text
      ? { detail }
      : !isChinese(text) && { detail: text || body }),
  };
}

/** What went wrong with a request that brought no reply, or one that makes no sense. */
export function failureOf(error: unknown): CloudError {
  if (error instanceof CloudFailure) return error.error;
  const detail = String(error);
  if (error instanceof TypeError) return { message: UNCONNECTED, detail };
  if (error instanceof SyntaxError) return { message: '数据服务的应答无法识别，请联系管理员', detail };
  return isChinese(detail)
    ? { message: error instanceof Error ? error.message : detail }
    : { message: UNEXPECTED, detail };
}

/** For status lines: how an exchange has failed. What is no failure of the service's is the program's own. */
export function statusOf(error: unknown): { lastErr: string; lastCode: string; lastDetail: string } {
  const told: CloudError =
    error instanceof CloudFailure ? error.error : { message: UNEXPECTED, detail: String(error) };
  const { message, code = '', detail = '' } = told;
  if (detail) console.warn(message, detail);
  return { lastErr: message, lastCode: code, lastDetail: detail };
}
