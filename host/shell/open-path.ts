/** Opens a file or folder with the program that the system has for it. */
import { spawn } from 'node:child_process';

export function openPath(path: string): Promise<void> {
  const opener = { win32: 'explorer.exe', darwin: 'open' }[process.platform as string] ?? 'xdg-open';
  return new Promise((done, failed) => {
    const child = spawn(opener, [path], { stdio: 'ignore', detached: true });
    child.once('error', failed);
    child.once('spawn', () => {
      child.unref();
      done();
    });
  });
}
