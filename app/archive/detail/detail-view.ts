/** One entry in full, as markup. The drawings are put into it once it is on the page. */

import { isRough, qvFmtLL } from '../../core/junction/positions.ts';
import { on, value } from '../../core/kit/events.ts';
import { flag, html, type Markup } from '../../core/kit/markup.ts';
import { type OpResult, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { cityOf, provinceOf } from '../../geo/regions.ts';
import { archCtrlLabel, createdAt, trafficNote } from '../entries/entry-facts.ts';
import { isForeign } from '../entries/own-entries.ts';
import { archTypeLabel } from '../entries/regions.ts';
import { archPhaseCell } from '../list/phase-cell.ts';
import { isOutdated } from '../schemes/period-schemes.ts';
import { archSchemeCoversAllDay, periodCovering, planAt } from '../schemes/running.ts';
import { clockText, spotSchemeDayLabel } from '../schemes/windows.ts';
import { withPlansTied } from '../sync/filed-plans.ts';
import { schemeNow } from '../sync/looked-up.ts';
import { OUTDATED } from '../timing/period-cards.ts';

/**
 * What runs at one moment: the plan if there is one, its name, its cycle, its phases, and whether
 * it was chosen by hand.
 */
type Running = OpResult<'qvRunsNow'>;

export const STATUS = { prefix: 'archDetailSt', skipKpis: true, noPhaseTable: true };

/**
 * `C` is the cycle of what runs now, handed in by `detailOf`; a cycle of 0 is shown as a dash.
 */
function figures(entry: ArchiveEntry, C: number): Markup {
  // The rough position is asked about first: such an entry can have coordinates, those of the
  // map's centre, and they would otherwise be shown like a real place.
  const cells: [string, Markup | string][] = [
    ['路口名称', entry.name || '未命名'],
    ['所属区域', `${provinceOf(entry)} · ${cityOf(entry)}`],
    ['路口形状', archTypeLabel(entry.plan?.type)],
    ['控制方式', archCtrlLabel(qv.archControlNow(entry))],
    ['周期', C ? html`${C} <small>s</small>` : '—'],
    ['LOS', qv.qvServiceLevel(entry)],
    ['位置', isRough(entry) ? '未定位（暂标在地图中心）' : qvFmtLL(entry.lat, entry.lng) || '未定位'],
    ['建档时间', createdAt(entry) || '—'],
  ];
  return html`<div class="figures ad-figures">${cells.map(([label, text]) => html`<div><span>${label}</span><b>${text}</b></div>`)}</div>`;
}

/** What the chart of a period can show: the periods, else the plans, else only the entry itself. */
export function chartNames(entry: ArchiveEntry): string[] {
  const { periods, schemes } = withPlansTied(entry);
  // An empty list of periods counts like a missing one. The result has at least one name, on which
  // `followedName` relies; an item without a name is called 默认, so periods named 早高峰 and '' give
  // both 早高峰 and 默认.
  const items = periods?.length ? periods : (schemes ?? []);
  return items.length ? items.map(({ name }) => name || '默认') : ['默认'];
}

/** What the chart says of the flows of the junction's own design. */
const OWN_FLOWS = '路口设计';

/**
 * Whose traffic the chart shows: the running plan's, that of the junction's own plan while an arterial runs, else that of
 * the period at this moment.
 */
export function followedName(entry: ArchiveEntry): string {
  const tied = withPlansTied(entry);
  const { periods, schemes } = tied;
  const names = chartNames(tied);
  // In order of preference. The running plan may be an arterial's, whose name the chart doesn't
  // know; then the junction's own plan is tried. With periods 早高峰 and 平峰 and an arterial's plan
  // running, the first name is passed over and 早高峰 is taken if that is the own plan at this hour.
  const running = [qv.archRunningScheme(tied)?.name, planAt({ schemes }, null).name];
  const named = running.find((name) => name && names.includes(name));
  // Without periods nothing can be looked up by the hour, so the first name serves.
  if (named || !periods?.length) return named ?? names[0];
  // Between two periods no period covers the moment, and the flows of the junction's own design
  // stand in.
  return periodCovering(periods)?.name || OWN_FLOWS;
}

function drawings(entry: ArchiveEntry, flowPeriod: string | undefined, shown: string): Markup {
  const names = chartNames(entry);
  // The own design is added as a hidden choice unless a period has that very name: the box can
  // then show it when `shown` falls back on it, but nobody can pick it from the list.
  const choices = [...names, ...(names.includes(OWN_FLOWS) ? [] : [OWN_FLOWS])].map(
    (name) =>
      html`<option${flag('selected', name === shown)}${flag('hidden', !names.includes(name))}>${name}</option>`,
  );
  const tag = flowPeriod && html` <span class="tag">${flowPeriod}</span>`;
  // The note is given only where no period's flows are drawn.
  const note = !flowPeriod && trafficNote(entry);
  return html`<div class="ad-pair">
    <section><h4 class="section-title">路口渠化图${tag}</h4><svg id="archDetailDiag" viewBox="0 0 560 560"></svg></section>
    <section><h4 class="section-title">流量流向图${tag}${note && html` <span class="hint warn">${note}</span>`}</h4><svg id="archDetailFlow" viewBox="-40 -48 640 660"></svg></section>
    <section class="ad-status">${qv.qvSpotStatusBlocks(entry, STATUS)}</section>
    <section><h4 class="section-title">该时段流量图 · <span id="archDetailPeriod">${shown}</span>
      <select id="archDetailPeriodPick" class="small" aria-label="时段"${on('change', 'archDetailFlowPick', value)}>${choices}</select>
      <span class="hint">（随生效时段自动切换）</span></h4><svg id="archDetailPeriodFlow" viewBox="-40 -48 640 660"></svg></section>
  </div>`;
}

/** The phases of the bar above it. */
function phaseTable({ plan }: ArchiveEntry, { phases: { list }, C }: Running): Markup | false {
  // Both are needed: a design without phases of its own gets no table, even if the bar has phases
  // to show.
  if (!plan?.phases?.length || !list.length) return false;
  const rows = list.map((phase, i) => {
    // The share counts the green alone, while the column before it shows the whole phase: with 35
    // s of which 30 s are green, in a cycle of 90 s, it is 33.3%, not 38.9%. Without a cycle it is
    // 0, not a division by zero.
    const share = C ? (phase.green / C) * 100 : 0;
    return html`<tr><td>${i + 1}</td><td class="name">${spotPhaseLabel(phase)}</td><td class="num">${phase.time} s</td><td class="num">${share.toFixed(1)}%</td></tr>`;
  });
  return html`<table class="table dense"><thead><tr><th>序</th><th>相位</th><th class="num">相位时间</th><th class="num">绿信比</th></tr></thead><tbody>${rows}</tbody></table>`;
}

/**
 * Only a plan chosen by hand can be switched off here, which returns the choice to the clock. One
 * that runs by its hours has a plain tag, since there is nothing to undo.
 */
function statusOf(entry: ArchiveEntry, scheme: TimingScheme, running: boolean, pinned: boolean): Markup {
  if (running && pinned)
    return html`<button type="button" class="btn tiny secondary" title="点击恢复按时间自动判定"${on('click', 'archDisableScheme', entry.id)}>运行中 · 手动</button>`;
  if (running) return html`<span class="tag ok">运行中</span>`;
  return html`<button type="button" class="btn tiny quiet" title="点击启用该计划：置顶运行，原运行计划自动停用"${on('click', 'archEnableScheme', entry.id, schemeNow(entry, scheme))}>启用</button>`;
}

function runningNote({ name, scheme, pinned, C }: Running): Markup {
  const window = scheme
    ? `（${spotSchemeDayLabel(scheme)} ${scheme.start}–${scheme.end}）`
    : `（全天 · 周期 ${C}s）`;
  // Worked out for every plan but shown only for one chosen by hand, which runs all day whatever
  // its hours say.
  const span = archSchemeCoversAllDay(scheme)
    ? '本计划原为全天方案，全天执行。'
    : '时段未覆盖全天且无其它启用计划接续，已扩展为全天执行，避免任何时刻出现无方案空档。';
  return html`当前 <span id="archDetailNow">${clockText()}</span> 生效计划：<b>${name}</b>${window}${
    pinned && html` · <b>手动启用</b>，原自动计划已停用；${span}`
  }`;
}

function schemeTable(entry: ArchiveEntry, run: Running): Markup {
  const { schemes = [] } = entry;
  if (!schemes.length)
    return html`<p class="hint">暂无配时计划（时段方案）。可在「编辑配时」中配置时段并保存。</p>`;
  const { scheme: running, name: runningName } = run;
  // From here on `pinned` is the plan itself, not the yes or no of `run.pinned`.
  const pinned = run.pinned ? running : null;
  // A new array, so the entry keeps its own order: of A, B and C with C chosen by hand, the table
  // shows C, A, B.
  const ordered = pinned ? [pinned, ...schemes.filter((s) => s !== pinned)] : schemes;
  const rows = ordered.map((scheme) => {
    // Compared by identity: `run.scheme` has to be the very object in the entry's list. With a
    // copy, no row of the list would be marked as running, and a pinned plan would appear twice.
    const isRunning = scheme === running;
    const { name, start, end } = scheme;
    // The running row takes the cycle from `run`, so it agrees with the figure at the top of the
    // dialog.
    const C = isRunning ? run.C : qv.qvSchemeCycle(scheme);
    return html`<tr${isRunning && html` class="running"`}><td${isRunning && html` class="name"`}>${name}${isOutdated(entry, scheme) && html` ${OUTDATED}`}</td><td>${start || '-'}–${end || '-'}</td><td>${spotSchemeDayLabel(scheme)}</td><td class="num">${C ? `${C} s` : '—'}</td><td class="ops">${statusOf(entry, scheme, isRunning, scheme === pinned)}</td></tr>`;
  });
  return html`<table class="table dense"><thead><tr><th>计划名称</th><th>适用时间</th><th>适用日期</th><th class="num">周期</th><th class="ops">状态</th></tr></thead><tbody>${rows}</tbody></table>
    <p class="hint">${runningName && runningNote(run)} ${!pinned && '点击任一计划右侧「启用」可手动指定执行计划（单选）。'}</p>`;
}

/**
 * The operations a button may lead to, each by its name in the registry and called for one entry's
 * id. Another way out has to be added here before `wayOut` accepts it.
 */
type WayOut = 'archiveEditWizard' | 'archiveOpenTiming' | 'archiveGoOptimize' | 'qvAdoptSharedUI';

/** Leads on from the dialog, which closes first. */
const wayOut = (label: string, op: WayOut, id: string, look = '', title = ''): Markup =>
  html`<button type="button" class="btn ${look}"${title && html` title="${title}"`}${on('click', 'archDetailLeave', op, id)}>${label}</button>`;

function foot(entry: ArchiveEntry): Markup {
  const { id } = entry;
  const close = html`<button type="button" class="btn"${on('click', 'qvCloseModal', 'archDetailModal')}>关闭</button>`;
  const optimise = wayOut('去优化', 'archiveGoOptimize', id, 'main');
  // Somebody else's entry can be copied or optimised but neither edited nor deleted from here, so
  // this branch returns before those buttons are made.
  if (isForeign(entry)) {
    const { label, name } = qv.qvArchSource(entry);
    return html`${close}<span class="ad-source">${label}档案 · 来自 ${name}（只读）</span>${wayOut('另存为我的路口', 'qvAdoptSharedUI', id)}${optimise}`;
  }
  const steps = '5 步向导：定位 → 基础信息 → 车道流量 → 时段 → 相位';
  return html`${close}<button type="button" class="btn danger"${on('click', 'archiveDelete', id)}>删除</button>
    ${wayOut('编辑档案（5 步）', 'archiveEditWizard', id, '', steps)}${wayOut('编辑配时', 'archiveOpenTiming', id)}${optimise}`;
}

export function detailOf(entry: ArchiveEntry, flowPeriod: string | undefined, shown: string): Markup {
  // Asked once and handed to every part: if each asked for itself, a plan that changes between two
  // calls could leave the figures, the phase bar and the tables at odds. `flowPeriod` labels the
  // two upper drawings, `shown` the chart of the period; they may differ.
  const run = qv.qvRunsNow(entry);
  const { phases, C } = run;
  return html`${figures(entry, C)}${drawings(entry, flowPeriod, shown)}
    <h4 class="section-title">方案相位条</h4>${archPhaseCell(entry, 'detail', phases)}
    <div class="ad-tables"><div>${phaseTable(entry, run)}</div>
      <div><h4 class="section-title">配时计划（时段方案）</h4>${schemeTable(entry, run)}</div></div>
    <div class="dialog-foot">${foot(entry)}</div>`;
}
