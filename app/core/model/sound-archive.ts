/** Designs and archive entries of foreign origin, made fit to work with like all others (`sound-records.ts`). */
import type { ArchiveEntry, ArchivePeriod, PeriodTiming, StoredPhase, TimingScheme } from './archive.ts';
import { LIMITS, limitAll, readingOf } from './limits.ts';
import {
  convert,
  distinctIds,
  elsewhere,
  type Fields,
  isRecord,
  type Loose,
  records,
  recordsWith,
} from './sound-records.ts';
import {
  COMPASS,
  type LaneType,
  type SpotArm,
  type SpotCustomArm,
  type SpotDesign,
  type SpotLane,
  type SpotShape,
} from './spot.ts';

/**
 * A type missing from this list is removed by `soundDesign`. `satisfies` rejects a word that is no
 * `SpotShape`, but doesn't notice a shape that was left out, so a new shape has to be added here
 * by hand.
 */
const SHAPES: readonly unknown[] = [
  'cross',
  'T_east',
  'T_west',
  'T_south',
  'T_north',
  'custom',
  'ring',
] satisfies SpotShape[];
/**
 * A lane type that isn't listed turns into `straight` in `soundArm`, so a new `LaneType` needs its
 * entry here too.
 */
const LANES: readonly unknown[] = [
  'left',
  'leftU',
  'straight',
  'right',
  'sl',
  'sr',
  'lr',
  'usturn',
  'variable',
] satisfies LaneType[];

/**
 * Used twice: spread into `DESIGN`, and alone for the `timing` record of a period. A change of a
 * limit here reaches both.
 */
const TIMING: Fields<PeriodTiming> = {
  yellow: LIMITS.seconds,
  allRed: LIMITS.seconds,
  lost: LIMITS.seconds,
  phf: LIMITS.factor,
  satFlow: LIMITS.saturation,
  leftTh: LIMITS.flow,
};
const DESIGN: Fields<SpotDesign> = {
  ...TIMING,
  name: 'text',
  mode: 'text',
  algo: 'text',
  manualC: LIMITS.cycle,
  ovMinDiff: LIMITS.flow,
  ovMinPhase: LIMITS.seconds,
  lat: LIMITS.latitude,
  lng: LIMITS.longitude,
  sub: 'text',
  roughLL: 'text',
  src: 'record',
  linePhases: 'record',
  lineTimeMap: 'record',
  autoFromLine: 'text',
  __manualGreen: 'record',
  __archCustomPhases: 'list',
  ...elsewhere(
    'type',
    'k',
    'allowOverlap',
    'ctrlMode',
    'waitArea',
    'median',
    'chanIsle',
    'schemes',
    'arms',
    'carms',
    '__greensProposed',
    '__syncHidden',
    '__period',
    '__entry',
    '__scheme',
    '__savedSig',
    'phases',
    'C',
  ),
};
const ARM: Fields<SpotCustomArm> = {
  id: 'text',
  name: 'text',
  crossLen: { ...LIMITS.metres, instead: 20 },
  ang: LIMITS.angle,
  ...elsewhere('lanes', 'nameAuto'),
};
const LANE: Fields<SpotLane> = {
  q: LIMITS.flow,
  sat: LIMITS.saturation,
  ltBan: 'list',
  taper: LIMITS.metres,
  ...elsewhere('t', 'ltMode', 'rtMode', 'exp', 'wa'),
};
/**
 * Converted without `EMPTY`: a null `linePhases` is removed from a scheme, while a design or an
 * entry keeps it.
 */
