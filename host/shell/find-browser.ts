/** Finds the browser that shows the window: the configured one, else Edge, Chrome or Chromium. */
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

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

/** The path of a browser, or null when there is none. A configured one that is missing is not replaced. */
export function findBrowser(configured?: string): string | null {
  return (configured ? [configured] : candidates()).find((path) => existsSync(path)) ?? null;
}
