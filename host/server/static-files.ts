/** The page's own files. */
import { join, resolve, sep } from 'node:path';
import type { Exchange } from './exchange.ts';
import { safeFile, send } from './replies.ts';

export function staticHandler({ reply, path, options }: Exchange): void | Promise<void> {
  let decoded: string;
  try {
    decoded = decodeURIComponent(path);
  } catch {
    return send(reply, 400, 'bad request');
  }
  const root = resolve(options.appDir);
  const file = join(root, decoded === '/' ? 'index.html' : decoded);
  if (file !== root && !file.startsWith(root + sep)) return send(reply, 403, 'forbidden');
  return safeFile(reply, file);
}
