// Runs every *.bench.ts, or those whose paths contain one of the given words: `npm run bench -- engine`. Each
// prints a table of its own, as ratios within one run.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { bundleForNode, root } from './build.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
const words = process.argv.slice(2);
const benches = ['app', 'host', 'services', 'tests']
  .flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' }).map((file) => join(folder, file)),
  )
  .filter(
    (file) => file.endsWith('.bench.ts') && (!words.length || words.some((word) => file.includes(word))),
  )
  .sort();

for (const file of benches) {
  console.log(`\n${relative('', file)}`);
  const bundled = await bundleForNode(file, join(root, '.cache', 'bench', `${basename(file, '.ts')}.js`));
  const { status } = spawnSync(process.execPath, [bundled], { cwd: root, stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
if (!benches.length) console.log('No benchmark found.');
