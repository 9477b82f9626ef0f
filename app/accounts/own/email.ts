/** Binds an e-mail address to the own account, with a code that shows that it is the user's. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { isEmail } from '../../core/kit/texts.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { asker } from '../../core/work/asker.ts';
import { hasContacts } from '../contact.ts';
import { bindingOf, keepBinding } from '../email-map.ts';

/**
 * Five minutes, checked only on confirming, for codes of either kind.
 */
const VALID_MS = 300_000;

/**
 * Holds either a code or a verificationId, depending on who made the code; qvBindEmailConfirm
 * chooses its way of checking by that.
 */
interface Pending {
  /** For which the code was asked. */
  email: string;
  /**
   * Set when the code is there, not when it was asked for, so the wait for the service does not
   * shorten its life.
   */
  ts: number;
  /** The code that this page has made itself; without it, the service knows the right one. */
  code?: string;
  verificationId?: string;
  isExistingUser?: boolean;
}

/**
 * Lives outside the dialog, so closing and reopening that keeps a requested code usable. A new
 * code replaces it, and bind clears it.
 */
let pending: Pending | null = null;
/** Of several requests the last one counts, whichever answer comes last. */
let request = 0;
/**
 * True while the service checks a code, so that a second Enter or click does not send the same
 * check again.
 */
let verifying = false;

/**
 * A field that is not on the page reads as '', which the checks below refuse like an empty one.
 */
const typed = (id: string): string => byId<HTMLInputElement>(id)?.value.trim() ?? '';
const refuse = (text: string): void => qv.showToast(text, 'error');
const tip = (text: Markup): void => put(byId('qvBindEmailTip'), text);

/** Where this page may ask for mails with codes. */
const mails = () => (qv.__qvOtpReady ? qv.__qvCloud?.auth : undefined);

function buttonSays(text: string, enabled: boolean): void {
  const button = byId<HTMLButtonElement>('qvSendEmailBtn');
  if (!button) return;
  button.textContent = text;
  button.disabled = !enabled;
}

/** Without mails, the page shows the code itself. */
function showOwnCode(email: string, reason = ''): void {
  // From 100000 to 999999: the random part runs from 0 to 899999, so there are six digits without
  // a leading zero.
  const code = String(100_000 + Math.floor(Math.random() * 900_000));
  pending = { email, code, ts: Date.now() };
  buttonSays('重新获取', true);
  tip(
    html`演示验证码：<b class="own-code">${code}</b>　（未真实发送邮件，仅用于本机记录邮箱）${reason && html`<br>${reason}`}`,
  );
  qv.showToast('已生成演示验证码，请填入上方输入框');
}

/**
 * Both ways of checking end here. The address goes into the account and also into this computer's
 * own map, from which qvRestoreLocalEmail puts it back when a copy of the account arrives without
 * one. Clearing the pending code means that it serves for one binding.
 */
function bind(user: UserAccount, email: string): void {
  user.email = email;
  user.emailVerified = true;
  keepBinding(user, email);
  pending = null;
  qv.savePlatform();
  qv.qvCloseModal('qvBindEmailModal');
  qv.qvRenderUserBar();
  qv.qvAudit('账号', '绑定邮箱', `账号「${user.username}」绑定并验证邮箱 ${email}`);
  qv.showToast(`邮箱已绑定并验证：${email}`);
}

/**
 * Expects an account that has been through qvRestoreLocalEmail, so that an address bound earlier
 * is filled in. The hint about mails is chosen when the dialog opens; qvSendEmailCode looks again
 * for itself.
 */
const form = ({ email = '', emailVerified }: UserAccount): Markup => html`<div class="account-form">
  <p>为当前账号记录邮箱，用于接收通知与账号标识${email && html`；当前已绑定：<b>${email}</b>${emailVerified && '（已验证）'}`}。${hasContacts() && '找回密码请通过「登录—忘记密码」联系管理员。'}</p>
  <label class="field">邮箱地址<input id="qvBindEmail" type="email" placeholder="请输入邮箱" value="${email}" autocomplete="email"></label>
  <div class="field"><label for="qvBindCode">验证码</label>
    <span class="code-row"><input id="qvBindCode" type="text" inputmode="numeric" placeholder="6 位验证码" autocomplete="one-time-code"${on('enterkey', 'qvBindEmailConfirm')}><button type="button" class="btn secondary" id="qvSendEmailBtn"${on('click', 'qvSendEmailCode')}>获取验证码</button></span></div>
  <p class="banner" id="qvBindEmailTip">${
    mails()
      ? '点击「获取验证码」后，验证码将发送至上述邮箱（云端邮件服务下发），请在 5 分钟内查收并填入。'
      : '当前站点未接入云端邮件服务：点击「获取验证码」后将在本页显示演示验证码，可直接填入完成邮箱记录；需要真实邮件下发请用官方分享链接打开。'
  }</p>
</div>
<div class="dialog-foot">
  <button type="button" class="btn"${on('click', 'qvCloseModal', 'qvBindEmailModal')}>取消</button>
  <button type="button" class="btn main"${on('click', 'qvBindEmailConfirm')}>绑定确认</button>
</div>`;

