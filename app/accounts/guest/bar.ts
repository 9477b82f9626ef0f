/** Tells guests what they may do, below the header, and how to get further. */
import { element, on } from '../../core/kit/events.ts';
import { byId, html, put, show } from '../../core/kit/markup.ts';
import { define } from '../../core/kit/registry.ts';
import { hasContacts } from '../contact.ts';
import { toggleContact } from '../login-dialog.ts';

/**
 * Draws the bar that guests see and the contact box below it. Both are built at the first showing
 * and then stay in the page; later calls only redraw the bar's content and switch its visibility.
 * The box lies beside the bar, not in it, so redrawing leaves it alone, but hiding has to cover
 * both.
 */
const CONTACT = '联系管理员 / 账号申请';

function build(): HTMLElement {
  const bar = document.createElement('div');
  bar.id = 'qvGuestBar';
  bar.className = 'qv-guest-bar';
  const box = document.createElement('div');
  box.id = 'qvGuestContactBox';
  box.className = 'qv-guest-contact';
  box.hidden = true;
  const header = document.querySelector('.app-header');
  if (header) header.after(bar, box);
  else document.body.append(bar, box);
  return bar;
}

const operations = {
  qvRenderGuestBar(shown: boolean): void {
    // Nothing is built for users who never were guests.
    if (!shown && !byId('qvGuestBar')) return;
    const bar = byId('qvGuestBar') ?? build();
    put(
      bar,
      html`<span class="tag">游客模式</span>
        <span>当前未登录，游客模式<b>仅可浏览</b>路网状态与既有方案；配置参数、搭接试算、最优计算、保存方案等操作需先登录。</span>
        ${hasContacts() && html`<button type="button" class="text-btn qv-gb-contact"${on('click', 'qvToggleGuestContact', element)}>${CONTACT}</button>`}
        <button type="button" class="btn small qv-gb-btn"${on('click', 'qvOpenLogin')}>立即登录</button>`,
    );
    show(bar, shown);
    // Showing the bar again doesn't open the box: it stays closed until its button is used.
    if (!shown) show(byId('qvGuestContactBox'), false);
  },

  qvToggleGuestContact(link: HTMLElement): void {
    toggleContact('qvGuestContactBox', link, CONTACT);
  },
};
type GuestBarOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends GuestBarOperations {}
}

export function install(): void {
  define(operations);
}
