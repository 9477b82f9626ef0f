/**
 * Whether drivers meet the green wave that a line's solution claims. A junction may run something else: the timing of
 * another line that crosses there, a pinned plan, or its own.
 */
import './wave.css';
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { archSchemeCoversAllDay, issuedSchemeAt } from '../../archive/schemes/running.ts';
import { windowDays } from '../../archive/schemes/schemes.ts';
import { clockText, covers, dayRank, qvSchemeWinKey } from '../../archive/schemes/windows.ts';
import { hoursOfOthers } from '../../archive/sync/plans-beside.ts';
import { lacksTime, willIssueTo } from '../../archive/sync/schedule-issue.ts';
import { issuedWindow, lineHours } from '../../arterial/editor/line-schedule.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { heedRecords } from '../../core/kit/views.ts';
import type { TimingScheme } from '../../core/model/archive.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { DIRECTIONS, type Direction, type Line, type Solution } from '../../core/model/line.ts';
import type { Compass } from '../../core/model/spot.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import type { LineCarsConfig } from '../cars/line-cars.ts';
import { approachesOf } from '../signal/lamps.ts';
import { qvLiveCoordGreen, qvLiveCtx } from '../signal/signal.ts';
import { endsBand, type OtherLamps, type Span } from './ended-bands.ts';
import {
  awaitsIssue,
  issuedSchemes,
  issuesSchemes,
  type Place,
  rowAt,
  timingAsIssued,
} from './line-timing.ts';
import { whyImpassable } from './route.ts';
import type { Running } from './running.ts';

/** A junction at which a claimed band ends. */
export interface WaveEnd extends OtherLamps {
  name: string;
  /** What ends, in words. */
  wave: string;
  dirs: Direction[];
  /** The same, with a direction that nobody has coordinated and that has a band by chance. */
  cut: Direction[];
  /** What the junction runs instead, in words: now, or when the wave runs next. */
  runs: string;
  /** It follows the line, and runs with it from the next save on: a junction that was added after the last one. */
  isNew: boolean;
}

export interface WaveNow {
  /** Whether the claim of each direction holds; one that claims nothing breaks no word. */
  up: boolean;
  down: boolean;
  ends: WaveEnd[];
  /** All junctions that run something else at that moment, whether a band ends there or not. */
  others: OtherLamps[];
  /** The sections on which the band of each direction isn't met, by their first junction's index. */
  lost: Readonly<Record<Direction, readonly number[]>>;
  /** What takes the place of a claim, for small places and as a whole; nothing while all claims hold. */
  brief: string;
  text: string;
  /** Outside the hours of the line: when it runs. */
  rests: string;
  /** Why the route itself lets nobody through, as where the street turns a corner. */
  impassable: string;
}

const NAME: Readonly<Record<Direction, string>> = { up: '上行', down: '下行' };
/** As `dayRank` tells it. */
const EVERY_DAY = 2;

/** The schemes with which a line runs its solution, or those of the hours that keep a former timing. */
function issuedBy(line: Line, former = false): TimingScheme[] {
  return issuedSchemes(line).filter((scheme) => !!timingAsIssued(scheme, line) === former);
}

/** What a line has the junctions that follow it run at a moment by the hours that it has issued. */
function inForce(line: Line, at: Date): TimingScheme[] {
  return line.intersections.flatMap((it) => {
    const [entry] = entriesOf(it);
    return (entry && !entry.standalone && issuedSchemeAt(entry, line, at)) || [];
  });
}

/** The days on which schemes may begin, from a day on: a week holds all kinds of days, chosen dates may lie farther off. */
function daysFrom(at: Date, schemes: readonly TimingScheme[]): Date[] {
  const week = Array.from({ length: 8 }, (_, day) => {
    return new Date(at.getFullYear(), at.getMonth(), at.getDate() + day);
  });
  const last = week.at(-1)!;
  const dates = schemes.flatMap(({ dates }) => dates ?? []).map((date) => new Date(`${date}T00:00`));
  return [...week, ...dates.filter((date) => date > last).sort((a, b) => a.getTime() - b.getTime())];
}

