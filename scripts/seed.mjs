// Writes the seed archive from its source in scripts/seed: `npm run seed`.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { bundleForNode, root } from './build.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
process.chdir(root);
// Local times stand in the records.
process.env.TZ = 'Asia/Shanghai';
await import(
  pathToFileURL(await bundleForNode('scripts/seed/build.ts', join(root, '.cache', 'seed', 'build.js'))).href
);
