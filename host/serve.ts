/** The local server alone, without a window: for development and for people who prefer their own browser. */
import { askForAdministrator } from '../services/cloud/terminal.ts';
import { readConfig } from './config.ts';
import { ownServiceWithheld, PortTaken, startServer } from './start-server.ts';
import { upstreamSetting } from './upstreams.ts';
import { CONFIG_PATH, ensureUserDirs } from './user-folder.ts';

const asked = process.env.PORT;

try {
  ensureUserDirs();
  const server = await startServer(asked ? Number(asked) : undefined);
  console.log(`Quilvane: http://127.0.0.1:${server.port}/`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => server.close().then(() => process.exit(0)));
  const withheld = ownServiceWithheld();
  if (withheld) console.warn(withheld);
  // Without a window, the first administrator is made here.
  else if (process.stdin.isTTY && !upstreamSetting(readConfig(CONFIG_PATH), 'cloudUpstream'))
    await askForAdministrator(await server.cloud.tables());
} catch (error) {
  console.error((error as Error).message);
  if (error instanceof PortTaken)
    console.error('请关闭占用该端口的程序，或用环境变量 PORT 另选端口。浏览器中的数据只在原来的端口下可见。');
  process.exitCode = 1;
}
