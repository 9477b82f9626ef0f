// Runs a package's command in this repository.
import { spawn } from 'node:child_process';
import { root } from './build.mjs';
import { tool } from './setup.mjs';

/**
 * Gives whether it succeeded. With `quiet` it shows what it printed only when it failed; `node` and `env` are this
 * program's own unless given.
 */
export function run([name, command], args, { quiet = false, node = process.execPath, env = {} } = {}) {
  return new Promise((done) => {
    const child = spawn(node, [tool(name, command), ...args], {
      cwd: root,
      env: { ...process.env, ...env },
      stdio: ['ignore', quiet ? 'pipe' : 'inherit', quiet ? 'pipe' : 'inherit'],
    });
    const output = [];
    for (const stream of [child.stdout, child.stderr]) stream?.on('data', (piece) => output.push(piece));
    child.on('close', (status) => {
      if (status !== 0) process.stdout.write(Buffer.concat(output));
      done(status === 0);
    });
  });
}

/** Type check and lint, side by side; names what failed. */
export async function check() {
  const [types, lint] = await Promise.all([
    run(['typescript', 'tsc'], ['--noEmit'], { quiet: true }),
    run(['@biomejs/biome', 'biome'], ['check', '.', '--diagnostic-level=error'], { quiet: true }),
  ]);
  return [!types && 'type check', !lint && 'lint'].filter(Boolean);
}
