/** The password that new accounts begin with, and that forgotten ones are put back to. Each computer has its own. */
import { on } from '../../core/kit/events.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { settings } from '../../core/kit/settings.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { qvFw2hw, qvHashPwd, qvNewSalt } from '../password.ts';
import { passwordTime, platform } from '../store.ts';
import { onlyAdmins } from './parts.ts';

const DIALOG = 'qvInitPwdModal';

/**
 * Salt and hash belong together: a password can be checked only with the salt it was hashed with,
 * so the two are stored and copied as a pair.
 */
function hashed(password: string): { salt: string; pwdHash: string } {
  const salt = qvNewSalt();
  return { salt, pwdHash: qvHashPwd(password, salt) };
}

/** Older versions have stored it in the clear. */
function initialPassword(): { salt: string; pwdHash: string } | undefined {
  const store = platform();
  // A text is replaced by its hash the first time it is read, and saved at once. Merely asking
  // whether a password is set can therefore write to the store. ' abc123 ' is hashed as 'abc123';
  // blanks alone are deleted and count as not set.
  if (typeof store.initPwd === 'string') {
    const clear = store.initPwd.trim();
    if (clear) store.initPwd = hashed(clear);
    else delete store.initPwd;
    qv.savePlatform(true);
  }
  return store.initPwd as { salt: string; pwdHash: string } | undefined;
}

/** Whether there is one; says what to do when there is none. */
export function hasInitialPassword(): boolean {
  if (qv.qvInitPwdIsSet()) return true;
  qv.showToast('尚未设置初始密码，请先在「权限管理 → 🔑 初始密码」中设置', 'error');
  return false;
}

const operations = {
  qvInitPwdIsSet(): boolean {
    return !!initialPassword();
  },

  // Gives false and leaves the account untouched when no initial password is set. Saving is left
  // to the caller, so that many accounts can be changed with one save.
  qvInitPwdApply(user: UserAccount): boolean {
    const initial = initialPassword();
    if (!initial) return false;
    // The account gets the stored salt and hash as they are, since the password itself is not
    // known here.
    Object.assign(user, initial, { updated_at: passwordTime(user.updated_at) });
    // An older password must not stay beside the new hash.
    delete user.pwd;
    return true;
  },

  qvInitPwdModal(): void {
    if (!onlyAdmins('仅管理员可查看初始密码')) return;
    // Without any picks in the settings, the row of buttons is left out.
    const picks = settings.initialPasswords;
    qv.qvModal(
      DIALOG,
      '初始密码设置',
      html`<div class="um-form">
        <p class="hint">「初始密码」是管理员统一设定的默认密码，用于两处：<br>① 新增账号时未单独填密码，自动使用它；<br>② 用户忘记密码时，在权限矩阵点账号右侧「🔑」一键重置为它。</p>
        <p>当前初始密码 ${qv.qvInitPwdIsSet() ? html`<span class="tag ok">已设置</span>` : html`<span class="tag todo">未设置</span>`}</p>
        <label class="field">初始密码<input type="password" id="qvInitPwdInp" placeholder="至少 6 位" autocomplete="new-password"${on('enterkey', 'qvInitPwdSave')}></label>
        ${
          picks.length > 0 &&
          html`<div class="field">快捷<span class="chips">${picks.map(
            (pick) =>
              html`<button type="button" class="chip"${on('click', 'qvInitPwdQuick', pick)}>${pick}</button>`,
          )}</span></div>`
        }
        <p class="hint">初始密码保存在本机账号库；若多台设备共同管理账号，请在每台设备上设成同一个值。</p></div>
      <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>取消</button><button type="button" class="btn main"${on('click', 'qvInitPwdSave')}>保存</button></div>`,
      { focus: true },
    );
  },

  // Only fills in the field; the pick goes through the same check as a typed password when it is
  // saved.
  qvInitPwdQuick(password: string): void {
    const field = byId<HTMLInputElement>('qvInitPwdInp');
    if (!field) return;
    field.value = password;
    field.focus();
  },

  qvInitPwdSave(): void {
    if (!onlyAdmins()) return;
    // As it is read when somebody signs in.
    const password = qvFw2hw(byId<HTMLInputElement>('qvInitPwdInp')?.value ?? '').trim();
    // Counted after the blanks at both ends are gone: ' 12345 ' has five characters and is
    // refused, and the dialog stays open.
    if (password.length < 6) {
      qv.showToast('初始密码至少 6 位', 'error');
      return;
    }
    // Replaces only the password for later use. Accounts that were given the earlier one keep it
    // until they are reset.
    platform().initPwd = hashed(password);
    qv.savePlatform();
    qv.qvAudit('账号', '设置初始密码', `初始密码已更新（${password.length} 位）`);
    qv.qvCloseModal(DIALOG);
    qv.qvUmRender();
    qv.showToast('初始密码已保存');
  },

  qvUmResetPwd(id: string): void {
    if (!onlyAdmins('仅管理员可重置密码')) return;
    const user = qv.qvUserById(id);
    // An unknown account ends this silently, while a missing initial password is reported by
    // hasInitialPassword.
    if (!user || !hasInitialPassword()) return;
    const { username } = user;
    const question = `确认把账号「${username}」的登录密码重置为初始密码？\n\n· 该用户下次登录须使用新密码\n· 本机与云端账号库会同步更新`;
    if (!confirm(question)) return;
    // The result needs no check, as hasInitialPassword has just found one.
    qv.qvInitPwdApply(user);
    qv.savePlatform();
    qv.qvAudit('账号', '重置密码', `账号「${username}」密码已重置为初始密码`);
    qv.qvUmRender();
    qv.showToast(`「${username}」已重置为初始密码`);
  },

  qvUmResetAllPwd(): void {
    if (!onlyAdmins('仅管理员可重置密码') || !hasInitialPassword()) return;
    // Administrators are left out, so whoever starts this keeps the password they signed in with.
    // The question, the reset and the log all use this one list, and so the same number.
    const users = platform().users.filter(({ role }) => role !== 'admin');
    if (!users.length) {
      qv.showToast('没有可重置的普通账号', 'error');
      return;
    }
    const question = `确认把 ${users.length} 个普通账号的密码全部重置为初始密码？\n\n管理员账号不受影响。重置后请通知各用户用新密码登录并及时修改。`;
    if (!confirm(question)) return;
    // All accounts are changed first, then saved once and logged as one entry.
    for (const user of users) qv.qvInitPwdApply(user);
    qv.savePlatform();
    qv.qvAudit('账号', '批量重置密码', `${users.length} 个普通账号密码重置为初始密码`);
    qv.qvUmRender();
    qv.showToast(`已重置 ${users.length} 个账号为初始密码`);
  },
};
type InitialPasswordOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends InitialPasswordOperations {}
}

export function install(): void {
  define(operations);
}
