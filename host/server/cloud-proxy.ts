/** Forwards the page's cloud requests, streaming in both directions. */
import { readFileSync } from 'node:fs';
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http';
import { resolve } from 'node:path';
import type { CloudService } from '../../services/cloud/service.ts';
import { upstreamOrigin, upstreamSetting } from '../upstreams.ts';
import type { Exchange } from './exchange.ts';
import { JSON_TYPE, send } from './replies.ts';
import { openUpstream, relay } from './upstream.ts';

const CLOUD_PREFIXES = ['/.cloud/llm/', '/.cloud/database/', '/.cloud/auth/'];
const REQ_HEADERS = [
  'Accept',
  'Content-Type',
  'Authorization',
  'X-Ni-Webapp-Access-Key',
  'X-Conversation-ID',
  'X-Request-Id',
  'Prefer',
  'Range',
  'X-Retry-Count',
];
/** By the date, machines learn how far their clocks are off. */
const RESP_HEADERS = ['Content-Type', 'X-Request-Id', 'X-Trace-Id', 'Content-Range', 'Date'];
const IDLE_MS = 300_000;

function pick(from: IncomingMessage, names: string[]): OutgoingHttpHeaders {
  return Object.fromEntries(
    names.flatMap((name) => {
      const value = from.headers[name.toLowerCase()];
      return value ? [[name, value]] : [];
    }),
  );
}

/** The path without its dot segments, or null when it leads out of what the page may reach. */
function allowedCloudPath(path: string): string | null {
  const tidy = (p: string) => new URL(`http://cloud${p}`).pathname;
  try {
    const resolved = tidy(path);
    // An upstream that takes "%2F" for a separator must not see another path than the one tested here.
    // A decoded "?" or "#" is part of the path there, and would end it here.
    const decoded = tidy(decodeURIComponent(resolved).replace(/[?#]/g, encodeURIComponent));
    const within = (prefix: string) => resolved.startsWith(prefix) && decoded.startsWith(prefix);
    return CLOUD_PREFIXES.some(within) ? resolved : null;
  } catch {
    return null;
  }
}

function hasBody(request: IncomingMessage): boolean {
  return 'transfer-encoding' in request.headers || Number(request.headers['content-length']) > 0;
}

/** The configured data service answers, or else this program's own. */
export function cloudHandler(exchange: Exchange, own: CloudService): void | Promise<void> {
  const path = allowedCloudPath(exchange.path);
  if (!path) return send(exchange.reply, 404, 'cloud namespace not allowed');
  const allowed = { ...exchange, path };
  const { getConfig, withheld } = exchange.options;
  if (upstreamSetting(getConfig(), 'cloudUpstream')) return cloudProxy(allowed);
  const message = withheld();
  return message
    ? send(exchange.reply, 503, JSON.stringify({ code: 'withheld', message }), JSON_TYPE)
    : own.answer(allowed);
}

function cloudProxy({ request, reply, path, query, options }: Exchange): void {
  const config = options.getConfig();
  const failed = (message: string, unanswered: boolean) => {
    options.log('cloud', message);
    if (unanswered) send(reply, 502, `cloud proxy upstream error: ${message}`);
  };
  let origin: string;
  let ca: Buffer | undefined;
  try {
    origin = upstreamOrigin(config, 'cloudUpstream');
    if (config.cloudCertificate) ca = readFileSync(resolve(options.userDataDir, config.cloudCertificate));
  } catch (error) {
    failed((error as Error).message, true);
    return;
  }
  const body = hasBody(request);
  const upstream = openUpstream(origin + path + query, {
    method: request.method,
    headers: {
      'Accept-Encoding': 'identity',
      ...pick(request, REQ_HEADERS),
      // Said outright, because by itself a DELETE is sent without any length.
      ...(body && { 'Transfer-Encoding': 'chunked' }),
    },
    idleMs: IDLE_MS,
    ca,
  });
  relay(upstream, reply, (answer) => pick(answer, RESP_HEADERS), failed);
  if (body) request.pipe(upstream);
  else upstream.end();
}
