/** The folder that holds what belongs to this user: configuration, tile cache, port and browser profile. */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { EOL, homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { DEFAULT_CONFIG } from './config.ts';
import { UserProblem } from './shell/desktop-shell.ts';
import { writeWhole } from './whole-file.ts';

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

/** For files that hold keys. */
export const OWNER_ONLY = 0o600;

/** An existing configuration belongs to the user: its contents stay as they are. */
function ensureConfig(): void {
  // Notepad of older Windows breaks its lines only with these.
  const text = JSON.stringify(DEFAULT_CONFIG, null, 2).replaceAll('\n', EOL);
  if (!existsSync(CONFIG_PATH)) writeWhole(CONFIG_PATH, text, OWNER_ONLY);
  else if (process.platform !== 'win32' && statSync(CONFIG_PATH).mode & 0o077)
    try {
      chmodSync(CONFIG_PATH, OWNER_ONLY);
    } catch {
      console.warn(`${CONFIG_PATH} 可被本机其他用户读取，请改为仅自己可读`);
    }
}

const REASONS: Readonly<Record<string, string>> = {
  EACCES: '没有写入权限',
  EPERM: '没有写入权限',
  EROFS: '所在磁盘只能读取',
  ENOSPC: '磁盘已满',
  EDQUOT: '磁盘配额已用完',
  EEXIST: '同名文件占用了该位置',
  ENOTDIR: '路径中有一处是文件，不是文件夹',
};

/** Creates what is missing. */
export function ensureUserDirs(): void {
  try {
    mkdirSync(TILES_DIR, { recursive: true });
    ensureConfig();
    // A folder that exists may still refuse everything that is to be kept in it.
    const trial = join(USER_DIR, `trial-${process.pid}`);
    writeFileSync(trial, '');
    rmSync(trial);
  } catch (error) {
    const { code = '', message } = error as NodeJS.ErrnoException;
    throw new UserProblem(
      `无法写入用户文件夹：${USER_DIR}\n原因：${REASONS[code] ?? '系统拒绝写入'}。请处理后重新启动。`,
      message,
    );
  }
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
  writeWhole(PORT_PATH, String(port));
}
