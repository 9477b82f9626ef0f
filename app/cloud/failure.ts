/** Why the data service or the model did not answer as hoped, in words for the status lines. */

export interface CloudError {
  message: string;
  code?: string;
}

/** The `error` member is what callers read; the text alone serves everybody else. */
export class CloudFailure extends Error {
  readonly error: CloudError;
  constructor(error: CloudError) {
    super(error.message);
    this.error = error;
  }
}

/** What the local server says when the configured service does not answer, and what it means for the user. */
const UNREACHABLE: [pattern: RegExp, message: string][] = [
  [
    /self.signed certificate|unable to (verify|get)/,
    '数据服务的证书不受信任，请在配置文件的 cloudCertificate 中填写其证书文件',
  ],
  [/altnames/, '数据服务的证书与 cloudUpstream 中的地址不符'],
  [/certificate has expired|certificate is not yet valid/, '数据服务的证书不在有效期内'],
  [/must be an https address/, '配置文件中的 cloudUpstream 必须以 https 开头'],
  [/ENOENT/, '配置文件中 cloudCertificate 所指的证书文件不存在'],
  [
    /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH/,
    '无法连接数据服务，请检查网络与 cloudUpstream',
  ],
  [/timeout|ETIMEDOUT|ECONNRESET|socket hang up/, '数据服务没有应答'],
];

const fieldOf = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined;

/**
 * The failure that a reply tells, whoever wrote it: the service, a model, or the local server on the way. `asked` names
 * the one that was asked, for replies without a word of their own.
 */
export function failureIn(status: number, body: string, asked = '数据服务'): CloudError {
  const unnamed = `${asked}返回错误 ${status}`;
  let told: unknown;
  try {
    told = JSON.parse(body);
  } catch {
    const known = UNREACHABLE.find(([pattern]) => pattern.test(body));
    // Web servers answer with pages of their own.
    const words = body.trim().startsWith('<') ? '' : body.trim().slice(0, 200);
    return { message: known?.[1] ?? (words || unnamed) };
  }
  const inner = fieldOf(told, 'error') ?? told;
  const message = fieldOf(inner, 'message') ?? fieldOf(told, 'error_description') ?? inner;
  const code = fieldOf(inner, 'code');
  return {
    message: typeof message === 'string' && message ? message : unnamed,
    ...(typeof code === 'string' && { code }),
  };
}

/** What went wrong with a request that brought no reply, or one that makes no sense. */
export function failureOf(error: unknown): CloudError {
  if (error instanceof CloudFailure) return error.error;
  if (error instanceof TypeError) return { message: '无法连接数据服务' };
  if (error instanceof SyntaxError) return { message: '数据服务的应答无法识别' };
  return { message: error instanceof Error ? error.message : String(error) };
}
