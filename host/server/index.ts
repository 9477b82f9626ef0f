/**
 * The local server: the page's only way to the machine and the network. It listens on the loopback interface
 * and serves the page, the map tiles and the proxies to the map service and the cloud on one origin.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { DesktopConfig } from '../config.ts';
import { cloudProxy } from './cloud-proxy.ts';
import { refusal } from './door.ts';
import { amapProxy } from './map-service-proxy.ts';
import { send } from './replies.ts';
import { staticHandler } from './static-files.ts';
import { statusHandler } from './status.ts';
import { tileHandler } from './tiles.ts';

export interface ServerOptions {
  /** The page and everything that it loads. */
  appDir: string;
  userDataDir: string;
  version?: string;
  /** Asked for every request that needs them, so that an edited configuration counts at once. */
  getAmapKey?: () => string;
  getConfig?: () => Partial<DesktopConfig>;
  log?: (tag: string, message: string) => void;
  /** 0 lets the system choose. */
  port?: number;
}

/** One request with its target taken apart: `query` begins with "?" or is empty. */
export interface Exchange {
  request: IncomingMessage;
  reply: ServerResponse;
  path: string;
  query: string;
  options: Required<ServerOptions>;
}

export interface DesktopServer {
  port: number;
  close(): Promise<void>;
}

function route(exchange: Exchange): void | Promise<void> {
  const { path, reply } = exchange;
  const refused = refusal(exchange);
  if (refused) return send(reply, 403, refused);
  if (!path.startsWith('/')) return send(reply, 400, 'bad request');
  if (path === '/__qv/status') return statusHandler(exchange);
  if (path.startsWith('/.cloud/')) return cloudProxy(exchange);
  if (path.startsWith('/.amap/')) return amapProxy(exchange);
  if (path.startsWith('/tiles')) return tileHandler(exchange);
  return staticHandler(exchange);
}

export async function createDesktopServer(given: ServerOptions): Promise<DesktopServer> {
  const options: Required<ServerOptions> = {
    version: '3.30.0',
    getAmapKey: () => '',
    getConfig: () => ({}),
    log: () => {},
    port: 0,
    ...given,
  };
  const server = createServer(async (request, reply) => {
    const target = request.url ?? '/';
    const mark = target.indexOf('?');
    const path = mark < 0 ? target : target.slice(0, mark);
    const query = mark < 0 ? '' : target.slice(mark);
    try {
      await route({ request, reply, path, query, options });
    } catch (error) {
      options.log('server', error instanceof Error ? error.message : String(error));
      if (reply.headersSent) reply.destroy();
      else send(reply, 500, 'internal error');
    }
  });
  // A long upload to the cloud is as welcome as a long reply.
  server.requestTimeout = 0;
  await new Promise<void>((listening, failed) => {
    server.once('error', failed);
    server.listen(options.port, '127.0.0.1', listening);
  });
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((closed) => {
        server.close(() => closed());
        server.closeAllConnections();
      }),
  };
}
