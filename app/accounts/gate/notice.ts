/** What the gate says while there is nobody who could sign in, or while this computer's settings are in the way. */
import { byId, show } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { settings } from '../../core/kit/settings.ts';
import { platform } from '../store.ts';

function lacking(): string {
  const cloud = qv.qvCloudState();
  if (platform().users.length) return cloud.lastCode === 'withheld' ? `${cloud.lastErr}。` : '';
  if (cloud.ready && !cloud.pulled) return '正在读取账号…';
  if (cloud.ready && !cloud.online)
    return `暂时读不到账号：${cloud.lastErr || '数据服务没有应答'}。可以先以游客身份浏览，登录时会再次读取。`;
  // The program asks for him in its own window, which may be open, and a unit's service where it runs.
  const where =
    settings.ownService || 'quilvaneMenu' in globalThis
      ? '程序每次启动时会请你创建第一个管理员'
      : '请在运行数据服务的计算机上创建第一个管理员';
  return `这里还没有账号。${where}；也可以先以游客身份浏览。`;
}

/** Drawn anew with every change of accounts. */
export function showGateNotice(): void {
  const notice = byId('qvGateNotice');
  if (!notice) return;
  notice.textContent = lacking();
  show(notice, notice.textContent !== '');
}
