/** What a line has issued for the hours that it is meant for, and the plans that it goes on with beside its present one. */
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line, LineSchedule, SavedPlan } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { hoursByText, momentsOf } from '../schemes/hours-in-words.ts';
import { before, isIssuedBy } from '../schemes/running.ts';
import { issuesInForce, isTimedAlike, replacedBy } from '../schemes/schemes.ts';
import {
  covers,
  datesOf,
  hoursKey,
  qvSchemeSameWindow,
  qvSchemeWinKey,
  type SchemeWindow,
} from '../schemes/windows.ts';
import { scheduleFields, stayingBeside } from './arterial-scheme.ts';
import { type Holder, isIssueOf, timingOfPlan } from './catch-up.ts';
import { lineRecords, timingKey } from './line-timing.ts';
import {
  cycleOf,
  endOfAllDay,
  issueFor,
  knownFollowers,
  lacksTime,
  schemeHours,
  schemeText,
  withoutPlan,
} from './schedule-issue.ts';

const isForSameDays = (a: SchemeWindow, b: SchemeWindow): boolean =>
  hoursKey(a) === hoursKey(b) && `${datesOf(a)}` === `${datesOf(b)}`;

/** What the junctions of a line have got for the hours that it is meant for, and what they would get now. */
function issuedForHours(line: Line): { last: TimingScheme; scheme: TimingScheme; others: TimingScheme[] }[] {
  const issue = issueFor(qv.qvLineSchedule(line));
  // A junction may have joined since.
  return issue(line, knownFollowers(line)).flatMap(({ entry, scheme }) => {
    const its = entry.schemes?.filter(isIssuedBy(line)) ?? [];
    const last = its.findLast((old) => isForSameDays(old, scheme));
    return last ? { last, scheme, others: its.filter((old) => old !== last) } : [];
  });
}

/** Whether the hours that a line is meant for have been issued, with its timing as it stands. */
export function isIssuedAsSet(line: Line): boolean {
  const issued = issuedForHours(line);
  return issued.length > 0 && issued.every(({ last, scheme }) => isTimedAlike(last, scheme));
}

/** Whether junctions have another timing in the hours that a line is meant for, until a save issues its own. */
export function isIssuedOtherwise(line: Line): boolean {
  const junctions = willIssue(line) ? issueFor(qv.qvLineSchedule(line))(line, knownFollowers(line)) : [];
  const isIts = isIssuedBy(line);
  return junctions.some(({ entry: { schemes = [] }, scheme }) => {
    const its = schemes.filter((old) => isIts(old) && qvSchemeSameWindow(old, scheme));
    // A plan for other hours may have ended this one.
    const last = its.findLast((old) => isForSameDays(old, scheme));
    return (last ? [last] : its).some((old) => !isTimedAlike(old, scheme));
  });
}

/**
 * Whether all junctions that follow a line have these hours with its timing as it stands: to issue that anew would do nothing
 * but take crossings from other lines. What was issued before timings were kept is unknown.
 */
export function isIssuedToAll(line: Line): boolean {
  const junctions = issueFor(qv.qvLineSchedule(line))(line, knownFollowers(line));
  const has = ({ entry, scheme }: (typeof junctions)[number]): boolean => {
    const its = entry.schemes?.filter(isIssuedBy(line)) ?? [];
    const last = its.findLast((old) => isForSameDays(old, scheme));
    return !!last?.linePhases && last.end === scheme.end && isTimedAlike(last, scheme);
  };
  const isFiled = line.intersections.every((it) => qv.qvEntryOf(it));
  return willIssue(line) && isFiled && junctions.length > 0 && junctions.every(has);
}

/** The line's other plans that run first in the hours for which it was issued as it stands, in words. */
export function plansBefore(line: Line): string {
  const first = issuedForHours(line).flatMap(({ last, others }) =>
    others.filter((old) => qvSchemeSameWindow(old, last) && before(old, last) < 0),
  );
  return [...new Set(first.map(schemeText))].join('、');
}

