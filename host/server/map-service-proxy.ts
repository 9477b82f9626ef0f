/** Forwards the map views' requests to the map service and adds the user's key, which the page never sees. */
import type { IncomingMessage } from 'node:http';
import { upstreamOrigin, upstreamSetting } from '../upstreams.ts';
import type { Exchange } from './exchange.ts';
import { reachOf } from './reach.ts';
import { SCRIPT, send } from './replies.ts';
import { openUpstream, relay } from './upstream.ts';

const AMAP_ALLOWED = [
  '/v3/traffic/status/rectangle',
  '/v3/config/district',
  '/v3/geocode/regeo',
  '/v3/geocode/geo',
];
const IDLE_MS = 30_000;

/** A failure in the map service's own form, wrapped in the page's callback when that is a plain name. */
function jsonpError(query: string, info: string): string {
  const callback = new URLSearchParams(query).getAll('callback').at(-1) ?? '';
  const json = JSON.stringify({ status: '0', info });
  return /^[A-Za-z_$][\w$.]*$/.test(callback) ? `${callback}(${json});` : json;
}

export async function amapProxy({ reply, path, query, options }: Exchange): Promise<void> {
  const api = path.slice('/.amap'.length);
  if (!AMAP_ALLOWED.includes(api)) {
    send(reply, 404, 'amap path not allowed');
    return;
  }
  const key = options.getAmapKey();
  if (!key) {
    send(reply, 200, jsonpError(query, 'AMAP_SERVICE_NOT_CONFIGURED'), SCRIPT);
    return;
  }
  // The message alone: the address holds the key.
  const failed = (message: string, unanswered: boolean) => {
    options.log('amap', message);
    if (unanswered) send(reply, 502, jsonpError(query, 'AMAP_UPSTREAM_UNAVAILABLE'), SCRIPT);
  };
  const parameters = query.length > 1 ? `${query}&` : '?';
  try {
    const config = options.getConfig();
    const url = `${upstreamOrigin(config, 'amapUpstream')}${api}${parameters}key=${encodeURIComponent(key)}`;
    const upstream = await reachOf(upstreamSetting(config, 'amapUpstream')).open(() =>
      openUpstream(url, { headers: { 'User-Agent': 'quilvane-desktop-proxy/1.0' }, idleMs: IDLE_MS }),
    );
    const type = (answer: IncomingMessage) => answer.headers['content-type'] ?? SCRIPT;
    relay(upstream, reply, (answer) => ({ 'Content-Type': type(answer) }), failed);
    upstream.end();
  } catch (error) {
    failed((error as Error).message, true);
  }
}
