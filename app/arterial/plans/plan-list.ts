/** The saved plans: list, popup, loading, deleting, and all of them as a spreadsheet. */
import { spotSchemeDayLabel } from '../../archive/schemes/windows.ts';
import { OWN_PHASES, tellPhases } from '../../archive/sync/fitting-phases.ts';
import { planNow } from '../../archive/sync/looked-up.ts';
import { isIssuedAsSet, isIssuedOtherwise } from '../../archive/sync/plans-beside.ts';
import { lineAxis, savedBands, solvedWithOffsets } from '../../core/engine/index.ts';
import { on } from '../../core/kit/events.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { attempt, define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed, follow, shows } from '../../core/kit/views.ts';
import type { TimingScheme } from '../../core/model/archive.ts';
import { junctionName, replaceJunctions } from '../../core/model/junction-list.ts';
import type { Intersection, Line, LineSchedule, SavedPlan } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { recordCity } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import { stillAllowed } from '../../shell/rights.ts';
import { mayEdit } from '../editor/junction-edit.ts';
import { tellTakenHours } from '../editor/line-schedule.ts';
import { forgetChoice } from '../solve/optimise.ts';
import { offerSheet, SHEET_TYPE, sheetText } from './html-sheet.ts';
import { openPlan } from './open-plan.ts';
import { junctionsFrom, missingIn } from './plan-junctions.ts';
import { planLineName, planRemark } from './plan-record.ts';
import { issueSchedule } from './plan-save.ts';
import { exportDate } from './timing-sheet.ts';

const POPUP = 'schemeListModal';
const QUESTION = 'planLoadModal';
const EMPTY = '暂无已保存方案（在「干线优化」页点「保存方案」后，记录会出现在这里）';

/** The line that a plan belongs to; a new one with the plan's line id when it has been deleted. */
function lineOf(plan: SavedPlan): Line {
  const known = plan.lineId && qv.lineById(plan.lineId);
  if (known) return known;
  const line = qv.newLine(planLineName(plan.name || '') || '载入干线');
  if (plan.lineId) line.id = plan.lineId;
  line.__namedAfter = plan.id;
  state.lines.push(line);
  qv.cfgTreeFilterClear();
  return line;
}

/**
 * Lines keep different names, and the archive follows. The line's other plans keep theirs: loading an older one
 * gives the line its old name again.
 */
function nameAfterPlan(line: Line, plan: SavedPlan): void {
  const wanted = planLineName(plan.name || '').trim();
  if (!wanted || wanted === line.name) return;
  const before = line.name;
  line.name = qv.qvLineUniqueName(wanted, line.id);
  line.__namedAfter = plan.id;
  qv.qvLineRenameSyncRefs(before, line.name);
  qv.toastAlso(`干线「${before}」随方案改名为「${line.name}」`);
}

/** The hours with which a plan was issued, in words. */
const hoursOf = ({ start, end, mode: dateMode = 'daily', dates }: LineSchedule): string => {
  const days = dateMode === 'daily' ? '' : `${spotSchemeDayLabel({ dateMode, dates })} `;
  return start && end ? `${days}${start}–${end}` : '各路口自己的运行时段';
};

/**
 * Its junctions had gone back to their own plans when the line was deleted. The hours of this plan are issued again, those of
 * its others with them.
 */
function bringBack(line: Line, plan: SavedPlan): void {
  qv.toastAlso(() => {
    const following = qv.qvLineGoverned(line).length;
    const hours = qv.qvLineIssues(line) && plan.schedule ? `在 ${hoursOf(plan.schedule)} ` : '';
    return `已恢复干线「${line.name}」${following ? `，${following} 个路口${hours}改随其运行` : ''}`;
  });
  // Of several plans for the same hours, the one saved last was in force.
  const others = new Map(
    state.savedPlans.flatMap(({ lineId, schedule, name }) =>
      lineId === line.id && schedule ? [[hoursOf(schedule), name]] : [],
    ),
  );
  others.delete(hoursOf(plan.schedule ?? {}));
  const named = [...others].map(([hours, name]) => `${hours}（「${name}」）`);
  if (named.length) qv.toastAlso(`其余时段 ${named.join('、')}在载入并保存相应方案后恢复`);
  if (plan.schedule && qv.qvPermOk('config', 'edit')) {
    attempt('lineToSpotSync', line, line.solution);
    tolerate('issueSchedule', () => issueSchedule(line, plan));
  }
}

