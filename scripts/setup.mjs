// Installs what is missing and says so; when nothing is, it costs nothing and needs no network.
import { spawnSync } from 'node:child_process';
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, root } from './build.mjs';
import { fail } from './fail.mjs';
import { npm } from './npm.mjs';

const modules = join(root, 'node_modules');
const packagesOf = (file) => JSON.parse(readFileSync(file, 'utf8')).packages;

let library;
/** Which C library Linux has here. */
const libraryHere = () => {
  library ??= process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl';
  return library;
};

/** Whether this computer takes a package that is made for some systems only. */
const isMeant = ({ os, cpu, libc }) =>
  (!os || os.includes(process.platform)) &&
  (!cpu || cpu.includes(process.arch)) &&
  (!libc || libc.includes(libraryHere()));

/** Whether every package stands there in the version that the lock file names. */
function packagesComplete() {
  const installed = join(modules, '.package-lock.json');
  if (!existsSync(installed)) return false;
  const present = packagesOf(installed);
  return Object.entries(packagesOf(join(root, 'package-lock.json'))).every(
    ([path, wanted]) =>
      path === '' || (wanted.optional && !isMeant(wanted)) || present[path]?.version === wanted.version,
  );
}

export function ensurePackages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`Quilvane 需要 Node 20.19 或更新的版本，当前为 ${process.version}。`);
  // A linked folder belongs to another checkout.
  if ((existsSync(modules) && lstatSync(modules).isSymbolicLink()) || packagesComplete()) return;
  console.log('正在安装所需的软件包，可能需要几分钟 …');
  try {
    npm('未能安装所需的软件包', ['ci'], root);
  } catch ({ message }) {
    fail(message);
  }
}

const works = (command, ...args) => spawnSync(command, args, { encoding: 'utf8' });

/** What the tests need beside the packages: how to see that it is there, and who brings it on Debian. */
const SYSTEM = {
  browser: {
    label: 'Chromium, Chrome or Edge',
    debian: ['chromium'],
    async present() {
      const { findBrowser } = await import(pathToFileURL(join(await build(), 'find-browser.js')).href);
      return findBrowser() !== null;
    },
  },
  fonts: {
    label: 'a Chinese font',
    debian: ['fonts-noto-cjk'],
    present: () => process.platform !== 'linux' || !!works('fc-list', ':lang=zh').stdout?.trim(),
  },
  display: {
    label: 'a virtual display (Xvfb, openbox, xdotool)',
    debian: ['xvfb', 'openbox', 'xdotool'],
    present: () =>
      process.platform !== 'linux' ||
      [works('Xvfb', '-help'), works('openbox', '--version'), works('xdotool', 'version')].every(
        (r) => !r.error,
      ),
  },
};

const mayInstall = () => process.getuid?.() === 0 && existsSync('/etc/debian_version');
const apt = (...args) =>
  spawnSync('apt-get', args, {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });

/** Installs the named parts where the system allows it; gives the labels of those that are still missing. */
export async function ensureSystem(...names) {
  const missing = async () => {
    const found = await Promise.all(names.map((name) => SYSTEM[name].present()));
    return names.filter((_, i) => !found[i]).map((name) => SYSTEM[name]);
  };
  const wanted = await missing();
  if (!wanted.length) return [];
  if (mayInstall()) {
    const packages = wanted.flatMap((part) => part.debian);
    console.log(`Installing ${packages.join(', ')} …`);
    apt('update');
    apt('install', '-y', '--no-install-recommends', ...packages);
  }
  return (await missing()).map((part) => part.label);
}

/** Installs what makes the browser tests a third faster (see `tests/support.ts`) where it can be had; they don't need it. */
export function offerHeadlessShell() {
  const name = 'chromium-headless-shell';
  if (!mayInstall() || !works(name, '--version').error || works('apt-cache', 'show', name).status !== 0)
    return;
  console.log(`Installing ${name} …`);
  apt('install', '-y', '--no-install-recommends', '--no-remove', name);
}

/** Path of the script behind a package's command, so that Node runs it on every system alike. */
export function tool(name, command = name) {
  const file = createRequire(import.meta.url).resolve(`${name}/package.json`);
  const { bin } = JSON.parse(readFileSync(file, 'utf8'));
  return join(dirname(file), typeof bin === 'string' ? bin : bin[command]);
}
