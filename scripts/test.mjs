// Checks everything: types, lint, unit tests, and whole flows in a real browser. `npm test -- words` runs only the
// test files whose paths contain one of the words. Closes with one line that counts the tests.
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { join } from 'node:path';
import { root } from './build.mjs';
import { fail } from './fail.mjs';
import { fetchNode } from './node-releases.mjs';
import { check, run } from './run.mjs';
import { ensurePackages, ensureSystem, offerHeadlessShell } from './setup.mjs';

ensurePackages();
const missing = await ensureSystem('browser', 'fonts', 'display');
if (missing.length) fail(`The tests need ${missing.join(', ')}. Please install what is missing.`);
offerHeadlessShell();

const words = process.argv.slice(2);
const BROWSER = ['--config', 'tests/vitest.config.ts'];
const total = { passed: 0, failed: 0, skipped: 0 };

async function test(name, args, how) {
  const report = join(root, '.cache', `${name}-tests.json`);
  rmSync(report, { force: true });
  const succeeded = await run(
    ['vitest'],
    [
      'run',
      '--passWithNoTests',
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${report}`,
      ...args,
    ],
    how,
  );
  if (existsSync(report)) {
    const { numPassedTests, numFailedTests, numPendingTests, testResults } = JSON.parse(
      readFileSync(report, 'utf8'),
    );
    total.passed += numPassedTests;
    // A file that could not even be loaded has no tests to count.
    const unloaded = testResults.filter((f) => f.status === 'failed' && !f.assertionResults.length);
    total.failed += numFailedTests + unloaded.length;
    total.skipped += numPendingTests;
    for (const { status, fullName, failureMessages } of testResults.flatMap((f) => f.assertionResults))
      if (status === 'passed' && failureMessages.length)
        console.log(`Passed only at its second try: ${fullName}\n${failureMessages[0]}`);
  }
  return succeeded ? [] : [`${name} tests`];
}

/** The data service runs on one of two database libraries, as its Node has it: what tests it runs with the other too. */
async function testOtherDatabase() {
  const files = { 'services/cloud/service.test.ts': [], 'tests/data-service.test.ts': BROWSER };
  const asked = Object.entries(files).filter(
    ([file]) => !words.length || words.some((w) => file.includes(w)),
  );
  if (!asked.length) return [];
  const how = isBuiltin('node:sqlite')
    ? { env: { NODE_OPTIONS: '--no-experimental-sqlite' } }
    : { node: fetchNode() };
  const failed = [];
  for (const [file, args] of asked) failed.push(...(await test('other database', [...args, file], how)));
  return failed;
}

const failed = [
  ...(await Promise.all([check(), test('unit', words)])).flat(),
  ...(await test('browser', [...BROWSER, ...words])),
  ...(await testOtherDatabase()),
];
if (failed.length) console.log(`Failed: ${failed.join(', ')}`);
const { passed, skipped } = total;
console.log(`${passed} passed, ${total.failed} failed${skipped ? `, ${skipped} skipped` : ''}`);
process.exitCode = failed.length ? 1 : 0;
