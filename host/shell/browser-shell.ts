/** The desktop by way of the user's own browser: its application mode gives a window without tabs or address. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { placeWindow } from './browser-preferences.ts';
import { BrowserProcess } from './browser-process.ts';
import {
  type Box,
  type DesktopShell,
  type Form,
  type FormProblem,
  type FormValues,
  type MenuSpec,
  type ShellWindow,
  UserProblem,
  type WindowOptions,
} from './desktop-shell.ts';
import { findBrowser } from './find-browser.ts';
import { offerPage } from './offered-page.ts';
import { openPath } from './open-path.ts';
import { claimSingleInstance } from './single-instance.ts';
import {
  type Answer,
  boxPage,
  formPage,
  listenForChoice,
  menuPage,
  type SmallPage,
  showProblem,
  smallDocument,
} from './small-page.ts';
import { systemBox } from './system-box.ts';

/** The page rings for the menu by this name; small windows report their answer by the other. */
const MENU_BELL = 'quilvaneMenu';
const ANSWER = 'quilvaneAnswer';

/** So long may a browser take to listen. */
const PATIENCE_MS = 30_000;
/** One that loads the page answers sooner, unless it is kept from listening: it need not say so. */
const SILENCE_MS = 8000;
/** A window that has shown its page for so long was closed by the user. */
const SEEN_MS = 2000;

const NO_ANSWER: Answer = { choice: -1, values: {} };

interface Target {
  targetId: string;
  type: string;
  url: string;
  openerId?: string;
}
interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}
/** A page of the browser and the way to talk to it. */
interface Attached {
  targetId: string;
  sessionId: string;
}

export class BrowserShell implements DesktopShell {
  private readonly userDir: string;
  private readonly browserSetting: () => string | undefined;
  private readonly settingsPath: string;
  private browser: BrowserProcess | null = null;
  private main: Attached | null = null;
  private menus: MenuSpec[] = [];
  private menuOpen = false;
  /** Small windows that wait for their answer, by session. */
  private readonly asked = new Map<string, (answer: Answer) => void>();

  /** `browserSetting` gives the configured browser, `settingsPath` is where the user can set it. */
  constructor(userDir: string, settingsPath: string, browserSetting: () => string | undefined) {
    this.userDir = userDir;
    this.settingsPath = settingsPath;
    this.browserSetting = browserSetting;
  }

  claimSingleInstance(onSecondLaunch: () => void): Promise<boolean> {
    return claimSingleInstance(this.userDir, onSecondLaunch);
  }

  /** The user may have the right browser, in an unusual place or unable to start. */
  private browserProblem(what: string, remedy: string): UserProblem {
    return new UserProblem(
      `${what}\n${remedy}，或在配置文件 ${this.settingsPath} 中用 "browser" 填写另一浏览器程序的完整路径。`,
    );
  }

  private get profile(): string {
    return join(this.userDir, 'browser');
  }

  private launch(flags: string[], profile = this.profile): BrowserProcess {
    const setting = this.browserSetting();
    // Only the browser that shows the main window can add one to it.
    const executable = this.browser?.executable ?? findBrowser(setting, this.profile);
    if (!executable)
      throw this.browserProblem(
        setting
          ? `设置的浏览器不存在：${setting}`
          : '在常用位置未找到 Microsoft Edge、Google Chrome 或 Chromium。',
        '请安装其中之一',
      );
    const browser = new BrowserProcess(executable, profile, flags);
    browser.on('Runtime.bindingCalled', ({ name, payload }, sessionId) => {
      if (name === MENU_BELL) this.openMenu();
      else this.asked.get(sessionId)?.(JSON.parse(payload));
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.asked.get(sessionId)?.(NO_ANSWER);
      // Small windows don't outlive the main one.
      if (sessionId === this.main?.sessionId) browser.close();
    });
    return browser;
  }

