/** Starts the local server as this installation runs it: the page beside this file, the user's own folder. */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { amapKeyOf, readConfig, VERSION } from './config.ts';
import { configFault, misspeltService } from './config-fault.ts';
import { logLine } from './console-log.ts';
import { createDesktopServer, type DesktopServer } from './server/index.ts';
import { CONFIG_PATH, rememberedPort, rememberPort, USER_DIR } from './user-folder.ts';

export const APP_DIR = join(dirname(fileURLToPath(import.meta.url)), 'app');

/** The remembered port is in use, so that the user's work could not be seen. */
export class PortTaken extends Error {
  readonly port: number;
  constructor(port: number) {
    super(`端口 ${port} 正被其他程序使用`);
    this.port = port;
  }
}

/** An empty database of its own in place of the unit's would let in whoever comes first. */
export function ownServiceWithheld(): string | null {
  const fault = configFault(CONFIG_PATH);
  const misspelt = misspeltService(CONFIG_PATH);
  const text = misspelt
    ? `配置文件 ${CONFIG_PATH} 中的「${misspelt}」应写作 cloudUpstream`
    : fault?.mayNameService && fault.text;
  return text ? `${text}，暂不连接数据服务；改正后请按 F5 重新加载` : null;
}

const inUse = (error: unknown) => ['EADDRINUSE', 'EACCES'].includes((error as { code?: string }).code ?? '');

/** From a range that no system hands out by itself, and clear of the blocks that Windows reserves above it. */
const anyPort = () => 20_000 + Math.floor(Math.random() * 10_000);

/** Listens on the given port, else on that of earlier starts, else on a new one that is kept from then on. */
export async function startServer(port?: number): Promise<DesktopServer> {
  const listen = (on: number) =>
    createDesktopServer({
      appDir: APP_DIR,
      userDataDir: USER_DIR,
      version: VERSION,
      getAmapKey: () => amapKeyOf(readConfig(CONFIG_PATH)),
      getConfig: () => readConfig(CONFIG_PATH),
      log: (tag, message) => logLine(`[qv-desktop:${tag}] ${message}`),
      withheld: ownServiceWithheld,
      port: on,
    });
  const fixed = port ?? rememberedPort();
  if (fixed !== null)
    return listen(fixed).catch((error) => {
      throw inUse(error) ? new PortTaken(fixed) : error;
    });
  for (let tries = 1; ; tries++) {
    try {
      const server = await listen(anyPort());
      rememberPort(server.port);
      return server;
    } catch (error) {
      if (!inUse(error) || tries === 20) throw error;
    }
  }
}