/** Tells of moments whether a line runs its solution then. Without issued schemes it runs all day. */
export function runsOf(line: Line): (at: Date) => boolean {
  if (!issuesSchemes(line)) return () => true;
  // All junctions have the same windows, and most moments lie outside.
  const own = [...new Map(issuedBy(line).map((s) => [qvSchemeWinKey(s), s])).values()];
  return (at) => {
    if (!own.some((s) => covers(s, at))) return false;
    // A junction may lack one of the line's plans: it has joined lately, or somebody has deleted the plan there.
    const schemes = inForce(line, at);
    return schemes.filter((scheme) => timingAsIssued(scheme, line)).length * 2 < schemes.length;
  };
}

/** When a line's solution runs next, from a moment on; null when it never does. */
function nextRun(line: Line, at: Date): Date | null {
  const runs = runsOf(line);
  if (runs(at)) return at;
  const issued = [...issuedBy(line), ...issuedBy(line, true)];
  // It may run again when a plan for the peak ends.
  const times = issued.flatMap(({ start = '', end = '' }) => [start, end]);
  const starts = [...new Set(['00:00', ...times])].sort();
  for (const day of daysFrom(at, issued))
    for (const start of starts) {
      const [hours, minutes] = start.split(':').map(Number);
      const moment = new Date(day.getFullYear(), day.getMonth(), day.getDate(), hours || 0, minutes || 0);
      if (moment > at && runs(moment)) return moment;
    }
  return null;
}

/** The time of day, and the date where that is another one. */
function momentText(moment: Date, now: Date): string {
  const isToday = moment.toDateString() === now.toDateString();
  return `${isToday ? '' : `${moment.getMonth() + 1}月${moment.getDate()}日 `}${clockText(moment)}`;
}

/** A plan for hours of which none has been issued runs nowhere before it is saved. */
export function unissuedText(line: Line): string {
  const meant = awaitsIssue(line) && !lacksTime(qv.qvLineSchedule(line)) && issuedWindow(line);
  return meant ? `本方案尚未下发，保存后按 ${meant} 运行` : '';
}

/** When a line runs its present plan, and when others, in words; nothing where it always runs that one. */
export function hoursOfPlans(line: Line): string {
  const hours = qv.qvLineHours(line);
  const own = unissuedText(line) || (hours && `绿波运行时段：${hours}`);
  // A line that nobody has given hours has issued nothing, and gets none by a look at it.
  const others = line.schedule && lineHours(line) && hoursOfOthers(line, '');
  return [own, others].filter(Boolean).join('；');
}

function restText(line: Line, at: Date, next: Date | null): string {
  if (next?.getTime() === at.getTime()) return '';
  const former = inForce(line, at).find((scheme) => timingAsIssued(scheme, line));
  const now = former
    ? `按 ${former.start}–${former.end} 下发的方案运行，周期 ${former.linePhases?.C}s`
    : '各路口按各自方案运行';
  const unissued = unissuedText(line);
  if (unissued) return `${unissued}；现在${now}`;
  const when = next ? ` ${momentText(next, at)} 起按绿波运行` : '的下发时段已过';
  return `${issuedBy(line, true).length ? '本方案' : '本干线'}${when}，现在${now}`;
}

/** When a junction releases an approach, yellow and all-red included, as bands count them; s after its cycle begins. */
function releasedBy({ phases, place, C }: Running, approach: Compass | ''): Span[] {
  const row = place && rowAt(place);
  const context = qvLiveCtx({ phases: row?.cand.phases ?? phases.list, C });
  const spans: Span[] = [];
  let t = 0;
  for (const { lamps, coord, time } of context?.phases ?? []) {
    const lamp = approach && lamps[approach];
    if (lamp && (lamp.str || (lamp.left && coord))) {
      const last = spans.at(-1);
      if (last && last[0] + last[1] === t) last[1] += time;
      else spans.push([t, time]);
    }
    t += time;
  }
  // A green may run over the cycle's end.
  const last = spans.at(-1);
  if (last && spans[0][0] === 0 && last[0] + last[1] === t) spans.push([last[0], last[1] + spans[0][1]]);
  return spans;
}

