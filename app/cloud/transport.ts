/** Requests to the data service. They go to the page's own server, which answers or passes them on. */
import { heedClock } from '../core/kit/service-clock.ts';
import { CloudFailure, failureIn } from './failure.ts';

/** So long may the service be silent, before its answer and between its parts. */
const SILENCE_MS = 15_000;

export interface CloudClientConfig {
  /** Origin under which the service's routes stand: the page's own. */
  endpoint: string;
  publishableKey: string;
  /** Part of every client's configuration; nothing here signs in by way of a relay. */
  oauthRelayBaseUrl: string;
}

interface CloudRequest {
  method?: string;
  headers?: Record<string, string>;
  /** JSON text. */
  body?: string;
  /** Arrives although the page ends; then it may have 64 KB at most. */
  keepalive?: boolean;
}

export type Transport = (path: string, request?: CloudRequest) => Promise<{ text: string; headers: Headers }>;

/** Opens a request and gives the reply, whose status tells success; anything else is a failure. */
export async function openRequest(
  config: CloudClientConfig,
  path: string,
  { method = 'GET', headers, body, keepalive }: CloudRequest,
  signal?: AbortSignal | null,
): Promise<Response> {
  const response = await fetch(`${config.endpoint}/.cloud/${path}`, {
    method,
    headers: {
      ...(config.publishableKey && { Authorization: `Bearer ${config.publishableKey}` }),
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...headers,
    },
    body,
    keepalive,
    signal,
    // Else a request that is repeated would wait behind the first one for as long as that hangs.
    cache: 'no-store',
  });
  if (response.ok) return response;
  const asked = path.startsWith('llm/') ? '大模型服务' : undefined;
  const reply = await response.text();
  throw new CloudFailure(failureIn(response.status, reply, asked), reply);
}

/** For whole replies. */
export function transport(config: CloudClientConfig): Transport {
  return async (path, request = {}) => {
    const control = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const listen = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        control.abort(new CloudFailure({ message: '数据服务没有应答，请检查网络后重试', code: 'timeout' }));
      }, SILENCE_MS);
    };
    listen();
    try {
      const askedAt = Date.now();
      const response = await openRequest(config, path, request, control.signal);
      heedClock(response.headers.get('Date'), askedAt);
      const decoder = new TextDecoder();
      let text = '';
      if (response.body)
        for (const reader = response.body.getReader(); ; ) {
          const { done, value } = await reader.read();
          listen();
          text += decoder.decode(value, { stream: !done });
          if (done) break;
        }
      return { text, headers: response.headers };
    } finally {
      clearTimeout(timer!);
    }
  };
}
