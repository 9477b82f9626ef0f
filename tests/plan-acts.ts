/**
 * What engineers do with arterials, their plans and their hours, as the page's own operations do it, and what must be
 * true after each act. All of it runs in the page, where `prepare` puts it before that is loaded.
 */
import type { Page } from 'playwright-core';
import { crossingPaths } from '../app/core/junction/crossing-paths.testing.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry, TimingScheme } from '../app/core/model/archive.ts';
import type { DateModeKey, Heading, Intersection, Line } from '../app/core/model/line.ts';
import type { LiveContext } from '../app/core/model/live.ts';
import type { ClockSec } from '../app/core/model/moments.ts';

/**
 * The functions below reach the page as source text. There they find globals such as this one, but
 * none of the module's imports or constants, so a helper that they need has to be in their own
 * body or in `known`, `plans` or `crossing`.
 */
declare const qv: Registry;

/**
 * The keys make up `PlanAct`, and `acts` further down is a Record over that type. A name added
 * here without its implementation, or the reverse, doesn't compile.
 */
export const ACTS = {
  optimise: 5,
  typeCycle: 4,
  savePlan: 18,
  saveEditor: 5,
  correctEditor: 4,
  tryHours: 3,
  ownHours: 2,
  loadPlan: 6,
  deletePlan: 2,
  pin: 4,
  unpin: 4,
  leaveLine: 4,
  followLine: 4,
  saveJunction: 4,
  redraw: 4,
  adoptTiming: 4,
  ignoreTiming: 1,
  sendToLine: 2,
  sendDrawing: 4,
  sendPeriod: 3,
  deleteScheme: 2,
  moveJunction: 3,
  renameJunction: 3,
  removeJunction: 2,
  typePhase: 3,
  chooseType: 1,
  typeSpeed: 2,
  coordinate: 3,
  chooseOverlap: 2,
  renameLine: 3,
  renameInEditor: 3,
  deleteLine: 2,
  crossingLine: 2,
  turnLine: 1,
  orderPhases: 1,
  editPeriod: 4,
  ownScheme: 2,
  optimisePeriod: 2,
  archiveTiming: 2,
  deleteEntry: 1,
  returnEntry: 3,
  returnJunction: 3,
  visitCity: 1,
  look: 3,
};
export type PlanAct = keyof typeof ACTS;

/**
 * Choices are made by remainder, so a pick may be larger than the list it chooses from. It must
 * not be negative, as a negative remainder finds nothing in an array.
 */
interface Given {
  what: PlanAct;
  /**
   * It goes into new names such as `方案12` or `第12大道`, so acts with different steps don't give the
   * same one. It also picks variants, as `step % 4` does in `editPeriod`, and values such as the
   * threshold in `saveJunction`.
   */
  step: number;
  /** Choose line, junction and values. */
  picks: [number, number, number];
}

/**
 * `touched` begins with all junctions of the chosen line, and an act narrows or widens it.
 * `promise` stays empty where no hours were chosen, where they were only tried out, and where
 * their date has passed.
 */
export interface Done {
  /** What the act was about. */
  said: string;
  /** The junctions whose timing it may have changed. */
  touched: string[];
  /** The hours in which the solution of a line now runs. */
  promise?: { line: string; start: string; end: string; mode: DateModeKey };
  /** What the act itself has done wrongly. */
  faults?: string[];
}

/** What every junction runs at all moments, by name and moment. */
type Answers = Record<string, string>;

/** What the following three look things up with. */
function lookups() {
  // The three days tell the day modes apart. Friday is a workday and the one date given to
  // `custom` plans, Saturday is the day for `holiday`, and Monday is a workday without that date.
  const [FRIDAY, SATURDAY, MONDAY] = ['2026-12-25', '2026-12-26', '2026-12-28'];
  // Local times without a zone, so `at.slice(0, 10)` is the date and `at.slice(11)` the time. Some
  // lie on the edges of `HOURS`: 06:59 is outside 07:00–09:00, 07:00 is inside, and 09:00 is
  // outside again, since an end doesn't belong to its hours.
  const MOMENTS = [
    ...['00:00', '06:59', '07:00', '08:15', '09:00', '12:30', '17:30', '19:00', '23:59'].map(
      (time) => `${FRIDAY}T${time}`,
    ),
    ...['03:00', '08:15', '12:30'].map((time) => `${SATURDAY}T${time}`),
    `${MONDAY}T08:15`,
  ];
  // These contradict each other in the ways that have to be settled: 07:00–09:00 lies within
  // 07:00–19:00, 08:00–10:00 overlaps it with the same length, and 22:00–06:00 passes midnight.
  const HOURS = [
    ['07:00', '09:00'],
    ['17:00', '19:00'],
    ['00:00', '23:59'],
    ['07:00', '19:00'],
    ['22:00', '06:00'],
    ['08:00', '10:00'],
  ];
  const MODES: DateModeKey[] = ['daily', 'workday', 'holiday', 'custom'];

  // A junction in a line and its record in the archive are tied by name alone. A rename that
  // reaches just one of them makes this come back undefined.
  const entryOf = ({ name }: { name: string }) => qv.state.spotLedger.find((entry) => entry.name === name);
  // More than one line here is what makes a junction a crossing for all the checks below.
  const linesAt = ({ name }: { name: string }) =>
    qv.state.lines.filter((line) => line.intersections.some((it) => it.name === name));
  // The default for the entry lets callers pass on an `entryOf` that found nothing, and get an
  // empty list. Plans are matched by the line's name and not its id, so renaming a line has to
  // reach them too.
  const issuedBy = ({ schemes = [] }: Partial<ArchiveEntry> = {}, { name }: Line) =>
    schemes.filter((scheme) => scheme.source === 'arterial' && scheme.fromLine === name);

  /** Whether somebody has chosen phases for the junction by hand. They stay, also in the hours for which they were issued. */
  const isByHand = (entry: ArchiveEntry): boolean =>
    !!sessionStorage.getItem(`by hand ${entry.id}`) ||
    linesAt(entry).some(({ intersections }) =>
      intersections.some(({ name, phaseMode }) => name === entry.name && phaseMode === 'custom'),
    );

  // Boils the page's answer down to plain values that can be compared and printed. `line` is
  // undefined where the answer has no place in an arterial.
  const runs = (entry: ArchiveEntry, at?: Date) => {
    const { by, name, C, offset, phases, place } = qv.qvRunsNow(entry, at);
    return { by, name, C, offset, line: place?.line.name, times: phases.list.map(({ time }) => time) };
  };
  return { FRIDAY, SATURDAY, MOMENTS, HOURS, MODES, entryOf, linesAt, issuedBy, isByHand, runs };
}
/**
 * `prepare` assigns this before it calls the four parts, which take their lookups from it in their
 * first lines.
 */
declare const known: ReturnType<typeof lookups>;
/**
 * Not yet there while the parts are being put together. They may use it inside functions that are
 * called later, as `listen` and `edit` do, but not in their own bodies.
 */
declare const plans: Plans;
declare const crossing: typeof crossingPaths;

