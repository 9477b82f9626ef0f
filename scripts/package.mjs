// Writes the programs for Windows computers on which nothing is installed: `npm run package`, on any system.
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, bundleForNode, clearButTiles, packages, root } from './build.mjs';
import { fail } from './fail.mjs';
import { listFiles } from './file-list.mjs';
import { fetchNode } from './node-releases.mjs';
import { licencesOf, writePapers } from './papers.mjs';
import { ensurePackages } from './setup.mjs';

/** Each gets a folder with all that it needs. A desktop shows no console; a unit's service is talked to there. */
const PROGRAMS = [
  { name: 'Quilvane', file: 'main.js', console: false, about: 'Quilvane 桌面版' },
  { name: 'QuilvaneService', file: 'cloud.js', console: true, about: 'Quilvane 数据服务' },
];

const out = join(root, 'dist');
const scratch = join(root, '.cache', 'package');

const GRAPHICAL = 2;
const CONSOLE = 3;
const RAW_DATA = 10;
const ENGLISH = { lang: 1033, codepage: 1200 };
const BLOB = 'NODE_SEA_BLOB';
/** Where a 1 follows, Node starts the program within it. */
const FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2:';

function ask(node, ...args) {
  const { status, stdout, stderr, error } = spawnSync(node, args, { encoding: 'utf8', cwd: scratch });
  if (status !== 0) throw error ?? new Error(stderr);
  return stdout.trim();
}

/** The program within, in the form that only a Node of the same major version writes. */
function blobOf({ file, console }, starter, node) {
  writeFileSync(
    join(scratch, 'main.cjs'),
    `const PROGRAM = ${JSON.stringify({ file, console })};\n${starter}`,
  );
  const config = { main: 'main.cjs', output: 'blob', disableExperimentalSEAWarning: true };
  writeFileSync(join(scratch, 'sea.json'), JSON.stringify(config));
  ask(node, '--experimental-sea-config', 'sea.json');
  return readFileSync(join(scratch, 'blob'));
}

/** Windows' Node with a program of ours, its name and its icon in it. */
function exeOf(template, blob, { name, console, about }, version, { Data, ...pe }) {
  // Node's signature vouches for the file as it was.
  const exe = pe.NtExecutable.from(template, { ignoreCert: true });
  exe.newHeader.optionalHeader.subsystem = console ? CONSOLE : GRAPHICAL;
  const resources = pe.NtExecutableResource.from(exe);
  const { entries } = resources;

  const [info] = pe.Resource.VersionInfo.fromEntries(entries);
  info.setFileVersion(version);
  info.setProductVersion(version);
  const texts = { FileDescription: about, ProductName: 'Quilvane', CompanyName: 'Quilvane' };
  info.setStringValues(ENGLISH, { ...texts, InternalName: name, OriginalFilename: `${name}.exe` });
  info.outputToResourceEntries(entries);

  const { icons } = Data.IconFile.from(readFileSync(join(root, 'assets', 'icon.ico')));
  const [{ id, lang }] = pe.Resource.IconGroupEntry.fromEntries(entries);
  const pictures = icons.map(({ data }) => data);
  pe.Resource.IconGroupEntry.replaceIconsForResource(entries, id, lang, pictures);

  resources.replaceResourceEntry({ type: RAW_DATA, id: BLOB, ...ENGLISH, bin: blob });
  resources.outputResource(exe);
  const made = Buffer.from(exe.generate());
  const fuse = made.indexOf(`${FUSE}0`);
  if (fuse >= 0) made.write('1', fuse + FUSE.length);
  return made;
}

/** What would keep a program from starting, as far as it can be told without Windows. */
function faultIn(made, blob, writer, { NtExecutable, NtExecutableResource }) {
  const { entries } = NtExecutableResource.from(NtExecutable.from(made));
  const held = entries.find(({ id }) => id === BLOB);
  if (!held || !blob.equals(Buffer.from(held.bin)) || !made.includes(`${FUSE}1`)) return '程序未能写入其中';
  const name = made.indexOf('node.js/v');
  const within = made.toString('latin1', name + 8, name + 20);
  const major = (version) => /^v(\d+)\./.exec(version)?.[1];
  return major(within) === major(writer) ? '' : `其中的 Node 是 ${within}，程序却由 ${writer} 写成`;
}

ensurePackages();
try {
  const built = await build();
  rmSync(scratch, { recursive: true, force: true });
  mkdirSync(scratch, { recursive: true });
  const pe = await import('resedit');
  const node = fetchNode('win32-x64');
  const template = readFileSync(node);
  const writer = process.version.startsWith('v22.') ? process.execPath : fetchNode();
  const starter = readFileSync(
    await bundleForNode('host/packaged.ts', join(scratch, 'starter.cjs'), { alone: true }),
    'utf8',
  );
  const config = await bundleForNode('host/config.ts', join(scratch, 'config.js'));
  const { VERSION } = await import(pathToFileURL(config).href);
  const licences = licencesOf([...packages, join(node, '..', '..')]);
  for (const program of PROGRAMS) {
    const blob = blobOf(program, starter, writer);
    const made = exeOf(template, blob, program, VERSION, pe);
    const fault = faultIn(made, blob, ask(writer, '--version'), pe);
    if (fault) fail(`${program.name}.exe 不可用：${fault}。`);
    const folder = join(out, program.name);
    clearButTiles(folder, ['program', 'app', 'tiles']);
    await cp(join(built, 'app'), join(folder, 'program', 'app'), { recursive: true });
    await cp(join(built, program.file), join(folder, 'program', program.file));
    writeFileSync(join(folder, 'program', 'package.json'), '{ "type": "module" }\n');
    writeFileSync(join(folder, `${program.name}.exe`), made);
    writePapers(folder, program.name, licences);
    // Last, so that it names all that lies there.
    listFiles(join(folder, 'program'));
    console.log(folder);
  }
} catch (error) {
  const isInUse = /^(EBUSY|EPERM|EACCES)$/.test(error.code);
  fail(isInUse ? `无法写入 ${error.path}，请先关闭正在运行的程序。` : error.message);
}
