/** Issues the run windows of an arterial into the archive entries of its junctions. */
import { on } from '../../core/kit/events.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { localDate, localDateTime } from '../../core/kit/local-time.ts';
import { html } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection, Line, LineSchedule } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { asOwn, ownEntry } from '../entries/own-entries.ts';
import { before, isIssuedBy } from '../schemes/running.ts';
import {
  archiveSchemePush,
  type Issues,
  issuesInForce,
  issueTime,
  isTimedAlike,
  replacedBy,
} from '../schemes/schemes.ts';
import {
  covers,
  coversWindow,
  hoursKey,
  isWithin,
  qvSchemeSameWindow,
  type SchemeWindow,
  spotSchemeDayLabel,
  windowLength,
} from '../schemes/windows.ts';
import {
  arterialScheme,
  issueTo,
  ownWindow,
  type ReplacedScheme,
  scheduleFields,
  stayingBeside,
} from './arterial-scheme.ts';
import { caughtUp } from './catch-up.ts';
import { isOpenDesignOf } from './line-push.ts';
import { namesLine } from './line-timing.ts';
import { entryOfJunction } from './same-junction.ts';

interface Follower {
  it: Intersection;
  i: number;
  /** None where the archive doesn't know the junction yet. */
  entry?: ArchiveEntry;
}
type KnownFollower = Required<Follower>;

/** The junctions that follow their line. */
function followersOf(line: Line): Follower[] {
  const all = line.intersections.map((it, i) => ({ it, i, entry: entryOfJunction(state.spotLedger, it) }));
  return all.filter(({ entry }) => !entry?.standalone);
}
const known = (followers: readonly Follower[]): KnownFollower[] =>
  followers.filter((follower): follower is KnownFollower => !!follower.entry);
/** The same, to read what the line has issued: others' entries may hold what their lines of its name have. */
export const knownFollowers = (line: Line): KnownFollower[] =>
  known(followersOf(line)).map((follower) => ({ ...follower, entry: asOwn(follower.entry) }));

/** The same, with the entries to write into. */
const toWrite = (followers: readonly Follower[]): KnownFollower[] =>
  known(followers).map((follower) => ({ ...follower, entry: ownEntry(follower.entry) }));

/** A window that ends when it begins never runs. */
const hasHours = (window: SchemeWindow = {}): boolean => windowLength(window) > 0;

const isOver = (date: string): boolean => date < localDate();
const hasDaysAhead = ({ dateMode, dates }: TimingScheme): boolean =>
  dateMode !== 'custom' || !dates?.every(isOver);

/** Whether a junction has hours of its own that are still to come. */
const hasOwnHours = ({ schedule }: Intersection): boolean =>
  hasHours(schedule) && !(schedule?.date && isOver(schedule.date));

function giveDesign(scheme: TimingScheme, staying?: Issues): void {
  const s = qv.spotEnsure();
  archiveSchemePush(s, structuredClone(scheme), staying);
  attempt('spotLineSyncBanner');
  attempt('spotRenderSchemes');
}

interface JunctionIssue {
  it: Intersection;
  entry: ArchiveEntry;
  scheme: TimingScheme;
}

/** The line's own hours for all of its junctions. */
function inLineHours(line: Line, followers: readonly KnownFollower[]): JunctionIssue[] {
  const issue = { line, at: issueTime(followers.map(({ entry }) => entry)), savedAt: localDateTime() };
  const window = scheduleFields(line, qv.qvLineSchedule(line));
  return followers.map(({ it, i, entry }) => {
    const fields = { id: `SC${issue.at}_L${i}`, ...window };
    return { it, entry, scheme: arterialScheme(entry, it, issue, fields) };
  });
}

/** Each junction in its own hours, every day or on its only one. */
function inOwnHours(line: Line, followers: readonly KnownFollower[]): JunctionIssue[] {
  const timed = followers.filter(({ it }) => hasOwnHours(it));
  const issue = { line, at: issueTime(timed.map(({ entry }) => entry)), savedAt: line.savedAt };
  return timed.map(({ it, i, entry }) => {
    const scheme = arterialScheme(entry, it, issue, {
      id: `SC${issue.at}_${i}`,
      ...ownWindow(it.schedule!),
      lineName: line.name || '',
      lineDate: line.savedAt,
      solutionAt: line.solutionAt || '',
    });
    return { it, entry, scheme };
  });
}

