/** What the line editor shows: line fields, batch panel, schedule, actions, and a card for every junction. */

import { midnightNote } from '../../archive/schemes/windows.ts';
import { type JunctionItem, junctionItems } from '../../archive/sync/looked-up.ts';
import { offeredAs, phaseType, sameTimes } from '../../core/engine/index.ts';
import { type Arg, checked, choice, on, value } from '../../core/kit/events.ts';
import { flag, html, type Markup, nothing } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { DESIGN_SPEED, FIELD_MAX } from '../../core/model/limits.ts';
import type { Heading, Intersection, Line, Phase } from '../../core/model/line.ts';
import { type NamedPhase, SIDES_NOTE } from '../../core/phases/phase-names.ts';
import { phaseStrip } from '../solve/phase-strip.ts';
import { lineHours } from './line-schedule.ts';

const HEADINGS: readonly Heading[] = ['东', '西', '南', '北'];

/**
 * Groups and keys appear in the list in this order. Only the keys are stored here; each label
 * comes from `qv.phaseLabel`.
 */
const PHASE_GROUPS: readonly [label: string, keys: readonly string[]][] = [
  ['对向通行 · 直行+左转同放（左转流量小时选它）', ['ew_perm', 'ns_perm']],
  ['干线轴向 · 直行', ['ew_str', 'ns_str', 'e_str', 'w_str', 's_str', 'n_str']],
  ['干线轴向 · 左转', ['ew_left', 'ns_left', 'e_left', 'w_left', 's_left', 'n_left']],
  ['单口放行（搭接用）', ['e_thru', 'w_thru', 's_thru', 'n_thru']],
];

/**
 * A key that is in none of the groups, the empty one included, leaves every option unselected.
 * `phaseRow` relies on this for phases that bring an option of their own.
 */
export function phaseOptionsHTML(key: string): Markup {
  return html`${PHASE_GROUPS.map(
    ([label, keys]) =>
      html`<optgroup label="${label}">${keys.map(
        (k) => html`<option value="${k}"${flag('selected', k === key)}>${qv.phaseLabel(k)}</option>`,
      )}</optgroup>`,
  )}`;
}

/**
 * The caller words the options: for 东 the field of the up direction shows 上行 → 东, while the value
 * stays the bare heading.
 */
export function headingOptions(current: string, label: (dir: Heading) => string): Markup {
  return html`${HEADINGS.map((d) => html`<option value="${d}"${flag('selected', d === current)}>${label(d)}</option>`)}`;
}

/** The coordination of a base phase: its own flag, else the rule for its type. */
function isBaseCoord(it: Intersection, index: number, line: Line): boolean {
  const { coord } = it.phases[index];
  // Only a missing flag is left to the rule; a stored false is an answer. The rule gets a copy
  // without `overlapArrangement`, because `index` counts the base phases in `it.phases`. The
  // junction itself is not changed.
  return coord === undefined
    ? qv.isCoordPhase({ ...it, overlapArrangement: undefined }, index, line)
    : !!coord;
}

/**
 * Missing or unreadable values become 0, which `cycleGap` takes to mean that no common cycle is
 * set.
 */
const round = (n: unknown): number => Math.round(Number(n) || 0);
const percent = (ratio: number): string => `${(ratio * 100).toFixed(1)}%`;

/** The fields for the design speeds of both directions. */
export function speedFields({ upSpeed, downSpeed }: Line): Markup {
  // `which` is passed on as the first argument of `ldSetSpeed`, so one operation serves both
  // fields.
  const field = (which: 'up' | 'down', label: string, current: number) =>
    html`<label class="field">${label}<span class="with-unit"><input type="number" min="${DESIGN_SPEED.least}" max="${DESIGN_SPEED.most}" value="${current}"${on('change', 'ldSetSpeed', which, value)} /><i>km/h</i></span></label>`;
  return html`${field('up', '上行设计速度', upSpeed)}${field('down', '下行设计速度', downSpeed)}`;
}

/**
 * Cycle, axis and number of junctions are derived from the line and shown as plain text; only
 * name, headings and speeds can be edited here.
 */
function lineFields(line: Line): Markup {
  const axis = qv.axisLabel(line);
  return html`<div class="ld-fields param-group">
    <label class="field ld-name">干线名称<input type="text" value="${line.name}"${on('change', 'ldSetName', value)} /></label>
    <label class="field">上行方向<select${on('change', 'ldSetUpDir', choice)}>${headingOptions(line.upDir, (d) => `上行 → ${d}`)}</select></label>
    <label class="field">下行方向<select${on('change', 'ldSetDownDir', choice)}>${headingOptions(line.downDir, (d) => `下行 → ${d}`)}</select></label>
    <div class="field">协调轴向<b>${axis}（${line.upDir}↔${line.downDir}）</b></div>
    ${speedFields(line)}
    <div class="field">最大路口周期<b>${qv.lineCycle(line)} s</b></div>
    <div class="field">路口数<b>${line.intersections.length} 个</b></div>
  </div>`;
}

