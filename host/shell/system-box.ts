/** The system's own message box, for the time when no browser can show one. */
import { spawnSync } from 'node:child_process';

/** The text travels in the environment: as part of a command it could be taken for one. */
export function systemBox(title: string, text: string): void {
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
  if (!shown) console.error(`${title}\n${text}`);
}
