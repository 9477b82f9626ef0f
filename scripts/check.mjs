// Type check and lint: `npm run check`.
import { fail } from './fail.mjs';
import { check } from './run.mjs';
import { ensurePackages } from './setup.mjs';

ensurePackages();
const failed = await check();
if (failed.length) fail(`Failed: ${failed.join(', ')}`);
console.log('Types and lint are fine.');