/**
 * The buttons only name operations of the registry, so each name must match a registered one. The
 * sorting button calls `ldAutoOrderAll` in both states; whether `__phaseOrderBackup` is set
 * decides only its label.
 */
function actions(line: Line): Markup {
  return html`<div class="ld-actions param-group">
    <button type="button" class="btn secondary"${on('click', 'ldAddIt')}>+ 添加路口</button>
    <button type="button" class="btn secondary" title="从已建立的路口档案中选取路口加入干线"${on('click', 'archivePickForLine')}>从路口档案选取</button>
    <button type="button" class="btn"${on('click', 'ldRecalcDist')}>按坐标重算间距</button>
    <button type="button" class="btn"${on('click', 'detectDirections')}>按地图走向判断上下行</button>
    <button type="button" class="btn"${on('click', 'ldAutoOrderAll')}>${line.__phaseOrderBackup ? '恢复原有排序' : '相位自动排序'}</button>
    <button type="button" class="btn"${on('click', 'clearArrangements')}>清除已应用的搭接组合</button>
  </div>`;
}

/** The hours in which a junction's timing is issued: the line's, while it has some, else its own. */
function runWindow(it: Intersection, at: Arg<number>, line: Line): Markup {
  const common = lineHours(line);
  // Common hours take precedence: the junction's own schedule is neither shown nor editable until
  // they are cleared.
  if (common)
    return html`<span class="ld-run"><span class="label">方案运行时段</span><b>${common}</b>
      <span class="hint" title="在时间框中按 Delete 键清空">随总运行时段；清空后可逐个设置</span></span>`;
  const s = it.schedule ?? {};
  // The junction's schedule holds only an optional date, so the mode the note needs is derived
  // from it: a date means `custom`, none means `daily`.
  const late = midnightNote({ ...s, dateMode: s.date ? 'custom' : 'daily' });
  const time = (field: 'start' | 'end', shown = '', title: string) =>
    html`<input type="time" class="small" title="${title}" value="${shown}"${on('change', 'ldSetItSchedule', at, field, value)} />`;
  // A time input can't hold 24:00 and would appear blank, so that end is shown as 23:59. The
  // stored schedule keeps its value. With `allDay` set, both fields give way to plain text.
  const window = s.allDay
    ? html`<span>00:00–24:00 全天</span>`
    : html`${time('start', s.start, '方案开始时间（保存后写入单点配时档案）')}<i>–</i>${time('end', s.end === '24:00' ? '23:59' : s.end, '方案结束时间')}`;
  return html`<span class="ld-run"><span class="label">方案运行时段</span>${window}
    <label class="check"><input type="checkbox"${flag('checked', s.allDay)}${on('change', 'ldSetItAllDay', at, checked)} />全天(24:00)</label>
    <label class="inline">生效日期(留空=每日)<input type="date" class="small" value="${s.date ?? ''}"${on('change', 'ldSetItSchedule', at, 'date', value)} /></label>
    ${late && html`<span class="hint">${late}</span>`}
  </span>`;
}

/** How far a junction's cycle is from the line's common cycle; 0 where they agree or none is set. */
function cycleGap(it: Intersection, line: Line): number {
  const common = round(line.commonCycle);
  const gap = qv.itCycle(it) - common;
  // The sign is kept: with a common cycle of 100, a junction at 90 gives -10 and one at 110 gives
  // 10. Differences of up to half a second count as agreement, so 100.4 gives 0.
  return common > 0 && Math.abs(gap) > 0.5 ? gap : 0;
}

/**
 * The index `i` serves for display and for spotting the first junction; the operations get `at`
 * instead. The distance belongs to the segment that ends at a junction, so the first card shows a
 * label in its place.
 */
