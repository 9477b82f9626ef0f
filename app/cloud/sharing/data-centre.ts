/** The administrator's view of what all accounts have in the data service. */
import { archPhaseSet } from '../../archive/entries/entry-facts.ts';
import { JunctionSet } from '../../archive/sync/same-junction.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, join, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { define, qv, wrap } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection, Line, SavedPlan } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { itEffPhases } from '../../core/model/phase-serve.ts';
import { soundEntries } from '../../core/model/sound-archive.ts';
import { type NamedPhase, qvPhaseCnName } from '../../core/phases/phase-names.ts';
import { whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { longList } from '../../shell/long-list.ts';
import type { DataRow } from '../tables.ts';
import { qvArchDoc } from './creators.ts';
import type { OwnerOverview } from './overview.ts';
import './sharing.css';

/** Junctions of a line that are told one by one. */
const MOST = 12;
const KINDS = { line: '干线', plan: '方案', point: '点位', config: '配置' } as const;

/**
 * Zero, an empty string and a missing time become NaN through `||`, so they show as `-`, like an
 * unreadable date, and not as a day in 1970.
 */
function timeText(time: number | string | undefined): string {
  const date = new Date(time || Number.NaN);
  return Number.isNaN(date.getTime()) ? '-' : date.toLocaleString('zh-CN', { hour12: false });
}

/**
 * Whatever is falsy becomes `-`, and that includes 0: a plan with cycle time 0 reads `-s`.
 */
const text = (value: unknown): string => String(value || '-');
/**
 * A cast, not a check: a field may be missing or of another type than `T` says, so callers need
 * their own defaults and guards.
 */
const docOf = <T>(row: DataRow): Partial<T> => qvArchDoc(row) as Partial<T>;
const nameOf = (row: DataRow): string => text(docOf<{ name: string }>(row).name || row.name);

function cityOf(prefs: Record<string, unknown>): string {
  try {
    // The preference holds JSON text. A missing one turns into the text `undefined`, which doesn't
    // parse and ends in the catch; the text `null` does parse, and `?.` covers it.
    return text((JSON.parse(String(prefs['qv-city'])) as { city?: unknown } | null)?.city);
  } catch {
    return '-';
  }
}

const themeOf = ({ 'qv-theme': theme }: Record<string, unknown>): string =>
  theme === 'dark' ? '深色' : theme === 'light' ? '浅色' : text(theme);

/**
 * An empty object counts as no preferences, so the table shows a dash and the detail says that
 * nothing has been synchronised.
 */
const hasPrefs = (prefs: OwnerOverview['prefs']): prefs is Record<string, unknown> =>
  !!prefs && Object.keys(prefs).length > 0;

function phasesText(phases: unknown): string {
  // The value may come from a stored document, so anything but a list counts as empty and ends in
  // the fallback text.
  const list = Array.isArray(phases) ? (phases as (NamedPhase & { time?: number })[]) : [];
  const told = list.map((phase) => `${qvPhaseCnName(phase)} ${Math.round(num(phase?.time))}s`);
  return told.join(' / ') || '未配置相位';
}

function accountRow(of: OwnerOverview): Markup {
  const { owner, owner_name, isAdmin, prefs } = of;
  const count = (n: number) => html`<td class="num${!n && ' none'}">${n}</td>`;
  const shown = hasPrefs(prefs) ? `主题 ${themeOf(prefs)} · 地市 ${cityOf(prefs)}` : '—';
  return html`<tr data-key="${owner}">
    <td><b>${owner_name}</b><small>${owner}</small></td>
    <td><span class="tag${isAdmin && ' info'}">${isAdmin ? '管理员' : '用户'}</span></td>
    ${count(of.lines.length)}${count(of.plans.length)}${count(of.points.length)}${count(of.sharedCount)}
    <td>${shown}</td><td>${timeText(of.lastAt)}</td>
    <td class="ops"><button type="button" class="text-btn"${on('click', 'qvUmDataDetail', owner)}>查看</button></td>
  </tr>`;
}

function pane(): Markup {
  // Asked at each drawing, before any rows are read; `qvUmDataDetail` asks again for itself.
  if (!qv.qvDataSync.isAdmin()) return html`<p class="panel empty">仅管理员可查看全量数据。</p>`;
  const { rows, online, lastErr, lastDetail } = qv.qvDataSync.status();
  const all = qv.qvDataSync.overview();
  const state = `云端 ${rows} 行 · ${online ? '已连接' : '离线'}${lastErr && ` · ${lastErr}`}`;
  return html`<section class="panel column data-centre">
    <header><h3 class="section-title">数据中心 · 全账号业务数据</h3><span class="data-state${online && ' online'}" title="${lastDetail}">${state}</span></header>
    <div class="column-body um-table">${
      all.length
        ? html`<table class="table sticky">
        <thead><tr><th>账号</th><th>角色</th><th class="num">干线</th><th class="num">方案档案</th><th class="num">点位数</th><th class="num">已共享</th><th>界面配置</th><th>最近更新</th><th class="ops">操作</th></tr></thead>
        <tbody>${all.map(accountRow)}</tbody></table>`
        : html`<p class="empty">云端暂无业务数据。用户保存干线 / 新建点位后会自动出现在这里。</p>`
    }</div></section>`;
}

/**
 * What a junction runs now; of another account's, whose arterials aren't here, the timing that its archive entry was
 * given last. Designs don't hold their phases.
 */
function phasesOfPoint(row: DataRow): string {
  // Several accounts can hold copies under one id, so the id alone doesn't do: without the owner
  // check, another account's row could show the timing of this account's junction.
  const isOwn = qv.qvDataSync.owner()?.key === row.owner;
  // Entries with `__sharedRef` are passed over even when the id fits. Without a match, the archive
  // document below serves, as it does for another account.
  const own = isOwn && state.spotLedger.find(({ id, __sharedRef }) => id === row.obj_key && !__sharedRef);
  if (own) return phasesText(qv.qvRunsNow(own).phases.list);
  // `qvArchDoc` hands out the row's own document unless it was text. The clone keeps whatever
  // `soundEntries` may change away from the loaded row.
  const [entry] = soundEntries([structuredClone(qvArchDoc(row))]);
  return phasesText(archPhaseSet(entry).list);
}

/**
 * The row travels with the entry, because `phasesOfPoint` needs its owner and key once a junction
 * has been matched.
 */
type Point = Partial<ArchiveEntry> & { row: DataRow };

/** Where arterials cross, only one of them times the junction: its archive entry tells. */
function junctionRows(junctions: readonly Intersection[], points: JunctionSet<Point>): Markup {
  if (!junctions.length) return nothing;
  const phasesOf = (it: Intersection): string => {
    const point = it && points.find(it);
    // Without a matching point among this account's, the phases that the line itself holds are
    // told.
    return point ? phasesOfPoint(point.row) : phasesText(itEffPhases(it));
  };
  // With 15 junctions, 12 are written out and this line gives the total of 15, not the 3 left
  // over. With exactly 12 it doesn't appear.
  const rest = junctions.length > MOST && html`<p>…共 ${junctions.length} 个</p>`;
  return html`<div class="data-junctions">${junctions
    .slice(0, MOST)
    .map((it) => html`<p><span>${it?.name || '路口'}：</span>${phasesOf(it)}</p>`)}${rest}</div>`;
}

function lineOf(row: DataRow, points: JunctionSet<Point>): Markup {
  const { prov = '', city = '', intersections } = docOf<Line>(row);
  const junctions = Array.isArray(intersections) ? intersections : [];
  // A city that is its own province, such as 北京市 in 北京市, is named once; otherwise the province
  // goes before the city.
  return html`<p><b>${nameOf(row)}</b> · ${prov === city ? city : prov + city} · 路口 ${junctions.length} 个 · 更新 ${timeText(row.updated_at)}</p>${junctionRows(junctions, points)}`;
}

function planOf(row: DataRow): Markup {
  const { cycleTime, savedAt } = docOf<SavedPlan>(row);
  return html`<p><b>${nameOf(row)}</b> · 周期 ${text(cycleTime)}s · 保存于 ${text(savedAt)}</p>`;
}

const pointOf = (row: DataRow): Markup => html`<p><b>${nameOf(row)}</b> · ${phasesOfPoint(row)}</p>`;

function sharedOf(row: DataRow, of: OwnerOverview): Markup {
  const { __shareBy, __shareAt } = docOf<ArchiveEntry>(row);
  return html`<p>[${KINDS[row.kind]}] <b>${nameOf(row)}</b> · 共享人 ${__shareBy || of.owner_name || of.owner} · ${text(__shareAt)}</p>`;
}

function prefsOf({ prefs }: OwnerOverview): Markup {
  if (!hasPrefs(prefs)) return html`<p>该账号尚未同步界面配置</p>`;
  // The layer setting is cut after 180 characters, with no sign that more follows.
  const layers = text(prefs['qv-layer-vis']).slice(0, 180);
  return html`<p>主题：${themeOf(prefs)} · 地市：${cityOf(prefs)} · 黄闪提示：${text(prefs.qvYlw3v1)} · 图层：${layers}</p>`;
}

/** An account may have thousands. */
function section(
  title: string,
  rows: readonly DataRow[],
  rowOf: (row: DataRow) => Markup,
  none = '无',
): Markup {
  // `longList` asks for a range, `to` not included, and `rowOf` runs for that range alone. Its
  // work, such as matching junctions, is thus not done up front for the whole list.
  const draw = (from: number, to: number) => join(rows.slice(from, to).map(rowOf), '');
  const list = rows.length
    ? longList(null, `data ${title}`, rows.length, draw)
    : html`<p class="none">${none}</p>`;
  return html`<h3>${title}（${rows.length}）</h3>${list}`;
}

function detail(of: OwnerOverview): Markup {
  // The mark alone decides here, whoever's name it bears; `sharedOf` prints that name, or the
  // account's when there is none.
  const shared = [...of.lines, ...of.plans, ...of.points].filter((row) => qvArchDoc(row).__shared);
  // Built once and used for all lines of the account. `row` comes after the spread, so a field of
  // that name in a document can't displace it.
  const points = new JunctionSet(of.points.map((row): Point => ({ ...docOf<ArchiveEntry>(row), row })));
  return html`<p>账号：<b>${of.owner_name}</b>（${of.owner}）· 最近更新 ${timeText(of.lastAt)}</p>
    <div class="data-detail">
      <div>${section('干线', of.lines, (row) => lineOf(row, points))}${section('方案档案', of.plans, planOf)}</div>
      <div>${section('点位', of.points, pointOf)}
        <h3>界面配置（自动上云，换站点登录同一账号自动跟随）</h3>${prefsOf(of)}
        ${section('已共享给全部用户', shared, (row) => sharedOf(row, of), '无主动共享')}</div>
    </div>`;
}

/** The rows have been read anew, or could not be. */
export function tellDataCentre(): void {
  // A pane that is hidden or not on the page isn't redrawn, which spares building the overview for
  // nobody.
  if (byId('umPaneData')?.checkVisibility()) qv.qvUmRenderData();
}

const operations = {
  qvUmRenderData(): void {
    put(byId('umPaneData'), pane());
  },

  qvUmDataDetail(owner: string): void {
    if (!qv.qvDataSync.isAdmin()) return;
    // The key comes from the clicked table row, but the overview is built anew, so an account that
    // has gone since the drawing ends in the message below.
    const of = qv.qvDataSync.overview().find((one) => one.owner === owner);
    if (of) qv.qvModal('qvDataModal', `数据详情 · ${of.owner_name}`, detail(of));
    else qv.showToast('未找到该账号的数据', 'error');
  },
};
/**
 * The registry's type is taken from the object, so an operation added there is declared without a
 * second list to maintain.
 */
type DataCentreOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DataCentreOperations {}
}

export function install(): void {
  define(operations);
  whenReady('data-centre', () =>
    wrap('qvUmNav', 'data-centre', (next) => (pane) => {
      // The wrapped navigation runs first. The pull is then started without waiting for it, so
      // changing panes doesn't hang on the service; other panes start none.
      next(pane);
      if (pane === 'data') void qv.qvDataSync.pull();
    }),
  );
}
