/** The pane 操作日志: everybody's entries, filtered and page by page. */
import './log.css';
import { offerFile } from '../../core/kit/download.ts';
import { on, value } from '../../core/kit/events.ts';
import { localDate } from '../../core/kit/local-time.ts';
import { byId, flag, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import type { AuditEntry } from '../../core/model/accounts.ts';
import { entriesOf } from '../log-rows.ts';
import { platform } from '../store.ts';
import { logFile } from './log-file.ts';
import {
  CATEGORIES,
  filterLog,
  type LogFilter,
  type LogPage,
  NO_FILTER,
  pageOf,
  pageSize,
} from './log-filter.ts';
import { ringEntries, setRing } from './ring.ts';

/**
 * Shows the log to admins and lets them filter, page through, export and clear it. Filter and page
 * are kept in this module; the operations that change them end by calling qvUmRenderAudit, which
 * draws the whole pane anew. A redraw takes the full list from qvAuditAll, filters it, cuts out
 * one page and hands the same counts to the tools, the table and the pager. The export reads the
 * same filter, so the file agrees with what the list is narrowed to.
 */
let __qvAuditFilter: LogFilter = { ...NO_FILTER };
const __qvAuditPage = { page: 1, size: 10 };

const PAGES: Readonly<Record<string, string>> = {
  monitor: '路网监控',
  archive: '路口档案',
  spot: '单点优化',
  config: '干线配置',
  solution: '绿波方案',
  evaluation: '交通评价',
  videoanalysis: '视频分析',
  usermgmt: '用户管理',
  system: '系统',
  login: '登录',
};
const ROLES: Readonly<Record<string, string>> = { admin: '管理员', guest: '游客' };
/**
 * A page without a label shows its key, and an entry without a page a dash.
 */
const pageLabel = (page: string): string => PAGES[page] ?? (page || '—');
/**
 * Any role beside the two listed counts as an ordinary user.
 */
const roleLabel = (role: string): string => ROLES[role] ?? '用户';

/** What the filters offer: reading it takes long in a large log, and it changes with that only. */
let offered: { of: readonly AuditEntry[]; users: string[]; categories: string[] } | undefined;

function choices(all: readonly AuditEntry[]) {
  // qvAuditAll returns the same array until the log changes, so comparing identity is enough.
  // Changing the filter or turning a page doesn't read the log again.
  if (offered?.of === all) return offered;
  const found = [ringEntries(), ...platform().__auditRows.map(entriesOf)].flat().map(({ cat }) => cat);
  offered = {
    of: all,
    users: [...new Set(all.map(({ user }) => user))].sort(),
    categories: [...new Set([...found.filter(Boolean), ...CATEGORIES])],
  };
  return offered;
}

const option = (value: string, label: string, chosen: string): Markup =>
  html`<option value="${value}"${flag('selected', value === chosen)}>${label}</option>`;

const sizes = (size: number): Markup =>
  html`<select class="small" title="每页显示条数" aria-label="每页显示条数"${on('change', 'qvAuditSize', value)}>${[10, 20, 50, 100, 200].map((n) => option(`${n}`, `每页 ${n} 条`, `${size}`))}</select>`;

/**
 * A button is disabled if it leads nowhere. On page 1 of 3, « aims at 1, the current page, and ‹
 * at 0, so both are disabled, while › aims at 2 and » at 3. An empty title leaves out both
 * attributes, for labels that already say it in words.
 */
const step = (label: string, title: string, to: number, { page, pages }: LogPage): Markup =>
  html`<button type="button" class="btn small"${title && html` title="${title}" aria-label="${title}"`}${flag('disabled', to < 1 || to > pages || to === page)}${on('click', 'qvAuditPage', to)}>${label}</button>`;

function tools(all: readonly AuditEntry[], count: number, at: LogPage): Markup {
  const { user, cat, kw, from, to } = __qvAuditFilter;
  const { users, categories } = choices(all);
  const day = (field: 'from' | 'to', label: string, chosen: string) =>
    html`<input type="date" class="small" aria-label="${label}" value="${chosen}"${on('change', 'qvAuditSetF', field, value)}>`;
  const pages = html`　·　第 ${at.page} / ${at.pages}页 <span class="hint">↕ 表格区可用鼠标滚轮上下滑动，表头保持可见</span>`;
  return html`<div class="column-tools log-tools">
    <select class="small" aria-label="用户"${on('change', 'qvAuditSetF', 'user', value)}>${option('', '全部用户', user)}${users.map((name) => option(name, name, user))}</select>
    <select class="small" aria-label="类别"${on('change', 'qvAuditSetF', 'cat', value)}>${option('', '全部类别', cat)}${categories.map((name) => option(name, name, cat))}</select>
    <input type="text" class="small" id="qvAuditKw" placeholder="搜索操作/详情/账号" aria-label="搜索操作/详情/账号" autocomplete="off" value="${kw}"${on('input', 'qvAuditSetF', 'kw', value)}>
    <span class="log-days">${day('from', '起始日期', from)}~${day('to', '结束日期', to)}</span>
    <button type="button" class="btn small quiet"${on('click', 'qvAuditReset')}>重置</button>
    <button type="button" class="btn small"${on('click', 'qvAuditSync')}>刷新同步</button>
    <button type="button" class="btn small"${on('click', 'qvAuditExport')}>导出 CSV</button>
    <button type="button" class="btn small text danger"${on('click', 'qvAuditClear')}>清空</button>
    <span class="log-quick"><span class="hint">共 ${count} 条 · 第 ${at.page}/${at.pages} 页</span>${sizes(at.size)}${step('‹', '上一页', at.page - 1, at)}${step('›', '下一页', at.page + 1, at)}</span>
    <p class="log-sum">共 ${all.length} 条记录，当前筛选 ${count} 条${count > 0 && pages}</p>
  </div>`;
}

function row({ id, at, user, name, role, net, cat, act, detail, page }: AuditEntry): Markup {
  // An unknown category borrows the look of 系统 but keeps its own text in the cell.
  const style = (CATEGORIES as readonly string[]).includes(cat) ? cat : '系统';
  return html`<tr data-key="${id}"><td>${at}</td>
    <td class="name">${user}${name && name !== user && html`<small>${name}</small>`}</td>
    <td>${role === 'admin' ? html`<b class="self">${roleLabel(role)}</b>` : roleLabel(role)}</td>
    <td title="${qv.qvNetText(net) || '未采集到网络信息'}">${qv.qvNetText(net, true) || '—'}</td>
    <td>${cat ? html`<span class="tag log-cat" data-cat="${style}">${cat}</span>` : '—'}</td>
    <td>${act}</td><td class="log-detail">${detail}</td><td>${pageLabel(page)}</td></tr>`;
}

const HEADS = ['时间', '账号', '角色', '网络位置', '类别', '操作', '详情', '页面'];

function table(entries: readonly AuditEntry[]): Markup {
  // Also what a filter without matches leads to.
  if (!entries.length)
    return html`<p class="empty">暂无操作记录。完成一次登录、保存配时或修改账号后，这里会出现记录。</p>`;
  return html`<div class="column-body um-table log-view" tabindex="0" role="region" aria-label="操作日志列表，可用鼠标滚轮上下滚动">
    <table class="table sticky"><thead><tr>${HEADS.map((head) => html`<th>${head}</th>`)}</tr></thead><tbody>${entries.map(row)}</tbody></table></div>`;
}

/**
 * Entries are counted from 0 and the end is exclusive: page 3 of 25 entries at 10 each has from 20
 * and to 25, shown as 21–25. Without entries the result is false, and no footer is drawn.
 */
function pager(count: number, at: LogPage): Markup | false {
  const { page, pages, from, to, numbers } = at;
  return (
    count > 0 &&
    html`<footer class="pager"><span>第 ${from + 1}–${to} 条 / 共 ${count} 条</span>${sizes(at.size)}
      ${step('«', '首页', 1, at)}${step('‹ 上一页', '', page - 1, at)}${numbers.map(
        (n) =>
          html`<button type="button" class="btn small"${n === page && html` aria-current="page"`}${on('click', 'qvAuditPage', n)}>${n}</button>`,
      )}${step('下一页 ›', '', page + 1, at)}${step('»', '末页', pages, at)}</footer>`
  );
}

const operations = {
  qvUmRenderAudit(): void {
    const pane = byId('umPaneAudit');
    if (!qv.qvIsAdmin()) {
      // Emptied, not just left as it is: entries drawn for an admin must not remain for the next
      // user.
      put(pane, html``);
      return;
    }
    const all = qv.qvAuditAll();
    const found = filterLog(all, __qvAuditFilter);
    const at = pageOf(found.length, __qvAuditPage.page, __qvAuditPage.size);
    // pageOf may have corrected the page, and the corrected one is kept. If the log shrinks from
    // 43 entries to none while page 5 is open, page 1 is stored; otherwise 5 would return as soon
    // as the log had grown again.
    Object.assign(__qvAuditPage, { page: at.page, size: at.size });
    put(
      pane,
      html`<section class="panel column log"><header><h3 class="section-title">操作日志</h3>
          <p class="hint">账号库内所有用户的关键操作都会留痕：登录、账号与权限变更、单点配时保存、干线优化与保存、台账增删改。日志随账号库同步到云端，管理员在任意设备都能看到全员操作。</p></header>
        ${tools(all, found.length, at)}${table(found.slice(at.from, at.to))}${pager(found.length, at)}</section>`,
    );
  },

  qvAuditSetF(field: keyof LogFilter, chosen = ''): void {
    // Replaces the filter by a changed copy. An empty value lifts the restriction on that field.
    __qvAuditFilter = { ...__qvAuditFilter, [field]: chosen };
    // The old page number means nothing in a list filtered differently.
    __qvAuditPage.page = 1;
    qv.qvUmRenderAudit();
  },

  qvAuditReset(): void {
    __qvAuditFilter = { ...NO_FILTER };
    __qvAuditPage.page = 1;
    qv.qvUmRenderAudit();
  },

  qvAuditPage(page: number): void {
    // Only the lower end is secured here; the number of pages is known when drawing, and pageOf
    // limits the upper end there.
    __qvAuditPage.page = Math.max(1, Math.round(Number(page) || 1));
    qv.qvUmRenderAudit();
    const pane = byId('umPaneAudit');
    // Both the pane and the table in it can scroll, so each goes back to its top. The last step
    // moves the page itself, and only as far as needed to bring the panel into view.
    pane?.scrollTo(0, 0);
    pane?.querySelector('.log-view')?.scrollTo(0, 0);
    pane?.firstElementChild?.scrollIntoView({ block: 'nearest' });
  },

  qvAuditSize(size: number | string): void {
    // Starts over at page 1, since a page number stands for other entries at another size: page 3
    // begins with entry 21 at 10 each, but with entry 101 at 50. The select passes text, which
    // pageSize turns into a number from 10 to 200.
    Object.assign(__qvAuditPage, { page: 1, size: pageSize(size) });
    qv.qvUmRenderAudit();
  },

  qvAuditSync(): void {
    // The sync isn't awaited: the redraw comes 1600 ms after its start and shows what is held here
    // by then.
    void qv.qvCloudSync();
    after(1600, () => qv.qvUmRenderAudit());
  },

  qvAuditExport(): void {
    // Asked here too, because the operation can be called without the pane being drawn.
    if (!qv.qvIsAdmin()) {
      qv.showToast('仅管理员可导出操作日志', 'error');
      return;
    }
    // Everything the filter leaves goes into the file, not just the page on screen: with 25
    // matches at 10 each, it has 25 rows.
    const entries = filterLog(qv.qvAuditAll(), __qvAuditFilter);
    const text = logFile(entries, { role: roleLabel, page: pageLabel, place: qv.qvNetText });
    offerFile(`操作日志_${localDate()}.csv`, new Blob([text], { type: 'text/csv;charset=utf-8' }));
    qv.showToast(`已导出 ${entries.length} 条操作记录`);
  },

  qvAuditClear(): void {
    if (!qv.qvIsAdmin()) {
      qv.showToast('仅管理员可清空操作日志', 'error');
      return;
    }
    if (!confirm('确认清空操作日志？本机与云端所有用户的操作记录都会被删除，且不可恢复。')) return;
    const store = platform();
    // qvAuditAll unites the ring with the users' rows, so both have to be emptied; entries left in
    // either would show again.
    setRing([]);
    // The rows themselves stay, each with an empty list. They go into a new array, because
    // qvAuditAll tells by the array's identity whether its united list still holds.
    store.__auditRows = store.__auditRows.map((held) => ({ ...held, region: { audit: [] } }));
    qv.savePlatform(true);
    qv.qvCloudTouch();
    qv.qvUmRenderAudit();
    qv.showToast('操作日志已清空');
  },
};
type LogPaneOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LogPaneOperations {}
}

export function install(): void {
  define(operations);
  // A function, since each change of the filter puts another object into the variable; the object
  // of the start would soon be outdated.
  expose('__qvAuditFilter', () => __qvAuditFilter);
  expose('__qvAuditPage', () => __qvAuditPage);
}