/** The hours and days that a line has for all its junctions, or one of its plans, to tell them from others. */
export const hoursSet = (line: Line, schedule: LineSchedule = qv.qvLineSchedule(line)): string =>
  qvSchemeWinKey(scheduleFields(line, schedule));

/** The saved plan that a line has issued for just the hours and days that are set now, and still runs there. */
export function planInHours(line: Line): SavedPlan | undefined {
  const window = scheduleFields(line, qv.qvLineSchedule(line));
  const plans = state.savedPlans.filter(
    ({ lineId, schedule }) =>
      lineId === line.id && schedule && isForSameDays(scheduleFields(line, schedule), window),
  );
  if (!plans.length) return undefined;
  const isIts = isIssuedBy(line);
  const holders = knownFollowers(line).flatMap(({ it, entry }) => {
    const scheme = entry.schemes?.findLast((s) => isIts(s) && isForSameDays(s, window));
    return scheme ? [{ it, scheme }] : [];
  });
  // Of several for these hours, the others are former ones. What was issued last may have been edited before that.
  const last = plans.findLast((plan) => isIssueOf(timingOfPlan(line, plan), holders)) ?? plans.at(-1);
  return holders.length ? last : undefined;
}

/** A plan that a line has issued and goes on with beside its present one. */
interface PlanBeside {
  holders: Holder[];
  /** It times all junctions as the present one does. */
  isAlike: boolean;
}

interface Plans {
  /** The present plan at each junction that has it, and what else that has from the line. */
  junctions: { it: Intersection; entry: ArchiveEntry; present?: TimingScheme; others: TimingScheme[] }[];
  beside: PlanBeside[];
}

/** Whether saving a line would issue its present plan. */
function willIssue(line: Line): boolean {
  const schedule = qv.qvLineSchedule(line);
  return schedule.autoLedger && !lacksTime(schedule);
}

/** What a line has its junctions run: its present plan as issued, or as a save would issue it, and what goes on beside that. */
function plansOf(line: Line, isSaved: boolean): Plans {
  const isIssued = isSaved || !willIssue(line);
  const followers = knownFollowers(line);
  const junctions = issueFor(qv.qvLineSchedule(line))(line, followers);
  const staying = stayingBeside(junctions);
  const records = lineRecords(line);
  const found = followers.map(({ it, i, entry }) => {
    const its = entry.schemes?.filter(isIssuedBy(line)) ?? [];
    const next = junctions.find((junction) => junction.it === it)?.scheme;
    const present = isIssued ? next && its.find((old) => isForSameDays(old, next)) : next;
    const isOver = next && !isIssued ? replacedBy(next, staying) : (old: TimingScheme) => old === present;
    const others = its.filter((old) => !isOver(old));
    return { it, entry, present, others, now: timingKey(records[i]) };
  });
  const inForce = issuesInForce(found.flatMap(({ others }) => others));
  const beside = [...inForce].map((at) => {
    const holders = found.flatMap(({ it, others, now }) =>
      others.filter(({ issuedAt = 0 }) => issuedAt === at).map((scheme) => ({ it, scheme, now })),
    );
    const isAlike = holders.every(({ scheme: s, now }) => !s.linePhases || timingKey(s.linePhases) === now);
    return { holders, isAlike };
  });
  return { junctions: found, beside };
}

/** Whether a plan that a line has issued is among its saved ones: no other can be loaded, to export its sheet. */
const isSavedPlan = (line: Line, holders: readonly Holder[]): boolean =>
  state.savedPlans.some((plan) => plan.lineId === line.id && isIssueOf(timingOfPlan(line, plan), holders));

/**
 * In which hours a line runs others of its plans than the present one, in words for whoever sets up controllers. `alike` is
 * said of those that time the junctions as that does.
 */
