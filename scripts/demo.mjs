// Starts the program with a made-up map, so that it can be shown without a network: `npm run demo`. It has a user
// folder of its own. With PORT set it is served there without a window.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, bundleForNode, root } from './build.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
const out = await build();
process.env.QUILVANE_HOME ||= join(root, '.cache', 'demo');
await import(pathToFileURL(await bundleForNode('services/demo.ts', join(out, 'demo.js'))).href);
await import(pathToFileURL(join(out, process.env.PORT ? 'serve.js' : 'main.js')).href);