const SCHEME: Fields<TimingScheme> = {
  id: 'text',
  name: 'text',
  start: 'text',
  end: 'text',
  startDate: 'text',
  endDate: 'text',
  dates: 'list',
  dateDesc: 'text',
  C: LIMITS.cycle,
  phaseCount: 'number',
  flowTotal: 'number',
  los: 'text',
  plan: 'text',
  issuedAt: 'number',
  fromLine: 'text',
  linePhases: 'record',
  lineName: 'text',
  savedAt: 'text',
  ...elsewhere(
    'days',
    'dateMode',
    'snapshot',
    'phases',
    'planUpdated',
    'planUpdatedAt',
    'source',
    'active',
    'lineDate',
    'solutionAt',
    'fromPeriod',
    'fromTemplate',
    'fromNew',
  ),
};
const PERIOD: Fields<ArchivePeriod> = {
  id: 'text',
  name: 'text',
  start: 'text',
  end: 'text',
  startDate: 'text',
  endDate: 'text',
  timing: 'record',
  phaseCount: 'number',
  ...elsewhere(
    'days',
    'phaseMode',
    'customPhases',
    'cycleMode',
    'C',
    'cycleBy',
    'algo',
    'optPhases',
    'noScheme',
    'outdated',
  ),
};
/**
 * `city` and `sub` are never removed for a wrong type: `recordCity` turns it, like the scope of
 * all cities, into an empty text.
 */
const ENTRY: Fields<ArchiveEntry> = {
  id: 'text',
  name: 'text',
  prov: 'text',
  city: 'city',
  sub: 'city',
  group: 'text',
  lat: LIMITS.latitude,
  lng: LIMITS.longitude,
  savedAt: 'text',
  createdAt: 'text',
  C: LIMITS.cycle,
  delay: 'number',
  los: 'text',
  ctrlMode: 'text',
  autoFromLine: 'text',
  typedLast: 'record',
  manualScheme: 'record',
  linePhases: 'record',
  leftLines: 'record',
  ...elsewhere(
    'plan',
    'planSig',
    'schemes',
    'periods',
    'periodFlow',
    'tplSeeded',
    'standalone',
    'phaseMode',
    'customPhases',
    'timing',
    '__migrated',
    '__geoFixed',
    '__geoFixSkip',
    '__shared',
    '__shareBy',
    '__shareAt',
    '__creator',
    '__copyOf',
    '__sharedRef',
    '__srcPk',
    '__srcOwner',
    '__srcName',
    '__srcLabel',
    '__srcId',
  ),
};

/** The side on which a T junction has no approach. */
const CLOSED: Record<string, string> = { T_east: 'W', T_west: 'E', T_south: 'N', T_north: 'S' };

/** Fields that hold null when there is nothing. */
const EMPTY = new Set([
  'lat',
  'lng',
  'src',
  'linePhases',
  'lineTimeMap',
  '__manualGreen',
  '__archCustomPhases',
]);

const PHASE: Fields<StoredPhase> = {
  k: 'text',
  key: 'text',
  dir: 'text',
  name: 'text',
  time: LIMITS.phase,
  ...elsewhere('label', 'green', 'yellow', 'red', 'coord', 'mov', 'dkey', 'perm'),
};
/**
 * Only lists that hold something truthy are replaced: a null or missing one stays so, and a truthy
 * value that is no list becomes an empty list. Phases without a `k` are kept.
 */
function soundPhases(record: unknown, ...names: string[]): void {
  if (!isRecord(record)) return;
  for (const name of names) if (record[name]) record[name] = recordsWith(record[name], PHASE);
}

/**
 * Changes the arm in place and returns the same object. From an empty record it makes an arm
 * without lanes, 20 long and with an empty name.
 */
function soundArm(arm: Loose): SpotArm {
  convert(arm, ARM);
  // Defaults come after `convert`, so that they also fill fields which it has just removed for a
  // wrong type.
  arm.name ??= '';
  arm.crossLen ??= 20;
  const lanes = recordsWith(arm.lanes, LANE);
  for (const lane of lanes) {
    if (!LANES.includes(lane.t)) lane.t = 'straight';
    lane.q ??= 0;
  }
  arm.lanes = lanes;
  return arm as unknown as SpotArm;
}

/**
 * Calls `soundDesign` for snapshots, which calls this again for the schemes within them, so nested
 * designs are checked to their full depth.
 */
