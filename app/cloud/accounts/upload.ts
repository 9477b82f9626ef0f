/** Writes this machine's accounts over those of the service: for one that is empty, or has lost what it had. */
import { byId } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { serviceDate } from '../../core/kit/service-clock.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { upsert } from '../connection.ts';
import { askForAll } from './ask.ts';
import { toSend } from './edits.ts';
import { exchange, status } from './exchange.ts';
import { planUpload } from './push-plan.ts';

/**
 * Accounts without a password hash are left out both of the number that the user confirms and of
 * the rows that are sent.
 */
const hasPassword = ({ pwdHash }: UserAccount): boolean => !!pwdHash;

/**
 * Gives back false, so that a check can tell the user why and end the upload in one statement.
 */
const refuse = (text: string): false => {
  qv.showToast(text, 'error');
  return false;
};

const operations = {
  async qvCloudUploadAll(): Promise<boolean> {
    if (!qv.qvIsAdmin()) return refuse('仅管理员可上传本机账号');
    if (!status.ready) return refuse('云端未连接，无法上传');
    const here = toSend().users;
    if (!here.length) return refuse('本机没有可上传的账号');
    const usable = here.filter(hasPassword);
    if (!usable.length) return refuse('本机账号都没有密码，无法上传');
    const question =
      `将本机的 ${usable.length} 个账号写入云端账号库？\n\n` +
      '云端没有的账号会新增；已有账号的姓名、组织、角色、权限、区域和状态以本页最新内容为准，密码不变。';
    if (!confirm(question)) return false;

    byId('qvCloudBar')?.classList.add('busy');
    qv.showToast(`正在上传 ${usable.length} 个账号…`);
    let count = 0;
    // The rows are planned inside the exchange from a second `toSend()`, not from `usable`:
    // accounts may have changed while the service was being read.
    const isSent = await exchange(async () => {
      // Whoever has been withdrawn meanwhile, or is no administrator any more, writes nothing, nor what he has changed.
      const { accounts } = await askForAll();
      // Leaving here writes nothing and throws nothing, so the same question is put again after
      // the exchange, before anything is logged or reported as uploaded.
      if (!qv.qvIsAdmin()) return;
      const rows = planUpload(toSend().users.filter(hasPassword), accounts, serviceDate());
      await upsert('qv_accounts', rows, 'id');
      // Set only once the rows have arrived; it may differ from the number that the user
      // confirmed.
      count = rows.length;
    });
    if (!isSent) return refuse(`上传失败：${status.lastErr}`);
    if (!qv.qvIsAdmin()) return refuse('仅管理员可上传本机账号');
    qv.qvAudit('账号', '上传本机账号', `本机 ${count} 个账号已写入云端账号库`);
    await qv.qvCloudPull();
    // Of 12 accounts here with 10 usable ones, 2 are reported as skipped.
    const skipped = here.length - usable.length;
    const rest = skipped ? `（跳过 ${skipped} 个无密码记录）` : '';
    qv.showToast(`已上传 ${count} 个账号，其他人现在可以登录${rest}`);
    return true;
  },
};
type UploadOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends UploadOperations {}
}

export function install(): void {
  define(operations);
}
