// Type check and lint: `npm run check`.
import { check } from './run.mjs';
import { ensurePackages, fail } from './setup.mjs';

ensurePackages();
const failed = await check();
if (failed.length) fail(`Failed: ${failed.join(', ')}`);
console.log('Types and lint are fine.');