  /** The first page that the browser shows. */
  private async firstPage(browser: BrowserProcess): Promise<Attached> {
    await browser.send('Target.setDiscoverTargets', { discover: true });
    for (;;) {
      const { targetInfos } = await browser.send<{ targetInfos: Target[] }>('Target.getTargets');
      const target = targetInfos.find(({ type }) => type === 'page');
      if (target) return this.attach(browser, target.targetId);
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }

  private async attach(browser: BrowserProcess, targetId: string): Promise<Attached> {
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return { targetId, sessionId };
  }

  async openWindow({ url, width, height, visited }: WindowOptions): Promise<ShellWindow> {
    placeWindow(this.profile, url, width, height);
    const browser = this.launch([`--app=${url}`]);
    this.browser = browser;
    let visitedAt = Number.POSITIVE_INFINITY;
    let endedAt = 0;
    const closed = browser.ended.then(() => {
      endedAt = performance.now();
      this.browser = null;
      this.main = null;
    });
    const patience = setTimeout(() => browser.giveUp(), PATIENCE_MS);
    visited.then(() => {
      visitedAt = performance.now();
      setTimeout(() => {
        if (!browser.hasSpoken) browser.giveUp();
      }, SILENCE_MS).unref();
    });
    try {
      const main = await this.firstPage(browser);
      this.main = main;
      await browser.send('Runtime.enable', {}, main.sessionId);
      await browser.send('Runtime.addBinding', { name: MENU_BELL }, main.sessionId);
      const fits = await this.evaluate(`screen.availWidth >= ${width} && screen.availHeight >= ${height}`);
      await this.place(fits ? { width, height } : { windowState: 'maximized' });
    } catch {
      if ((await browser.gone()) && endedAt - visitedAt < SEEN_MS) {
        const noDisplay =
          process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
        throw noDisplay
          ? new UserProblem(
              '浏览器无法打开窗口：当前没有图形显示环境。\n请在桌面会话中启动程序；仅需网页服务时运行 npm run serve。',
            )
          : this.browserProblem(
              `浏览器启动后随即退出：${browser.executable}\n${browser.lastWords()}`,
              '请关闭仍在运行的 Quilvane 窗口后重新启动',
            );
      }
      // The window stands, but it can't be steered: it does without menu and refocusing.
      this.main = null;
    } finally {
      clearTimeout(patience);
    }
    return {
      isSteered: this.main !== null,
      // It may be closing.
      focus: () => this.focus().catch(() => {}),
      closed,
      has: (operation) => this.pageHas(operation),
      run: async (operation) => {
        await this.evaluate(`void qv.${operation}()`);
      },
      ask: (operation) => this.evaluate(`qv.${operation}()`),
    };
  }

  private async bounds(): Promise<{ windowId: number; bounds: Bounds }> {
    if (!this.browser || !this.main) throw new Error('no window');
    return this.browser.send('Browser.getWindowForTarget', { targetId: this.main.targetId });
  }

  private async place(bounds: Partial<Bounds>): Promise<void> {
    const { windowId } = await this.bounds();
    await this.browser?.send('Browser.setWindowBounds', { windowId, bounds });
  }

  private async focus(): Promise<void> {
    if (!this.browser || !this.main) return;
    const { bounds } = await this.bounds();
    if (bounds.windowState === 'minimized') await this.place({ windowState: 'normal' });
    // What waits for an answer stands before the main window.
    for (const sessionId of [this.main.sessionId, ...this.asked.keys()])
      await this.browser.send('Page.bringToFront', {}, sessionId);
  }

  setMenu(menus: MenuSpec[]): void {
    this.menus = menus;
  }

  private async openMenu(): Promise<void> {
    if (this.menuOpen) return;
    this.menuOpen = true;
    const { choice } = await this.ask(menuPage(this.menus), 'corner').catch(() => NO_ANSWER);
    this.menuOpen = false;
    await this.menus.flatMap((menu) => menu.entries)[choice]?.run();
  }

  async showBox(box: Box): Promise<number> {
    try {
      return (await this.ask(boxPage(box), 'middle')).choice;
    } catch {
      systemBox(box.title, [box.message, box.detail].filter(Boolean).join('\n\n'), this.userDir);
      return -1;
    }
  }

  async showForm(form: Form, check: (values: FormValues) => FormProblem | null): Promise<FormValues | null> {
    const sent = ({ choice }: Answer) => choice === form.buttons.length - 1;
    const answer = await this.ask(formPage(form), 'middle', (given) =>
      sent(given) ? check(given.values) : null,
    );
    return sent(answer) ? answer.values : null;
  }

  /** Shows a small window and gives the first answer in which `check` finds nothing wrong. */
  private async ask(
    page: SmallPage,
    where: 'corner' | 'middle',
    check: (answer: Answer) => FormProblem | null = () => null,
  ): Promise<Answer> {
    if (this.browser && this.main)
      return this.answer(this.browser, await this.popup(page, where), page, check);
    return this.askByAddress(page, check);
  }

  /** Without a window that can be steered, the small one fetches its page from the program. */
  private async askByAddress(
    page: SmallPage,
    check: (answer: Answer) => FormProblem | null,
  ): Promise<Answer> {
    const { address, answer, isSeen } = await offerPage(page, check);
    if (this.browser) {
      // Started once more, a browser opens a further window and ends.
      this.launch([`--app=${address}`]);
      return answer;
    }
    // Before there is a main window, the box is a program of its own. The user folder may be what it complains of.
    const profile = mkdtempSync(join(tmpdir(), 'quilvane-box-'));
    let browser: BrowserProcess | null = null;
    try {
      browser = this.launch([`--app=${address}`, `--window-size=${page.width},${page.height}`], profile);
      const closed = browser.ended.then(() => {
        if (!isSeen()) throw new Error('the browser shows nothing');
        return NO_ANSWER;
      });
      return await Promise.race([answer, closed]);
    } finally {
      await browser?.close();
      try {
        rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
      } catch {
        // What another program still holds is left to the system. The answer counts all the same.
      }
    }
  }

  private async popup({ width, height }: SmallPage, where: 'corner' | 'middle'): Promise<Attached> {
    const { browser, main } = this;
    if (!browser || !main) throw new Error('no window');
    const { bounds } = await this.bounds();
    const left = bounds.left + (where === 'corner' ? 12 : Math.max(0, (bounds.width - width) / 2));
    const top = bounds.top + (where === 'corner' ? 60 : Math.max(0, (bounds.height - height) / 3));
    const opened = new Promise<Target>((found) => {
      const watch = ({ targetInfo }: { targetInfo: Target }) => {
        if (targetInfo.openerId !== main.targetId) return;
        browser.off('Target.targetCreated', watch);
        found(targetInfo);
      };
      browser.on('Target.targetCreated', watch);
    });
    const features = `popup,width=${width},height=${height},left=${Math.round(left)},top=${Math.round(top)}`;
    const open = await this.evaluate(`open('about:blank', '_blank', '${features}') !== null`);
    if (!open) throw new Error('the browser opens no further windows');
    return this.attach(browser, (await opened).targetId);
  }

  /** Whoever closes the small window, or the main one, presses no button, however early. */
  private async answer(
    browser: BrowserProcess,
    { targetId, sessionId }: Attached,
    page: SmallPage,
    check: (answer: Answer) => FormProblem | null,
  ): Promise<Answer> {
    const next = () =>
      new Promise<Answer>((done) => {
        this.asked.set(sessionId, done);
      });
    const evaluate = (expression: string) => browser.send('Runtime.evaluate', { expression }, sessionId);
    let answer = next();
    try {
      await browser.send('Runtime.enable', {}, sessionId);
      await browser.send('Runtime.addBinding', { name: ANSWER }, sessionId);
      const theme = await this.evaluate('document.documentElement.dataset.theme');
      const text = JSON.stringify(smallDocument(page, theme === 'dark' ? 'dark' : 'light'));
      await evaluate(
        `document.open(); document.write(${text}); document.close(); (${listenForChoice})('${ANSWER}')`,
      );
      for (let problem = check(await answer); problem; problem = check(await answer)) {
        answer = next();
        await evaluate(`(${showProblem})(${JSON.stringify(problem)})`);
      }
      return await answer;
    } catch {
      return NO_ANSWER;
    } finally {
      this.asked.delete(sessionId);
      await browser.send('Target.closeTarget', { targetId }).catch(() => {});
    }
  }

  private async pageHas(operation: string): Promise<boolean> {
    // The page may reload itself while it starts; the question is then lost with it.
    while (this.browser && this.main) {
      const state = await this.evaluate(
        `'ready' in document.documentElement.dataset ? typeof qv.${operation} : ''`,
      ).catch(() => '');
      if (state) return state === 'function';
      await new Promise((resolve) => setTimeout(resolve, 250));
    }
    return false;
  }

  /** Asks the main window's page; undefined without one. */
  private async evaluate(expression: string): Promise<unknown> {
    if (!this.browser || !this.main) return undefined;
    const { result } = await this.browser.send<{ result: { value?: unknown } }>(
      'Runtime.evaluate',
      { expression, userGesture: true, awaitPromise: true, returnByValue: true },
      this.main.sessionId,
    );
    return result.value;
  }

  openPath(path: string): Promise<void> {
    return openPath(path);
  }

  async quit(): Promise<void> {
    await this.browser?.close();
  }
}
