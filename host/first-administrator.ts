/** On a computer that keeps its own accounts: asks for the administrator who makes all others. */
import {
  createAdministrator,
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

export async function offerFirstAdministrator(
  shell: DesktopShell,
  window: ShellWindow,
  { cloud }: DesktopServer,
): Promise<void> {
  try {
    // Accounts are of use once there is a gate to sign in at.
    if (upstreamSetting(readConfig(CONFIG_PATH), 'cloudUpstream') || !(await window.has('qvGateShow')))
      return;
    const tables = await cloud.tables();
    if (!lacksAdministrator(tables)) return;
    const given = await shell.showForm(FORM, ({ name, password, again }) => {
      const text = nameProblem(tables, name);
      return text ? { field: 'name', text } : passwordProblem({ password, again });
    });
    if (!given) return;
    createAdministrator(tables, { name: given.name, password: given.password });
    if (await window.has('qvCloudPull')) await window.run('qvCloudPull');
  } catch (error) {
    await shell.showBox({ kind: 'error', title: '未能创建管理员', message: (error as Error).message });
  }
}
