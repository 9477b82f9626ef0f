/** The program as it is started from its folder: on computers that are less obliging than ours. */
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { fetchNode } from '../scripts/node-releases.mjs';
import { licencesOf } from '../scripts/papers.mjs';
import { killAll, said, start } from './processes.ts';

const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'quilvane-'));
// mkdtempSync makes a folder that its owner alone may enter. When the tests run as root, the copy
// inside is started under another user, who could not reach it without these rights.
chmodSync(folder, 0o755);

afterAll(async () => {
  await killAll();
  // One of the tests takes the write permission from a whole tree. Deleting an entry needs that
  // permission on the folder around it, so it is given back before rmSync; the processes are ended
  // first because they may still write here.
  execFileSync('chmod', ['-R', 'u+w', folder]);
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** A new folder that everybody may write to. */
function fresh(name: string): string {
  // Six random characters are appended to the name, so two calls with 'home' give two folders. The
  // rights are set afterwards because mkdtempSync takes no mode.
  const made = mkdtempSync(join(folder, name));
  chmodSync(made, 0o777);
  return made;
}

test('Git for Windows leaves the line ends as they are', () => {
  const files = ['app/manual/text', 'scripts', 'package.json'];
  // git archive converts line ends as a checkout does, so with core.autocrlf=true a text file
  // would come out with \r\n unless the repository's attributes forbid it. It reads HEAD: changes
  // that are not committed are not seen.
  const checkedOut = execFileSync('git', ['-c', 'core.autocrlf=true', 'archive', 'HEAD', ...files], {
    cwd: root,
  });
  expect(checkedOut.includes('\r\n')).toBe(false);
});

test('a folder that can’t be written to starts what is built there, and a new build keeps the map tiles', async () => {
  // The name holds Chinese characters and spaces on purpose, so each path the program builds from
  // its own folder has to cope with both.
  const copy = fresh('信号 配时 ');
  for (const part of ['app', 'host', 'services', 'scripts', 'build', 'package.json', 'package-lock.json'])
    cpSync(join(root, part), join(copy, part), { recursive: true });
  // A link is enough here, and chmod -R further down does not follow links it meets on its way, so
  // the real node_modules keeps its permissions.
  symlinkSync(join(root, 'node_modules'), join(copy, 'node_modules'));
  // A file that no build makes. It lies inside the build's own output folder, and the last step of
  // this test looks whether it outlived a build there.
  const tile = join(copy, 'build', 'app', 'tiles', 'vec', '0', '0', '0.png');
  mkdirSync(join(tile, '..'), { recursive: true });
  writeFileSync(tile, 'a tile');
  // The copy's own folder is included, so nothing can be created beside the parts either. The
  // capital X lets everybody enter folders without making plain files executable.
  execFileSync('chmod', ['-R', 'a-w,a+rX', copy]);

  // The home folder is apart from the copy and open to everybody, so the program can write there
  // under the other user too. Port 0 lets the system choose a free one.
  const env = { ...process.env, QUILVANE_HOME: fresh('home'), PORT: '0' };
  // Root may write everywhere.
  const nobody = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : {};
  // Gives all that the program said on both streams, whether it started or gave up: a started one
  // is killed as soon as its address appears, and one that fails ends by itself. Waiting for
  // 'close' instead of 'exit' makes sure that the streams have been read to their end.
  const serve = () =>
    new Promise<string>((done) => {
      const child = spawn(process.execPath, ['scripts/serve.mjs'], { cwd: copy, env, ...nobody });
      let text = '';
      for (const stream of [child.stdout, child.stderr])
        stream.setEncoding('utf8').on('data', (piece: string) => {
          // The whole text is searched and not the piece, since an address may arrive in two
          // pieces.
          text += piece;
          if (text.includes('http://')) child.kill();
        });
      child.once('close', () => done(text));
    });
  // The pattern spans the whole output: one line with the address and nothing else, so even a
  // warning on stderr fails here.
  expect(await serve()).toMatch(/^Quilvane: http:\S+\n$/);

  // Just these two become writable, and for the owner alone; build stays closed. The changed page
  // asks for a new build, which can't be written, and the message has to name the folder.
  execFileSync('chmod', ['u+w', join(copy, 'app'), join(copy, 'app', 'index.html')]);
  writeFileSync(join(copy, 'app', 'index.html'), '<script type="module" src="./gone.ts"></script>');
  expect(await serve()).toContain(`文件夹不可写：${copy}`);

  // Now the build may write, and it stops at the module that does not exist. The old main.js has
  // to be gone after that, or a later start could run a program that no longer fits its sources.
  execFileSync('chmod', ['-R', 'a+w', join(copy, 'build')]);
  expect(await serve()).toContain('gone.ts');
  expect(existsSync(join(copy, 'build', 'main.js'))).toBe(false);
  expect(existsSync(tile)).toBe(true);
});

let isPackaged = false;
/** A copy of what a packaged program has beside it. */
function programOf(name: string, folder: string): void {
  // Packaging is slow, so the tests of this file share one run, which fills dist for every name
  // asked for here. The flag is set after the script has ended well: if it throws, the next caller
  // tries again.
  if (!isPackaged) execFileSync(process.execPath, ['scripts/package.mjs'], { cwd: root });
  isPackaged = true;
  cpSync(join(root, 'dist', name, 'program'), folder, { recursive: true });
}

test('what is packaged runs where Node and packages are missing', { timeout: 300_000 }, async () => {
  const alone = fresh('package ');
  programOf('QuilvaneService', alone);
  const env = { QUILVANE_HOME: fresh('home'), QUILVANE_CONFIG: '{"servicePort":0}' };
  // Asked once the tables have been read.
  await said(start(fetchNode(), [join(alone, 'cloud.js')], env), /用户名：/);

  // The second text, papers[1], is the one with the licences. The pattern below wants the byte
  // order mark and then whole lines: a single \n without \r fails, and so does a last line without
  // its end.
  const papers = ['使用说明.txt', '开源许可.txt'].map((file) =>
    readFileSync(join(root, 'dist', 'Quilvane', file), 'utf8'),
  );
  // Notepad of older Windows needs both to show a text.
  for (const text of papers) expect(text).toMatch(/^\ufeff([^\r\n]*\r\n)+$/);
  const { dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  // One dependency is taken out of the comparison. The others are looked for as name, space and
  // version exactly as package.json has them, so a range such as ^1.2.3 would be searched for
  // literally.
  const { libsql: _staysOutside, ...packed } = dependencies as Record<string, string>;
  const without = Object.entries(packed).filter(
    ([name, version]) => !papers[1].includes(`\n${name} ${version}`),
  );
  expect(without).toEqual([]);
  expect(papers[1]).toContain('Node.js is licensed for use as follows');
});

test('a package without a licence text is passed on only with the one that is kept for it here', () => {
  // A package folder that holds package.json and nothing else, so a licence text can't come from
  // the folder itself.
  const bare = (name: string) => {
    const made = fresh('bare ');
    writeFileSync(join(made, 'package.json'), JSON.stringify({ name, version: '1.0.0' }));
    return made;
  };
  expect(licencesOf([bare('onnxruntime-web')])).toContain('Copyright (c) Microsoft Corporation');
  // The call is wrapped in a function so that toThrow can catch it. The error has to name the
  // package, or nobody would know which text to look for.
  expect(() => licencesOf([bare('unheard-of')])).toThrow('unheard-of');
});

/** Lets the program take this system for Windows, as far as it looks for things there. */
const AS_WINDOWS = `Object.defineProperty(process, 'platform', { value: 'win32' });`;

test.skipIf(process.platform === 'win32')(
  'with a file less and PowerShell forbidden it says so, and starts in the newer one of two browsers',
  { timeout: 300_000 },
  async () => {
    const disk = fresh('信号 配时 ');
    const program = join(disk, 'program');
    programOf('Quilvane', program);
    const script = readdirSync(join(program, 'app', 'assets')).find((name) => /^index-.*\.js$/.test(name))!;
    // Two kinds of damage: one file is missing, and the next is there but empty. Both are expected
    // in the report, while the added tiles folder is not.
    rmSync(join(program, 'app', 'assets', script));
    writeFileSync(join(program, 'app', 'theme.js'), '');
    // The user's own.
    mkdirSync(join(program, 'app', 'tiles'));

    // Writes an executable shell script under the given path and returns that path. The system
    // goes by the first line and not by the name, so a script called .exe runs here; that is why
    // the test is left out on Windows.
    const command = (path: string[], text: string) => {
      const file = join(disk, ...path);
      mkdirSync(join(file, '..'), { recursive: true });
      writeFileSync(file, `#!/bin/sh\n${text}`, { mode: 0o755 });
      return file;
    };
    const edge = command(['Microsoft', 'Edge', 'Application', 'msedge.exe'], 'exit 3');
    const chrome = command(['Google', 'Chrome', 'Application', 'chrome.exe'], 'exit 3');
    // The version is the name of a folder beside the program. 126 is newer than 92 as a number,
    // but as text "126" sorts before "92", so a plain comparison of strings would choose the wrong
    // browser.
    mkdirSync(join(edge, '..', '92.0.902.67'));
    mkdirSync(join(chrome, '..', '126.0.6478.62'));
    const opened = join(disk, 'opened');
    command(['bin', 'explorer.exe'], `echo "$1" >> '${opened}'`);

    const node = join(disk, 'Quilvane');
    cpSync(fetchNode(), node);
    // The starter is read from what packaging left in .cache, so programOf has to run before this.
    const starter = readFileSync(join(root, '.cache', 'package', 'starter.cjs'), 'utf8');
    // The platform is replaced before the starter's first line runs, and PROGRAM is declared here
    // because the starter is run without the packaging around it.
    const within = `${AS_WINDOWS} const PROGRAM = { file: 'main.js', console: false };\n${starter}`;
    writeFileSync(join(disk, 'within.cjs'), within);
    const home = fresh('home');
    // This is the child's whole environment. PATH holds nothing but the fake explorer.exe, so
    // PowerShell can't be found, and ProgramFiles leads to the two fake browsers.
    const env = { QUILVANE_HOME: home, PATH: join(disk, 'bin'), ProgramFiles: disk };
    const { stderr } = spawnSync(node, ['within.cjs'], { cwd: disk, env, encoding: 'utf8' });
    expect(stderr).toContain(`随即退出：${chrome}`);

    const told = readFileSync(join(home, 'Quilvane 程序文件不完整.txt'), 'utf8');
    // Takes the lines that begin with app, without the \r at their end. The exact list shows that
    // the user's own folder is not counted as a fault.
    expect(told.match(/^app.*(?=\r$)/gm)).toEqual([`app/assets/${script}`, 'app/theme.js']);
    await expect.poll(() => readFileSync(opened, 'utf8')).toContain('Quilvane 程序文件不完整.txt');
  },
);

test('a taken port is told to whoever starts the server', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  // A server reports 'listening' after the current code has run, so the listener is still in time.
  // The port is known from then on.
  await new Promise((listening) => other.once('listening', listening));
  const { port } = other.address() as AddressInfo;
  const env = { QUILVANE_HOME: fresh('home'), PORT: String(port) };
  await said(
    start(process.execPath, [join(root, 'build', 'serve.js')], env),
    new RegExp(`端口 ${port} 正被其他程序使用`),
  );
  other.close();
});

test.runIf(process.platform === 'linux')(
  'a console that takes nothing more holds up no request',
  async () => {
    // Each refusal is logged with the file's name.
    const config = { cloudUpstream: 'https://127.0.0.1:1', cloudCertificate: 'x'.repeat(100_000) };
    const env = { QUILVANE_HOME: fresh('home'), QUILVANE_CONFIG: JSON.stringify(config), PORT: '0' };
    // The command is run by script on a terminal of its own, so the server writes to a real
    // console. The quotes keep paths with spaces whole for the shell.
    const command = `'${process.execPath}' '${join(root, 'build', 'serve.js')}'`;
    const child = start('script', ['--quiet', '--command', command, '/dev/null'], env);
    const url = await said(child, /http:\/\/[\d.:]+/);
    // From here nobody reads. Ten refusals with a name of 100,000 characters make about a million,
    // more than the pipe and the terminal hold, so a server that waited for its console would miss
    // the ten seconds of a request.
    child.stdout?.removeAllListeners('data').pause();
    for (let i = 0; i < 10; i++)
      expect(
        (await fetch(`${url}/.cloud/database/qv_orgs`, { signal: AbortSignal.timeout(10_000) })).status,
      ).toBe(502);
  },
);
