/** The program from its start to the closing of its window. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { VERSION } from './config.ts';
import { offerFirstAdministrator } from './first-administrator.ts';
import type { DesktopServer } from './server/index.ts';
import type { HostStatus } from './server/status.ts';
import { type DesktopShell, type MenuSpec, type ShellWindow, UserProblem } from './shell/desktop-shell.ts';
import { APP_DIR, ownServiceWithheld, PortTaken, startServer } from './start-server.ts';
import { CONFIG_PATH, ensureUserDirs, TILES_DIR } from './user-folder.ts';

const NAME = `Quilvane · 桌面版 v${VERSION}`;

/**
 * Asks the server over HTTP, as the page would, so the figures are those of the running server. A
 * failed request or an unreadable reply ends in a box of its own.
 */
async function showStatus(shell: DesktopShell, port: number): Promise<void> {
  try {
    const reply = await fetch(`http://127.0.0.1:${port}/__qv/status`);
    const status = (await reply.json()) as HostStatus;
    await shell.showBox({
      kind: 'info',
      title: '运行状态',
      message: `桌面版 v${VERSION}`,
      detail: [
        `云端：${status.cloudUpstream || ownServiceWithheld() || '本机数据服务'}`,
        `高德 Key：${status.amapConfigured ? '已配置' : '未配置（路况不可用）'}`,
        `本地缓存瓦片：${status.cachedTiles} 张`,
        `在线回源：${status.config.onlineTileFallback ? '开' : '关'}`,
      ].join('\n'),
    });
  } catch (error) {
    await shell.showBox({ kind: 'error', title: '状态读取失败', message: String(error) });
  }
}

/** What the browser has no keys for. Reloading, developer tools, full screen and zoom are its own. */
function buildMenu(shell: DesktopShell, port: number): MenuSpec[] {
  // A path that can't be opened is reported in a box, and the menu entry still finishes normally.
  const open = async (path: string) => {
    await shell
      .openPath(path)
      .catch((error: Error) =>
        shell.showBox({ kind: 'error', title: '无法打开', message: path, detail: error.message }),
      );
  };
  return [
    {
      label: '文件',
      entries: [
        { label: '打开配置（填写高德 Key）', run: () => open(CONFIG_PATH) },
        {
          label: '打开瓦片目录',
          run: () => {
            // The folder may have been deleted since the start; creating it again does no harm
            // where it exists.
            mkdirSync(TILES_DIR, { recursive: true });
            return open(TILES_DIR);
          },
        },
      ],
    },
    {
      label: '帮助',
      entries: [
        { label: '用户手册', run: () => open(join(APP_DIR, 'manual', 'index.html')) },
        { label: '运行状态', run: () => showStatus(shell, port) },
        {
          label: '关于',
          run: async () => {
            await shell.showBox({
              kind: 'info',
              title: '关于',
              message: NAME,
              detail: '账号、权限、路口档案与方案与线上版本实时同步。',
            });
          },
        },
      ],
    },
  ];
}

/** Starts the server; while the remembered port is taken, the user decides whether to try again. */
async function serve(shell: DesktopShell): Promise<DesktopServer | null> {
  for (;;) {
    try {
      return await startServer();
    } catch (error) {
      // Only a taken port can be cured by waiting. Everything else goes up to `runDesktop`, which
      // shows it as a failed start.
      if (!(error instanceof PortTaken)) throw error;
      const choice = await shell.showBox({
        kind: 'error',
        title: '端口被占用',
        message: `端口 ${error.port} 正被其他程序使用`,
        detail:
          '您的数据保存在该端口对应的页面存储中，换用其他端口将看不到已有数据。请关闭占用该端口的程序后重试。',
        buttons: ['退出', '重试'],
      });
      // The answer is the index of the button: 1 is 重试, and any other answer gives up, which the
      // caller takes as a normal end.
      if (choice !== 1) return null;
    }
  }
}

/** Resolves when the program has ended. */
export async function runDesktop(shell: DesktopShell): Promise<void> {
  let window: ShellWindow | null = null;
  let server: DesktopServer | null = null;
  try {
    // Inside the `try`, so that a folder that can't be made is shown to the user too.
    ensureUserDirs();
    // The callback may be called before there is a window, hence the `?.`. Returning here still
    // passes through `finally`.
    if (!(await shell.claimSingleInstance(() => window?.focus()))) return;
    server = await serve(shell);
    if (!server) return;
    // The menu's status entry needs the port, so it is built after the server has started, and set
    // before the window opens.
    shell.setMenu(buildMenu(shell, server.port));
    const { port, visited } = server;
    window = await shell.openWindow({ url: `http://127.0.0.1:${port}/`, width: 1440, height: 900, visited });
    // The window may close while its page is being asked.
    offerFirstAdministrator(shell, window, server).catch((error) =>
      console.warn('no first administrator:', error),
    );
    await window.closed;
  } catch (error) {
    // `main.ts` ends with `process.exit()` without a number, which takes the code set here.
    process.exitCode = 1;
    // Anything can be thrown, so what is no Error is wrapped to have a message. A `UserProblem`
    // speaks for itself; for the rest the stack goes into the detail.
    const { message, stack } = error instanceof Error ? error : new Error(String(error));
    await shell.showBox({
      kind: 'error',
      title: '启动失败',
      message: error instanceof UserProblem ? message : '程序未能启动',
      detail: error instanceof UserProblem ? error.detail : (stack ?? message),
    });
  } finally {
    // Reached on every way out, early returns included. The shell goes first, so the server still
    // answers while the window is being shut; it is null if it never started.
    await shell.quit();
    await server?.close();
  }
}
