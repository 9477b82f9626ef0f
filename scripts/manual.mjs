// Takes the manual's pictures anew and builds both of its editions: `npm run manual`. Its text is in app/manual/text.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, bundleForNode, root } from './build.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
const app = join(await build({ manual: false }), 'app');
const bundle = await bundleForNode('scripts/manual/shots.ts', join(root, '.cache', 'manual', 'shots.js'));
const { takeShots } = await import(pathToFileURL(bundle).href);
await takeShots(app, join(root, 'app', 'manual', 'shots'));
await build();