/** The spacings of neighbours, in whichever order those stand. */
const spacingsOf = (junctions: readonly Intersection[]) =>
  junctions.slice(1).map(({ name, distance }, i) => ({
    ends: [junctions[i].name, name].sort().join('\n'),
    of: `「${name}」`,
    value: Math.round(distance),
  }));

/** The design speeds from one to the next and back. */
const speedsOf: typeof spacingsOf = (junctions) =>
  junctions.slice(1).flatMap(({ name, inSpeed }, i) => [
    { ends: `${junctions[i].name}\n${name}`, of: '上行 ', value: junctions[i].outSpeed },
    { ends: `${name}\n${junctions[i].name}`, of: '下行 ', value: inSpeed },
  ]);

/** A plan brings the spacings and speeds with which it was saved, also where others have been typed since. */
function tellWays(former: readonly Intersection[], present: readonly Intersection[]): void {
  const changes = (typedOf: typeof spacingsOf, unit = ''): string => {
    const before = new Map(typedOf(former).map(({ ends, value }) => [ends, value]));
    const found = typedOf(present).flatMap(({ ends, of, value }) => {
      const known = before.get(ends);
      return known && known !== value ? `${of}${known} → ${value}${unit}` : [];
    });
    return [...new Set(found)].join('、');
  };
  const [spacings, speeds] = [changes(spacingsOf, ' m'), changes(speedsOf)];
  if (spacings) qv.toastAlso(`间距随方案改回：${spacings}`);
  if (speeds) qv.toastAlso(`设计速度随方案改回：${speeds} km/h`);
}

/** Whether the sections between its junctions are others than when the plan was saved. */
const hasMoved = ({ intersections }: Line, plan: SavedPlan): boolean =>
  intersections.some(
    (it, i) => Math.round(it.distance) !== Math.round(num(plan.intersections?.[i]?.distance)),
  );

/** What a plan was issued with. Where junctions have moved since, its offsets were others then. */
function issuedThen(line: Line, plan: SavedPlan): TimingScheme | null {
  const intersections = line.intersections.map((it, i) => {
    return { ...it, distance: num(plan.intersections?.[i]?.distance) };
  });
  const then = { ...line, intersections };
  then.solution = solvedWithOffsets(then, plan.offsets, state);
  return qv.qvLineIssuedWith(then);
}

/**
 * A plan that was issued comes back with its hours, or the next save would put it into those of another one. Plans of earlier
 * versions don't know them.
 */
function takeHours(line: Line, plan: SavedPlan): void {
  const issued = plan.schedule ? null : (qv.qvLineIssuedWith(line) ?? issuedThen(line, plan));
  if (issued) giveHours(line, issued);
  else Object.assign(qv.qvLineSchedule(line), structuredClone(plan.schedule));
  if (plan.schedule && !isIssuedAsSet(line) && isIssuedOtherwise(line))
    qv.toastAlso('该时段已下发的配时与本方案不同，保存会用本方案取代它');
  else tellTakenHours(line);
}

function giveHours(line: Line, issued: TimingScheme): void {
  // Issued in each junction's own hours, which have come with the plan.
  if (issued.lineName !== undefined) {
    Object.assign(qv.qvLineSchedule(line), { start: '', end: '', mode: 'daily', dates: [], allDay: false });
    return;
  }
  const { start = '', end = '', dateMode = 'daily', dates = [] } = issued;
  const allDay = start === '00:00' && end === '24:00';
  Object.assign(qv.qvLineSchedule(line), { start, end, mode: dateMode, dates: [...dates], allDay });
}

/**
 * What a plan would change of its arterial's street, in words. Directions that nobody has chosen follow the street by
 * themselves; one without junctions has nothing to lose.
 */
function streetChanges(plan: SavedPlan, line: Line): string {
  if (!line.intersections.length) return '';
  const onlyIn = (one: SavedPlan | Line, other: SavedPlan | Line): string =>
    missingIn(other, one)
      .map((it) => `「${junctionName(it, one.intersections.indexOf(it))}」`)
      .join('');
  const [removed, added] = [onlyIn(line, plan), onlyIn(plan, line)];
  const turns = line.dirManuallySet && plan.upDir && plan.upDir !== line.upDir;
  return [removed && `移除${removed}`, added && `加入${added}`, turns && `上行方向改为${plan.upDir}`]
    .filter(Boolean)
    .join('，');
}

