// Installs what is missing and says so; when nothing is, it costs nothing and needs no network.
import { spawnSync } from 'node:child_process';
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { bundleForNode, root } from './build.mjs';

const modules = join(root, 'node_modules');
const packagesOf = (file) => JSON.parse(readFileSync(file, 'utf8')).packages;

/** Whether every package stands there in the version that the lock file names. */
function packagesComplete() {
  const installed = join(modules, '.package-lock.json');
  if (!existsSync(installed)) return false;
  const present = packagesOf(installed);
  return Object.entries(packagesOf(join(root, 'package-lock.json'))).every(
    ([path, { version, optional }]) => path === '' || optional || present[path]?.version === version,
  );
}

export function ensurePackages() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    fail(`Quilvane needs Node 20.19 or newer; this is ${process.version}.`);
  // A linked folder belongs to another checkout.
  if ((existsSync(modules) && lstatSync(modules).isSymbolicLink()) || packagesComplete()) return;
  console.log('Installing packages …');
  const npm = process.env.npm_execpath ?? join(dirname(process.execPath), 'npm');
  const [command, args] = /\.c?js$/.test(npm) ? [process.execPath, [npm]] : [npm, []];
  const { status } = spawnSync(command, [...args, 'ci'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32' && command !== process.execPath,
  });
  if (status !== 0) fail('The packages could not be installed.');
}

const works = (command, ...args) => spawnSync(command, args, { encoding: 'utf8' });

/** What the tests need beside the packages: how to see that it is there, and who brings it on Debian. */
const SYSTEM = {
  browser: {
    label: 'Chromium, Chrome or Edge',
    debian: ['chromium'],
    async present() {
      const file = await bundleForNode('host/shell/find-browser.ts', join(root, '.cache', 'find-browser.js'));
      return (await import(pathToFileURL(file).href)).findBrowser() !== null;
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

/** Installs the named parts where the system allows it; gives the labels of those that are still missing. */
export async function ensureSystem(...names) {
  const missing = async () => {
    const found = await Promise.all(names.map((name) => SYSTEM[name].present()));
    return names.filter((_, i) => !found[i]).map((name) => SYSTEM[name]);
  };
  const wanted = await missing();
  if (!wanted.length) return [];
  if (process.getuid?.() === 0 && existsSync('/etc/debian_version')) {
    const packages = wanted.flatMap((part) => part.debian);
    console.log(`Installing ${packages.join(', ')} …`);
    const apt = (...args) =>
      spawnSync('apt-get', args, {
        stdio: ['ignore', 'ignore', 'inherit'],
        env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
      });
    apt('update');
    apt('install', '-y', '--no-install-recommends', ...packages);
  }
  return (await missing()).map((part) => part.label);
}

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** Path of the script behind a package's command, so that Node runs it on every system alike. */
export function tool(name, command = name) {
  const file = createRequire(import.meta.url).resolve(`${name}/package.json`);
  const { bin } = JSON.parse(readFileSync(file, 'utf8'));
  return join(dirname(file), typeof bin === 'string' ? bin : bin[command]);
}