function followed({ by, name, pinned, place, scheme }: Running): string {
  if (pinned) return `手动指定的方案「${name}」`;
  if (by === 'arterial') return `「${place?.line.name || scheme?.fromLine || name}」的绿波`;
  return by === 'design' ? '单点配时' : `单点方案「${name}」`;
}

type Instead = OtherLamps & { runs: Running };

/** `base` is when the cycle of the line's first junction begins by the plan that is judged. */
export function lampsOf(
  runs: Running,
  { line, i }: Place,
  base: number,
  approach = approachesOf(line),
): OtherLamps {
  const greens = { up: releasedBy(runs, approach.up), down: releasedBy(runs, approach.down) };
  return { i, C: runs.C, begin: runs.base + runs.offset - base, greens };
}

function othersOf(line: Line, at: Date): Instead[] {
  const approach = approachesOf(line);
  const base = qv.qvCoordBase(line);
  return line.intersections.flatMap((it, i) => {
    const runs = qv.qvRunsInstead(it, line, at);
    return runs ? [{ ...lampsOf(runs, { line, i }, base, approach), runs }] : [];
  });
}

function endsOf(line: Line, solution: Solution, others: readonly Instead[], at: Date, when = ''): WaveEnd[] {
  const { wUp, wDn, bandUp, bandDown } = solution;
  const C = qv.qvLineLiveC(line);
  const bands = { up: bandUp, down: bandDown };
  const weights = { up: wUp, down: wDn };
  return others.flatMap(({ runs: instead, ...other }): WaveEnd[] => {
    const cut = DIRECTIONS.filter((dir) => endsBand(bands[dir], C, dir, other));
    const dirs = cut.filter((dir) => weights[dir] > 0);
    const runs = `${when}按${followed(instead)}运行，周期 ${instead.C}s`;
    const name = junctionName(line.intersections[other.i], other.i);
    const follows = instead.by !== 'arterial' && !instead.pinned && instead.follows?.name === line.name;
    const isNew = follows && willIssueTo(line, line.intersections[other.i], at);
    const wave = `${dirs.length > 1 ? '' : NAME[dirs[0]]}绿波`;
    return dirs.length ? [{ ...other, name, wave, dirs, cut, runs, isNew }] : [];
  });
}

/** Beyond the junction that ends the wave, the next two are coordinated again. */
function lostSections(line: Line, ends: readonly WaveEnd[], dir: Direction): number[] {
  const isEnd = (i: number) => ends.some((end) => end.i === i && end.cut.includes(dir));
  return line.intersections.slice(1).flatMap((_, i) => (isEnd(i) || isEnd(i + 1) ? i : []));
}

function wave(line: Line, at: Date): WaveNow {
  const solution = qvLineSolution(line);
  const moment = solution && nextRun(line, at);
  const when = moment && moment > at ? ` ${momentText(moment, at)} 时` : '现';
  const others = moment ? othersOf(line, moment) : [];
  const ends = moment ? endsOf(line, solution, others, moment, when) : [];
  const impassable = whyImpassable(line, solution);
  const holds = (dir: Direction) => !impassable && !ends.some(({ dirs }) => dirs.includes(dir));
  const own = qv.qvLineLiveC(line);
  const beside = (C: number) => (C === own ? '与本干线相同，但绿灯时刻不一致' : `本干线 ${own}s`);
  const tell = ({ name, wave, runs, C, isNew }: WaveEnd) =>
    `${wave}到「${name}」中断：该路口${runs}，${beside(C)}${isNew ? '，保存方案后随本干线运行' : ''}`;
  const more = ends.length > 1 ? `等 ${ends.length} 处` : '';
  const only = DIRECTIONS.find((dir) => ends.every(({ dirs }) => dirs.length === 1 && dirs[0] === dir));
  return {
    up: holds('up'),
    down: holds('down'),
    ends,
    others: others.map(({ runs: _, ...other }) => other),
    lost: { up: lostSections(line, ends, 'up'), down: lostSections(line, ends, 'down') },
    brief: impassable || (ends.length ? `${only ? NAME[only] : ''}绿波到「${ends[0].name}」${more}中断` : ''),
    text: [impassable, ...ends.map(tell)].filter(Boolean).join('；'),
    rests: solution ? restText(line, at, moment) : '',
    impassable,
  };
}

