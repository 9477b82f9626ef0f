/**
 * Servers that are within reach together or not at all, like the numbered hosts of one map layer. Without a name
 * server, or behind a firewall that swallows everything, each attempt lasts for seconds, and the browser has six
 * connections for all that the page asks. So one request goes ahead, and the others wait for what it finds.
 */
import type { ClientRequest } from 'node:http';

/** Time for a second name server, where the first one is silent. */
const PATIENCE_MS = 6000;
const REST_MS = 10_000;

/** Settles when a connection comes about; else the request is over. */
function connects(request: ClientRequest): Promise<void> {
  return new Promise((done, failed) => {
    const timer = setTimeout(() => request.destroy(new Error('out of reach')), PATIENCE_MS);
    const arrived = () => {
      clearTimeout(timer);
      done();
    };
    request.once('error', (error) => {
      clearTimeout(timer);
      failed(error);
    });
    request.once('socket', (socket) => {
      if (socket.connecting) socket.once('connect', arrived);
      else arrived();
    });
  });
}

class Reach {
  /** The request that went ahead. */
  private first: Promise<void> | null = null;
  private connectedAt = 0;
  private restsUntil = 0;
  private reason: unknown;

  /** Gives the request once it is connected; fails at once where it would only wait in vain. */
  async open(begin: () => ClientRequest): Promise<ClientRequest> {
    await this.first;
    const startedAt = Date.now();
    if (startedAt < this.restsUntil) throw this.reason;
    const request = begin();
    const connected = connects(request);
    this.first ??= connected;
    try {
      await connected;
      this.connectedAt = Date.now();
      return request;
    } catch (error) {
      // One host of several may be down by itself.
      if (this.connectedAt < startedAt) {
        this.first = null;
        this.restsUntil = Date.now() + REST_MS;
        this.reason = error;
      }
      throw error;
    }
  }
}

const reaches = new Map<string, Reach>();

/** By the address as it is configured: another one is tried at once. */
export function reachOf(setting: string): Reach {
  const reach = reaches.get(setting) ?? new Reach();
  reaches.set(setting, reach);
  return reach;
}