export const cycleOf = ({ linePhases, C }: TimingScheme): number | undefined => linePhases?.C || C;

export function schemeHours(s: TimingScheme): string {
  const days = (s.dateMode || 'daily') === 'daily' ? '' : `${spotSchemeDayLabel(s)} `;
  return `${days}${s.start}–${s.end}`;
}

/** Its hours and its cycle, by which users know a plan that an arterial has issued. */
export const schemeText = (s: TimingScheme): string => `${schemeHours(s)}（周期 ${cycleOf(s)}s）`;

/** The junctions that follow a line and lack one of the plans that it has for all, also once it is saved: most have joined since. */
export function withoutPlan(line: Line, { issuedAt, lineName }: TimingScheme): string {
  const has = ({ it, entry = { id: '', name: it.name } }: Follower) =>
    caughtUp(asOwn(entry), { it, line }).schemes?.some((s) => isIssuedBy(line)(s) && s.issuedAt === issuedAt);
  // Where each has hours of its own, some have none.
  const without = lineName === undefined ? followersOf(line).filter((follower) => !has(follower)) : [];
  return without.map(({ it, i }) => `「${junctionName(it, i)}」`).join('');
}

/** What a replaced scheme had and the new one doesn't: another timing, or hours and days that it leaves out. */
function lostOf(old: TimingScheme, scheme: TimingScheme): TimingScheme[] {
  // Nobody misses a plan that has just been renewed.
  if (schemeText(old) === schemeText(scheme)) return [];
  if (!isTimedAlike(old, scheme)) return [old];
  if (coversWindow(scheme, old)) return [];
  const dates = old.dates?.filter((date) => !scheme.dates?.includes(date));
  return [dates?.length && hoursKey(old) === hoursKey(scheme) ? { ...old, dates } : old];
}

/** What an issue ends of all that the line has issued before, in words; and where, if others go on with it. */
function endedBy(
  line: Line,
  followers: readonly KnownFollower[],
  junctions: readonly JunctionIssue[],
): string {
  const staying = stayingBeside(junctions);
  const lost = junctions.flatMap(({ it, entry: { schemes = [] }, scheme }) =>
    schemes
      .filter(replacedBy(scheme, staying))
      .flatMap((old) => lostOf(old, scheme))
      .map((old) => ({ it, old, text: schemeText(old) })),
  );
  const isIts = isIssuedBy(line);
  const holders = (issuedAt?: number) =>
    followers.filter(({ entry }) => entry.schemes?.some((s) => isIts(s) && s.issuedAt === issuedAt));
  const ended = [...groupBy(lost, ({ text }) => text)].map(([text, all]) => {
    const isEverywhere = new Set(all.map(({ it }) => it)).size >= holders(all[0].old.issuedAt).length;
    return isEverywhere ? text : `${text}（${all.map(({ it }) => `「${it.name}」`).join('')}）`;
  });
  return ended.join('、');
}

function goesOn(old: TimingScheme, scheme: TimingScheme): string {
  if (before(old, scheme) < 0) return '继续有效，在其时段内优先运行';
  // A plan for certain days runs before one for every day, also where that is made for a peak.
  const isOtherDays = isWithin(old, scheme) && windowLength(old) <= windowLength(scheme);
  return isOtherDays ? '只在其余日期继续有效' : '在其余时段继续有效';
}

/** The line's other plans that go on, of those whose hours an issue shares, in words. */
function besideOf(line: Line, junctions: readonly JunctionIssue[]): string[] {
  const staying = stayingBeside(junctions);
  const others = junctions.flatMap(({ entry: { schemes = [] }, scheme }) => {
    const isOver = replacedBy(scheme, staying);
    // One for the same hours runs no more, also where another junction has kept it for its own.
    const isLeft = (old: TimingScheme) => before(old, scheme) < 0 || !coversWindow(scheme, old);
    return schemes
      .filter(isIssuedBy(line))
      .filter(hasDaysAhead)
      .filter((old) => !isOver(old) && qvSchemeSameWindow(old, scheme) && isLeft(old))
      .map((old) => ({ text: schemeText(old), how: goesOn(old, scheme) }));
  });
  const told = new Map<string, string>();
  for (const { text, how } of others) if (!told.has(text)) told.set(text, how);
  return [...groupBy(told, ([, how]) => how)].map(
    ([how, plans]) => `本干线此前下发的 ${plans.map(([text]) => text).join('、')}方案${how}`,
  );
}

