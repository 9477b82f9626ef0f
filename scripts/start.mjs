// Builds what has changed and opens the application window: `npm start`.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';
import { ensurePackages, ensureSystem } from './setup.mjs';

ensurePackages();
// Without a browser the program itself says what to do.
await ensureSystem('browser', 'fonts');
await import(pathToFileURL(join(await build(), 'main.js')).href);
