/** What a line has issued for the hours that it is meant for, and the plans that it goes on with beside its present one. */
import { qv } from '../../core/kit/registry.ts';
import type { TimingScheme } from '../../core/model/archive.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { hoursByText } from '../schemes/hours-in-words.ts';
import { before, isIssuedBy } from '../schemes/running.ts';
import { issuesInForce, isTimedAlike, replacedBy } from '../schemes/schemes.ts';
import { covers, datesOf, hoursKey, qvSchemeSameWindow } from '../schemes/windows.ts';
import { stayingBeside } from './arterial-scheme.ts';
import { type Holder, isIssueOf, timingOfPlan } from './catch-up.ts';
import { lineRecords, timingKey } from './line-timing.ts';
import { cycleOf, followersOf, inWords, issueFor, known, lacksTime } from './schedule-issue.ts';

const isForSameDays = (a: TimingScheme, b: TimingScheme): boolean =>
  hoursKey(a) === hoursKey(b) && `${datesOf(a)}` === `${datesOf(b)}`;

/** What the junctions of a line have got for the hours that it is meant for, and what they would get now. */
function issuedForHours(line: Line): { last: TimingScheme; scheme: TimingScheme; others: TimingScheme[] }[] {
  const issue = issueFor(qv.qvLineSchedule(line));
  // A junction may have joined since.
  return issue(line, known(followersOf(line))).flatMap(({ entry, scheme }) => {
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

/** The line's other plans that run first in the hours for which it was issued as it stands, in words. */
export function plansBefore(line: Line): string {
  const first = issuedForHours(line).flatMap(({ last, others }) =>
    others.filter((old) => qvSchemeSameWindow(old, last) && before(old, last) < 0),
  );
  return [...new Set(first.map(inWords))].join('、');
}

/** A plan that a line has issued and goes on with beside its present one. */
interface PlanBeside {
  holders: Holder[];
  /** It times all junctions as the present one does. */
  isAlike: boolean;
}

/** What a line has its junctions run: its present plan as issued, or as a save would issue it, and what goes on beside that. */
function plansOf(line: Line, isIssued: boolean): { present: TimingScheme[]; beside: PlanBeside[] } {
  const schedule = qv.qvLineSchedule(line);
  const followers = known(followersOf(line));
  const junctions = !isIssued && lacksTime(schedule) ? [] : issueFor(schedule)(line, followers);
  const staying = stayingBeside(junctions);
  const records = lineRecords(line);
  const found = followers.map(({ it, i, entry }) => {
    const its = entry.schemes?.filter(isIssuedBy(line)) ?? [];
    const next = junctions.find((junction) => junction.it === it)?.scheme;
    const present = isIssued ? next && its.find((old) => isForSameDays(old, next)) : next;
    const isOver = next && !isIssued ? replacedBy(next, staying) : (old: TimingScheme) => old === present;
    const others = its.filter((old) => !isOver(old));
    return { it, present, others, now: timingKey(records[i]) };
  });
  const inForce = issuesInForce(found.flatMap(({ others }) => others));
  const beside = [...inForce].map((at) => {
    const holders = found.flatMap(({ it, others, now }) =>
      others.filter(({ issuedAt = 0 }) => issuedAt === at).map((scheme) => ({ it, scheme, now })),
    );
    const isAlike = holders.every(({ scheme: s, now }) => !s.linePhases || timingKey(s.linePhases) === now);
    return { holders, isAlike };
  });
  return { present: found.flatMap(({ present }) => present ?? []), beside };
}

/** In which hours a line runs others of its plans than the present one, in words for whoever sets up controllers. */
export function hoursOfOthers(line: Line): string {
  const { present, beside } = plansOf(line, isIssuedAsSet(line));
  const texts = new Map(
    beside.flatMap(({ holders, isAlike }) =>
      holders.map(({ scheme }) => {
        const other = `按本干线周期 ${cycleOf(scheme)}s 的另一方案运行，按该方案的配时信息表设置`;
        return [scheme, isAlike ? '也按本表运行' : other] as const;
      }),
    ),
  );
  const schemes = [...present, ...texts.keys()];
  const textAt = (at: Date): string => {
    const [first] = schemes.filter((scheme) => covers(scheme, at)).sort(before);
    return texts.get(first) ?? '';
  };
  return [...hoursByText(schemes, textAt)].map(([text, hours]) => `${hours || '全天'} ${text}`).join('；');
}

/** Whether a saved plan goes on in some hours once its line is saved as it stands, which has another timing. */
export function runsOn(line: Line, plan: SavedPlan): boolean {
  const others = plansOf(line, false).beside.filter(({ isAlike }) => !isAlike);
  const timing = others.length > 0 && timingOfPlan(line, plan);
  return !!timing && others.some(({ holders }) => isIssueOf(timing, holders));
}
