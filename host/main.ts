/** The program that users start: the local server and its window. */
import { readConfig } from './config.ts';
import { runDesktop } from './desktop.ts';
import { BrowserShell } from './shell/browser-shell.ts';
import { CONFIG_PATH, USER_DIR } from './user-folder.ts';

const shell = new BrowserShell(USER_DIR, CONFIG_PATH, () => readConfig(CONFIG_PATH).browser);
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => shell.quit());

await runDesktop(shell);
process.exit();
