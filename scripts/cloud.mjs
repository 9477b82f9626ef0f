// Runs the data service for all desktops of a unit: `npm run cloud`. QUILVANE_HOME chooses its folder.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
await import(pathToFileURL(join(await build(), 'cloud.js')).href);
