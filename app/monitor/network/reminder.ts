/** What needs optimising in the city scope: arterials with a narrow green wave, junctions without good timing. */
import { evaluating, gradeOfDesign, gradeOfPlan } from '../../archive/entries/entry-figures.ts';
import { planOfPeriod } from '../../archive/periods/period-plan.ts';
import { countedOf } from '../../archive/periods/typed-traffic.ts';
import { countsOn } from '../../archive/schemes/windows.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { QV_NATION_CITY } from '../../geo/cities.ts';
import { longList } from '../../shell/long-list.ts';
import { runningPlan } from '../current-plans.ts';
import type { PlanBand } from './data.ts';
import { liveTraffic, showSide, sideMode } from './side-panel.ts';

/**
 * Merges two sources into one list for the side panel: arterials judged by how wide their green
 * wave is, and junctions judged by the service level of their plans and periods. Arterials come
 * first, and both become the same kind of item, so one row template draws them all. Grading the
 * junctions may still be under way while the list is drawn, so a redraw is handed along with it.
 * Such redraws go through a check of the panel's mode, so that a late one does not push the
 * ranking aside.
 */
const ENOUGH = 0.4;
/**
 * From 0.4 up an arterial is left out unless its wave has a text of its own; from 0.2 up to 0.4 it
 * is 'warn', below 0.2 'bad'.
 */
const POOR = 0.2;

interface ReminderItem {
  /**
   * Starts with `line:` or `spot:`, so that an arterial and a junction with the same id stay
   * apart.
   */
  key: string;
  name: string;
  /** The arterial, whatever its plan is called. */
  line?: string;
  type: string;
  tip?: string;
  severity: 'bad' | 'warn' | 'todo';
  go: Markup;
}
/** The map's grades divide by something else. */
const BASIS = '带宽占比 = 上下行平均带宽 ÷ 信号周期；地图的五档颜色按协调绿灯时长计算，数值更高';
const WORD = { bad: '较差', warn: '一般', todo: '需配时' } as const;

function arterials(): ReminderItem[] {
  const everywhere = qv.qvIsNationwide();
  // Null stands for no limit. In a city a group stays if its key is among the city's lines or if
  // its current plan lies in the city.
  const ids = everywhere ? null : qv.qvCityLineIds();
  return [...qv.solmonGroupPlans().values()].flatMap((group) => {
    const { key, line, lineName } = group;
    const { p } = group.current;
    if (ids && !ids.has(key) && !qv.qvEntityInCity(p)) return [];
    const plan = runningPlan(group);
    // A band that does not run through counts as 0, however wide it is. With 30 s through one way,
    // 20 s not through the other way and a cycle of 100 s, the width is 15 s and the ratio 0.15:
    // 'bad'.
    const met = ({ bandwidth, through }: PlanBand) => (through ? bandwidth : 0);
    const width = (met(plan.outBand) + met(plan.inBand)) / 2;
    // The average of both directions does not suit a plan for one of them, so its ratio comes from
    // the band grade, and the row's text names that other basis.
    const oneWay = !!plan.direction && plan.direction !== 'two-way';
    const ratio = oneWay ? qv.qvBandGrade(plan).ratio : width / plan.cycleTime;
    const now = line && qv.qvWaveNow(line);
    // A text from the wave as it runs now outweighs a good ratio: the arterial is then listed as
    // 'bad', with that text as its tip.
    if (ratio >= ENOUGH && !now?.text) return [];
    return [
      {
        key: `line:${key}`,
        name: p.name.replace(/ · 方案\d+$/, '') || lineName,
        line: lineName,
        type: now?.text
          ? now.brief
          : `干线绿波 · ${oneWay ? '带宽占绿灯' : '带宽占比'} ${Math.round(ratio * 100)}%`,
        tip: now?.text || BASIS,
        severity: now?.text || ratio < POOR ? 'bad' : 'warn',
        go: on('click', 'qvGotoConfigOptimize', p.lineId ?? ''),
      },
    ];
  });
}

/** Designs whose phases are computed hold none; their service level tells that they have been timed. */
const isTimed = ({ los, plan, linePhases }: ArchiveEntry): boolean =>
  !!(los || plan?.phases?.length || linePhases?.phases?.length);

/**
 * Any other string passes as not weak, so whoever needs a plan that has really been graded must
 * look at `los` as well.
 */
const isWeak = (grade: string): boolean => grade === 'E' || grade === 'F';

/** Whether somebody has counted the traffic of a period's hours once more since. */
const isRecounted = (entry: ArchiveEntry, period: ArchivePeriod): boolean =>
  countedOf(entry, period) !== period;

/** The plan of a period, or one that somebody has filed, that serves its traffic badly, where the junction times itself. */
function weakPlan(entry: ArchiveEntry): TimingScheme | undefined {
  const isIts = ({ fromPeriod, fromNew }: TimingScheme): boolean => !!(fromPeriod || fromNew);
  // Compares by identity: the scheme must be the very object that the period resolves to. Its
  // grade rests on the earlier count, so it is not held against the junction.
  const isFormer = (own: TimingScheme): boolean =>
    !!entry.periods?.some((period) => planOfPeriod(entry, period) === own && isRecounted(entry, period));
  // The first match in the order of the schemes wins, not the worst one.
  const weak = entry.schemes?.find(
    (own) => isIts(own) && countsOn(own) && isWeak(gradeOfPlan(own)) && !isFormer(own),
  );
  // While an arterial governs the junction, its own weak plan is not what runs, so it gives no
  // reason for a reminder.
  return weak && qv.qvRunsNow(entry).by !== 'arterial' ? weak : undefined;
}

