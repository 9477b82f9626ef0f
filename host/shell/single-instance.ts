/** One running program for each user folder: the first listens on a local socket, later ones knock and leave. */
import { createHash } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

function address(userDir: string): string {
  const name = `quilvane-${createHash('sha256').update(userDir).digest('hex').slice(0, 16)}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  const file = join(userDir, 'running.sock');
  // Longer paths are refused by the system.
  return Buffer.byteLength(file) < 100 ? file : join(tmpdir(), `${name}.sock`);
}

/** Whether somebody answers. */
function knock(path: string): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect(path);
    socket.once('connect', () => {
      socket.end();
      done(true);
    });
    socket.once('error', () => done(false));
  });
}

export async function claimSingleInstance(userDir: string, onSecondLaunch: () => void): Promise<boolean> {
  const path = address(userDir);
  // Asked first, because not every system refuses a second listener.
  if (await knock(path)) return false;
  // What a killed program has left behind.
  if (process.platform !== 'win32') {
    mkdirSync(userDir, { recursive: true });
    rmSync(path, { force: true });
  }
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.resume();
    onSecondLaunch();
  });
  return new Promise((done) => {
    // On a folder that can't hold a socket the program runs all the same.
    server.once('error', ({ code }: NodeJS.ErrnoException) => done(code !== 'EADDRINUSE'));
    server.listen(path, () => {
      server.unref();
      done(true);
    });
  });
}