function askFirst(plan: SavedPlan, line: Line, changes: string): void {
  qv.qvModal(
    QUESTION,
    '载入方案？',
    html`<p>方案「${plan.name}」的路口或方向与干线现在的不同。载入方案会<b>用它覆盖干线现在的配置</b>：${changes}。</p>
      <p class="tip">要保留现在的路口和方向，请在载入后改回来，再保存方案。干线现在的方案会留在「历史方案」中。</p>
      <div class="dialog-foot">
        <button type="button" class="btn main"${on('click', 'qvCloseModal', QUESTION)}>取消</button>
        <button type="button" class="btn"${on('click', 'applyPlan', planNow(plan))}${stillAllowed('config', 'edit', '载入方案')}>载入方案</button>
      </div>`,
    { line },
  );
  // Others may come while the user is asked.
  follow(['line', 'lines'], QUESTION, () => {
    const now = qv.lineById(line.id);
    const present = now && streetChanges(plan, now);
    if (now && present) askFirst(plan, now, present);
  });
}

/** Arterials bear the name of the plan that was loaded last: the junctions tell whose plan one is. */
function whosePlan({ name, lineId, intersections: its = [] }: SavedPlan): string[] {
  const isNumbered = !!name && planLineName(name) !== name;
  const ends = `${junctionName(its[0], 0)} – ${junctionName(its.at(-1), its.length - 1)}`;
  return [isNumbered || !its.length ? '' : ends, qv.lineById(lineId) ? '' : '干线已不存在'];
}

function planItem(plan: SavedPlan): Markup {
  const { up, down } = savedBands(plan, state);
  const issued = plan.schedule && ` · 保存时下发 ${hoursOf(plan.schedule)}`;
  const remark = planRemark(plan);
  const details = [...whosePlan(plan), plan.savedAt, remark && `备注：${remark}`];
  return html`<div class="plan-item">
    <div><b>${plan.name}</b><small>${plan.intersections?.length ?? 0} 个路口 · 周期 ${plan.cycleTime || 0}s · 上行 ${Math.round(up)}s / 下行 ${Math.round(down)}s${issued}</small><small>${details.filter(Boolean).join(' · ')}</small></div>
    <span>
      <button type="button" class="text-btn" title="查看该方案的绿波带运行动画（打开即按系统时钟实时推进）"${on('click', 'qvRunFromPlan', planNow(plan))}>看实时运行</button>
      <button type="button" class="text-btn"${on('click', 'qvPlanLoad', planNow(plan))}>载入</button>
      <button type="button" class="text-btn danger"${on('click', 'deletePlan', planNow(plan))}>删除</button>
    </span>
  </div>`;
}

/** Plans of all cities can be loaded, but only the arterials of the chosen one are in sight. */
function showCityOf({ city }: Line): void {
  if (qv.qvIsNationwide() || sameCity(city, state.city) || !qv.qvCityAllowed(city)) return;
  qv.onCityChange(city);
  qv.toastAlso(`已切换到「${city}」`);
}