/** Where the wave ends, and when it runs: for whatever shows what a plan alone would have. */
export const waveText = (line: Line): Markup | false => {
  const { text, rests } = qv.qvWaveNow(line);
  const all = [text, rests].filter(Boolean).join('；');
  return (
    !!all &&
    html`<p class="wave-end" title="${all}">${text && html`<span class="lamp-red">${text}</span>`}${text && rests && '；'}${rests}</p>`
  );
};

/** Over cars and lamps that go by the clock. */
export const drivingText = (line: Line): string => (qv.qvWaveNow(line).rests ? '按方案演示' : '实时运行');

/** What a junction runs instead, for places that show it as the line's plan has it. */
export const runsInstead = ({ ends }: WaveNow, junction: number): Markup | false => {
  const end = ends.find(({ i }) => i === junction);
  return !!end && html`<small class="lamp-red">按方案显示 · 路口${end.runs}</small>`;
};

/** For cars: what the lamps show where a claimed band ends, and the directions that it ends for. */
export function lampsMet(line: Line): Pick<LineCarsConfig, 'liveGreen' | 'ended'> {
  const now = qv.qvWaveNow(line);
  if (!now.ends.length) return {};
  const lamps = new Map(now.ends.map(({ i }) => [i, qv.qvLiveCtxNow(line.intersections[i], line)]));
  const approach = approachesOf(line);
  return {
    liveGreen: (i, dir, time) => qvLiveCoordGreen(lamps.get(i), approach[dir], time),
    ended: DIRECTIONS.filter((dir) => !now[dir]),
  };
}

/** What was found of each line. It holds for a minute of the clock, while records and solutions stay as they are. */
const known = new Map<Line, WaveNow>();
const forget = (): void => known.clear();
let grounds: unknown[] = [];
let isSure = false;

/** Looks once in a turn whether what is known still holds. */
function review(): void {
  if (isSure) return;
  isSure = true;
  queueMicrotask(() => {
    isSure = false;
  });
  const now = [Math.floor(Date.now() / 60_000), ...state.lines.map(({ solution }) => solution)];
  if (now.length !== grounds.length || now.some((ground, i) => ground !== grounds[i])) forget();
  grounds = now;
}

const operations = {
  /** When a line runs next, from now on; now where it never does. */
  qvLineNextRun: (line: Line): Date => nextRun(line, new Date()) ?? new Date(),

  /** How a line's wave ends at one of its junctions by what that runs at a moment; nothing where it doesn't. */
  qvWaveEndAt(
    place: Place,
    at: Date,
    runs: Running | null = qv.qvRunsInstead(place.line.intersections[place.i], place.line, at),
  ): WaveEnd | undefined {
    const { line } = place;
    const solution = qvLineSolution(line);
    if (!solution || !runs) return undefined;
    return endsOf(line, solution, [{ ...lampsOf(runs, place, qv.qvCoordBase(line)), runs }], at)[0];
  },

  /** The hours in which a line runs, in words; nothing where it always does. */
  qvLineHours(line: Line): string {
    const issued = issuedBy(line);
    const isAlways = (s: TimingScheme) => archSchemeCoversAllDay(s) && dayRank(s) === EVERY_DAY;
    if (issued.some(isAlways)) return '';
    return [...new Set(issued.map((s) => `${windowDays(s)} ${s.start}–${s.end}`))].join('、');
  },

  /** Whether the green wave of a line runs on the street as its solution has it. Hours outside its run don't count. */
  qvWaveNow(line: Line, at?: Date): WaveNow {
    if (at) return wave(line, at);
    review();
    let now = known.get(line);
    if (!now) {
      now = wave(line, new Date());
      known.set(line, now);
    }
    return now;
  },
};
const table = { ...operations, waveText, unissuedText };
type WaveOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends WaveOperations {}
}

export function install(): void {
  define(table);
  heedRecords(forget);
}