const operations = {
  /** The copy of an account that comes from the service has no address. */
  qvRestoreLocalEmail<T extends UserAccount | null>(user: T): T {
    // An address that the account already has wins over the map. The account is changed in place
    // and handed back, and null passes through.
    const binding = user && !user.email && bindingOf(user);
    if (binding) {
      user.email = binding.email;
      user.emailVerified = binding.verified;
    }
    return user;
  },

  qvOpenBindEmail(): void {
    const user = qv.qvRestoreLocalEmail(qv.qvCurrentUser());
    if (!user) {
      refuse('请先登录');
      qv.qvOpenLogin();
      return;
    }
    qv.qvModal('qvBindEmailModal', '绑定邮箱', form(user), { focus: true });
  },

  async qvSendEmailCode(): Promise<void> {
    const email = typed('qvBindEmail');
    if (!isEmail(email)) return refuse('请输入正确的邮箱');
    const auth = mails();
    // Counted before the way without mails is taken, so that a code made by the page also outdates
    // a request still under way. If request 1 answers after request 2 has begun, 1 !== 2 drops its
    // answer before it can overwrite the pending code.
    const mine = ++request;
    if (!auth) return showOwnCode(email);
    buttonSays('发送中…', false);
    const isStillHere = asker();
    const { data, error } = await auth.sendOtp({ email });
    if (mine !== request || !isStillHere()) return;
    if (error)
      return showOwnCode(email, `云端发送失败：${error.message || '请稍后重试'}，已自动切换为演示验证码。`);
    // Without an id there would be nothing for verifyOtp to refer to, so this counts as a failed
    // sending.
    if (!data?.verificationId) return showOwnCode(email, '云端未返回有效凭证，已自动切换为演示验证码。');
    const { verificationId, isExistingUser } = data;
    pending = { email, verificationId, isExistingUser, ts: Date.now() };
    buttonSays('重新获取', true);
    tip(html`验证码已发送至 <b>${email}</b>，请在 5 分钟内查收邮件并填入。`);
    qv.showToast('验证码已发送至邮箱');
  },

  async qvBindEmailConfirm(): Promise<void> {
    const user = qv.qvRestoreLocalEmail(qv.qvCurrentUser());
    if (!user || verifying) return;
    const email = typed('qvBindEmail');
    const token = typed('qvBindCode');
    if (!isEmail(email)) return refuse('请输入正确的邮箱');
    if (!token) return refuse('请输入验证码');
    // Also catches that no code was asked for yet: undefined differs from the address. An address
    // edited after the code came needs a new code.
    if (pending?.email !== email) return refuse('请先向该邮箱获取验证码');
    if (Date.now() - pending.ts > VALID_MS) return refuse('验证码已过期，请重新获取');
    const { code, verificationId, isExistingUser } = pending;
    // A code made here is compared here, without the service. A wrong entry leaves it pending, so
    // the user may try again until it expires.
    if (code) return token === code ? bind(user, email) : refuse('验证码错误');

    // Fetched anew, as the connection may have gone since the code was sent.
    const auth = mails();
    if (!auth) return refuse('云端连接已断开，请重新获取验证码');
    verifying = true;
    const isStillHere = asker();
    const { error } = await auth.verifyOtp({ email, verificationId, token, isExistingUser });
    // Released before the check below, so that a result nobody waits for does not block the next
    // attempt.
    verifying = false;
    if (!isStillHere()) return;
    if (error) return refuse(`验证失败：${error.message || '验证码错误'}`);
    // A newer copy of the account may have come meanwhile.
    const now = qv.qvUserById(user.id);
    // An account that has been removed during the wait gets no binding.
    if (now) bind(now, email);
  },
};
type EmailOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends EmailOperations {}
}

export function install(): void {
  define(operations);
}