/** What the junctions run, and where that is wrong or contradicts itself. */
function truths() {
  const { FRIDAY, SATURDAY, MOMENTS, entryOf, linesAt, issuedBy, isByHand, runs } = known;

  const answers = (): Answers =>
    Object.fromEntries(
      qv.state.spotLedger.flatMap((entry) =>
        MOMENTS.map((at) => {
          // The arterial's name is left out, so answers from before and after an act differ in by,
          // plan name, cycle, offset or phase times, and not merely because another line is named.
          // As JSON they can be compared as strings.
          const { line: _, ...timing } = runs(entry, new Date(at));
          return [`${entry.name} ${at}`, JSON.stringify(timing)];
        }),
      ),
    );

  // Minutes since midnight: `08:15` gives 8 * 60 + 15 = 495.
  const minute = (time = '') => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));
  /** How closely a plan is made for a moment: the smaller, the closer; nothing where it isn't. */
  const closeness = (
    { start, end, dateMode = 'daily', dates }: TimingScheme,
    at: string,
  ): number[] | null => {
    const [from, last] = [minute(start), minute(end)];
    // An end of 23:59 means the end of the day. Without this the moment 23:59 would fall out of an
    // all-day plan, because ends are exclusive.
    const to = last >= 1439 ? 1440 : last;
    const now = minute(at.slice(11));
    // Where the end isn't after the start, the hours pass midnight: 22:00–06:00 becomes 1320 to
    // 360, which is on at 23:59 (1439 >= 1320) and at 00:00 (0 < 360).
    const isOn = from < to ? from <= now && now < to : now >= from || now < to;
    // The day is that of the moment itself, not of the evening on which the hours began. At 03:00
    // on Saturday a workday plan for 22:00–06:00 is therefore off.
    const isWeekend = at.startsWith(SATURDAY);
    const days = {
      daily: true,
      workday: !isWeekend,
      holiday: isWeekend,
      custom: dates?.includes(at.slice(0, 10)),
    };
    const rank = { custom: 0, workday: 1, holiday: 1, daily: 2 }[dateMode];
    // First the kind of day, then the length in minutes. Daily 07:00–09:00 gives [2, 120], and
    // workday 22:00–06:00 gives [1, 480]. For a whole day the remainder is 0, which `|| 1440`
    // turns back into the full length; otherwise it would count as the shortest of all.
    return isOn && days[dateMode] ? [rank, (to - from + 1440) % 1440 || 1440] : null;
  };
  // Compares by the first place in which the two differ: [1, 480] is closer than [2, 120],
  // whatever the lengths. Equal lists are not closer, so in a tie the one found first stays.
  const isCloser = (a: readonly number[], b: readonly number[]): boolean => {
    const i = a.findIndex((value, n) => value !== b[n]);
    return i >= 0 && a[i] < b[i];
  };
  /** The arterial that has to govern a junction at a moment, by what its records say. */
  const governorOf = (entry: ArchiveEntry, at: string): string | undefined => {
    // Works the answer out anew from the records, without asking `qvRunsNow`, so that
    // `faultsOfRule` can hold the two against each other. The order of the steps is the order of
    // precedence: pin, standing alone, issued hours, then lines without any hours.
    const { schemes = [], manualScheme, standalone, linePhases } = entry;
    // A pin counts only when its plan still exists and has a cycle. It then decides alone,
    // whatever the moment, and a pinned plan that no arterial issued leaves the junction without a
    // governor.
    const pinned = schemes.find(({ id, C }) => id === manualScheme?.key && C);
    if (pinned) return pinned.source === 'arterial' ? pinned.fromLine : undefined;
    if (standalone) return undefined;
    const solved = linesAt(entry).filter((line) => qv.qvLineSolution(line));
    // Lines that were saved or optimised come before those that merely have a solution. The others
    // get their turn only when there is no such line at the junction.
    const used = solved.filter(({ savedAt, solutionAt }) => savedAt || solutionAt);
    const lines = used.length ? used : solved;
    let best: { line: string; how: number[] } | undefined;
    for (const line of lines)
      for (const scheme of issuedBy(entry, line)) {
        const days = closeness(scheme, at);
        // The time of issue goes in negated, so that between equally close plans the later one is
        // smaller and wins. Of two daily plans for 07:00–09:00 issued at 1000 and 2000, [2, 120,
        // -2000] beats [2, 120, -1000].
        const how = days && [...days, -scheme.issuedAt!];
        if (how && (!best || isCloser(how, best.how))) best = { line: line.name, how };
      }
    if (best) return best.line;
    // Whether the line has issued hours to any junction that follows it. If it has, it keeps to
    // those hours, and doesn't govern at other times a junction that lacks them.
    const issues = (line: Line) =>
      line.intersections.some((it) => {
        const other = entryOf(it);
        return !!other && !other.standalone && issuedBy(other, line).length > 0;
      });
    // Lines without issued hours run at all moments, but only where no issued plan is on. Among
    // several, the one whose timing the junction already holds comes first, then the first in the
    // list.
    const silent = lines.filter((line) => !issues(line)).map(({ name }) => name);
    return silent.find((name) => name === linePhases?.line) ?? silent[0];
  };
  // The page's own answer to the question that `governorOf` works out. The plan's `fromLine` steps
  // in where the answer gives no place in a line.
  const runsWith = (entry: ArchiveEntry, at: string): string | undefined => {
    const { by, place, scheme } = qv.qvRunsNow(entry, new Date(at));
    return by === 'arterial' ? (place?.line.name ?? scheme?.fromLine) : undefined;
  };
  function* faultsOfRule(entry: ArchiveEntry): Generator<string> {
    for (const at of MOMENTS) {
      const [governor, expected] = [runsWith(entry, at), governorOf(entry, at)];
      if (governor !== expected) yield `runs with ${governor} at ${at}, and not with ${expected}`;
      yield* faultsOfTrial(entry, at);
    }
  }
  /** What is tried out on an arterial runs in the hours that it is meant for alone. */
  function* faultsOfTrial(entry: ArchiveEntry, at: string): Generator<string> {
    // While a line's hours are being changed, its plans issued for other hours must keep the cycle
    // that they were issued with. Where the hours agree, a different cycle is allowed, since that
    // is where the trial belongs.
    const { C, scheme, place } = qv.qvRunsNow(entry, new Date(at));
    const { start, end, mode } = place?.line.schedule ?? {};
    if (!scheme?.linePhases || !start || !end) return;
    // 24:00 and 23:59 are two spellings of the same end, and would otherwise make equal hours look
    // different.
    const key = (...hours: (string | undefined)[]) => hours.join().replace('24:00', '23:59');
    const isMeant = key(start, end, mode) === key(scheme.start, scheme.end, scheme.dateMode);
    if (!isMeant && C !== scheme.linePhases.C)
      yield `runs ${C} s at ${at}, and was issued ${scheme.linePhases.C} s`;
  }

  /** With which arterial each crossing runs at each moment. */
  const crossings = (): Map<string, string | undefined> =>
    new Map(
      qv.state.spotLedger
        .filter((entry) => linesAt(entry).length > 1)
        .flatMap((entry) => MOMENTS.map((at) => [`${entry.name} ${at}`, runsWith(entry, at)] as const)),
    );
  /** Whether a message tells of a junction's hours with an arterial. */
  const tells = (told: string, name: string, at: string, words: string): boolean =>
    told.split(/；| \/ /).some((part) => {
      // A message is judged part by part, so that the hours of one junction aren't taken for those
      // of another. A part that names no hours speaks for all moments. Times are compared as
      // strings, which works because both digits of the hour are written.
      const hours = [...part.matchAll(/(\d\d:\d\d)–(\d\d:\d\d)/g)];
      const time = at.slice(11);
      const isIn = !hours.length || hours.some(([, from, to]) => from <= time && time < to);
      return part.includes(words) && part.includes(name) && isIn;
    });
  /** The crossings of which a save doesn't say that they have changed their arterial, or stay with another one. */
  const untold = (
    promise: NonNullable<Done['promise']>,
    told: string,
    before: ReturnType<typeof crossings>,
  ): string[] => {
    // Compares the crossings after the save with those noted before it. Two things need a word:
    // the saved line has taken the crossing from another arterial, or another one still runs there
    // in the promised hours.
    const line = qv.lineById(promise.line)!;
    return [...crossings()].flatMap(([key, now]) => {
      // The key is split at its space, so a junction's name must not contain one.
      const [name, at] = key.split(' ');
      const was = before.get(key);
      // Nobody is told of days that have passed.
      const isOver = new Date(`${at.slice(0, 10)}T23:59:59`).getTime() < Date.now();
      if (!now || isOver || !line.intersections.some((it) => it.name === name)) return [];
      const isTaken = now === line.name && !!was && was !== now;
      // In hours for which it has a closer plan, the one just saved doesn't run anyway.
      const its = issuedBy(entryOf({ name }), line).filter((scheme) => closeness(scheme, at));
      const isFormer = its.some((scheme) => isFirst(scheme, promise));
      // Staying with another line needs no message where the saved line has an earlier claim of
      // its own at that moment, by a plan for closer days or fewer hours.
      const stays = now !== line.name && isIn(promise, at) && !isFormer;
      const words = isTaken ? `改随本干线运行，不再随「${was}」` : `仍随「${now}」运行`;
      if ((!isTaken && !stays) || tells(told, name, at, words)) return [];
      return [
        `${line.name} was saved for ${promise.start}–${promise.end}; nobody said: ${key} ${words}: ${told}`,
      ];
    });
  };

  /** With which arterials crossings run, and what a line's junctions have got from it, before 干线详情 saves that. */
  const beforeSave = (line: Line) => ({
    runs: crossings(),
    issued: new Map(line.intersections.map((it) => [it.name, [...issuedBy(entryOf(it), line)]])),
  });
  /** The editor issues to all junctions or to none: nothing where each has these hours with this timing. */
  const faultsOfSave = (line: Line, before: ReturnType<typeof beforeSave>): string[] => {
    // Called after the save, with what `beforeSave` noted just ahead of it. Without complete
    // hours, without `autoLedger`, without a solution or with a date that has passed, there is
    // nothing that should have been issued.
    const { start, end, mode = 'daily', dates, autoLedger } = line.schedule!;
    const isOver = mode === 'custom' && new Date() > new Date(`${FRIDAY}T24:00`);
    if (!start || !end || !autoLedger || isOver || !qv.qvLineSolution(line)) return [];
    // The same hours on the same days. Dates count for `custom` alone, and are compared as joined
    // text, because two arrays are never equal by `===`.
    const isFor = (scheme: TimingScheme): boolean =>
      scheme.start === start &&
      scheme.end === end &&
      scheme.dateMode === mode &&
      (mode !== 'custom' || `${scheme.dates}` === `${dates}`);
    // The timing as one string of cycle, offset and phases. It takes a plan as well as an archive
    // entry, as both hold `linePhases`.
    const timing = ({ linePhases: its }: Partial<TimingScheme>) =>
      its && [its.C, its.offset, ...its.phases.map(({ k, time }) => k + time)].join();
    const entries = line.intersections
      .flatMap((it) => entryOf(it) ?? [])
      .filter((entry) => !entry.standalone);
    // What the archive has now is the timing that was saved. Where nothing was issued, a crossing keeps that of another line.
    const isSent = (entry: ArchiveEntry, old: TimingScheme): boolean =>
      entry.linePhases?.line !== line.name || timing(old) === timing(entry as TimingScheme);
    // When each follower already had these hours with this timing, the save should issue nothing,
    // and so must not win a crossing from another line. In the other case each of them must have
    // the hours now.
    const hadAll = entries.every((entry) =>
      before.issued.get(entry.name)?.some((old) => isFor(old) && isSent(entry, old)),
    );
    return entries.flatMap((entry) =>
      MOMENTS.flatMap((at) => {
        const [was, now] = [before.runs.get(`${entry.name} ${at}`), runsWith(entry, at)];
        const told = `${line.name} was saved in 干线详情, and ${entry.name} runs with ${now} at ${at}`;
        if (hadAll) return was && was !== now && now === line.name ? `${told}, not with ${was}` : [];
        // From here on something had to be issued. The hours must be there, and at a moment when
        // they are on, another arterial may run only if its plan is closer.
        const own = issuedBy(entry, line).find(isFor);
        const days = own && closeness(own, at);
        if (!own) return `${told}, without these hours`;
        if (!days || !now || now === line.name || entry.manualScheme) return [];
        const others = (entry.schemes ?? []).filter(({ fromLine }) => fromLine === now);
        // Time of issue is left out here: the plan just saved is the newest, so a tie goes to it.
        // If it is for 08:00–10:00 daily and the other for 07:00–09:00 daily, both are [2, 120] at
        // 08:15, and the other line must give way. `[9]` ranks a plan that is off behind all that
        // are on.
        const isBehind = others.some((other) => isCloser(closeness(other, at) ?? [9], days));
        return isBehind ? [] : `${told}, which issued its hours before`;
      }),
    );
  };

  /** Those that stand in this line alone, follow it, and were there when its plans were issued. */
  const followers = (line: Line): ArchiveEntry[] => {
    // The checks of a whole line expect the same of all its junctions, which holds only for those
    // that nothing else governs. Crossings, pinned junctions and those standing alone are left
    // out.
    const entries = line.intersections.flatMap((it) => entryOf(it) ?? []);
    const issues = (entry: ArchiveEntry) => `${issuedBy(entry, line).map(({ issuedAt }) => issuedAt)}`;
    // The longest list of issue times stands for the full set of plans. A junction that joined
    // later has fewer of them, doesn't match, and isn't measured by hours that it never got.
    const most = entries.map(issues).sort((a, b) => b.length - a.length)[0];
    return entries.filter(
      (entry) =>
        !entry.standalone && !entry.manualScheme && linesAt(entry).length === 1 && issues(entry) === most,
    );
  };

  // First the references: plans and timing may name only lines that pass here now, and a pin must
  // have its plan. Then what runs at present has to agree with itself and with the lamps.
  function* faultsOfEntry(entry: ArchiveEntry): Generator<string> {
    const lines = linesAt(entry).map(({ name }) => name);
    const { schemes = [], linePhases, manualScheme } = entry;
    for (const { source, fromLine = '' } of schemes)
      if (source === 'arterial' && !lines.includes(fromLine)) yield `has a plan of ${fromLine}`;
    if (linePhases && !lines.includes(linePhases.line)) yield `has the timing of ${linePhases.line}`;
    if (manualScheme && !schemes.some(({ id }) => id === manualScheme.key)) yield 'has a pin without a plan';
    const now = runs(entry);
    // Written as a negation so that a missing or NaN cycle is caught as well. The phase times must
    // add up to the cycle exactly.
    if (!(now.C > 0) || now.times.reduce((sum, time) => sum + time, 0) !== now.C)
      yield `runs ${now.times} in ${now.C} s`;
    const [line] = linesAt(entry);
    const it = line?.intersections.find(({ name }) => name === entry.name);
    // Read once, so that both countdowns are asked for the same second. Two readings could differ
    // just because time went on.
    const clock = qv.qvClockSec();
    // There are two ways to the lamps, from the archive entry and from the junction in its first
    // line. Both have to show the same cycle and phase times, and to stand in the same phase with
    // the same time left.
    for (const lamps of [qv.qvLiveCtxOfEntry(entry), it ? qv.qvLiveCtxNow(it, line) : null]) {
      if (!lamps) continue;
      const shown = lamps.phases.map(({ time }) => time);
      if (lamps.C !== now.C || `${shown}` !== `${now.times}`)
        yield `runs ${now.times}, its lamps show ${shown}`;
      const other = qv.qvLiveState(qv.qvLiveCtxOfEntry(entry), clock);
      const state = qv.qvLiveState(lamps, clock);
      if (state?.i !== other?.i || state?.remain !== other?.remain) yield 'has two countdowns';
    }
  }

  /** Plans of periods run on as they were saved, and are marked when the junction's roads have changed. */
  function* faultsOfRoads(entry: ArchiveEntry): Generator<string> {
    // An arterial has filed it, and nobody has told its roads.
    if (entry.autoFromLine || isByHand(entry)) return;
    // Every third moment is enough variety here: 00:00, 08:15 and 17:30 on Friday, 03:00 on
    // Saturday and 08:15 on Monday.
    for (const at of MOMENTS.filter((_, i) => i % 3 === 0)) {
      const { by, scheme, name, phases } = qv.qvRunsNow(entry, new Date(at));
      // A period marked as outdated may run phases that no longer fit the roads; the mark is what
      // is asked for, so its phases aren't tested.
      if (entry.periods?.some((period) => period.outdated && period.name === scheme?.name)) continue;
      const faults = crossing(entry.plan!, phases.list, by === 'arterial');
      for (const fault of faults) yield `runs ${name} at ${at}, where ${fault}`;
    }
  }

  function* faultsOfHours(line: Line): Generator<string> {
    const entries = followers(line);
    if (!entries.length || !line.solution) return;
    for (const at of MOMENTS) {
      // All followers of a line have to run the same plan at the same moment. Kind, name and cycle
      // make up the key, with the kind in front because the test below looks for it at the start.
      // Where no junction runs with an arterial, differences are their own affair.
      const plans = new Set(
        entries.map((entry) => runs(entry, new Date(at))).map((p) => p.by + p.name + p.C),
      );
      if (plans.size > 1 && [...plans].some((plan) => plan.startsWith('arterial')))
        yield `runs ${[...plans].join(' and ')} at ${at}`;
    }
    // The line counts as running when all its followers run with it. What the wave says of
    // resting, and the next run that is announced, are both measured by that.
    const isOn = (at: Date) => entries.every((entry) => runs(entry, at).line === line.name);
    const { rests } = qv.qvWaveNow(line);
    const now = new Date();
    const next = qv.qvLineNextRun(line);
    if (!rests !== isOn(now)) yield `says "${rests}" and ${isOn(now) ? 'runs' : 'rests'}`;
    if (next > now && !isOn(next)) yield `does not run at ${next}`;
  }

  // Cars heading one way arrive on the approach of the opposite side, hence `DIR_OPPOSITE`. A
  // junction without that approach counts as one where the car is stopped.
  const goes = (lamps: LiveContext, heading: Heading, time: number): boolean => {
    const approach = qv.qvLiveApproachOf(qv.DIR_OPPOSITE[heading]);
    if (!approach) return false;
    // At the cross road with which an arterial ends, all of its traffic turns.
    const way = lamps.phases.some((phase) => phase.lamps[approach]?.str) ? 'str' : 'left';
    return !!qv.qvLiveState(lamps, time as ClockSec)?.phase.lamps[approach]?.[way];
  };
  /** Cars in the middle of each claimed band. Lamps that still glide to a new offset have arrived by then. */
  function* faultsOfWave(line: Line): Generator<string> {
    // Follows cars through the line at the speeds that are set and looks at the lamps when they
    // arrive. A line that rests, or a direction without a valid band, weight or claim, promises
    // nothing and is skipped.
    const its = line.intersections;
    const solution = qv.qvLineSolution(line);
    const claim = qv.qvWaveNow(line);
    if (!solution || claim.rests) return;
    const { C, bandUp, bandDown, wUp, wDn } = solution;
    const lamps = its.map((it) => qv.qvLiveCtxNow(it, line)!);
    for (const dir of ['up', 'down'] as const) {
      const [band, weight, heading] =
        dir === 'up' ? [bandUp, wUp, line.upDir] : [bandDown, wDn, line.downDir];
      if (!band?.ok || !weight || !claim[dir]) continue;
      const all = dir === 'up' ? [...its.keys()] : [...its.keys()].reverse();
      // A street that nobody comes along there, as beside a T junction, has no band.
      const order = all.slice(all.indexOf(band.segs[0].i));
      const isPassed = (i: number) => band.segs.some((seg) => seg.i === i);
      // Starts at least five whole cycles ahead. With a clock of 1000 s and a cycle of 90 s, that
      // is ceil(11.1) + 5 = 17, so the first car is counted from 1530 s.
      const begin = Math.ceil(qv.qvClockSec() / C) + 5;
      for (let car = 0; car < 20; car++) {
        // The middle of the band at its first junction, set on the line's common time base. Each
        // further car comes one cycle later.
        let time = band.segs[0].start + band.width / 2 + qv.qvCoordBase(line) + (begin + car) * C;
        for (const [n, i] of order.entries()) {
          // Dividing by 3.6 turns km/h into m/s: 300 m at 36 km/h take 30 s. `distance` leads from
          // the junction before to this one, so going down it is read from the junction just left.
          // Time has to be added even at junctions outside the band, or the car would reach the
          // next one too early.
          if (n && dir === 'up') time += its[i].distance / (its[i - 1].outSpeed / 3.6);
          if (n && dir === 'down') time += its[i + 1].distance / (its[i + 1].inSpeed / 3.6);
          if (!isPassed(i) || goes(lamps[i], heading, time)) continue;
          yield `claims a wave ${dir} that ends at ${its[i].name}`;
          // One fault is enough for a line: this ends the generator, and with it the remaining
          // cars and the other direction.
          return;
        }
      }
    }
  }

  // The same rule as in `closeness`, for hours that an act has promised. `custom` means Friday,
  // the date that `chooseHours` enters. With 23:59 read as 24:00, the last minute of the day
  // belongs to the hours.
  const isIn = ({ start, end, mode }: NonNullable<Done['promise']>, moment: string): boolean => {
    const [date, time] = moment.split('T');
    const days = {
      daily: true,
      workday: date !== SATURDAY,
      holiday: date === SATURDAY,
      custom: date === FRIDAY,
    };
    const last = end === '23:59' ? '24:00' : end;
    return days[mode] && (start < last ? start <= time && time < last : time >= start || time < last);
  };
  /** Other plans of the line come first when they name their days more closely, or for fewer hours. */
  const isFirst = (scheme: TimingScheme, { start, end, mode }: NonNullable<Done['promise']>): boolean => {
    // Counts full hours, which is exact for the times in `HOURS` except 23:59. 22:00–06:00 gives 6
    // - 22 + 24 = 8, and 07:00–09:00 gives 2.
    const length = (from = '', to = '') => {
      const [a, b] = [from, to].map((time) => Number(time.slice(0, 2)));
      return b > a ? b - a : b - a + 24;
    };
    const rank = (key: DateModeKey = 'daily') => ({ custom: 0, workday: 1, holiday: 1, daily: 2 })[key];
    return rank(scheme.dateMode) < rank(mode) || length(scheme.start, scheme.end) < length(start, end);
  };
  // In the promised hours the followers must run with the saved line. The one excuse is another
  // plan of the same line that comes first.
  function* faultsOfPromise(promise: NonNullable<Done['promise']>): Generator<string> {
    const line = qv.lineById(promise.line)!;
    for (const entry of followers(line))
      for (const at of MOMENTS.filter((moment) => isIn(promise, moment))) {
        const { line: by, name } = runs(entry, new Date(at));
        const { scheme } = qv.qvRunsNow(entry, new Date(at));
        if (by !== line.name && !(scheme?.fromLine === line.name && isFirst(scheme, promise)))
          yield `was saved for ${promise.start}–${promise.end}, but ${entry.name} runs ${name} at ${at}`;
      }
  }

  const faults = (promise?: Done['promise']): string[] => {
    // Puts the record's name before each fault, so the generators can leave it out of their texts.
    const all = <T extends { name: string }>(records: readonly T[], find: (record: T) => Iterable<string>) =>
      records.flatMap((record) => [...find(record)].map((fault) => `${record.name} ${fault}`));
    const { lines, spotLedger } = qv.state;
    // Without a promise the list is empty, and `faultsOfPromise` isn't reached at all.
    const saved = promise ? [qv.lineById(promise.line)!] : [];
    return [
      ...all(spotLedger, faultsOfEntry),
      ...all(spotLedger, faultsOfRule),
      ...all(spotLedger, faultsOfRoads),
      ...all(lines, faultsOfHours),
      ...all(lines, faultsOfWave),
      ...all(saved, () => faultsOfPromise(promise!)),
    ];
  };
  return { answers, faults, crossings, untold, beforeSave, faultsOfSave };
}

