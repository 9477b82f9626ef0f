/** The user's settings: `config.json` in the per-user folder, read anew at every use. */
import { readFileSync } from 'node:fs';

/** Shown in the status and about boxes. */
export const VERSION = '3.30.17';

export interface DesktopConfig {
  _说明: string;
  /** The map service's Web-service key; the server adds it to every request, the page never sees it. */
  amapKey: string;
  /** Nothing depends on it: tiles of this machine always come first. */
  offlineTilesFirst: boolean;
  /** Exactly false: tiles are never fetched online. */
  onlineTileFallback: boolean;
  /** Addresses that take the place of the built-in ones (`upstreams.ts`). */
  cloudUpstream?: string;
  /** File with the data service's certificate, where no public authority vouches for it. */
  cloudCertificate?: string;
  /** Opens the data service to the page. */
  publishableKey?: string;
  /** For the administration of accounts: see `PageSettings`. */
  factoryPassword?: string;
  initialPasswords?: string[];
  placeServices?: string[];
  /** Where the data service finds a language model, and the key for it, which the page never sees. */
  modelUpstream?: string;
  modelKey?: string;
  /** Ids of the models that the page offers while the service's own list can't be had. */
  modelFallback?: string[];
  /** For `npm run cloud`: its port, its certificate with the private key, and whether it serves the page too. */
  servicePort?: number;
  serviceCertificate?: string;
  servicePrivateKey?: string;
  servicePage?: boolean;
  /** Address of the hosted online edition. */
  hostedEdition?: string;
  /** Offered at the login gate: the download page of the program, and accounts with the picture files of their codes. */
  clientDownload?: string;
  adminContact?: string;
  adminContactCode?: string;
  newsChannel?: string;
  newsChannelCode?: string;
  amapUpstream?: string;
  vectorTileUpstream?: string;
  satelliteTileUpstream?: string;
  trafficTileUpstream?: string;
  /** Path of the browser that shows the window. */
  browser?: string;
}

export const DEFAULT_CONFIG: DesktopConfig = {
  _说明:
    '在高德开放平台（lbs.amap.com）申请「Web服务」类型的 Key，填入 amapKey 后保存即可，无需重启。留空时实时路况、区县列表和路口自动取名不可用，其余功能均正常。地图瓦片缓存与预置瓦片包均在 tiles/ 文件夹中。',
  amapKey: '',
  offlineTilesFirst: true,
  onlineTileFallback: true,
};

/** Windows editors put a byte-order mark before the text, or save in UTF-16 or in the code page of Chinese Windows. */
export function readText(path: string): string {
  const bytes = readFileSync(path);
  const mark = bytes.toString('latin1', 0, 2);
  const read = (encoding: string, fatal = false) => new TextDecoder(encoding, { fatal }).decode(bytes);
  if (mark === '\xff\xfe') return read('utf-16le');
  if (mark === '\xfe\xff') return read('utf-16be');
  try {
    return read('utf-8', true);
  } catch {
    return read('gb18030');
  }
}

/** The object that the text holds; null when it holds none. */
export function objectIn(text: string): object | null {
  try {
    const parsed: unknown = JSON.parse(text);
    return typeof parsed === 'object' && parsed !== null && !Array.isArray(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

function fileObject(path: string): object | null {
  try {
    return objectIn(readText(path));
  } catch {
    return null;
  }
}

/**
 * The file's keys over the defaults; the defaults alone when it is missing, broken or no object. The
 * environment variable QUILVANE_CONFIG, in the same form, goes over both for one run of the program.
 */
export function readConfig(path: string): DesktopConfig {
  return {
    ...DEFAULT_CONFIG,
    ...fileObject(path),
    ...objectIn(process.env.QUILVANE_CONFIG ?? ''),
  };
}

/** The settings without those that stay with this program. */
export function withoutSecrets(config: Partial<DesktopConfig>): Record<string, unknown> {
  const { amapKey: _map, modelKey: _model, ...rest } = config;
  return rest;
}

export function amapKeyOf(config: DesktopConfig): string {
  return typeof config.amapKey === 'string' ? config.amapKey.trim() : '';
}