function head(it: Intersection, i: number, at: Arg<number>, line: Line): Markup {
  const gap = cycleGap(it, line);
  const metres = (field: 'distance' | 'roadWidth', label: string, shown: number) =>
    html`<label class="inline">${label}<input type="number" class="small" min="0" max="${field === 'distance' ? FIELD_MAX.distance : FIELD_MAX.width}" value="${shown}"${on('change', 'ldSetIt', at, field, value)} /><i>m</i></label>`;
  const cycle = gap
    ? html`<b class="bad" title="与公共周期不一致，绿波协调要求各路口周期相同">${qv.itCycle(it)} s <span class="tag bad">≠${round(line.commonCycle)}s</span></b>`
    : html`<b>${qv.itCycle(it)} s</b>`;
  // The name field reports twice: `qvNameTyping` while typing and `ldSetIt` once the change is
  // complete, where an empty name is refused. A missing road width is shown as 30, but a stored 0
  // stays 0.
  return html`<header class="ld-head">
    <span class="no-badge">${i + 1}</span>
    <input type="text" class="ld-it-name" value="${it.name}" aria-label="路口名称" title="路口名称（可修改）；点右侧 ↻ 可按地图位置重新自动取名"${on('input', 'qvNameTyping', at)}${on('change', 'ldSetIt', at, 'name', value)} />
    <button type="button" class="btn small icon-only" title="按该路口在地图上的位置重新自动取名"${on('click', 'qvItRename', at)}>↻</button>
    ${i ? metres('distance', '距上路口', it.distance || 0) : html`<span class="label">起点路口 —</span>`}
    ${metres('roadWidth', '路口宽度', it.roadWidth ?? 30)}
    <span class="inline">周期${cycle}</span>
    <span class="ld-ops">
      <button type="button" class="btn small" title="应用路口台账中的同名配时方案（单点优化「保存到路口台账」归档）"${on('click', 'spotLedgerApplyToLine', '', at)}>台账配时</button>
      <button type="button" class="btn small" title="查看该路口相位方案详情并可导出 Excel"${on('click', 'openItPhaseDetail', at)}>📋 相位方案</button>
      <button type="button" class="btn small danger"${on('click', 'ldDelIt', at)}>删除路口</button>
    </span>
  </header>`;
}

/**
 * `p` must be the position of the phase in `it.phases`, because the coordination flag is looked up
 * there. The operations are given the pair `at` and `own` instead. `locked` disables every control
 * of the row.
 */
function phaseRow(
  it: Intersection,
  [at, own]: [junction: Arg<number>, phase: Arg<number>],
  phase: NamedPhase & Phase,
  p: number,
  line: Line,
  locked: boolean,
): Markup {
  const coord = isBaseCoord(it, p, line);
  // The same `coord` goes into the class and into the text below, so colour and wording of the
  // cell describe the same state.
  const serve = qv.phaseServe(phase.k, line, coord).kind;
  const tip = phaseType(phase.k).dir && html` title="${SIDES_NOTE}"`;
  const off = flag('disabled', locked);
  const move = (step: -1 | 1, label: string, title: string) =>
    html`<button type="button" class="btn tiny icon-only" aria-label="${title}"${off}${on('click', 'ldPhaseMove', at, own, step)}>${label}</button>`;
  // A locked row offers its own type as the only option. In an open row, a phase with `dir` puts
  // an option with an empty value first; as no listed type is selected then, the browser shows
  // that one. A phase without `dir`, such as a plain `ew_str`, is selected among the groups.
  return html`<tr>
    <td>${p + 1}</td>
    <td${tip}><select class="small"${off} aria-label="相位类型"${on('change', 'ldPhaseType', at, own, value)}>${(locked || phase.dir) && html`<option value="${phase.dir ? '' : phase.k}">${qv.spotPhaseLabel(phase)}</option>`}${!locked && phaseOptionsHTML(phase.dir ? '' : phase.k)}</select></td>
    <td><input type="checkbox" aria-label="协调相位"${flag('checked', coord)}${off}${on('change', 'ldPhaseCoord', at, own, checked)} /></td>
    <td${tip}><span class="serve serve-${serve}">${qv.serveText(phase.k, line, coord)}</span></td>
    <td><input type="number" class="small" min="5" max="180" aria-label="相位时间" value="${phase.time || 0}"${off}${on('change', 'ldPhaseTime', at, own, value)} /></td>
    <td class="num"><b class="${coord ? 'ratio-on' : 'ratio-off'}">${percent(qv.greenRatio(it, phase))}</b></td>
    <td>${move(-1, '↑', '上移')}${move(1, '↓', '下移')}</td>
    <td class="ops"><button type="button" class="text-btn danger"${off}${on('click', 'ldPhaseDel', at, own)}>删除</button></td>
  </tr>`;
}

/** What plans of a junction are compared with, where its table has other times by now. */
function present({ typed, phases }: Intersection): Markup {
  // Nothing is shown while the typed times still match the table, or when none were recorded.
  if (!typed || sameTimes(typed, phases)) return nothing;
  const times = typed.map(({ time }) => time).join('+');
  // The cycle is computed from an object holding just the typed phases, so it belongs to the times
  // listed before it and not to the present table: 30+25+35 goes with 90.
  return html`<p class="hint">现状（最后在此填写的时间）${times} = ${qv.itCycle({ phases: typed })}s</p>`;
}

