/**
 * The local server: the page's only way to the machine and the network. It listens on the loopback interface
 * and serves the page, the map tiles, the data service and the proxies to the world outside on one origin.
 * With a certificate it opens the data service, and the page where that is wanted, to a whole unit.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { CloudService } from '../../services/cloud/service.ts';
import { cloudHandler } from './cloud-proxy.ts';
import { refusal } from './door.ts';
import type { Exchange, ServerOptions } from './exchange.ts';
import { amapProxy } from './map-service-proxy.ts';
import { settingsHandler } from './page-settings.ts';
import { send } from './replies.ts';
import { staticHandler } from './static-files.ts';
import { statusHandler } from './status.ts';
import { tileHandler } from './tiles.ts';

export interface DesktopServer {
  port: number;
  /** The data service as the server itself answers it. */
  cloud: CloudService;
  /** Settles with the first request: somebody shows the page. */
  visited: Promise<void>;
  close(): Promise<void>;
}

function route(exchange: Exchange, cloud: CloudService): void | Promise<void> {
  const { path, reply, options } = exchange;
  const refused = refusal(exchange);
  if (refused) return send(reply, 403, refused);
  if (!path.startsWith('/')) return send(reply, 400, 'bad request');
  if (path.startsWith('/.cloud/')) return cloudHandler(exchange, cloud);
  if (options.tablesOnly) return send(reply, 404, 'not found');
  if (path === '/__qv/settings.js') return settingsHandler(exchange);
  // The status is about this machine, and for those who sit at it.
  if (path === '/__qv/status' && !options.certificate) return statusHandler(exchange);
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
    certificate: null,
    accessKey: '',
    withheld: () => null,
    tablesOnly: false,
    ...given,
  };
  const cloud = new CloudService(join(options.userDataDir, 'cloud.db'));
  let noteVisit = () => {};
  const visited = new Promise<void>((done) => {
    noteVisit = done;
  });
  const listener = async (request: IncomingMessage, reply: ServerResponse) => {
    noteVisit();
    const target = request.url ?? '/';
    const mark = target.indexOf('?');
    const path = mark < 0 ? target : target.slice(0, mark);
    const query = mark < 0 ? '' : target.slice(mark);
    try {
      await route({ request, reply, path, query, options }, cloud);
    } catch (error) {
      options.log('server', error instanceof Error ? error.message : String(error));
      if (reply.headersSent) reply.destroy();
      else send(reply, 500, 'internal error');
    }
  };
  const { certificate } = options;
  const server = certificate ? createSecureServer(certificate, listener) : createServer(listener);
  // A long upload to the cloud is as welcome as a long reply.
  server.requestTimeout = 0;
  await new Promise<void>((listening, failed) => {
    server.once('error', failed);
    server.listen(options.port, certificate ? undefined : '127.0.0.1', listening);
  });
  return {
    port: (server.address() as AddressInfo).port,
    cloud,
    visited,
    close: async () => {
      await new Promise<void>((closed) => {
        server.close(() => closed());
        server.closeAllConnections();
      });
      await cloud.close();
    },
  };
}
