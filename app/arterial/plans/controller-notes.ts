/** What the timing sheet says below its tables: all that somebody needs who sets up the controllers from it alone. */

import { hoursByText } from '../../archive/schemes/hours-in-words.ts';
import { issuedSchemeAt } from '../../archive/schemes/running.ts';
import { spotSchemeDayLabel } from '../../archive/schemes/windows.ts';
import {
  goesOnAllDay,
  hoursOfOthers,
  isIssuedAsSet,
  plansBefore,
  schemesOnceSaved,
} from '../../archive/sync/plans-beside.ts';
import { isInOwnHours, schemeHours } from '../../archive/sync/schedule-issue.ts';
import { modC } from '../../core/engine/index.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { type OpResult, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { qvDateModeDesc } from '../../core/model/date-modes.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection, Line, SolutionRow } from '../../core/model/line.ts';
import { isCustomRef, loneApproach } from '../../core/model/lone-approach.ts';
import { qvPhaseCnName } from '../../core/phases/phase-names.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { hoursMidnightNote, lineHours, ownHours } from '../editor/line-schedule.ts';

type Running = NonNullable<OpResult<'qvRunsInstead'>>;

/** What is true of most junctions, then the others with their names. */
function byJunction(line: Line, texts: readonly string[]): string {
  const groups = [...groupBy(texts.keys(), (i) => texts[i])].sort(([, a], [, b]) => b.length - a.length);
  const named = (at: readonly number[]) =>
    at.map((i) => `「${junctionName(line.intersections[i], i)}」`).join('');
  return groups.map(([text, at], n) => (n ? named(at) : '') + text).join('；');
}

function clearance(line: Line, C: number): string {
  const texts = line.intersections.map((it) => {
    const { yellow, red } = qv.qvLiveSegOf({ time: C }, qv.qvEntryOf(it)?.plan);
    return `黄灯 ${yellow} s、全红 ${red} s`;
  });
  return `相位时间包含${byJunction(line, texts)}。`;
}

const directions = ({ upDir, downDir }: Line): string =>
  `上行往${upDir}，下行往${downDir}。「东向通行」「东直左」放行东进口，其余类推；下一相位继续放行的方向保持绿灯。`;

const SIDES = ['北', '东北', '东', '东南', '南', '西南', '西', '西北'];

/** Phases of a custom junction bear the name of a road, of which two approaches may be part. */
function ownApproaches(line: Line): string[] {
  return line.intersections.flatMap((it, i) => {
    const arms = qv.qvEntryOf(it)?.plan?.carms ?? [];
    const told = qv.qvNamedPhases(it).flatMap((phase) => {
      const arm = isCustomRef(phase.dir) && arms[Number(phase.dir.slice(1))];
      if (!arm) return [];
      const side = SIDES[Math.round(modC(arm.ang, 360) / 45) % 8];
      return `「${qvPhaseCnName(phase)}」放行${side}进口（${Math.round(arm.ang)}°）`;
    });
    return told.length ? `「${junctionName(it, i)}」${told.join('，')}；度数从正北起顺时针。` : [];
  });
}

/** Other places say that public holidays count as such. Controllers are set up by what runs. */
const DAYS = '工作日为周一至周五，节假日为周六和周日，法定假日和调休不另作区分。';
const daysOf: typeof qvDateModeDesc = ({ mode, dates }) =>
  mode === 'workday' || mode === 'holiday'
    ? spotSchemeDayLabel({ dateMode: mode })
    : qvDateModeDesc({ mode, dates });

function hours(line: Line): string {
  const ofAll = lineHours(line, daysOf);
  const isIssued = isIssuedAsSet(line);
  const before = !ofAll && isIssued && plansBefore(line);
  const all = [
    (ofAll || byJunction(line, line.intersections.map(ownHours))) + (isIssued ? '' : '（尚未下发）'),
    ofAll ? hoursOfOthers(line) : before && `${before}按本干线另一方案运行`,
    hoursMidnightNote(line),
  ];
  return `运行时段：${all.filter(Boolean).join('；')}。`;
}

/** Whether a controller that is set up from the line's sheet does what its junction runs, to the second. */
export function isAsHere(
  line: Line,
  { cand, offsetShown }: SolutionRow,
  { C, phases, ...runs }: Running,
): boolean {
  const late = modC(runs.base + runs.offset - qv.qvCoordBase(line) - offsetShown, C);
  const settingOf = (list: readonly { k: string; dir?: string | null; time: number }[]) =>
    list.map((phase) => [phase.k, loneApproach(phase).dir, Math.round(phase.time)].join(' ')).join();
  return Math.round(late) % C === 0 && settingOf(phases.list) === settingOf(cand.phases);
}

type End = OpResult<'qvWaveEndAt'>;
const ending = (end: End): string => (end ? `，${end.wave}在此中断` : '');

/** An arterial may have a plan of one cycle for each peak: the hours with which it was issued tell which sheet is meant. */
function withOther(name: string, { C, scheme }: Running, end: End): string {
  const which = scheme ? `运行时段为 ${schemeHours(scheme)} 的` : '';
  return `随「${name}」运行，按其${which}配时信息表（C=${C}s）设置${ending(end)}`;
}

const ONCE_SAVED = '，保存方案后随本干线运行';
const SAVED_AGAIN = '，再次保存本方案后才改随本干线运行';

