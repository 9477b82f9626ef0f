/** A browser of its own for the program, steered over its debugging pipe; no port is opened for that. */
import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { leavePasswordsAlone } from './browser-preferences.ts';

interface Message {
  id?: number;
  method?: string;
  params?: Record<string, unknown>;
  sessionId?: string;
  result?: unknown;
  error?: { message: string };
}

const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-mode',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--remote-debugging-pipe',
  // Edge would start itself anew, without the pipe: out of a compatibility mode, or without an administrator's rights.
  '--edge-skip-compat-layer-relaunch',
  '--do-not-de-elevate',
  // Date and time fields and the browser's own boxes speak the program's language.
  '--lang=zh-CN',
];

const DEAF = 'the browser does not listen';

function environment(): NodeJS.ProcessEnv {
  const { env, platform } = process;
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  if (platform !== 'linux') return env;
  // Without a UTF-8 locale the browser drops the Chinese names of saved files.
  const encoding = /utf-?8/i.test(locale) ? {} : { LC_ALL: 'C.UTF-8' };
  return { ...env, ...encoding, LANGUAGE: 'zh_CN' };
}

/** Emits the browser's events under their own names: (params, session id). */
export class BrowserProcess extends EventEmitter {
  private readonly child: ChildProcess;
  private readonly waiting = new Map<number, { sessionId?: string; settle: (message: Message) => void }>();
  private lastId = 0;
  private complaints = '';
  private listens = true;
  /** Whether it has ever answered. */
  hasSpoken = false;
  readonly executable: string;
  /** Settles when the browser has ended, which it does with its last window. */
  readonly ended: Promise<void>;

  constructor(executable: string, profile: string, flags: string[]) {
    super();
    this.executable = executable;
    // The browser refuses to start as root with its sandbox on.
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
    const folders = [`--user-data-dir=${profile}`, `--disk-cache-dir=${join(profile, 'cache')}`];
    leavePasswordsAlone(profile);
    this.child = spawn(executable, [...folders, ...FLAGS, ...asRoot, ...flags], {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: environment(),
    });
    this.ended = new Promise((ended) => {
      this.child.once('error', ({ message }) => {
        this.complaints += message;
        ended();
      });
      this.child.once('exit', () => ended());
    });
    this.child.stderr?.setEncoding('utf8').on('data', (piece: string) => {
      this.complaints = (this.complaints + piece).slice(-2000);
      // An administrator can forbid steering: the pipe stays open then, and nobody reads it.
      if (piece.includes('remote debugging is disallowed')) this.giveUp();
    });
    const replies = this.child.stdio[4] as Readable;
    let rest = '';
    replies.setEncoding('utf8');
    replies.on('data', (piece: string) => {
      const messages = (rest + piece).split('\0');
      rest = messages.pop() ?? '';
      for (const message of messages) this.receive(JSON.parse(message));
    });
    replies.on('close', () => this.giveUp());
    for (const stream of this.child.stdio) stream?.on('error', () => {});
  }

  /** Nothing more is asked of it. Its window works without. */
  giveUp(): void {
    this.listens = false;
    this.drop(() => true);
  }

  /** Nobody will answer these requests any more. */
  private drop(isLost: (sessionId?: string) => boolean): void {
    for (const [id, { sessionId, settle }] of this.waiting) {
      if (!isLost(sessionId)) continue;
      this.waiting.delete(id);
      settle({ error: { message: DEAF } });
    }
  }

  /** Once it does not listen: whether it has gone, rather than being kept from listening. */
  async gone(within = 2000): Promise<boolean> {
    const still = new Promise<false>((resolve) => setTimeout(resolve, within, false).unref());
    return Promise.race([this.ended.then(() => true), still]);
  }

  /** How it has ended, and the last thing that it said about its troubles. */
  lastWords(): string {
    const { exitCode, signalCode } = this.child;
    const words = this.complaints.trim().split('\n').at(-1)?.trim() ?? '';
    return [exitCode !== null && `退出代码 ${exitCode}`, signalCode, words].filter(Boolean).join('，');
  }

  private receive(message: Message): void {
    this.hasSpoken = true;
    if (message.id !== undefined) {
      this.waiting.get(message.id)?.settle(message);
      this.waiting.delete(message.id);
      return;
    }
    const { method, params = {}, sessionId } = message;
    if (!method) return;
    // A page that is closed replies to nothing.
    if (method === 'Target.detachedFromTarget') this.drop((asked) => asked === params.sessionId);
    this.emit(method, params, sessionId);
  }

  send<T = unknown>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    const id = ++this.lastId;
    return new Promise((done, failed) => {
      if (!this.listens) {
        failed(new Error(DEAF));
        return;
      }
      const settle = ({ result, error }: Message) =>
        error ? failed(new Error(error.message)) : done(result as T);
      this.waiting.set(id, { sessionId, settle });
      (this.child.stdio[3] as Writable).write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  async close(): Promise<void> {
    this.send('Browser.close').catch(() => this.child.kill());
    // It may not listen, or not have finished storing what its pages have written.
    if (!(await this.gone(20_000))) this.child.kill();
    await this.ended;
  }
}