/** What the page shows. */
function sights() {
  const { entryOf, runs } = known;

  /** What the views of one junction say of it. */
  const views = (pick: number): string[] => {
    const entry = qv.state.spotLedger[pick % qv.state.spotLedger.length];
    const { C, name } = runs(entry);
    // Opens a dialog, reads it and closes it again, so that it doesn't lie over the next one. Runs
    // of white space become one space, as the layout's line breaks would otherwise keep a text
    // from being found.
    const read = (view: string, open: () => void, ...cycle: string[]): string[] => {
      open();
      const text = document.getElementById(view)?.textContent?.replace(/\s+/g, ' ') ?? '';
      qv.qvCloseModal(view);
      const missing = [name, ...cycle].filter((part) => !text.includes(part));
      return missing.map((part) => `${view} of ${entry.name} doesn't say ${part}`);
    };
    // The two dialogs write the cycle differently, and the spaces count: `周期90 s` in one and `周期
    // 90s` in the other.
    return [
      ...read('archDetailModal', () => qv.archiveOpenDetail(entry.id), `周期${C} s`, `C=${C}s`),
      ...read('qvLedgerViewModal', () => qv.spotLedgerView(entry.id), `周期 ${C}s`),
    ];
  };

  /** What each tab shows of one arterial, or of one of its junctions. */
  const VISITS: Record<string, (line: Line, entry?: ArchiveEntry) => void> = {
    // The keys are also the ids of the elements that `seen` reads. `visit` chooses by `pick % 6`,
    // so a view added here needs that number raised, or it is never reached.
    cfgSolSummary(line) {
      qv.switchTab('config');
      qv.configShowDetail(line.id);
    },
    resultsBar(line) {
      qv.switchTab('solution');
      qv.solmonSelectLine(line.id);
    },
    evalPaneLine(line) {
      qv.selectLine(line.id);
      qv.switchTab('evaluation');
      qv.evalSwitchSub('line');
    },
    monitorReminder: () => qv.switchTab('monitor'),
    archTable: () => qv.switchTab('archive'),
    spotSchemes: (_, entry) => entry && qv.openSpotFromLedger(entry.id),
  };
  // Keeps ids and not the records themselves. `seen` comes later and looks them up again, since an
  // act in between may have replaced or deleted them.
  let visited = { view: '', line: '', entry: '' };
  const visit = (pick: number): void => {
    const { lines } = qv.state;
    // View, line and junction are taken from one number in different ways. A pick of 23 among 4
    // lines gives view 23 % 6 = 5, `spotSchemes`, and line floor(23 / 7) = 3.
    const line = lines[Math.floor(pick / 7) % lines.length];
    const view = Object.keys(VISITS)[pick % 6];
    const entry = entryOf(line.intersections[pick % line.intersections.length]);
    visited = { view, line: line.id, entry: entry?.id ?? '' };
    qv.qvSpotMarkSaved();
    VISITS[view](line, entry);
  };
  const textOf = (selector: string): string =>
    [...document.querySelectorAll(selector)].map((e) => e.textContent?.replace(/\s+/g, ' ')).join(' | ');
  /** What the tab that was gone to says wrongly. */
  const seen = (): string[] => {
    // The views are about to follow the clock.
    if (new Date().getSeconds() < 2) return [];
    // A line deleted since the visit is not found. The views of a line then have nothing to be
    // measured by, and `seen` returns no fault for them.
    const line = qv.lineById(visited.line);
    const entry = qv.state.spotLedger.find(({ id }) => id === visited.entry);
    const missing = (text: string, ...parts: string[]): string[] =>
      parts
        .filter((part) => !text.includes(part))
        .map(
          (part) =>
            `${visited.view} of ${line?.name} / ${entry?.name} doesn't say "${part}": ${text.slice(0, 300)}`,
        );
    // These two views show a single junction, so they are held against what it runs now. The
    // others below are held against the line's solution.
    if (['archTable', 'spotSchemes'].includes(visited.view)) {
      if (!entry) return [];
      const { name, C } = runs(entry);
      if (visited.view === 'spotSchemes') return missing(textOf('#spotLiveStatus'), name);
      const row = [...document.querySelectorAll('#archTable tr')].find((tr) =>
        tr.querySelector('.name, td:nth-child(2)')?.textContent?.includes(entry.name),
      );
      return row ? missing(row.textContent!.replace(/\s+/g, ' '), name, `${C} s`) : [];
    }
    const solution = line && qv.qvLineSolution(line);
    if (!solution) return [];
    const claim = qv.qvWaveNow(line);
    if (visited.view === 'monitorReminder') {
      const known = qv.monitorLinePlans().find(({ lineId }) => lineId === line.id);
      // The label is looked for by the line's exact name. Where the label or the line's plan isn't
      // there, nothing is claimed and nothing is wrong.
      const label = [...document.querySelectorAll('#monitorMap .mon-label .tag')].find(
        ({ textContent }) => textContent === line.name,
      );
      if (!known || !label) return [];
      return missing(label.className, `grade-${qv.qvBandGrade(known).level}`);
    }
    const { up, down } = { up: qv.bandStat(solution.bandUp), down: qv.bandStat(solution.bandDown) };
    const text = textOf(`#${visited.view}`);
    // A band that passes the whole line shows its full width, any other its average. The rounding
    // has to match what the page prints.
    const widths = [up, down].map(({ ok, full, avg }) => Math.round(ok ? full : avg));
    const told = {
      cfgSolSummary: [`公共周期${solution.C} s`, `上行带宽${widths[0]} s`, `下行带宽${widths[1]} s`],
      resultsBar: [line.name, `周期 ${solution.C}s`, `上行 ${widths[0]} s`, `下行 ${widths[1]} s`],
      evalPaneLine: [line.name, `公共周期 ${solution.C}s`],
    }[visited.view]!;
    return missing(text, ...told, claim.text, claim.rests);
  };
  return { views, visit, seen };
}

