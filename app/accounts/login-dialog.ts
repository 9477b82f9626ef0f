/** Signing in from the page, for guests who have passed the gate. */
import { element, on } from '../core/kit/events.ts';
import { byId, html, put, show } from '../core/kit/markup.ts';
import { define, qv, tolerate } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { downloadLink, hasContacts } from './contact.ts';
import { liftOverGate } from './gate/gate.ts';
import { hearOf, refusalOf } from './sign-in.ts';

/** The service is being asked about whoever signs in. */
let isAsking = false;

const HELP = '联系管理员 / 账号申请 · 忘记密码';

const operations = {
  qvOpenLogin(): void {
    qv.qvModal(
      'qvLoginModal',
      '登录',
      html`<div class="account-form"><label class="field">用户名<input id="qvLoginU" type="text" placeholder="请输入用户名" autocomplete="username" spellcheck="false"${on('enterkey', 'qvDoLogin')}></label>
        <label class="field">密码<input id="qvLoginP" type="password" placeholder="请输入密码" autocomplete="current-password"${on('enterkey', 'qvDoLogin')}></label>
        ${hasContacts() && html`<button type="button" class="text-btn" aria-expanded="false"${on('click', 'qvToggleLoginHelp', element)}>${HELP}</button><div id="qvLoginHelpBox" hidden></div>`}
        <p class="hint">账号由管理员统一分配，未分配账号请联系管理员；未登录时为游客模式，仅可浏览，配置与试算需登录。</p>
        ${settings.clientDownload && html`<p class="banner"><span><b>💻 Windows 客户端 v${settings.version}</b><br>建议安装桌面版，地图加载与本地缓存更稳定；下载页仅提供官方安装包（绿色免安装版已下架）。<br>${downloadLink()}</span></p>`}</div>
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvCloseModal', 'qvLoginModal')}>取消</button>
          <button type="button" class="btn main" id="qvLoginBtn"${on('click', 'qvDoLogin')}>登录</button>
        </div>`,
      { focus: true },
    );
    liftOverGate('qvLoginModal');
  },

  async qvDoLogin(): Promise<void> {
    if (isAsking) return;
    const value = (id: string) => byId<HTMLInputElement>(id)?.value ?? '';
    const [name, password] = [value('qvLoginU').trim(), value('qvLoginP')];
    isAsking = true;
    byId('qvLoginBtn')?.classList.add('busy');
    await hearOf(name, password);
    isAsking = false;
    byId('qvLoginBtn')?.classList.remove('busy');
    // Whoever has closed the dialog meanwhile, or signed in at the gate, wants nothing more of it.
    if (!byId('qvLoginModal')?.checkVisibility()) return;
    if (qv.qvLogin(name, password)) qv.qvCloseModal('qvLoginModal');
    else qv.showToast(refusalOf(name, password, false), 'error');
  },

  qvToggleLoginHelp(link: HTMLElement): void {
    toggleContact('qvLoginHelpBox', link, HELP);
    qv.qvFitOpenOverlays();
  },

  /** Accounts are made by administrators, the first one by the program outside the page. */
  qvInitAdmin(): void {
    qv.showToast('账号由管理员在云端「用户管理」统一分配，本版本不支持自助创建管理员账号', 'error');
  },
  qvInitAdminSave(): false {
    qv.showToast('账号由管理员统一分配，禁止自助创建管理员账号', 'error');
    return false;
  },
};
type LoginOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends LoginOperations {}
}

/** Opens or closes a box with the contacts below the link that asks for it. */
export function toggleContact(id: string, link: HTMLElement, label: string): void {
  const box = byId(id);
  if (!box) return;
  const open = box.hasAttribute('hidden');
  if (open) put(box, tolerate('qvApplyQRHtml', () => qv.qvApplyQRHtml()) ?? html`加载联系人失败，请刷新重试`);
  show(box, open);
  link.textContent = open ? '收起' : label;
  link.setAttribute('aria-expanded', String(open));
  if (open) box.scrollIntoView({ block: 'nearest' });
}

export function install(): void {
  define(operations);
}
