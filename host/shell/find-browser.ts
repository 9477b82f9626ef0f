/** Finds the browser that shows the window: the configured one, else Edge, Chrome or Chromium. */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';

/** The first version that shows the page. */
const OLDEST = 105;

function candidates(): string[] {
  const { env, platform } = process;
  if (platform === 'win32') {
    const roots = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter(
      (r) => r !== undefined,
    );
    return [
      ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
      ['Google', 'Chrome', 'Application', 'chrome.exe'],
      ['Chromium', 'Application', 'chrome.exe'],
    ].flatMap((program) => roots.map((root) => join(root, ...program)));
  }
  if (platform === 'darwin')
    return ['Microsoft Edge', 'Google Chrome', 'Chromium'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    );
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  return [
    'microsoft-edge',
    'microsoft-edge-stable',
    'google-chrome',
    'google-chrome-stable',
    'chromium',
    'chromium-browser',
  ].flatMap((name) => folders.map((folder) => join(folder, name)));
}

/** On Windows a folder beside the program bears its version. Without one it counts as new enough. */
function versionOf(path: string): number {
  try {
    const versions = readdirSync(dirname(path)).filter((name) => /^\d+(\.\d+){3}$/.test(name));
    return versions.length ? Math.max(...versions.map(Number.parseFloat)) : Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

/** The version that has used the profile last; 0 for a new one. */
function versionIn(profile: string): number {
  try {
    return Number.parseInt(readFileSync(join(profile, 'Last Version'), 'utf8'), 10) || 0;
  } catch {
    return 0;
  }
}

/**
 * The path of a browser, or null when there is none. A configured one that is missing is not replaced. Of several, the
 * first counts that shows the page and can read what a newer one may have left in the profile; else the newest.
 */
export function findBrowser(configured?: string, profile?: string): string | null {
  if (configured) return existsSync(configured) ? configured : null;
  const needed = Math.max(OLDEST, profile ? versionIn(profile) : 0);
  const found = candidates()
    .filter((path) => existsSync(path))
    .map((path) => ({ path, version: versionOf(path) }));
  const fitting = found.find(({ version }) => version >= needed);
  return (fitting ?? found.sort((a, b) => b.version - a.version)[0])?.path ?? null;
}
