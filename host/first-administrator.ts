/** Asks for the administrator who makes all other accounts, where the data service has nobody yet. */
import { NimbrelCloud } from '../app/cloud/client.ts';
import { failureOf } from '../app/cloud/failure.ts';
import { answered } from '../app/cloud/reply.ts';
import {
  type Accounts,
  administratorRow,
  lacksAdministrator,
  nameProblem,
  passwordProblem,
} from '../services/cloud/administrator.ts';
import { readConfig } from './config.ts';
import type { DesktopServer } from './server/index.ts';
import type { DesktopShell, Form, ShellWindow } from './shell/desktop-shell.ts';
import { upstreamSetting } from './upstreams.ts';
import { CONFIG_PATH } from './user-folder.ts';

const FORM = {
  title: '创建管理员',
  message: '创建第一个管理员',
  detail: '这里还没有账号。管理员可以新增用户、分配权限和重置密码。',
  fields: [
    { name: 'name', label: '用户名' },
    { name: 'password', label: '密码', hint: '至少 6 位，且不能是常见弱密码', secret: true },
    { name: 'again', label: '确认密码', hint: '再次输入密码', secret: true },
  ],
  buttons: ['以后再说', '创建管理员'],
} satisfies Form;

/** So long the page has to give its own service back what that has lost, where it can't be asked. */
const GIVING_BACK_MS = 5000;

/** The accounts of the service that this desktop uses, its own or the unit's. */
function accountTable(port: number) {
  const { publishableKey = '' } = readConfig(CONFIG_PATH);
  const endpoint = `http://127.0.0.1:${port}`;
  const config = { endpoint, publishableKey, oauthRelayBaseUrl: '' };
  const table = NimbrelCloud.createNimbrelCloud(config).database.from('qv_accounts');
  return {
    async read(): Promise<Accounts> {
      const rows = await answered(table.select('id,username,role,active,pwd_hash'));
      return rows.filter(({ id }) => !id?.startsWith('__'));
    },
    add: (row: ReturnType<typeof administratorRow>) => answered(table.upsert([row], { onConflict: 'id' })),
  };
}

/** A unit's service has an administrator as soon as it has anybody: no desktop may add another one unasked. */
function lacksOne(accounts: Accounts): boolean {
  return upstreamSetting(readConfig(CONFIG_PATH), 'cloudUpstream')
    ? !accounts.length
    : lacksAdministrator(accounts);
}

export async function offerFirstAdministrator(
  shell: DesktopShell,
  window: ShellWindow,
  { port }: DesktopServer,
): Promise<void> {
  const table = accountTable(port);
  if (window.isSteered) {
    // Accounts are of use once there is a gate to sign in at.
    if (!(await window.has('qvGateShow'))) return;
  } else {
    // What this page knows of a unit's accounts can't be heard, so nobody is added to them.
    if (upstreamSetting(readConfig(CONFIG_PATH), 'cloudUpstream')) return;
    await new Promise((resolve) => setTimeout(resolve, GIVING_BACK_MS));
  }
  const found = await table.read().catch(() => null);
  if (!found || !lacksOne(found)) return;
  if (window.isSteered) {
    // The page gives back what the service has lost.
    const here = (await window.ask('qvCloudKnownIds')) as string[] | undefined;
    if (!here || here.some((known) => !found.some(({ id }) => id === known))) return;
  }
  // It may fail where the window or the form is being closed.
  const given = await shell.showForm(FORM, ({ name, password, again }) => {
    const text = nameProblem(found, name);
    return text ? { field: 'name', text } : passwordProblem({ password, again });
  });
  if (!given) return;
  let isOpen = true;
  window.closed.then(() => {
    isOpen = false;
  });
  try {
    // Somebody may have done the same on another computer meanwhile.
    if (!lacksOne(await table.read())) throw new Error('数据服务中已经有账号，请用已有的账号登录。');
    await table.add(administratorRow({ name: given.name, password: given.password }));
  } catch (error) {
    if (!isOpen) return;
    const { message, detail } = failureOf(error);
    await shell.showBox({ kind: 'error', title: '未能创建管理员', message, detail });
  }
  if (await window.has('qvCloudPull')) await window.run('qvCloudPull');
}