/** Whether acts say which arterials lose their green wave by them. */
function news() {
  // What `listen` notes before an act, for `unsaid` and `untoldCrossings` to compare with
  // afterwards. Without a call to `listen` ahead of each act, they would judge it by an earlier
  // state and by earlier messages.
  const before = { ends: new Map<string, string[]>(), current: '', minute: 0 };
  let crossings: ReturnType<Plans['crossings']>;
  let told = '';
  const endsOf = (line: Line) => qv.qvWaveNow(line).ends.map(({ name }) => name);
  const minute = () => Math.floor(Date.now() / 60_000);
  // The script runs before the document has been parsed, so the element for messages doesn't exist
  // until this event.
  addEventListener('DOMContentLoaded', () => {
    const line = document.getElementById('toastMsg')!;
    // An act of several steps shows more than one message before the page comes to rest.
    const note = (changes: readonly MutationRecord[]) => {
      // Messages are gathered with ` / ` after each, where `tells` takes them apart again. The
      // observer reports in a microtask, so a message isn't in `told` until the code that showed
      // it has finished.
      for (const { addedNodes } of changes)
        for (const { textContent } of addedNodes) told += `${textContent} / `;
    };
    new MutationObserver(note).observe(line, { childList: true });
  });

  const listen = (): void => {
    const { lines, currentLineId } = qv.state;
    // Only lines with a valid solution that was optimised have a wave to lose. Lines missing from
    // this map are passed over in `unsaid`.
    const optimised = lines.filter(({ solution, solutionAt }) => solution?.ok && solutionAt);
    const ends = new Map(optimised.map((line) => [line.id, endsOf(line)]));
    Object.assign(before, { ends, current: currentLineId, minute: minute() });
    crossings = plans.crossings();
    told = '';
  };
  const untoldCrossings = (promise: Done['promise']): string[] =>
    promise ? plans.untold(promise, told, crossings) : [];
  /** The line that was acted on tells of its own wave. */
  const unsaid = (): string[] => {
    const { lines, currentLineId } = qv.state;
    // What a new minute ends is no act's doing.
    if (before.minute !== minute() || new Date().getSeconds() < 2) return [];
    return lines.flatMap((line) => {
      const former = before.ends.get(line.id);
      // Spared are lines that weren't noted, the one that is or was current, and those that a
      // message names. For the rest, each junction that newly ends the wave is a fault.
      if (!former || [before.current, currentLineId].includes(line.id) || told.includes(line.name)) return [];
      const fresh = endsOf(line).filter((name) => !former.includes(name));
      return fresh.map((name) => `${line.name} lost its wave at ${name}, and nobody said so: ${told}`);
    });
  };
  return { listen, unsaid, untoldCrossings };
}

