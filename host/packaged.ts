/** The part of the Windows programs that lies within them: starts the built program in the folder beside them. */
import { existsSync, readSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { systemBox } from './shell/system-box.ts';

/** Set by the packager: the file to start, and whether the program has a console. */
declare const PROGRAM: { file: string; console: boolean };

const folder = join(dirname(process.execPath), 'program');
const file = join(folder, PROGRAM.file);
/** A copy that was broken off has the first of these at most. */
const isWhole = [file, join(folder, 'app', 'index.html')].every((part) => existsSync(part));

process.once('uncaughtException', (error) => {
  const text = isWhole
    ? `程序意外停止。\n\n${error.stack ?? error}`
    : `文件夹 ${folder} 缺失或不完整。\n请把整个文件夹解压或复制到本机，再运行其中的程序。`;
  if (PROGRAM.console) console.error(text);
  else systemBox('Quilvane', text);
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

if (!isWhole) throw new Error('parts are missing');
import(/* @vite-ignore */ pathToFileURL(file).href);
