/** When a line's plan runs: the record, and the control that edits it on the card 优化参数 and in the line editor. */
import '../plans/plans.css';
import { midnightNote } from '../../archive/schemes/windows.ts';
import { checked, on, value } from '../../core/kit/events.ts';
import { localDate } from '../../core/kit/local-time.ts';
import { byId, flag, html, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed, shows } from '../../core/kit/views.ts';
import { QV_DATE_MODES, qvDateModeDesc } from '../../core/model/date-modes.ts';
import type { Intersection, Line, LineSchedule } from '../../core/model/line.ts';
import { otherPlanNote } from '../plans/open-plan.ts';

type SoundSchedule = LineSchedule & Required<Pick<LineSchedule, 'mode' | 'dates' | 'autoLedger' | 'allDay'>>;

/** Public holidays: first day, last day, name. They name the days that a user picks; which plan runs doesn't depend on them. */
const QV_HOLIDAY_RANGES: readonly (readonly [string, string, string])[] = [
  ['2026-01-01', '2026-01-03', '元旦'],
  ['2026-02-15', '2026-02-22', '春节'],
  ['2026-04-04', '2026-04-06', '清明'],
  ['2026-05-01', '2026-05-05', '劳动节'],
  ['2026-06-19', '2026-06-21', '端午'],
  ['2026-09-25', '2026-09-27', '中秋'],
  ['2026-10-01', '2026-10-07', '国庆'],
];

function holidayNames(): Record<string, string> {
  const names: Record<string, string> = {};
  for (const [first, last, name] of QV_HOLIDAY_RANGES) {
    const [year, month, day] = first.split('-').map(Number);
    for (let k = 0; ; k++) {
      const date = localDate(new Date(year, month - 1, day + k));
      if (date > last) break;
      names[date] = name;
    }
  }
  return names;
}
/** Names the days that a user picks; no rule about dates asks it. */
const QV_HOLIDAY_MAP: Readonly<Record<string, string>> = holidayNames();

/** The schedule of a line, complete. Without a line, one that belongs to nothing. */
function qvLineSchedule(line?: Line | null): SoundSchedule {
  const schedule = line?.schedule ?? { start: '00:00', end: '23:59' };
  if (line) line.schedule = schedule;
  schedule.mode ||= 'daily';
  if (!Array.isArray(schedule.dates)) schedule.dates = [];
  schedule.autoLedger ??= true;
  schedule.allDay ??= false;
  return schedule as SoundSchedule;
}

function hoursText({ mode, dates, start, end, allDay }: LineSchedule, daysOf = qvDateModeDesc): string {
  if (!start || !end) return '';
  return `${allDay ? '00:00–24:00' : `${start}–${end}`} · ${daysOf({ mode, dates })}`;
}

/** The hours and days that a line has for all of its junctions, in words; nothing where each has its own. */
export const lineHours = (line: Line, daysOf = qvDateModeDesc): string =>
  hoursText(qvLineSchedule(line), daysOf);

/** Those of one junction. */
export function ownHours({ schedule: { date, ...hours } = {} }: Intersection): string {
  return hoursText({ ...hours, ...(date && { mode: 'custom', dates: [date] }) }) || '未设置';
}

/** What has to be said of the hours after midnight that a line, or one of its junctions, has on certain days. */
export function hoursMidnightNote(line: Line): string {
  const { mode: dateMode, ...hours } = qvLineSchedule(line);
  const own = line.intersections.map(
    ({ schedule: s }) => ({ ...s, dateMode: s?.date ? 'custom' : 'daily' }) as const,
  );
  return (lineHours(line) ? [{ ...hours, dateMode }] : own).map(midnightNote).find(Boolean) ?? '';
}

/** The window in which a line's timing is issued to its junctions, in words; none when it isn't issued. */
export function issuedWindow(line: Line): string {
  return qvLineSchedule(line).autoLedger ? lineHours(line) || '各路口自己的运行时段' : '';
}

/** Says whose hours a plan takes that was never issued itself, or that it waits for its own. */
export function tellTakenHours(line: Line): void {
  const hours = !qv.qvLineIssuedWith(line) && qv.qvLineHours(line);
  qv.toastAlso(hours ? `在已下发的 ${hours} 时段内改按本方案运行` : qv.unissuedText(line));
}

const BOXES = [
  ['qvSchedBoxLd', 'detail'],
  ['qvSchedBoxSol', 'solution'],
] as const;
type Place = (typeof BOXES)[number][1];