const isForAll = ({ start, end }: LineSchedule): boolean => !!start && !!end;
export const issueFor = (schedule: LineSchedule) => (isForAll(schedule) ? inLineHours : inOwnHours);

/** Why the line's own hours, where it has some, can't be issued: the wave would never run again. */
export function lacksTime(schedule: LineSchedule): string {
  const { start, end, mode, dates } = schedule;
  if (!isForAll(schedule)) return '';
  if (!hasHours({ start, end })) return '总运行时段的开始与结束时间相同，不下发';
  if (mode !== 'custom') return '';
  if (!dates?.length) return '「自定义日期」还没有选择日期，不下发运行时段';
  return dates.every(isOver) ? '「自定义日期」所选的日期都已过去，不下发运行时段' : '';
}

/** Which junctions have no hours, where each has its own. */
function lacksHours(followers: readonly Follower[]): string {
  const without = followers.filter(({ it }) => !hasOwnHours(it));
  if (!without.length) return '';
  if (without.length === followers.length) return '各路口都没有有效的运行时段，不下发';
  return `${without.map(({ it, i }) => `「${junctionName(it, i)}」`).join('')}没有有效的运行时段，不向其下发`;
}

/** Whether a moment lies in a junction's own hours; any does where it has none, or the line has some for all. */
export const isInOwnHours = (line: Line, it: Intersection, at: Date): boolean =>
  isForAll(qv.qvLineSchedule(line)) || !hasHours(it.schedule) || covers(ownWindow(it.schedule!), at);

/** Whether a junction that follows a line would run with it at a moment once that is saved. */
export function willIssueTo(line: Line, it: Intersection, at: Date): boolean {
  const schedule = qv.qvLineSchedule(line);
  const issues = isForAll(schedule) ? !lacksTime(schedule) : hasOwnHours(it);
  return schedule.autoLedger && issues && isInOwnHours(line, it, at);
}

/** What the first hours that a save issues end, when they leave time over: until then, the line has run all day. */
export function endOfAllDay(line: Line): string {
  const followers = followersOf(line);
  const hasRun = known(followers).some(
    ({ entry: { linePhases } }) => linePhases && namesLine(linePhases, line),
  );
  if (!hasRun || known(followers).some(({ entry }) => entry.schemes?.some(isIssuedBy(line)))) return '';
  const schedule = qv.qvLineSchedule(line);
  const hours = isForAll(schedule)
    ? [scheduleFields(line, schedule)]
    : followers.map(({ it }) => ownWindow(it.schedule ?? {}));
  const isAllDay = hours.every((window) => coversWindow(window, { start: '00:00', end: '24:00' }));
  return isAllDay ? '' : '此前全天运行，此后其余时间不再按本干线运行';
}

interface IssueOutlook {
  issues: boolean;
  lacks: string;
  ends: string;
  beside: string[];
}

/** Whether saving a line now would issue anything, what is lacking for that, what it would end, and what goes on, in words. */
export function issueOutlook(line: Line): IssueOutlook {
  const schedule = qv.qvLineSchedule(line);
  const followers = followersOf(line);
  const lacks = isForAll(schedule) ? lacksTime(schedule) : lacksHours(followers);
  const issues = isForAll(schedule) ? !lacks : followers.some(({ it }) => hasOwnHours(it));
  const entries = knownFollowers(line);
  const junctions = issues ? issueFor(schedule)(line, entries) : [];
  const ends = endedBy(line, entries, junctions);
  return { issues, lacks, ends, beside: besideOf(line, junctions) };
}

