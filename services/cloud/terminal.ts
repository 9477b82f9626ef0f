/** Asks for the first administrator where the service was started. */
import { createInterface } from 'node:readline';
import { Writable } from 'node:stream';
import {
  accountsIn,
  createAdministrator,
  lacksAdministrator,
  type NewAdministrator,
  nameProblem,
  passwordProblem,
} from './administrator.ts';
import type { CloudDatabase } from './database.ts';

/** Answers line by line; what is typed for a hidden one is not shown. Null when nobody answers any more. */
function questions() {
  // Shared by the output stream and `ask`: while it is true, the echo of typed characters is
  // swallowed.
  let hidden = false;
  const output = new Writable({
    write(text, _encoding, done) {
      if (!hidden) process.stdout.write(text);
      done();
    },
  });
  // Has to be passed on because `output` is no terminal itself, and readline would otherwise judge
  // by it.
  const terminal = Boolean(process.stdin.isTTY);
  const lines = createInterface({ input: process.stdin, output, terminal });
  // On a terminal, readline takes Ctrl+C as a key and reports it here, so it is handed on to the
  // process as a signal.
  lines.on('SIGINT', () => process.kill(process.pid, 'SIGINT'));
  // One iterator serves all questions, so lines that arrive ahead, as from a pipe, wait for the
  // next `ask`.
  const answers = lines[Symbol.asyncIterator]();
  return {
    async ask(question: string, secret = false): Promise<string | null> {
      // Goes straight to stdout, past `output`, so a question shows even when its answer is
      // hidden.
      process.stdout.write(question);
      hidden = secret;
      const { value, done } = await answers.next();
      hidden = false;
      // The user's own line break was swallowed too, so the next output would continue on this
      // line.
      if (secret) process.stdout.write('\n');
      return done ? null : value;
    },
    end: () => lines.close(),
  };
}

async function typed(database: CloudDatabase, ask: ReturnType<typeof questions>['ask']) {
  for (;;) {
    const name = await ask('用户名：');
    if (name === null) return null;
    const unfit = nameProblem(accountsIn(database), name);
    if (unfit) {
      console.log(unfit);
      continue;
    }
    for (;;) {
      const password = await ask('密码（至少 6 位，且不能是常见弱密码）：', true);
      const again = await ask('确认密码：', true);
      // Once input has ended, the second question also returns null at once, so one check after
      // both is enough.
      if (password === null || again === null) return null;
      const administrator: NewAdministrator = { name, password, again };
      const weak = passwordProblem(administrator);
      if (!weak) return administrator;
      // Only the passwords are asked again; the accepted name stays.
      console.log(weak.text);
    }
  }
}

export async function askForAdministrator(database: CloudDatabase): Promise<void> {
  // Comes before `questions()`, so stdin is left alone when an administrator exists.
  if (!lacksAdministrator(accountsIn(database))) return;
  console.log('\n这里还没有管理员。管理员可以新增用户、分配权限和重置密码。');
  const { ask, end } = questions();
  const administrator = await typed(database, ask);
  end();
  if (administrator) {
    const name = createAdministrator(database, administrator);
    console.log(`管理员「${name}」已创建，可在各桌面端登录。`);
  } else console.log('\n未创建管理员。请在终端中重新启动数据服务来创建。');
}