function soundSchemes(value: unknown): TimingScheme[] {
  const schemes = recordsWith(value, SCHEME);
  for (const scheme of schemes) {
    soundPhases(scheme, 'phases');
    soundPhases(scheme.linePhases, 'phases');
    // An empty list of phases is truthy and keeps the record; only one with a null, missing or
    // otherwise falsy `phases` goes.
    if (isRecord(scheme.linePhases) && !scheme.linePhases.phases) delete scheme.linePhases;
    if (scheme.snapshot) scheme.snapshot = soundDesign(scheme.snapshot) ?? null;
  }
  return schemes;
}

/** A single-intersection design; nothing when it has no approaches. A sound one stays as it is, and so counts as saved. */
export function soundDesign(value: unknown): SpotDesign | undefined {
  // Stands before any change, so a value that is turned down is left untouched.
  if (!isRecord(value) || !isRecord(value.arms)) return undefined;
  const { arms } = value;
  convert(value, DESIGN, EMPTY);
  // Has to precede the loop over the sides, which looks up the closed side by type. Without a type
  // no side is closed, and all get an arm.
  if ('type' in value && !SHAPES.includes(value.type)) delete value.type;
  // A number stays a number here; as `text` in the table it would become a string.
  if (typeof value.k !== 'string' && typeof value.k !== 'number') delete value.k;
  // With `T_east` and null at both `W` and `E`, `W` is deleted and `E` gets an empty arm. An arm
  // that is a record is kept even on the closed side.
  for (const side of COMPASS) {
    if (isRecord(arms[side])) soundArm(arms[side]);
    else if (side === CLOSED[String(value.type)]) delete arms[side];
    else arms[side] = soundArm({});
  }
  if ('carms' in value) value.carms = records(value.carms).map(soundArm);
  if ('schemes' in value) value.schemes = soundSchemes(value.schemes);
  // `convert` has settled only that these two are records, null or missing; what they hold is left
  // to this step.
  limitAll(value.__manualGreen, LIMITS.seconds);
  limitAll(value.lineTimeMap, LIMITS.seconds);
  soundPhases(value, 'phases', '__archCustomPhases');
  soundPhases(value.linePhases, 'phases');
  return value as unknown as SpotDesign;
}

function soundPeriods(value: unknown): ArchivePeriod[] {
  const periods = recordsWith(value, PERIOD);
  for (const period of periods) {
    period.name ??= '新时段';
    limitAll(period, LIMITS.cycle, ['C']);
    if (isRecord(period.timing)) convert(period.timing, TIMING);
    soundPhases(period, 'customPhases', 'optPhases');
  }
  return periods as ArchivePeriod[];
}

export function soundEntries(value: unknown): ArchiveEntry[] {
  const entries = records(value);
  for (const entry of entries) {
    readingOf(entry);
    convert(entry, ENTRY, EMPTY);
    entry.name ??= '';
    // The design is changed in place, so the result serves only as a verdict: a plan without arms
    // is dropped, and its entry stays.
    if ('plan' in entry && !soundDesign(entry.plan)) delete entry.plan;
    if ('schemes' in entry) entry.schemes = soundSchemes(entry.schemes);
    if ('periods' in entry) entry.periods = soundPeriods(entry.periods);
    // Periods whose flows are no record are dropped: of `{ a: { … }, b: 5 }` only `a` remains. The
    // limits then reach the kept records too, as both lists share the same objects.
    if ('periodFlow' in entry) {
      const flows = Object.entries(isRecord(entry.periodFlow) ? entry.periodFlow : {});
      entry.periodFlow = Object.fromEntries(flows.filter(([, ofPeriod]) => isRecord(ofPeriod)));
      for (const [, ofPeriod] of flows) limitAll(ofPeriod, LIMITS.flow);
    }
    soundPhases(entry.linePhases, 'phases');
    if (isRecord(entry.leftLines))
      for (const [id, lacked] of Object.entries(entry.leftLines))
        if (!Array.isArray(lacked)) delete entry.leftLines[id];
  }
  // Comes after `convert`, which makes ids text: 7 and '7' count as the same only then. The later
  // of the two gets a new id ending in `_r1`, or in `_r2` if that is taken.
  distinctIds(entries, (n) => `J${Date.now()}_r${n}`);
  return entries as unknown as ArchiveEntry[];
}