/** All junctions of a line keep the same ones of its former plans, or some would go on with a plan that is gone. */
function issueAll(line: Line, followers: readonly Follower[], junctions: readonly JunctionIssue[]): number {
  if (!junctions.length) return 0;
  const ended = endedBy(line, known(followers), junctions);
  const beside = besideOf(line, junctions);
  const staying = stayingBeside(junctions);
  const replaced = junctions.flatMap(({ it, entry, scheme }) => {
    const own = issueTo(entry, scheme, staying);
    if (isOpenDesignOf(it)) giveDesign(scheme, staying);
    return own;
  });
  changed('archive');
  if (ended) qv.toastAlso(`本干线此前下发的 ${ended}方案就此结束`);
  for (const text of beside) qv.toastAlso(text);
  if (isForAll(qv.qvLineSchedule(line))) tellWithout(line);
  qv.qvSchemeReplacedModal(replaced, line.name);
  return junctions.length;
}

/** Which junctions run on their own in hours for which the line has another plan. Dates that are over don't count. */
function tellWithout(line: Line): void {
  const issued = knownFollowers(line).flatMap(({ entry }) => entry.schemes?.filter(isIssuedBy(line)) ?? []);
  const plans = [...issuesInForce(issued)].map((at) => issued.find(({ issuedAt = 0 }) => issuedAt === at)!);
  for (const [names, its] of groupBy(plans.filter(hasDaysAhead), (plan) => withoutPlan(line, plan)))
    if (names) qv.toastAlso(`本干线 ${its.map(schemeText).join('、')}方案不含${names}`);
}

const operations = {
  /** The number of schemes issued; -1 when the line has no window of its own. */
  qvSyncLineScheduleToLedger(line: Line | null | undefined): number {
    if (!line) return 0;
    const schedule = qv.qvLineSchedule(line);
    if (!schedule.autoLedger) return 0;
    if (!isForAll(schedule)) return -1;
    const lacks = lacksTime(schedule);
    if (lacks) qv.toastAlso(lacks);
    if (lacks) return 0;
    const followers = followersOf(line);
    return issueAll(line, followers, inLineHours(line, toWrite(followers)));
  },

  /** All hours in which the junctions of a line run what it has issued, in words. */
  qvLineIssuedHours(line: Line): string {
    const issued = knownFollowers(line).flatMap(({ entry }) => entry.schemes?.filter(isIssuedBy(line)) ?? []);
    return [...new Set(issued.map(schemeText))].join('、');
  },

  /** Issues the junctions' own run windows instead. */
  syncLineSchedulesToSpot(line: Line | null | undefined): number {
    if (!Array.isArray(line?.intersections)) return 0;
    qv.qvLineStampSaved(line);
    const followers = followersOf(line);
    const lacks = lacksHours(followers);
    if (lacks) qv.toastAlso(lacks);
    const timed = followers.filter(({ it }) => hasOwnHours(it));
    return issueAll(line, followers, inOwnHours(line, toWrite(timed)));
  },

  /** Tells which of the junctions' own schemes an arterial has replaced. */
  qvSchemeReplacedModal(replaced: readonly ReplacedScheme[], line: string): void {
    if (!replaced.length) return;
    const rows = replaced.map(
      ({ name, start, end, days, plan }) =>
        html`<tr><td class="name">${name}</td><td>${start}–${end}</td><td>${days}</td><td>${plan}</td></tr>`,
    );
    qv.qvModal(
      'qvSchemeReplacedModal',
      '单点方案被替换提醒',
      html`<div class="banner warn">已替换 ${replaced.length} 个单点优化方案（干线绿波方案已下发并生效）</div>
        <p>以下单点优化方案被「${line || '干线'}」下发方案覆盖，在其下发时段内不再运行；如需恢复，请在「路口档案」中启用该计划，或在「单点优化」中切换为单点独立运行。</p>
        <div class="table-scroll"><table class="table dense"><thead><tr><th>方案名</th><th>时段</th><th>适用日期</th><th>原计划</th></tr></thead><tbody>${rows}</tbody></table></div>
        <div class="dialog-foot"><button type="button" class="btn main"${on('click', 'qvCloseModal', 'qvSchemeReplacedModal')}>我知道了</button></div>`,
      { width: 'mid' },
    );
  },
};
type ScheduleIssueOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ScheduleIssueOperations {}
}

export function install(): void {
  define(operations);
}
