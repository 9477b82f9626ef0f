/** Every user changes the own password; administrators reset those of others in the console. */
import { on } from '../../core/kit/events.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { newPasswordProblem, qvFw2hw } from '../password.ts';

/**
 * Full-width characters are converted here for the old and the new password alike, so 'ｇｒｅｅｎ１２'
 * counts as 'green12'. Blanks at the ends stay, because newPasswordProblem compares both entries
 * as typed.
 */
const typed = (id: string): string => qvFw2hw(byId<HTMLInputElement>(id)?.value ?? '');

/** What is wrong with the dialog's entries, and the field where it can be mended. */
function problemOf(user: UserAccount | null): { text: string; field?: string } | null {
  // The first problem found is the only one told: the session, then the old password, then the new
  // one.
  if (!user) return { text: '请先登录' };
  if (!qv.qvCheckPwd(user, typed('qvPwdOld'))) return { text: '原密码不正确', field: 'qvPwdOld' };
  const problem = newPasswordProblem(typed('qvPwdNew'), typed('qvPwdNew2'));
  // Turns the field names of newPasswordProblem into ids of this dialog; null passes through and
  // means that all is well.
  return problem && { text: problem.text, field: problem.field === 'again' ? 'qvPwdNew2' : 'qvPwdNew' };
}

const operations = {
  qvChangePwd(): void {
    const user = qv.qvCurrentUser();
    if (!user) {
      qv.showToast('请先登录', 'error');
      return;
    }
    // Shared by the three fields, so Enter saves from whichever has the focus.
    const save = on('enterkey', 'qvChangePwdSave');
    qv.qvModal(
      'qvPwdModal',
      '修改登录密码',
      html`<div class="account-form">
        <p>当前账号：<b>${user.username}</b></p>
        <label class="field">原密码<input id="qvPwdOld" type="password" placeholder="请输入当前密码" autocomplete="current-password"${save}></label>
        <label class="field">新密码<input id="qvPwdNew" type="password" placeholder="至少 6 位，且不能是常见弱密码" autocomplete="new-password"${save}></label>
        <label class="field">确认新密码<input id="qvPwdNew2" type="password" placeholder="再次输入新密码" autocomplete="new-password"${save}></label>
      </div>
      <div class="dialog-foot">
        <button type="button" class="btn"${on('click', 'qvCloseModal', 'qvPwdModal')}>取消</button>
        <button type="button" class="btn main"${on('click', 'qvChangePwdSave')}>保存</button>
      </div>`,
      { focus: true },
    );
  },

  qvChangePwdSave(): void {
    // Read again on saving, since the session may have ended while the dialog was open. That
    // problem names no field, so nothing is focused.
    const user = qv.qvCurrentUser();
    const problem = problemOf(user);
    if (problem) {
      qv.showToast(problem.text, 'error');
      if (problem.field) byId(problem.field)?.focus();
      return;
    }
    // The user cannot be null here, because problemOf reports a missing one. The password must be
    // set before savePlatform, or the old one would be saved.
    qv.qvSetPwd(user!, typed('qvPwdNew'));
    qv.savePlatform();
    qv.qvCloseModal('qvPwdModal');
    qv.showToast('密码已修改，请牢记新密码');
  },
};
type PasswordOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PasswordOperations {}
}

export function install(): void {
  define(operations);
}
