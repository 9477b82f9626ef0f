/**
 * The addresses outside this machine that the local server talks to. `config.json` may replace each of them
 * under the same name.
 */
import type { DesktopConfig } from './config.ts';

const DEFAULTS = {
  /** The unit's data service; without one the program keeps accounts and shared work itself. */
  cloudUpstream: '',
  amapUpstream: 'https://restapi.amap.com',
  /** `{s}` is the host number, 1 to 4. */
  vectorTileUpstream: 'https://webrd0{s}.is.autonavi.com',
  satelliteTileUpstream: 'https://webst0{s}.is.autonavi.com',
};

type UpstreamName = keyof typeof DEFAULTS;

const LOOPBACK = /^(localhost|127(\.\d+){3}|\[::1\])$/;

/** The configured address as it stands, for display. */
export function upstreamSetting(config: Partial<DesktopConfig>, name: UpstreamName): string {
  return config[name] || DEFAULTS[name];
}

/** An address that nobody on the way can listen to. Throws when the setting names another one. */
export function secureUrl(setting: string, name: keyof DesktopConfig): URL {
  const url = new URL(setting);
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && LOOPBACK.test(url.hostname)))
    throw new Error(`${name} must be an https address`);
  return url;
}

/** The origin to send requests to. Throws when there is none, or one that would carry them in the clear. */
export function upstreamOrigin(config: Partial<DesktopConfig>, name: UpstreamName, hostNumber = 1): string {
  const setting = upstreamSetting(config, name);
  if (!setting) throw new Error(`no ${name} configured`);
  return secureUrl(setting.replace('{s}', String(hostNumber)), name).origin;
}
