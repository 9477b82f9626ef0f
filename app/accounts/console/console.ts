/** The console's panes: which one is open, and drawing it anew. */
import { byId, html, put, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import { PANES } from '../tab.ts';
import { onlyAdmins, refusal } from './parts.ts';

/**
 * The pane that qvUmRender draws; it changes only when an administrator opens another one.
 */
let UM_CUR = 'users';

/**
 * The names are looked up in the registry when a pane is drawn, so the renderers may be installed
 * after this module.
 */
const RENDERERS = {
  users: 'qvUmRenderUsers',
  org: 'qvUmRenderOrg',
  perm: 'qvUmRenderPerm',
  region: 'qvUmRenderRegion',
  audit: 'qvUmRenderAudit',
  data: 'qvUmRenderData',
} as const;

const operations = {
  qvUmNav(pane: string): void {
    const admin = onlyAdmins('仅管理员可进入用户管理');
    if (admin) UM_CUR = pane;
    // Without the right, every pane is emptied, so nothing drawn earlier for an administrator
    // stays in the document, and the users pane is shown to hold the refusal.
    for (const [key, , , id] of PANES) {
      show(byId(id), key === (admin ? pane : 'users'));
      if (!admin) put(byId(id), html``);
    }
    if (!admin) {
      // Must come after the loop, which has just emptied this pane.
      put(byId('umPaneUsers'), refusal('当前账号没有管理员权限，无法查看或修改账号、权限、组织与操作日志。'));
      return;
    }
    for (const entry of document.querySelectorAll<HTMLElement>('[data-um]'))
      entry.classList.toggle('active', entry.dataset.um === pane);
    qv.qvUmRender();
  },

  /** Draws the open pane anew. */
  qvUmRender(): void {
    // A pane without an entry in RENDERERS is drawn as the region pane.
    if (qv.qvIsAdmin()) qv[RENDERERS[UM_CUR as keyof typeof RENDERERS] ?? RENDERERS.region]();
  },
};
type ConsoleOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ConsoleOperations {}
}

export function install(): void {
  define(operations);
  // Given as a function because the variable is reassigned; a plain value would stay at 'users'.
  expose('UM_CUR', () => UM_CUR);
  shows(['entry'], 'tab-usermgmt', () => qv.qvUmNav('users'));
}
