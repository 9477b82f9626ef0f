/** What the server is told at its start, and what each route is given of a request. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { DesktopConfig } from '../config.ts';

/** Both in PEM form. */
export interface Certificate {
  cert: string;
  key: string;
}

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
  /** Opens the server to the network, under the names that the certificate holds. */
  certificate?: Certificate | null;
  /** What requests for the data service must show; empty: nothing. */
  accessKey?: string;
  /** Why this computer's own data service may not answer now; null when it may. */
  withheld?: () => string | null;
  /** Answers as the data service and nothing else. */
  tablesOnly?: boolean;
}

/** One request with its target taken apart: `query` begins with "?" or is empty. */
export interface Exchange {
  request: IncomingMessage;
  reply: ServerResponse;
  path: string;
  query: string;
  options: Required<ServerOptions>;
}