const issuer = (runs: Running | null): string =>
  (runs?.by === 'arterial' && (runs.scheme?.fromLine || runs.follows?.name)) || '';

/** What has to be said of a junction that runs something else in all hours of the line. */
function alone({ name }: Line, runs: Running, end: End, taken: string): string {
  const from = issuer(runs);
  if (from && from !== name) return withOther(from, runs, end) + taken;
  if (end?.isNew) return `按自身配时运行${ending(end)}${ONCE_SAVED}`;
  if (!runs.pinned && !end && runs.follows?.name === name) return '';
  return `按${from ? `方案「${runs.name}」` : '自身配时'}运行，不按本表设置${ending(end)}${taken}`;
}

/**
 * The junctions whose controllers aren't set up from this sheet, and where that ends the wave: most are crossings that run
 * with the other arterial, some of them for a part of the day. All of it is true at any time of day, once the plan is saved:
 * the form that does so offers its sheet.
 */
function setElsewhere(line: Line): string[] {
  const rows = qvLineSolution(line)?.rows ?? [];
  const endAt = (i: number, at: Date, runs?: Running): End => qv.qvWaveEndAt({ line, i }, at, runs);
  const saved = schemesOnceSaved(line);
  const isIssued = isIssuedAsSet(line);
  // Nobody knows whether one that runs already will be saved.
  const planned = isIssued || goesOnAllDay(line) ? undefined : saved;
  /** What is said of a junction that a save takes from another line. */
  const taken = (it: Intersection, at: Date, entry = qv.qvEntryOf(it)): string => {
    const schemes = saved?.get(it);
    if (!schemes || qv.qvGoverningPlace(it, line, at, { ...entry!, schemes }).line !== line) return '';
    // Another plan of the line, as it was issued, may go on there.
    if (issuedSchemeAt({ schemes }, line, at)?.linePhases) return '';
    return isIssued ? SAVED_AGAIN : ONCE_SAVED;
  };
  const withOthers = ({ name }: Line, i: number, at: Date, entry: ArchiveEntry): string => {
    const runs = qv.qvRunsNow(entry, at);
    if (isAsHere(line, rows[i], runs)) return '';
    return withOther(name, runs, endAt(i, at, runs)) + taken(rows[i].it, at, entry);
  };
  const others = qv.qvHoursWithOthers(line, withOthers, planned);
  const running = qv.qvRunMoments(line);
  const textAt = ({ it, i }: SolutionRow, moment?: Date): string => {
    const runs = qv.qvRunsInstead(it, line, moment);
    // Outside the line's hours, only what holds all day counts.
    if (!runs || !(moment || runs.pinned || !runs.follows)) return '';
    // The save takes it from the other line.
    if (planned && !runs.pinned && runs.follows && runs.follows.name !== line.name) return '';
    const isLeft = runs.pinned || !moment;
    return alone(line, runs, moment && endAt(i, moment), isLeft ? '' : taken(it, moment));
  };
  const schemes = line.intersections.flatMap((it) => qv.qvEntryOf(it)?.schemes ?? []);
  const lone = rows.flatMap((row) => {
    if (others.names.includes(row.it.name.trim())) return [];
    const name = `「${junctionName(row.it, row.i)}」`;
    const moments = running.filter((at) => isInOwnHours(line, row.it, at));
    const runs = moments.map((at) => qv.qvRunsInstead(row.it, line, at));
    // Some lack only one of the line's plans, and one that has joined may run several of another line until the save.
    const isPart = runs.includes(null) && runs.some((its) => its);
    if (isPart || runs.some((its) => !['', line.name].includes(issuer(its)))) {
      const times = new Set(moments.map(Number));
      const texts = hoursByText(schemes, (at) => (times.has(Number(at)) ? textAt(row, at) : ''));
      return [...texts].map(([text, hours]) => `${name}${hours && `${hours} `}${text}。`);
    }
    const moment = moments.find((at) => endAt(row.i, at)) ?? moments.find((_, i) => runs[i]);
    const text = textAt(row, moment);
    return text ? `${name}${text}。` : [];
  });
  return [...others.texts.map((text) => `${text}。`), ...lone];
}

/** Of any plan. */
export const planNotes = (line: Line, C: number): string[] => [clearance(line, C), directions(line)];

/** Only of this plan: sheets of others have the waits of the head-car test there. */
const HEAD_CARS =
  '上行头车、下行头车：绿灯起亮比方案中不停车行驶的头车到达晚多少秒，负数为早亮；不是头车测试中的等待。';

/** Of the plan that the line runs. */
export function runningNotes(line: Line, C: number): string[] {
  const { impassable } = qv.qvWaveNow(line);
  const first = modC(qv.qvCoordBase(line), C);
  const notes = [
    `时钟基准：相位差从每天 00:00:00 后第 ${first} s 起算，每 ${C} s 一次；各路口的第一个相位再推后其相位差的秒数开始。`,
    ...planNotes(line, C),
    HEAD_CARS,
    ...ownApproaches(line),
    hours(line),
    ...(impassable ? [`${impassable}。`] : []),
    ...setElsewhere(line),
  ];
  return notes.some((note) => /工作日|节假日/.test(note)) ? [...notes, DAYS] : notes;
}