function acting() {
  const { FRIDAY, HOURS, MODES, entryOf, linesAt, isByHand } = known;

  const act = ({ what, step, picks: [a, b, c] }: Given): Done => {
    const { lines, savedPlans, spotLedger } = qv.state;
    // With an empty list the remainder is NaN and the result undefined, whatever the type says.
    // Acts that choose from plans or filtered entries have to check for that.
    const one = <T>(list: readonly T[], pick: number): T => list[pick % list.length];
    const line = one(lines, a);
    const index = b % line.intersections.length;
    const it: Intersection = line.intersections[index];
    const entry = entryOf(it);
    const before = line.name;
    const names = ({ intersections }: Line) => intersections.map(({ name }) => name);
    const touched = new Set(names(line));
    let said = line.name;
    let promise: Done['promise'];
    const faults: string[] = [];
    const open = (): void => {
      qv.switchTab('config');
      qv.configShowDetail(line.id);
    };
    // The state is noted after the change and right before it is applied, so that `faultsOfSave`
    // sees just what saving has done.
    const edit = (change: () => void): void => {
      qv.openLineDetail(line.id);
      change();
      const before = plans.beforeSave(line);
      qv.applyLineDetail();
      faults.push(...plans.faultsOfSave(line, before));
    };
    const chooseHours = (): void => {
      const [start, end] = one(HOURS, b);
      const mode = one(MODES, c);
      // Writes into the line's own schedule, which the acts then save or leave as a trial. The
      // same values go into `promise`, by which the result is measured.
      Object.assign(qv.qvLineSchedule(line), { allDay: false, start, end, mode, dates: [FRIDAY] });
      // Dates that have passed are not issued.
      const isOver = mode === 'custom' && new Date() > new Date(`${FRIDAY}T24:00`);
      promise = isOver ? undefined : { line: line.id, start, end, mode };
      said += ` for ${start}–${end} ${mode}`;
    };
    // Replaces the whole line in `touched` by one junction, or by none at all. Called without a
    // junction, it says that the act may change no timing.
    const only = (junction?: { name: string }): void => {
      touched.clear();
      said = junction?.name ?? '';
      if (junction) touched.add(junction.name);
    };
    /** What is done there may solve the lines of the junction anew. */
    const design = (work: () => void): void => {
      // Nothing happens without an archive entry, which is why the work passed in may rely on
      // `entry!`.
      if (!entry) return;
      for (const other of linesAt(entry)) for (const name of names(other)) touched.add(name);
      said = entry.name;
      qv.openSpotFromLedger(entry.id);
      work();
    };
    /** Whatever takes a junction from its arterial, that gives it the plans back that it had. */
    const returning = (leave: () => void): void => {
      // Compares the plans from before the junction left with those it has after the line was
      // optimised again. A junction that stands alone or has no entry is not put through this.
      const own = entry && !entry.standalone && entry.schemes;
      if (!own) return;
      for (const other of linesAt(entry)) for (const name of names(other)) touched.add(name);
      // It comes back as a cross, with phases that fit that.
      const isKept = entry.plan?.type === 'cross';
      const facts = ({ fromLine, start, end, linePhases }: TimingScheme) => {
        const timing = [linePhases?.offset, linePhases?.phases.map(({ time }) => time)];
        return `${[fromLine, start, end, linePhases?.C, ...(isKept ? timing : [])]}`;
      };
      // Only plans that are still among the saved ones can be issued again. They are found by
      // their time of saving together with the name of their line.
      const isSaved = ({ fromLine, savedAt }: TimingScheme) =>
        savedPlans.some((plan) => plan.savedAt === savedAt && qv.lineById(plan.lineId)?.name === fromLine);
      const before = own.filter((scheme) => scheme.source === 'arterial' && isSaved(scheme)).map(facts);
      leave();
      open();
      qv.optimizeNow();
      // The entry is looked up afresh, because the one from before may have been deleted and filed
      // anew.
      const after = entryOf(it)?.schemes?.map(facts) ?? [];
      for (const plan of before)
        if (!after.includes(plan)) faults.push(`${it.name} came back without ${plan}`);
    };
    const draw = (): void => {
      // If the type has arms of its own, they are added one by one. With `b % 9` other than 0 that
      // makes five; with 0, the arm at 270 is left out, and 0, 90, 180 and 45 remain.
      qv.onSpotTypeChange(one(['cross', 'T_north', 'T_east', 'custom'] as const, c));
      const { carms } = qv.spotEnsure();
      if (carms) for (const ang of [0, 90, 180, 270, 45]) if (b % 9 || ang < 270) qv.spotAddCustomArm(ang);
    };
    const acts: Record<PlanAct, () => void> = {
      optimise() {
        open();
        qv.optimizeNow();
      },
      typeCycle() {
        open();
        // Between 80 and 150 s in steps of 10: a pick of 11 gives 80 + 3 * 10 = 110.
        qv.onCommonCycleChange(String(80 + (b % 8) * 10));
      },
      savePlan() {
        open();
        if (a % 2) qv.onCommonCycleChange(String(80 + (c % 8) * 10));
        chooseHours();
        // Each fourth step leaves the line's name out of the plan's name, so names of both forms
        // occur.
        qv.saveCurrentPlanExec(0, step % 4 ? `${line.name} · 方案${step}` : `方案${step}`);
      },
      saveEditor: () => edit(chooseHours),
      /** Something is corrected after a crossing arterial was saved for the same hours. */
      correctEditor() {
        const other = lines.find(
          (one) => one !== line && names(one).some((name) => names(line).includes(name)),
        );
        if (!other) return;
        for (const name of names(other)) touched.add(name);
        said += ` and ${other.name}`;
        chooseHours();
        // A copy, because with a shared object a later change to the hours of one line would
        // change the other's as well.
        other.schedule = structuredClone(line.schedule);
        // The order matters: the other arterial is saved second and so has the newer plans at the
        // shared junctions. The edit that follows must then win them back, which `faultsOfSave`
        // checks.
        for (const [one, C] of [
          [line, 90],
          [other, 100],
        ] as const) {
          qv.switchTab('config');
          qv.configShowDetail(one.id);
          qv.onCommonCycleChange(String(C));
          qv.saveCurrentPlanExec(0, `${one.name} · 方案${step}`);
        }
        edit(() => qv.ldSetIt(0, 'roadWidth', String(20 + (c % 20))));
      },
      /** A plan for other hours is tried out, and not saved. */
      tryHours() {
        open();
        chooseHours();
        // Nothing is saved, so nobody may expect these hours to run.
        promise = undefined;
        qv.onCommonCycleChange(String(80 + (c % 8) * 10));
      },
      ownHours() {
        edit(() => {
          // Junctions get hours of their own while the line has none. The line gets a full day
          // again only after the editor has saved.
          for (const junction of line.intersections) junction.schedule = { start: '06:00', end: '20:00' };
          Object.assign(qv.qvLineSchedule(line), { start: '', end: '' });
        });
        Object.assign(qv.qvLineSchedule(line), { start: '00:00', end: '23:59' });
      },
      loadPlan() {
        const plan = one(savedPlans, b);
        only();
        if (!plan) return;
        said = plan.name;
        // Its line comes back when it was deleted.
        const note = () => {
          const own = qv.lineById(plan.lineId);
          if (own) for (const name of names(own)) touched.add(name);
        };
        // Noted both before and after loading: before, for the junctions that the line has now,
        // and after, for those that the plan brings or a line that has come back.
        note();
        qv.applyPlan(savedPlans.indexOf(plan));
        note();
      },
      deletePlan() {
        only();
        qv.deletePlan(b % (savedPlans.length || 1));
      },
      pin() {
        only(entry);
        if (entry?.schemes?.length) qv.archEnableScheme(entry.id, c % entry.schemes.length);
      },
      unpin() {
        const pinned = spotLedger.filter(({ manualScheme }) => manualScheme);
        only(one(pinned, b));
        if (pinned.length) qv.archDisableScheme(one(pinned, b).id);
      },
      leaveLine() {
        only(entry);
        qv.openIntersectionSpot(line.id, index);
        qv.spotCtrlLeaveLine();
      },
      followLine() {
        const alone = spotLedger.filter(({ standalone }) => standalone);
        only(one(alone, b));
        if (!alone.length) return;
        qv.openSpotFromLedger(one(alone, b).id);
        qv.spotCtrlToArterial();
      },
      saveJunction: () =>
        design(() => {
          qv.spotEnsure().leftTh = 50 + (step % 100);
          qv.spotLedgerSave();
        }),
      redraw: () =>
        design(() => {
          draw();
          qv.spotLedgerSave();
        }),
      /** Somebody tries another drawing out, and leaves without saving it. */
      sendDrawing: () =>
        design(() => {
          draw();
          qv.spotToLineSync();
        }),
      adoptTiming: () =>
        design(() => {
          // The phases of this junction as each of its lines holds them. Taking over an arterial's
          // timing and sending it straight back must leave them as they were, except where phases
          // were chosen by hand.
          const given = () =>
            linesAt(entry!).map((other) => {
              const own = other.intersections.find(({ name }) => name === entry!.name)!;
              return `${other.name}: ${own.phases.map(({ k, time }) => k + time)}`;
            });
          const before = `${given()}`;
          qv.spotApplyLinePhases();
          const { ctrlMode, lineTimeMap } = qv.spotEnsure();
          qv.spotLedgerSave();
          if (ctrlMode !== 'arterial' || !lineTimeMap || isByHand(entry!)) return;
          qv.spotToLineSync();
          if (`${given()}` !== before) faults.push(`${said} adopted ${before} and left ${given()}`);
        }),
      ignoreTiming: () => design(qv.spotClearLinePhases),
      sendToLine: () => design(qv.spotToLineSync),
      /** With phases of the period's own. */
      sendPeriod: () =>
        design(() => {
          const { id, periods = [] } = entry!;
          if (!periods.length) return;
          qv.archiveOpenTiming(id);
          qv.archPhaseModeSet(c % periods.length, 'custom');
          qv.archiveTimingSave(id);
          qv.archOptPeriodPick(id, c % periods.length);
          qv.spotToLineSync();
        }),
      deleteScheme: () =>
        design(() => {
          const { schemes } = qv.spotEnsure();
          if (schemes.length) qv.spotSchemeDelete(one(schemes, c).id!);
        }),
      moveJunction() {
        // Each line keeps a record of its own for the junction, and the archive has one more. All
        // of them must end up at the same coordinates after the move.
        const standing = linesAt(it);
        for (const other of standing) for (const name of names(other)) touched.add(name);
        qv.qvAskMovePoint(index, it, { lat: it.lat + 0.0004, lng: it.lng + 0.0002 }, null, line);
        qv.qvMovePointConfirm();
        const own = standing.flatMap(({ intersections }) =>
          intersections.filter(({ name }) => name === it.name),
        );
        for (const { lat, lng } of [...own, ...(entry ? [entry] : [])])
          if (lat !== it.lat || lng !== it.lng) faults.push(`${it.name} has two places`);
      },
      renameJunction() {
        only(it);
        qv.qvJunctionRename(it, `第${step}街口`);
        // `only` has noted the old name already. With the new one added, the junction is found in
        // answers from before and after.
        touched.add(it.name);
      },
      removeJunction() {
        // At least three junctions stay in the line. The remainder of `c` then picks the way:
        // deleted in the editor and saved, deleted there before going on to optimise, or removed
        // after that.
        if (line.intersections.length < 4) return;
        if (c % 3 === 0) return edit(() => qv.ldDelIt(index));
        qv.openLineDetail(line.id);
        if (c % 3 === 1) qv.ldDelIt(index);
        qv.gotoOptimize();
        if (c % 3 === 2) qv.removeIntersection();
      },
      typePhase() {
        qv.openLineDetail(line.id);
        qv.ldPhaseTime(index, 0, String(20 + (c % 30)));
        qv.closeLineDetail(true);
      },
      chooseType() {
        // Keyed by the entry's id, so the mark outlasts a rename, and kept in session storage, so
        // it outlasts a reload. `isByHand` reads it and spares the junction in the checks of its
        // roads.
        if (entry) sessionStorage.setItem(`by hand ${entry.id}`, '1');
        edit(() => {
          qv.ldSetPhaseMode(index, 'custom');
          qv.ldPhaseType(index, c % it.phases.length, one(['ew_str', 'ns_perm', 'e_thru', 's_left'], a));
        });
      },
      typeSpeed: () => edit(() => qv.ldSetSpeed(b % 2 ? 'up' : 'down', String(30 + (c % 30)))),
      coordinate() {
        open();
        // Setting the value from a script fires no change event, so the handler has to be called
        // by hand.
        document.querySelector<HTMLSelectElement>('#selDirection')!.value = one(
          ['two-way', 'outbound', 'inbound'],
          c,
        );
        qv.onDirectionChange();
        qv.optimizeNow();
      },
      /** Another arterial over junctions that others pass. */
      crossingLine() {
        // Keeps the number of lines at eight or fewer, as far as this act adds to them.
        if (lines.length > 7) return;
        qv.switchTab('config');
        qv.addLine();
        const laid = qv.qvCurLine();
        for (const step of [0, 7, 13, 19]) {
          const chosen = spotLedger[(b + step) % spotLedger.length];
          // The lines that already pass a chosen junction are touched as well, as their crossing
          // may now go to the new one.
          for (const other of linesAt(chosen)) for (const name of names(other)) touched.add(name);
          touched.add(chosen.name);
          qv.archivePickApply(chosen.id, false, c % 2 === 0);
        }
        said = `${laid.name} over ${names(laid)}`;
        qv.configShowDetail(laid.id);
        qv.optimizeNow();
      },
      turnLine: () => edit(() => qv.ldSetUpDir(line.downDir)),
      orderPhases: () => edit(qv.ldAutoOrderAll),
      editPeriod: () =>
        design(() => {
          qv.archiveOpenTiming(entry!.id);
          // Counted before anything is changed. `periods || 1` keeps the index at 0 where there
          // are none. With two periods or fewer, a step meant for deleting ends in the last branch
          // and changes a start and its days instead.
          const periods = entry!.periods?.length ?? 0;
          const i = c % (periods || 1);
          if (step % 4 === 0) qv.archPeriodAdd();
          else if (step % 4 === 1 && periods > 2) qv.archPeriodDel(i);
          else if (step % 4 === 2) {
            qv.archPeriodEdit(i);
            qv.archHeadSet(i, 'algo', 'manual');
            qv.archHeadSet(i, 'C', String(60 + (c % 60)));
          } else {
            qv.archPeriodSet(i, 'start', `${String(c % 24).padStart(2, '0')}:30`);
            qv.archPeriodSet(i, 'days', ['all', 'workday', 'holiday'][b % 3]);
          }
          qv.archiveTimingSave(entry!.id);
        }),
      ownScheme: () =>
        design(() => {
          qv.spotSchemeAddOpen();
          const field = (id: string) => document.querySelector<HTMLInputElement>(`#${id}`)!;
          [field('schStart').value, field('schEnd').value] = one(HOURS, c);
          field('schDays').value = one(['all', 'workday', 'holiday'], a);
          qv.spotSchemeSave();
        }),
      optimisePeriod: () =>
        design(() => {
          qv.archiveGoOptimize(entry!.id);
          if (entry!.periods?.length) qv.archOptPeriodPick(entry!.id, c % entry!.periods.length);
          qv.spotEnsure().leftTh = 60 + (step % 50);
          qv.spotLedgerSave();
        }),
      archiveTiming() {
        for (const other of linesAt(it)) for (const name of names(other)) touched.add(name);
        qv.spotLedgerApplyToLine(line.id, index);
      },
      deleteEntry: () =>
        design(() => {
          qv.switchTab('archive');
          qv.archiveDeleteDo(entry!.id);
        }),
      /** Its arterial files it again, with the plans that it had. */
      returnEntry: () =>
        returning(() => {
          qv.switchTab('archive');
          qv.archiveDeleteDo(entry!.id);
        }),
      /** Taken out of its arterial, and put back. */
      returnJunction: () =>
        line.intersections.length > 3 &&
        returning(() => {
          qv.openLineDetail(line.id);
          qv.ldDelIt(index);
          qv.gotoOptimize();
          qv.archivePickApply(entry!.id, false);
        }),
      visitCity() {
        // Going to another city and back must leave all timing as it was, hence no touched
        // junction.
        only();
        const city = qv.state.city;
        qv.onCityChange('北京市');
        for (const tab of ['monitor', 'solution', 'config', 'evaluation']) qv.switchTab(tab);
        qv.onCityChange(city);
      },
      chooseOverlap() {
        open();
        if (b % 2) qv.setOverlapMode(c % 2 ? 'best' : 'sys');
        else qv.toggleItOverlap(index);
      },
      renameLine: () => qv.qvLineRenameApply(line.id, `第${step}大道`),
      // Each third pick takes the name of the first line, which is already in use unless that is
      // the line being renamed.
      renameInEditor: () => edit(() => qv.ldSetName(b % 3 ? `第${step}大道` : lines[0].name)),
      deleteLine: () => lines.length > 3 && qv.deleteLine(line.id),
      look() {
        only();
        for (const tab of ['monitor', 'solution', 'archive', 'spot', 'evaluation']) qv.switchTab(tab);
        qv.selectLine(line.id);
        if (entry) qv.openSpotFromLedger(entry.id);
      },
    };
    // Nobody is there to answer a question, and an open one would hold the page up.
    globalThis.confirm = () => true;
    // Nobody is asked about the design that the last act has left open.
    qv.qvSpotMarkSaved();
    acts[what]();
    for (const dialog of ['qvSchemeReplacedModal', 'archDetailModal']) qv.qvCloseModal(dialog);
    if (line.name !== before) said += ` → ${line.name}`;
    return { said, touched: [...touched], promise, faults };
  };
  return { act };
}

export type Plans = ReturnType<typeof truths> &
  ReturnType<typeof sights> &
  ReturnType<typeof news> &
  ReturnType<typeof acting>;

export async function prepare(page: Page): Promise<void> {
  // Inserting a function into a template gives its source, which the page then calls. `known` and
  // `crossing` are assigned ahead of `plans`, since the parts read `known` as soon as they run.
  // `crossingPaths` goes the same way, and so can't lean on anything in its own module.
  const parts = [truths, sights, news, acting].map((part) => `...(${part})()`);
  await page.addInitScript(
    `globalThis.known = (${lookups})(); globalThis.crossing = ${crossingPaths}; globalThis.plans = { ${parts} };`,
  );
}
