/** Every reply that the server writes itself goes out through here. */
import { readFile } from 'node:fs/promises';
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { extname } from 'node:path';

const TEXT = 'text/plain; charset=utf-8';
export const JSON_TYPE = 'application/json; charset=utf-8';
export const SCRIPT = 'application/javascript; charset=utf-8';

const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.js': SCRIPT,
  '.mjs': SCRIPT,
  '.css': 'text/css; charset=utf-8',
  '.json': JSON_TYPE,
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.svg': 'image/svg+xml',
  '.gif': 'image/gif',
  '.ico': 'image/x-icon',
  '.txt': TEXT,
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.pdf': 'application/pdf',
  '.wasm': 'application/wasm',
};

export function send(
  reply: ServerResponse,
  status: number,
  body: string | Buffer,
  type = TEXT,
  extra: OutgoingHttpHeaders = {},
): void {
  // `extra` is spread last, so a caller can replace the type or `no-store` with a header spelled
  // the same way.
  reply.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store', ...extra });
  reply.end(body);
}

/** Serves a file whole; what can't be read as one is not found. */
export async function safeFile(
  reply: ServerResponse,
  file: string,
  extra: OutgoingHttpHeaders = {},
): Promise<void> {
  let body: Buffer;
  try {
    // The file is read completely before any header goes out, so a failure can still become a 404.
    // A folder fails here too: `/lib` gives "not found" just as a missing file does.
    body = await readFile(file);
  } catch {
    send(reply, 404, 'not found', TEXT, extra);
    return;
  }
  // The extension is compared in lower case, so `A.PNG` is sent as `image/png`; an extension that
  // is not listed goes out as plain bytes.
  send(reply, 200, body, MIME[extname(file).toLowerCase()] ?? 'application/octet-stream', extra);
}