const operations = {
  /** The button 载入. Viewing a plan goes through `applyPlan` as well, and needs no right. */
  qvPlanLoad(index: number): void {
    if (!mayEdit('edit', '载入方案')) return;
    const plan = state.savedPlans[index];
    const line = plan && qv.lineById(plan.lineId);
    const changes = line && streetChanges(plan, line);
    if (line && changes) askFirst(plan, line, changes);
    else qv.applyPlan(index);
  },

  applyPlan(index: number): void {
    const plan = state.savedPlans[index];
    if (!plan) return;
    const isBack = !qv.lineById(plan.lineId);
    const line = lineOf(plan);
    line.city = plan.city || line.city || recordCity(state.city);
    showCityOf(line);
    if (line.intersections.length) qv.qvHistSave('edit', '载入方案前', false, line);
    nameAfterPlan(line, plan);
    const axis = lineAxis(line);
    line.upDir = plan.upDir || line.upDir;
    line.downDir = plan.downDir || qv.DIR_OPPOSITE[line.upDir];
    // Junctions that keep their present phases release other ones for the line then.
    if (lineAxis(line) !== axis) for (const it of line.intersections) qv.autoCoordFlags(it, line);
    line.commonCycle = plan.cycleTime || line.commonCycle;
    line.cycleMin = plan.cycleMin || line.cycleMin;
    line.cycleMax = plan.cycleMax || line.cycleMax;
    const { junctions, kept, renewed } = junctionsFrom(plan, line);
    tellPhases(kept, '在该方案中的相位不适合档案中的路口，保留现有相位');
    tellPhases(renewed, OWN_PHASES);
    const former = line.intersections;
    replaceJunctions(line, junctions);
    qv.ensureLineShape(line);
    tellWays(former, line.intersections);
    attempt('qvLineRelease', line);

    if (plan.direction) state.direction = plan.direction;
    if (plan.outWeight !== undefined && state.direction === 'two-way') {
      state.outWeight = plan.outWeight;
      state.inWeight = plan.inWeight;
    }
    if (plan.phaseScheme) state.phaseScheme = plan.phaseScheme;
    // The phases of the plan, not those that would be chosen today. Its offsets belong to them.
    const isAsSaved = !kept.length && !renewed.length && !hasMoved(line, plan);
    line.solution = solvedWithOffsets(line, isAsSaved ? plan.offsets : undefined, state);
    forgetChoice(line);
    line.solutionAt = localDateTime();
    line.loadedPlan = plan.id;
    delete line.sentFor;
    takeHours(line, plan);
    qv.fillParameters();
    qv.selectLine(line.id);
    if (isBack) bringBack(line, plan);
    qv.qvCloseModal(QUESTION);
    qv.qvCloseModal(POPUP);
    qv.showToast(`已载入方案：${plan.name}`);
  },

  deletePlan(index: number): void {
    const plan = state.savedPlans[index];
    if (!plan || !confirm(`确认删除方案记录「${plan.name}」？`)) return;
    const line = qv.lineById(plan.lineId);
    // No other takes its place as the open one.
    if (line && openPlan(line) === plan) line.loadedPlan = plan.id;
    state.savedPlans.splice(index, 1);
    if (line && qv.qvLineIssues(line))
      qv.toastAlso(
        '已下发到路口的时段照常执行，要缩短请把同一方案先按原来、再按新的「总运行时段」各保存一次',
      );
    changed('plans');
    qv.showToast('方案已删除');
    const popup = byId(POPUP);
    if (popup && popup.style.display !== 'none') qv.openSchemeListPop();
  },

  schemeListHTML(): Markup {
    const plans = state.savedPlans;
    return plans.length ? html`${plans.map(planItem)}` : html`<p class="empty">${EMPTY}</p>`;
  },

  renderSchemes(): void {
    put(byId('schemeList'), qv.schemeListHTML());
  },

  openSchemeListPop(): void {
    const count = state.savedPlans.length;
    qv.qvModal(
      POPUP,
      '方案记录',
      html`<div class="plans-head"><span>共 <b>${count}</b> 条已保存方案 · 载入后可在「路网监控」页查看</span>${
        count > 0 &&
        html`<button type="button" class="btn small secondary"${on('click', 'exportSchemesXls')}>⬇ 导出 Excel</button>`
      }</div>${qv.schemeListHTML()}`,
      { width: 'wide' },
    );
    follow(['plans', 'lines'], POPUP, () => qv.openSchemeListPop());
  },

  exportSchemesXls(): void {
    const plans = state.savedPlans;
    if (!plans.length) {
      qv.showToast('暂无方案可导出', 'error');
      return;
    }
    const table = {
      head: ['序号', '方案名', '路口数', '周期(s)', '上行带宽(s)', '下行带宽(s)', '保存时间'],
      rows: plans.map((p, i) => {
        const { up, down } = savedBands(p, state);
        return [
          i + 1,
          p.name || '',
          p.intersections?.length ?? 0,
          p.cycleTime || 0,
          p.outBand ? up.toFixed(1) : '',
          p.inBand ? down.toFixed(1) : '',
          p.savedAt || '',
        ];
      }),
    };
    offerSheet(
      `绿波方案记录_${exportDate()}.xls`,
      () => sheetText([table]),
      `已导出 ${plans.length} 条方案记录`,
      SHEET_TYPE,
    );
  },
};
type PlanListOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PlanListOperations {}
}

export function install(): void {
  define(operations);
  shows(['plans', 'lines'], 'schemeList', 'renderSchemes');
}