/**
 * The periods that lack a plan which serves them well; nothing where there are no periods. The entry's own level is that of the
 * design it was made with.
 */
function badlyTimed(entry: ArchiveEntry): ArchivePeriod[] | null {
  // If each period is switched off or recounted, the result is null as well, and the caller falls
  // back on the entry's own grade.
  const periods = (entry.periods ?? []).filter((period) => countsOn(period) && !isRecounted(entry, period));
  // A period without a graded plan is not well served, and neither is an outdated one, whatever
  // its plan's grade.
  const isWell = (period: ArchivePeriod): boolean => {
    const plan = planOfPeriod(entry, period);
    return !period.outdated && !!plan?.los && !isWeak(gradeOfPlan(plan));
  };
  return periods.length ? periods.filter((period) => !isWell(period)) : null;
}

const drawAgain = (): void => {
  if (sideMode() === 'reminder') qv.renderOptimizeReminder();
};

function junctions(): ReminderItem[] {
  const entries = qv.qvCityLedger();
  // Until then it shows what is known so far.
  evaluating(entries, drawAgain);
  return entries.flatMap((entry): ReminderItem[] => {
    const { id, name } = entry;
    const weak = weakPlan(entry);
    const grade = gradeOfDesign(entry);
    // Three outcomes: an empty list if the design's grade is good or each period is well served, a
    // filled one if some are not, null if there are no periods to go by.
    const left = isWeak(grade) ? badlyTimed(entry) : [];
    // Null has no length, so a weak design without periods stays in the list. So does a junction
    // that was never timed, even if nothing else speaks against it.
    if (!weak && left?.length === 0 && isTimed(entry)) return [];
    const next = left?.find((period) => period.name);
    const saved = next && !next.outdated ? planOfPeriod(entry, next) : undefined;
    // A weak plan that counts now goes before the saved plan of the next period. A period without
    // a graded plan leaves this undefined and is reported as 待优化 instead.
    const poor = weak ?? (saved?.los ? saved : undefined);
    const why = poor
      ? `${poor.name}服务水平 ${gradeOfPlan(poor)}`
      : next
        ? `${next.name}待优化`
        : !left && `服务水平 ${grade}`;
    return [
      {
        key: `spot:${id}`,
        name: name || '单点路口',
        type: why ? `单点路口 · ${why}` : '单点路口',
        severity: 'todo',
        go: on('click', 'qvMonGoSpot', id),
      },
    ];
  });
}

const row = ({ key, name, line, type, tip, severity, go }: ReminderItem): Markup =>
  html`<li class="side-row ${severity}" data-key="${key}"><b title="${line && line !== name ? `${line}：${name}` : name}">${name}</b><span class="tag ${severity}">${WORD[severity]}</span><small${tip && html` title="${tip}"`}>${type}</small><button type="button" class="text-btn"${go}>去优化</button></li>`;

/**
 * The list asks for its rows by range, so only the slice that it wants is turned into markup.
 */
const rowsOf = (items: readonly ReminderItem[]): Markup =>
  longList(
    byId('congestionList'),
    'reminders',
    items.length,
    (from, to) => html`<ul class="side-rows">${items.slice(from, to).map(row)}</ul>`,
  );

const operations = {
  renderOptimizeReminder(): void {
    const waves = arterials();
    const items = [...waves, ...junctions()];
    const everywhere = qv.qvIsNationwide();
    const scope = everywhere ? QV_NATION_CITY : state.city || '未选城市';
    const { lines, spots } = qv.qvCityScopeStat();
    const none = everywhere
      ? '当前保存的方案质量良好，暂无待优化项。'
      : `「${state.city || '当前城市'}」暂无待优化项；档案仍完整保留${qv.qvCityAllowed(QV_NATION_CITY) ? '，点顶栏「🌐 全国」可查看全部' : ''}。`;
    showSide('reminder', {
      stats: html`<p class="side-count"><b>共 ${items.length} 项待优化</b> · ${scope}</p>${
        waves.length > 0 &&
        html`<p class="side-note" title="${BASIS}">带宽占比 = 带宽 ÷ 周期（地图按协调绿灯）</p>`
      }${
        liveTraffic.missing &&
        html`<p class="side-note" title="${liveTraffic.missing}">实时路况未取到 <button type="button" class="text-btn"${on('click', 'loadCongestionWarning', true)}>重新读取</button></p>`
      }`,
      list: items.length
        ? rowsOf(items)
        : !everywhere && lines + spots === 0
          ? qv.qvCityNone('line')
          : html`<p class="empty">${none}</p>`,
    });
  },

  /** From a reminder into the junction's timing. */
  qvMonGoSpot(id: string): void {
    // The junction is opened only if the switch of tabs went through.
    if (qv.switchTab('spot')) qv.archiveGoOptimize(id);
  },
};
type ReminderOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ReminderOperations {}
}

export function install(): void {
  define(operations);
  // First, so that entering after a change draws it once.
  shows(['line', 'lines', 'plans', 'archive', 'city', 'moment'], 'congestionList', drawAgain);
  // Given by name, this one skips the check in `drawAgain`: it brings the reminders back even if
  // the ranking was showing.
  shows(['entry'], 'congestionList', 'renderOptimizeReminder');
}
