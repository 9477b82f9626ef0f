/** Requests to the world outside, and replies that pass through without being held in memory. */
import {
  type ClientRequest,
  request as httpRequest,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http';
import { request as httpsRequest } from 'node:https';

/**
 * Opens a request that fails with "upstream timeout" after `idleMs` without traffic. The caller ends it. With `ca`,
 * only that certificate, or those that it vouches for, are trusted.
 */
export function openUpstream(
  url: string,
  options: { method?: string; headers: OutgoingHttpHeaders; idleMs: number; ca?: Buffer },
): ClientRequest {
  const { method = 'GET', headers, idleMs, ca } = options;
  const upstream = url.startsWith('https:')
    ? httpsRequest(url, { method, headers, ca })
    : httpRequest(url, { method, headers });
  upstream.setTimeout(idleMs, () => upstream.destroy(new Error('upstream timeout')));
  return upstream;
}

/**
 * Answers with what the upstream answers, piece by piece. When the page goes away, the upstream request ends;
 * when the upstream breaks off midway, so does the reply, and the page can't take the part for the whole.
 * `failed` is told of every failure, and answers it while nothing has been sent.
 */
export function relay(
  upstream: ClientRequest,
  reply: ServerResponse,
  headers: (answer: IncomingMessage) => OutgoingHttpHeaders,
  failed: (message: string, unanswered: boolean) => void,
): void {
  let over = false;
  const fail = (error: Error) => {
    if (over) return;
    over = true;
    failed(error.message, !reply.headersSent);
    if (!reply.writableEnded) reply.destroy();
  };
  reply.once('close', () => {
    over = true;
    if (!reply.writableFinished) upstream.destroy();
  });
  upstream.on('error', fail);
  upstream.on('response', (answer) => {
    answer.on('error', fail);
    reply.writeHead(answer.statusCode ?? 200, { 'Cache-Control': 'no-store', ...headers(answer) });
    reply.flushHeaders();
    answer.pipe(reply);
  });
}