function dateChips(dates: readonly string[]): Markup {
  if (!dates.length) return html`<span class="tip">尚未选择日期</span>`;
  return html`${dates.map((date) => {
    const holiday = QV_HOLIDAY_MAP[date];
    return html`<span class="chip${holiday && ' holiday'}">${date}${holiday && ` · ${holiday}`}<button type="button" aria-label="移除 ${date}"${on('click', 'qvSchedDelDate', date)}>×</button></span>`;
  })}`;
}

function setDates(change: (dates: string[]) => string[]): void {
  const schedule = qvLineSchedule(qv.qvCurLine());
  schedule.dates = change(schedule.dates).sort();
  changed('line');
}

const addDate = (date: string): void => setDates((dates) => [...new Set([...dates, date])]);

const operations = {
  QV_DATE_MODES,
  qvDateModeDesc,
  qvDateStr: localDate,
  QV_HOLIDAY_RANGES,
  QV_HOLIDAY_MAP,
  qvLineSchedule,

  qvLineScheduleSet(field: keyof LineSchedule, entered: unknown): void {
    const schedule = qvLineSchedule(qv.qvCurLine());
    if (field !== 'dates') Object.assign(schedule, { [field]: entered });
    if (field === 'allDay' && entered) Object.assign(schedule, { start: '00:00', end: '24:00' });
    changed('line');
  },

  qvSchedAddDate(): void {
    // The control may stand on the page twice; the date is in the one that the user typed into.
    const fields = [...document.querySelectorAll<HTMLInputElement>('[id="qvSchDatePick"]')];
    const date = fields.map((field) => field.value).find(Boolean);
    if (date) addDate(date);
  },

  qvSchedPickToday(): void {
    addDate(localDate());
  },

  qvSchedDelDate(date: string): void {
    setDates((dates) => dates.filter((d) => d !== date));
  },

  qvSchedHTML(place: Place): Markup {
    const line = qv.qvCurLine();
    if (!line) return nothing;
    const { mode, allDay, dates, autoLedger, start, end } = qvLineSchedule(line);
    const late = midnightNote({ start, end, dateMode: mode });
    const time = (field: 'start' | 'end', at = '', label: string) =>
      html`<input type="time" value="${at}" aria-label="${label}"${on('change', 'qvLineScheduleSet', field, value)}>`;
    return html`<div class="qvSchedBox sched">
      <div class="sched-row"><span>总运行时段</span>
        <label class="check"><input type="checkbox"${flag('checked', allDay)}${on('change', 'qvLineScheduleSet', 'allDay', checked)}>全天(24:00)</label></div>
      <div class="time-pair">${
        allDay
          ? '00:00 – 24:00（全天一套方案）'
          : html`${time('start', start, '开始时间')}<span>–</span>${time('end', end === '24:00' ? '23:59' : end, '结束时间')}`
      }</div>
      ${place === 'solution' && otherPlanNote(line)}
      <label class="sched-row"><span>生效日期</span>
        <select${on('change', 'qvLineScheduleSet', 'mode', value)}>${QV_DATE_MODES.map(
          ({ key, label }) => html`<option value="${key}"${flag('selected', key === mode)}>${label}</option>`,
        )}</select></label>
      ${
        mode === 'custom' &&
        html`<div class="sched-dates"><input type="date" id="qvSchDatePick" aria-label="日期">
          <button type="button" class="btn small"${on('click', 'qvSchedAddDate')}>＋ 添加</button>
          <button type="button" class="btn small"${on('click', 'qvSchedPickToday')}>今天</button></div>
          <div class="chips">${dateChips(dates)}</div>`
      }
      <label class="check"><input type="checkbox"${flag('checked', autoLedger)}${on('change', 'qvLineScheduleSet', 'autoLedger', checked)}>配置完成后自动保存到路口台账</label>
      <p class="tip">适用范围：${lineHours(line) ? qvDateModeDesc({ mode, dates }) : '没有总运行时段，按各路口自己的运行时段和生效日期下发'}${
        late && `　·　${late}`
      }${
        place === 'solution' &&
        '　·　干线配置中未设置时段时，可在此设置；保存方案时一并写入单点路口配时时段档案。'
      }</p>
    </div>`;
  },

  qvSchedRefresh(): void {
    for (const [id, place] of BOXES) {
      const box = byId(id);
      if (box) put(box, qv.qvSchedHTML(place));
    }
  },
};
type ScheduleOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ScheduleOperations {}
}

export function install(): void {
  define(operations);
  shows(['line', 'plans', 'archive'], 'qvSchedBoxSol', 'qvSchedRefresh');
}