/**
 * The gap is worked out by the same function as in `head`, so the warning here and the mark beside
 * the cycle appear together.
 */
function foot(it: Intersection, at: Arg<number>, line: Line, locked: boolean): Markup {
  const gap = cycleGap(it, line);
  const common = round(line.commonCycle);
  const { overlapArrangement: runs } = it;
  const applied = runs ? ` · 绿波方案已应用：${offeredAs(it, line, runs).label}` : '';
  // Only a positive gap needs a sign added, as a negative one brings its own: against 100, a cycle
  // of 110 reads +10s and one of 90 reads -10s. The offer to scale the phases appears only with a
  // gap.
  const off = gap
    ? html` · 与公共周期 ${common}s 相差 ${gap > 0 ? '+' : ''}${gap}s（该路口相位时长是按自身绿信比算的，未归一到公共周期；绿波协调要求各路口周期一致）
        <button type="button" class="btn small" title="按现有绿信比把该路口各相位时间等比缩放，使合计正好等于公共周期 ${common}s"${on('click', 'ldCycleToCommon', at)}>↻ 归一到 ${common}s</button>`
    : nothing;
  return html`<footer class="ld-foot">
    <button type="button" class="btn small"${flag('disabled', locked)}${on('click', 'ldPhaseAdd', at)}>+ 添加相位</button>
    <span class="hint${gap ? ' warn' : ''}">相位时间合计 = 路口周期 ${qv.itCycle(it)}s；绿信比 = 相位时间 ÷ 周期${applied}${off}</span>
  </footer>`;
}

/**
 * `key` and `at` identify the junction for the page and for the operations, and `own[p]` does so
 * for its phase `p`. `phases` must therefore keep the order of `it.phases`.
 */
function junctionCard(line: Line, i: number, { key, at, phases: own }: JunctionItem): Markup {
  const it = line.intersections[i];
  // Any mode other than `custom`, a missing one included, counts as the system's, and its rows are
  // locked.
  const custom = it.phaseMode === 'custom';
  const phases = qv.qvNamedPhases(it, it.phases);
  // This `key` is the phase mode and hides the card's own `key`, which is used for `data-key`
  // below.
  const mode = (key: 'system' | 'custom', label: string, lit: boolean) =>
    html`<button type="button" class="${lit ? 'on' : ''}" aria-pressed="${String(lit)}"${on('click', 'ldSetPhaseMode', at, key)}>${label}</button>`;
  return html`<article data-key="${key}" class="ld-card param-group">
    ${head(it, i, at, line)}
    <div class="ld-mode"><span class="label">相位模式</span>
      <span class="segmented">${mode('system', '系统(默认)', !custom)}${mode('custom', '自定义', custom)}</span>
      <span class="hint">${custom ? '可自由修改相位类型与相位时间' : '系统默认：相位与相位时间不可修改'}</span>
      ${runWindow(it, at, line)}
    </div>
    ${phaseStrip(phases, line, true)}
    <table class="table dense cfg-table">
      <thead><tr><th>序</th><th>相位类型</th><th>协调相位</th><th>上下行属性</th><th>相位时间(s)</th><th class="num">绿信比</th><th>顺序</th><th class="ops">操作</th></tr></thead>
      <tbody>${phases.map((phase, p) => phaseRow(it, [at, own[p]], phase, p, line, !custom))}</tbody>
    </table>
    ${foot(it, at, line, !custom)}${present(it)}
  </article>`;
}

/**
 * Puts the panels together from top to bottom. The cards pair item `i` with junction `i`, so
 * `junctionItems` has to follow the order of `line.intersections`. A line without junctions gets a
 * hint on how to add some, and the schedule box stays in place even when it has no content.
 */
export function lineEditorBody(line: Line): Markup {
  const solved = line.solutionAt ? ` · 方案计算时间：${line.solutionAt}` : '';
  return html`<p class="hint">保存日期和时间：${line.savedAt || '尚未保存'}${solved}</p>
    ${lineFields(line)}
    ${qv.ldBatchPanelHTML(line)}
    <div id="qvSchedBoxLd" class="param-group">${qv.qvSchedHTML('detail') ?? nothing}</div>
    ${actions(line)}
    ${
      line.intersections.length
        ? junctionItems(line).map((item, i) => junctionCard(line, i, item))
        : html`<p class="empty">暂无路口：可点击「+ 添加路口」手动添加，或回到地图用「起点 / 途径 / 终点」选点。</p>`
    }`;
}
