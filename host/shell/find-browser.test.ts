/*
 * Checks the choice of `findBrowser` on Windows, whatever system runs the tests. Before each row a
 * fresh temporary folder becomes the disk: the environment variables for program folders point
 * into it and `process.platform` is replaced. The row then lays out empty files as Edge and Chrome
 * with their version folders, writes a profile, and compares the path that is found.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findBrowser } from './find-browser.ts';

const { platform } = process;
let disk: string;

beforeEach(() => {
  disk = mkdtempSync(join(tmpdir(), 'quilvane 磁盘 '));
  for (const name of ['ProgramFiles(x86)', 'ProgramFiles', 'LOCALAPPDATA'])
    vi.stubEnv(name, join(disk, name));
  // A plain assignment would fail, as the property is read-only. It stays configurable, so
  // `afterEach` can put the real value back.
  Object.defineProperty(process, 'platform', { value: 'win32' });
});
afterEach(() => {
  Object.defineProperty(process, 'platform', { value: platform });
  vi.unstubAllEnvs();
  rmSync(disk, { recursive: true, force: true });
});

const EDGE = ['ProgramFiles(x86)', 'Microsoft', 'Edge', 'Application', 'msedge.exe'];
const CHROME = ['LOCALAPPDATA', 'Google', 'Chrome', 'Application', 'chrome.exe'];

/** A program with the folders that lie beside it. */
function install(program: string[], folders: string[]): string {
  const file = join(disk, ...program);
  // `SetupMetrics` is no version, so the finder has to skip it. It also creates the program's own
  // folder when `folders` is empty.
  for (const folder of ['SetupMetrics', ...folders]) mkdirSync(join(file, '..', folder), { recursive: true });
  writeFileSync(file, '');
  return file;
}

// In the fourth row neither 92 nor 100 reaches 105, so the newer one wins.
test.each<[taken: 'edge' | 'chrome', edge: string[], chrome: string[] | null, profile: string | null]>([
  ['edge', ['126.0.2592.68'], ['131.0.6778.86'], null],
  ['chrome', ['92.0.902.67'], ['126.0.6478.62'], null],
  ['edge', ['92.0.902.67'], null, null],
  ['chrome', ['92.0.902.67'], ['100.0.4896.60'], null],
  // An update leaves the former version there.
  ['edge', ['92.0.902.67', '126.0.2592.68'], ['126.0.6478.62'], null],
  ['edge', [], ['126.0.6478.62'], '130.0.6723.58'],
  // What a newer browser has stored, an older one may not be able to read. Edge and Chrome only share the first number.
  ['chrome', ['109.0.1518.140'], ['126.0.6478.62'], '126.0.6478.62'],
  ['edge', ['126.0.2592.68'], ['126.0.6478.62'], '126.0.6478.62'],
  ['edge', ['109.0.1518.140'], null, '126.0.6478.62'],
  ['chrome', ['109.0.1518.140'], ['125.0.6422.60'], '126.0.6478.62'],
])('Windows takes %s of Edge %j and Chrome %j for a profile of %s', (taken, edge, chrome, last) => {
  const profile = join(disk, 'profile');
  mkdirSync(profile);
  if (last) writeFileSync(join(profile, 'Last Version'), last);
  const installed = { edge: install(EDGE, edge), chrome: chrome && install(CHROME, chrome) };
  expect(findBrowser(undefined, profile)).toBe(installed[taken]);
  // A configured path wins even in the rows where Chrome would be taken.
  expect(findBrowser(installed.edge, profile)).toBe(installed.edge);
});
