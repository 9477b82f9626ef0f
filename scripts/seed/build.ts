/** Writes the seed archive that fills a new workspace, and the sample trip: `npm run seed`. */
import { readFileSync, writeFileSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { archivePeriodsDefault } from '../../app/archive/periods/periods.ts';
import { qvSyncPeriodsToSchemes } from '../../app/archive/schemes/period-schemes.ts';
import { ownScheme, qvPeriodWindow } from '../../app/archive/schemes/schemes.ts';
import { qvOptPeriodWriteBack } from '../../app/archive/sync/period-write-back.ts';
import { orderPhases } from '../../app/arterial/editor/phase-order.ts';
import { defaultPlanName, planRecord } from '../../app/arterial/plans/plan-record.ts';
import {
  autoCoordFlags,
  DIR_OPPOSITE,
  ensureLineShape,
  itEffPhases,
  type SolveSettings,
  searchAdaptiveCycle,
  searchMark,
} from '../../app/core/engine/index.ts';
import { spotHcm } from '../../app/core/junction/delay.ts';
import { spotSolveOf } from '../../app/core/junction/solver.ts';
import { localDateTime } from '../../app/core/kit/local-time.ts';
import type { ArchiveEntry } from '../../app/core/model/archive.ts';
import type { Line, SavedPlan } from '../../app/core/model/line.ts';
import { sum } from '../../app/core/model/numbers.ts';
import { type SeedPack, seedHash, WORK } from '../../app/core/work/seed-rules.ts';
import { QV_SPOT_VER } from '../../app/core/work/state.ts';
import type { WorkspacePayload } from '../../app/core/work/work-state.ts';
import { qvKm } from '../../app/geo/distance.ts';
import { ARTERIALS, CITY, CYCLES, DAY_PERIODS, PLANS, SAVED_AT, SPEED_DIFFERENCE, SPEEDS } from './city.ts';
import { arterialName, type Junction, junctionAt } from './junctions.ts';
import { sampleTrip } from './sample-trip.ts';
import { type Crossings, optimise, type Speeds, searchWaves } from './waves.ts';

/**
 * Relative to the working directory, which seed.mjs sets to the repository root before it loads
 * this module.
 */
const FILE = 'app/data/initial_state.json';
const MINUTE = 60_000;
const DAY = 1440 * MINUTE;
/** Those on the panel of a new workspace. */
const SETTINGS: SolveSettings = {
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'auto',
  minOverlapTime: 15,
  minBandWidth: 5,
};

/**
 * One list per arterial, from west to east or from south to north. Both ends count, hence the + 1:
 * from -4 to 4 gives 9 junctions. A crossing stands in the lists of both its arterials.
 */
const PLACES = ARTERIALS.map(({ leads, street, from, to }) =>
  Array.from({ length: to - from + 1 }, (_, n) =>
    leads === 'east' ? junctionAt(from + n, street) : junctionAt(street, from + n),
  ),
);
/**
 * Keyed by name, so a crossing counts once: the 37 places of the six arterials become 30
 * junctions.
 */
const junctions = new Map(PLACES.flat().map((place) => [place.name, place]));

/**
 * Builds a fresh line for each call, as the wave search tries many. Timings in `crossings` go
 * before a junction's own, and all are cloned, so that timing one line changes neither the
 * junction nor the other arterial there.
 */
function lineOf(index: number, speed: Speeds, crossings: Crossings): Line {
  const { leads, street } = ARTERIALS[index];
  const upDir = leads === 'east' ? '东' : '北';
  // Each distance is in metres from the junction before; the first has none and gets 0.
  const line: Line = {
    id: `L${SAVED_AT}_${index + 1}`,
    name: arterialName(leads, street),
    city: CITY,
    prov: CITY,
    upDir,
    downDir: DIR_OPPOSITE[upDir],
    upSpeed: speed[0],
    downSpeed: speed[1],
    adaptive: false,
    cycleMin: 60,
    cycleMax: 120,
    commonCycle: null,
    savedAt: localDateTime(new Date(SAVED_AT)),
    solutionAt: localDateTime(new Date(SAVED_AT)),
    intersections: PLACES[index].map(({ name, lat, lng, roadWidth, phases }, i, places) => ({
      name,
      nameAuto: false,
      distance: i && Math.round(qvKm([lat, lng], [places[i - 1].lat, places[i - 1].lng]) * 1000),
      roadWidth,
      outSpeed: speed[0],
      inSpeed: speed[1],
      lat,
      lng,
      phases: structuredClone(crossings.get(name) ?? phases),
    })),
    __autoOrdered: true,
  };
  ensureLineShape(line);
  for (const it of line.intersections) {
    autoCoordFlags(it, line);
    // At a crossing, both arterials have to mean the same timing.
    if (crossings.has(it.name)) Object.assign(it, { overlap: false, overlapTouched: true });
    else orderPhases(it, line);
  }
  return line;
}

/** The entry of a junction, with the timing that its arterial last sent. */
function entryOf({ name, lat, lng, design }: Junction, line: Line, index: number): ArchiveEntry {
  const res = spotSolveOf(design);
  const { delay, los } = spotHcm(res);
  // Needs a line that is already solved and has this junction in its rows.
  const row = line.solution!.rows.find(({ it }) => it.name === name)!;
  // Holds two timings side by side: `C` and `delay` come from the junction solved alone,
  // `linePhases` from the arterial's solution with its common cycle.
  const entry: ArchiveEntry = {
    id: `SL${SAVED_AT + index}`,
    name,
    prov: CITY,
    city: CITY,
    sub: design.sub,
    group: '组织资源',
    lat,
    lng,
    savedAt: line.savedAt,
    C: res.Cact,
    delay: delay ?? 0,
    los,
    plan: design,
    linePhases: {
      savedAt: line.savedAt,
      solutionAt: line.solutionAt,
      C: line.solution!.C,
      phases: itEffPhases(row.it).map(({ k, time, coord }) => ({
        k,
        time: Math.round(time),
        coord: !!coord,
      })),
      line: line.name,
      lineName: line.name,
      offset: row.offsetRel,
    },
    ctrlMode: '单点优化',
    tplSeeded: true,
  };
  // Has to come before the push below, since dayOf starts the list of schemes anew and would drop
  // the entry's own one.
  dayOf(entry, SAVED_AT + index);
  entry.schemes!.push(ownScheme(entry, res.phases.length, qvPeriodWindow(), undefined, SAVED_AT + index));
  return entry;
}

/** Gives an entry its periods, each optimised for its flows, and their schemes. */
function dayOf(entry: ArchiveEntry, now: number): void {
  const known = archivePeriodsDefault();
  // Each name has to be among the default periods: spreading a failed find adds nothing, and the
  // period would be left without its name.
  entry.periods = DAY_PERIODS.map(({ name, workdays }) => ({
    ...known.find((period) => period.name === name)!,
    ...(workdays && { days: 'workday' }),
  }));
  for (const { name, share } of DAY_PERIODS) {
    // A new copy for each period, so that the shares apply to the full flow and don't multiply
    // from one period to the next.
    const design = structuredClone(entry.plan!);
    // Arms N and S take the first share, E and W the second. In the morning peak, 400 pcu/h stay
    // 400 on a north arm and become 340 on an east arm.
    for (const [side, arm] of Object.entries(design.arms))
      for (const lane of arm.lanes) lane.q = Math.round(lane.q * share['NS'.includes(side) ? 0 : 1]);
    qvOptPeriodWriteBack(design, entry, name, spotSolveOf(design));
  }
  // Nobody has typed that, and its time would make each archive a new version.
  delete entry.typedLast;
  entry.schemes = [];
  qvSyncPeriodsToSchemes(entry, now);
}

/** Where two arterials meet. */
const crossings = PLACES.flat().filter(
  ({ name }, i, all) => all.findIndex((place) => place.name === name) < i,
);
/**
 * Every ordered pair whose speeds differ by 10 km/h at most: 19 of the 25, such as 30 up and 40
 * down, but not 30 and 45.
 */
const speeds = SPEEDS.flatMap((up) =>
  SPEEDS.filter((down) => Math.abs(up - down) <= SPEED_DIFFERENCE).map((down): Speeds => [up, down]),
);

/**
 * Searches the waves first, then replays the plans of each arterial, oldest first, and only then
 * makes the entries, because these read the solution that the last plan left on the line.
 */
function work(): WorkspacePayload {
  const waves = searchWaves({
    arterials: ARTERIALS.length,
    crossings: new Map(crossings.map(({ name, phases }) => [name, phases])),
    cycles: CYCLES,
    speeds,
    settings: SETTINGS,
    lineOf,
  });
  const lines = ARTERIALS.map((_, l) => lineOf(l, waves.speeds[l], waves.crossings));
  const savedPlans: SavedPlan[] = [];
  const total = sum(ARTERIALS, 'plans');
  ARTERIALS.forEach((arterial, l) => {
    // The state before any plan. It is cloned again for each one, as Object.assign copies only
    // references and the next plan would otherwise start from phases already timed.
    const untimed = structuredClone(lines[l]);
    // The latest plans count from the end, so an arterial with 5 goes without the first. All end
    // with the same citywide plan, which leaves them on one common cycle.
    for (const { citywide, cycles, entry } of PLANS.slice(-arterial.plans)) {
      Object.assign(lines[l], structuredClone(untimed), { cycleMin: cycles[0], cycleMax: cycles[1] });
      // Ids rise by a day and 7 minutes and stay before SAVED_AT: of 35 plans, the first lies 35
      // days earlier, the last one day less 238 minutes.
      const id = SAVED_AT - (total - savedPlans.length) * DAY + savedPlans.length * 7 * MINUTE;
      const name = defaultPlanName(lines[l], savedPlans);
      // Citywide plans take the cycle found for all arterials together; the others search one for
      // this line, within the range just set.
      const solution = optimise(
        lines[l],
        citywide ? waves.C : searchAdaptiveCycle(lines[l], SETTINGS),
        SETTINGS,
      );
      lines[l].searched = searchMark(lines[l], SETTINGS);
      const moment = { id, savedAt: localDateTime(new Date(id)) };
      savedPlans.push(
        planRecord(lines[l], solution, { ...SETTINGS, city: CITY }, { ...entry, name }, moment),
      );
    }
  });
  // A crossing goes to the first arterial that has it, the same choice as keptBands makes in
  // waves.ts.
  const lineAt = (name: string): Line => lines.find((l) => l.intersections.some((it) => it.name === name))!;
  const spotLedger = [...junctions.values()].map((place, i) => entryOf(place, lineAt(place.name), i));
  return {
    lines,
    currentLineId: lines[0].id,
    savedPlans,
    city: CITY,
    direction: SETTINGS.direction,
    outWeight: SETTINGS.outWeight,
    inWeight: SETTINGS.inWeight,
    phaseScheme: SETTINGS.phaseScheme,
    minOverlapTime: SETTINGS.minOverlapTime,
    spot: undefined,
    spotLedger,
    spotVer: QV_SPOT_VER,
    at: SAVED_AT,
  };
}

/**
 * The file has to exist and hold valid JSON, even if only an empty object; otherwise this throws
 * before anything is written.
 */
const former = JSON.parse(readFileSync(FILE, 'utf8')) as SeedPack;
const formerContent = former.storage?.[WORK];
/**
 * The round trip through JSON drops fields that are undefined, such as `spot`, which the strict
 * comparison would otherwise count as a difference from the file.
 */
const content = work();
// The order of fields alone makes no new version.
if (isDeepStrictEqual(formerContent, JSON.parse(JSON.stringify(content)))) {
  console.log(`The seed archive is up to date (version ${former.version}).`);
} else {
  // The content being replaced leaves its hash in `prevHashes`, after the older ones. Without a
  // former version, counting starts at 1. The numbers in `note` are plain text and have to follow
  // changes in city.ts by hand.
  const seed: SeedPack = {
    version: (former.version ?? 0) + 1,
    prevHashes: [
      ...(former.prevHashes ?? []),
      ...(formerContent ? [seedHash(JSON.stringify(formerContent))] : []),
    ],
    source: 'scripts/seed',
    note: '示范城市：6 条干线 / 30 个路口台账 / 35 套方案',
    storage: { [WORK]: content },
  };
  writeFileSync(FILE, `${JSON.stringify(seed)}\n`);
  const { lines, spotLedger, savedPlans } = content;
  const counts = `${lines.length} lines, ${spotLedger.length} junctions, ${savedPlans.length} plans`;
  console.log(`Wrote version ${seed.version}: ${counts}.`);
}

// Written at every run, even when the archive is up to date.
writeFileSync('app/video/sample-trip.generated.ts', sampleTrip());