export function hoursOfOthers(line: Line, alike = '也按本表运行'): string {
  const { junctions, beside } = plansOf(line, isIssuedAsSet(line));
  const cycles = beside.flatMap(({ holders: [{ scheme }], isAlike }) => (isAlike ? [] : cycleOf(scheme)));
  const textOf = (scheme: TimingScheme, isSaved: boolean): string => {
    const C = cycleOf(scheme);
    // A cycle tells which sheet is meant, unless two have it.
    const which = cycles.filter((other) => other === C).length > 1 ? ` ${schemeText(scheme)}` : `周期 ${C}s `;
    const sheet = isSaved
      ? '按该方案的配时信息表设置'
      : '只能按此前导出的配时信息表设置（方案记录中没有该方案）';
    return `按本干线${which}的另一方案运行，${sheet}`;
  };
  const texts = new Map(
    beside.flatMap(({ holders, isAlike }) => {
      const without = withoutPlan(line, holders[0].scheme);
      const isSaved = isAlike || isSavedPlan(line, holders);
      return holders.map(({ scheme }) => {
        const text = isAlike ? alike : textOf(scheme, isSaved);
        return [scheme, text && without ? `${text}，${without}除外` : text] as const;
      });
    }),
  );
  const schemes = [...junctions.flatMap(({ present }) => present ?? []), ...texts.keys()];
  const textAt = (at: Date): string => {
    const [first] = schemes.filter((scheme) => covers(scheme, at)).sort(before);
    return texts.get(first) ?? '';
  };
  return [...hoursByText(schemes, textAt)].map(([text, hours]) => `${hours || '全天'} ${text}`).join('；');
}

/** Whether a line runs all day without having issued that, and goes on so, saved or not. */
export const goesOnAllDay = (line: Line): boolean => !qv.qvLineIssues(line) && !endOfAllDay(line);

/**
 * All schemes that the junctions of a line will have once its plan is saved, the present one without a timing of its own: it
 * runs the line's solution. Nothing where a save issues nothing.
 */
export function schemesOnceSaved(line: Line): Map<Intersection, TimingScheme[]> | undefined {
  if (!willIssue(line)) return undefined;
  const isIts = isIssuedBy(line);
  return new Map(
    plansOf(line, false).junctions.map(({ it, entry, present, others }) => {
      const own = present ? [{ ...present, linePhases: undefined }] : [];
      return [it, [...(entry.schemes ?? []).filter((old) => !isIts(old)), ...others, ...own]];
    }),
  );
}

/**
 * In which hours a saved plan goes on once its line is saved as it stands, in words, and how the new one takes its place where it
 * would run but for that; nothing where it doesn't go on, or has the same timing.
 */
export function hoursKept(line: Line, plan: SavedPlan): string {
  const { junctions, beside } = plansOf(line, false);
  const others = beside.filter(({ isAlike }) => !isAlike);
  const timing = others.length > 0 && timingOfPlan(line, plan);
  // One plan may have been issued for several peaks.
  const its = others.flatMap(({ holders }) =>
    timing && isIssueOf(timing, holders) ? holders[0].scheme : [],
  );
  if (!its.length) return '';
  const isCut = junctions.some(
    ({ present }) =>
      present && its.some((old) => qvSchemeSameWindow(old, present) && before(present, old) < 0),
  );
  if (isCut) return '其余时段继续运行';
  const isIts = ({ issuedAt }: TimingScheme) => its.some((old) => old.issuedAt === issuedAt);
  const isInTheWay = (old: TimingScheme) =>
    junctions.some(({ present, others }) => {
      const left = others.filter((other) => !isIts(other)).concat(present ?? []);
      const firstAt = (at: Date) => left.filter((scheme) => covers(scheme, at)).sort(before)[0];
      const moments = present ? momentsOf([old, ...left]) : [];
      return moments.some((at) => covers(old, at) && firstAt(at) === present);
    });
  // Where each junction has hours of its own, there are none to set for all.
  const maySet = (old: TimingScheme) => willIssue(line) && old.lineName === undefined;
  const daysOf = ({ dateMode }: TimingScheme) => ((dateMode || 'daily') === 'daily' ? '每日 ' : '');
  const hours = its
    .filter((old) => maySet(old) && isInTheWay(old))
    .map((old) => daysOf(old) + schemeHours(old));
  const how = `；要由新方案取代，请先把「总运行时段」设为 ${hours.join('、')} ${hours.length > 1 ? '各' : ''}保存一次，再改回来保存`;
  return `其原有时段继续运行${hours.length ? how : ''}`;
}
