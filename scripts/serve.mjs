// Serves the page without a window: `npm run serve`. PORT and QUILVANE_HOME choose the port and the user folder.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
await import(pathToFileURL(join(await build(), 'serve.js')).href);
