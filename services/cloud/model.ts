/** Passes the model list and the streamed chat on to the language model that the configuration names. */
import type { Exchange } from '../../host/server/exchange.ts';
import { JSON_TYPE, send } from '../../host/server/replies.ts';
import { openUpstream, relay } from '../../host/server/upstream.ts';
import { secureUrl } from '../../host/upstreams.ts';
import { Problem } from './problem.ts';

/**
 * Each request is matched against the route table, given an address and headers from the
 * configuration and handed to openUpstream; relay then carries the answer back into the reply.
 * Refusals are thrown as a Problem before anything goes upstream, whereas a later failure is
 * logged and, if there has been no answer yet, sent as a 502.
 */
const ROUTES: Record<string, string> = { '/models': 'GET', '/chat/completions': 'POST' };
const IDLE_MS = 300_000;
const UNREACHABLE = '大模型服务无法连接，请检查网络与 modelUpstream';

/** The key must not travel in the clear; without one, a model on the unit's own network may. */
function addressOf(setting: string, key: string | undefined): string {
  try {
    return (key ? secureUrl(setting, 'modelUpstream') : new URL(setting)).href;
  } catch {
    const message = `配置文件中的 modelUpstream 不是有效的地址${key ? '（有 modelKey 时须以 https 开头）' : ''}`;
    throw new Problem(500, 'bad_model_address', message);
  }
}

export function askModel({ request, reply, options }: Exchange, route: string): void {
  const config = options.getConfig();
  if (ROUTES[route] !== request.method) throw new Problem(404, 'unknown_route', `没有接口 ${route}`);
  if (!config.modelUpstream) throw new Problem(503, 'no_model', '未配置大模型服务');
  const upstream = openUpstream(addressOf(config.modelUpstream, config.modelKey).replace(/\/$/, '') + route, {
    method: request.method,
    headers: {
      Accept: request.headers.accept ?? '*/*',
      'Accept-Encoding': 'identity',
      ...(request.method === 'POST' && {
        'Content-Type': 'application/json',
        'Transfer-Encoding': 'chunked',
      }),
      ...(config.modelKey && { Authorization: `Bearer ${config.modelKey}` }),
    },
    idleMs: IDLE_MS,
  });
  relay(
    upstream,
    reply,
    (answer) => ({ 'Content-Type': answer.headers['content-type'] ?? JSON_TYPE }),
    (message, unanswered) => {
      options.log('llm', message);
      if (!unanswered) return;
      const problem = { code: 'model_unreachable', message: UNREACHABLE, detail: message };
      send(reply, 502, JSON.stringify(problem), JSON_TYPE);
    },
  );
  // The body is piped through without being collected, so its length is not known beforehand and
  // the headers announce chunks.
  if (request.method === 'POST') request.pipe(upstream);
  else upstream.end();
}
