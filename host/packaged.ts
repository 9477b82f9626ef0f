/** The part of the Windows programs that lies within them: starts the built program in the folder beside them. */
import { existsSync, readSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { damagedFiles } from './damaged-files.ts';
import { systemBox } from './shell/system-box.ts';
import { USER_DIR } from './user-folder.ts';

/** Set by the packager: the file to start, and whether the program has a console. */
declare const PROGRAM: { file: string; console: boolean };

/** So many are named: a box has room for them. */
const NAMED = 8;

const folder = join(dirname(process.execPath), 'program');
const file = join(folder, PROGRAM.file);
/** Without one of these there is nothing to start. */
const canStart = [file, join(folder, 'app', 'index.html')].every((part) => existsSync(part));

function tell(title: string, text: string): void {
  if (PROGRAM.console) console.error(`${title}\n${text}`);
  else systemBox(title, text, USER_DIR);
}

/** What is wrong with the folder; empty when it is whole. */
function complaint(): string {
  const damaged = damagedFiles(folder);
  if (!damaged) return `文件夹 ${folder} 缺失或不完整。\n请把整个文件夹解压或复制到本机，再运行其中的程序。`;
  if (!damaged.length) return '';
  const further = damaged.length > NAMED ? [`…… 共 ${damaged.length} 个文件`] : [];
  return [
    `文件夹 ${folder} 中，以下文件缺失或大小不符：`,
    ...damaged.slice(0, NAMED),
    ...further,
    '',
    '它们可能被安全软件隔离了。请在安全软件中恢复并信任这些文件，再重新复制整个程序文件夹。',
    ...(canStart ? ['程序仍会启动，但部分功能可能无法使用。'] : []),
  ].join('\n');
}

process.once('uncaughtException', (error) => {
  tell('程序意外停止', error.stack ?? String(error));
  process.exit(1);
});

// The console of a double click closes with its program, and what it said with it.
if (PROGRAM.console)
  process.on('exit', (code) => {
    if (!code) return;
    console.log('\n按回车键关闭本窗口。');
    try {
      readSync(0, Buffer.alloc(1));
    } catch {
      // Nobody sits there.
    }
  });

const wrong = complaint();
if (wrong) tell('程序文件不完整', wrong);
if (!canStart) process.exit(1);
import(/* @vite-ignore */ pathToFileURL(file).href);
