/** What the host's menu shows about the running program. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { withoutSecrets } from '../config.ts';
import { upstreamSetting } from '../upstreams.ts';
import type { Exchange } from './exchange.ts';
import { JSON_TYPE, send } from './replies.ts';

export interface HostStatus {
  desktop: true;
  version: string;
  cloudUpstream: string;
  amapConfigured: boolean;
  cachedTiles: number;
  config: Record<string, unknown>;
}

/** A folder that can't be read counts as empty. */
async function countFiles(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  let count = 0;
  for (const entry of entries) count += entry.isDirectory() ? await countFiles(join(folder, entry.name)) : 1;
  return count;
}

export async function statusHandler({ reply, options }: Exchange): Promise<void> {
  const config = options.getConfig();
  const status: HostStatus = {
    desktop: true,
    version: options.version,
    cloudUpstream: upstreamSetting(config, 'cloudUpstream'),
    amapConfigured: options.getAmapKey() !== '',
    cachedTiles: await countFiles(join(options.userDataDir, 'tiles')),
    config: withoutSecrets(config),
  };
  send(reply, 200, JSON.stringify(status), JSON_TYPE);
}
