// Runs npm, and says in words why it failed: whoever starts the program the first time reads it.
import { spawnSync } from 'node:child_process';

const REASONS = [
  [
    /^(ENOTFOUND|EAI_AGAIN|ECONN\w+|E\w*TIMEDOUT|ERR_SOCKET_TIMEOUT|E(HOST|NET)UNREACH|FETCH_ERROR)$/,
    '连不上软件包仓库。请检查网络；须经代理上网时，先设置环境变量 HTTPS_PROXY',
  ],
  [/CERT|^UNABLE_TO/, '软件包仓库的证书不受信任。请用环境变量 NODE_EXTRA_CA_CERTS 指明本单位的证书文件'],
  [
    /^(EACCES|EPERM|EBUSY|EROFS|ENOTEMPTY)$/,
    '程序所在文件夹不可写，或其中的文件正被使用。请关闭正在运行的 Quilvane，或把文件夹移到自己的目录下',
  ],
  [/^ENOSPC$/, '磁盘已满'],
];

/** Gives what npm prints. Throws with the reason when it fails, which `what` names. */
export function npm(what, args, cwd) {
  const script = process.env.npm_execpath ?? '';
  const options = { cwd, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] };
  const result = /npm-cli\.c?js$/.test(script)
    ? spawnSync(process.execPath, [script, ...args], options)
    : // On Windows npm is a script of the command line; found there, its own path may hold blanks.
      spawnSync(['npm', ...args].join(' '), { ...options, shell: true });
  if (result.status === 0) return result.stdout;
  const said = result.error?.message ?? result.stderr;
  const code = /^npm (?:error|ERR!) (?:code|errno) (\w+)/m.exec(said)?.[1] ?? '';
  const reason = REASONS.find(([pattern]) => pattern.test(code))?.[1] ?? '原因见上';
  // Last, where it is read first.
  throw new Error(`${said.trim()}\n\n${what}：${reason}。`);
}
