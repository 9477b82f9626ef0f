/** How a user gets an account or a new password. What is not set is not shown. */
import { html, type Markup } from '../core/kit/markup.ts';
import { define } from '../core/kit/registry.ts';
import { type Contact, settings } from '../core/kit/settings.ts';

const isSet = ({ id, code }: Contact): boolean => !!(id || code);

/** Links to the contacts are left out without any. */
export const hasContacts = (): boolean => isSet(settings.adminContact) || isSet(settings.newsChannel);

const card = (title: string, caption: string, contact: Contact): Markup | false =>
  isSet(contact) &&
  html`<figure>
    <b>${title}</b>${contact.code && html`<img src="${contact.code}" width="148" height="148" alt="${title}">`}
    ${contact.id && html`<figcaption>${caption}：${contact.id}</figcaption>`}
  </figure>`;

/** The page that offers the program for download. */
export const downloadLink = (): Markup =>
  html`<a class="text-btn" href="${settings.clientDownload}" target="_blank" rel="noopener noreferrer">⬇ 下载 / 更新客户端</a>`;

const operations = {
  qvApplyQRHtml(): Markup {
    const { adminContact, newsChannel } = settings;
    const ways = [
      isSet(adminContact) && '请扫描下方管理员微信申请账号',
      isSet(newsChannel) && '关注官方公众号获取更新动态',
    ].filter(Boolean);
    return html`<div class="contacts">
      <p>本系统账号由平台管理员统一分配。${ways.join('；')}${ways.length > 0 && '。'}</p>
      <div>${card('管理员微信（扫码申请账号）', '微信号', adminContact)}${card('官方公众号（关注获取动态）', '公众号ID', newsChannel)}</div>
      <p class="hint">忘记密码：请${isSet(adminContact) && '用上述微信'}联系管理员重置。游客模式仅可浏览，配置与试算需登录。</p>
    </div>`;
  },
};
const table = { ...operations, hasContacts };
type ContactOperations = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends ContactOperations {}
}

export function install(): void {
  define(table);
}
