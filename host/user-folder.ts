/** The folder that holds what belongs to this user: configuration, tile cache, port and browser profile. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { DEFAULT_CONFIG } from './config.ts';

function applicationData(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  if (process.platform === 'win32') return APPDATA || join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return XDG_CONFIG_HOME || join(homedir(), '.config');
}

const home = process.env.QUILVANE_HOME;
export const USER_DIR = home ? resolve(home) : join(applicationData(), 'QuilvaneDesktop');
export const CONFIG_PATH = join(USER_DIR, 'config.json');
export const TILES_DIR = join(USER_DIR, 'tiles');

/** Creates what is missing. An existing configuration belongs to the user and stays as it is. */
export function ensureUserDirs(): void {
  mkdirSync(TILES_DIR, { recursive: true });
  if (!existsSync(CONFIG_PATH)) writeFileSync(CONFIG_PATH, JSON.stringify(DEFAULT_CONFIG, null, 2));
}

const PORT_PATH = join(USER_DIR, 'port');

/**
 * The port of earlier starts. The page's storage belongs to its origin, port included: on another port the
 * user's work would be out of sight.
 */
export function rememberedPort(): number | null {
  try {
    const port = Number(readFileSync(PORT_PATH, 'utf8'));
    return Number.isInteger(port) && port > 0 && port < 65536 ? port : null;
  } catch {
    return null;
  }
}

export function rememberPort(port: number): void {
  writeFileSync(PORT_PATH, String(port));
}
