/** The system's own message box, for the time when no browser can show one. */
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openPath } from './open-path.ts';

/** With a mark and line ends that every editor of Windows understands. */
function showAsFile(title: string, text: string, userDir: string): void {
  for (const folder of [userDir, tmpdir()])
    try {
      // A file for each title: the next message may come before this one is read.
      const file = join(folder, `Quilvane ${title}.txt`);
      writeFileSync(file, `\uFEFF${text}\n`.replace(/\r?\n/g, '\r\n'));
      openPath(file).catch(() => {});
      return;
    } catch {
      // The folder may be missing, or refuse it.
    }
}

/** The text travels in the environment: as part of a command it could be taken for one. */
export function systemBox(title: string, text: string, userDir: string): void {
  const env = { ...process.env, QV_TITLE: title, QV_TEXT: text };
  const run = (command: string, ...args: string[]) =>
    spawnSync(command, args, { env, stdio: 'ignore', windowsHide: true }).status === 0;
  const shown =
    process.platform === 'win32'
      ? run(
          'powershell',
          '-NoProfile',
          '-Command',
          'Add-Type -AssemblyName PresentationFramework; [void][System.Windows.MessageBox]::Show($env:QV_TEXT, $env:QV_TITLE)',
        )
      : process.platform === 'darwin'
        ? run(
            'osascript',
            '-e',
            'display alert (system attribute "QV_TITLE") message (system attribute "QV_TEXT")',
          )
        : run('zenity', '--info', '--no-markup', `--title=${title}`, `--text=${text}`);
  if (shown) return;
  // Administrators forbid PowerShell, and a double click has no console.
  if (process.platform === 'win32') showAsFile(title, text, userDir);
  console.error(`${title}\n${text}`);
}
