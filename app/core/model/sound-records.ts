/**
 * Makes records of foreign origin (a stored package, a file, a seed) fit to work with: what is no record is
 * dropped, known fields of a wrong type are converted or removed, unknown fields stay as found. The records
 * given are changed in place, so hand in freshly parsed ones.
 */
import { endReading, isWithin, LIMITS, type Limit, limitAll, readingOf, setAside } from './limits.ts';
import type { Heading, Intersection, Line, Phase, SavedPlan } from './line.ts';
import { recordCity } from './place.ts';

export type Loose = Record<string, unknown>;
type Kind = 'text' | 'city' | 'number' | 'flag' | 'list' | 'record';
/**
 * What each field holds; a number may have its limits. `elsewhere` says that the field stays as found here: another
 * check sees to it, or all who read it cope with whatever it holds.
 */
export type Fields<T> = { [K in keyof Required<T>]: Kind | Limit | 'elsewhere' };

export const elsewhere = <K extends string>(...names: K[]): Record<K, 'elsewhere'> =>
  Object.fromEntries(names.map((name) => [name, 'elsewhere'])) as Record<K, 'elsewhere'>;

export const isRecord = (value: unknown): value is Loose =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const textOf = (v: unknown): string | undefined =>
  typeof v === 'string' || typeof v === 'number' ? String(v) : undefined;

const CONVERT: Record<Kind, (value: unknown) => unknown> = {
  text: textOf,
  city: (v) => recordCity(textOf(v)),
  number: (v) => {
    const n = typeof v === 'string' && v.trim() ? Number(v) : v;
    return Number.isFinite(n) ? n : undefined;
  },
  flag: (v) => (v === null ? undefined : !!v),
  list: (v) => (Array.isArray(v) ? v : undefined),
  record: (v) => (isRecord(v) ? v : undefined),
};

export function convert<T>(record: Loose, fields: Fields<T>, mayBeNull?: ReadonlySet<string>): void {
  // A whole city has a hundred thousand of these records, nearly all of them sound.
  let isBeyond = false;
  for (const name in fields) {
    const field: Kind | Limit | 'elsewhere' = fields[name];
    if (field === 'elsewhere' || !(name in record)) continue;
    if (record[name] === null && mayBeNull?.has(name)) continue;
    const value = CONVERT[typeof field === 'string' ? field : 'number'](record[name]);
    if (value === undefined) delete record[name];
    else if (typeof field !== 'string' && !isWithin(value as number, field)) {
      setAside(record, name, field);
      isBeyond = true;
    } else if (value !== record[name]) record[name] = value;
  }
  if (isBeyond)
    endReading(
      record,
      Object.keys(fields).filter((name) => fields[name as keyof T] !== 'elsewhere'),
    );
}

export const records = (value: unknown): Loose[] => (Array.isArray(value) ? value.filter(isRecord) : []);

/** The records of a list, each of these fields of its own type or missing. */
export function recordsWith<T>(value: unknown, fields: Fields<T>): Partial<T>[] {
  const found = records(value);
  for (const record of found) convert(record, fields);
  return found as Partial<T>[];
}

const PHASE: Fields<Phase> = {
  k: 'text',
  dir: 'text',
  coord: 'flag',
  time: LIMITS.phase,
  overlap: 'flag',
  formerTime: LIMITS.seconds,
  scaledTime: LIMITS.seconds,
  cycleFrom: LIMITS.seconds,
  cycleTo: LIMITS.seconds,
};
const JUNCTION: Fields<Intersection> = {
  id: 'text',
  name: 'text',
  distance: LIMITS.distance,
  roadWidth: LIMITS.width,
  outSpeed: LIMITS.speed,
  inSpeed: LIMITS.speed,
  lat: LIMITS.latitude,
  lng: LIMITS.longitude,
  unplaced: 'flag',
  typed: 'list',
  overlapChoice: 'text',
  trialBefore: 'record',
  overlapArrangement: 'record',
  schedule: 'record',
  greenTime: LIMITS.seconds,
  upSpeed: LIMITS.speed,
  downSpeed: LIMITS.speed,
  ...elsewhere('nameAuto', '__nameTried', 'pointType', 'phases', 'phaseMode', 'overlap', 'overlapTouched'),
};
const LINE: Fields<Line> = {
  id: 'text',
  name: 'text',
  city: 'city',
  prov: 'text',
  upSpeed: LIMITS.speed,
  downSpeed: LIMITS.speed,
  adaptive: 'flag',
  cycleMin: { ...LIMITS.cycle, instead: 60 },
  cycleMax: { ...LIMITS.cycle, instead: 180 },
  commonCycle: { ...LIMITS.cycle, instead: null },
  savedAt: 'text',
  solutionAt: 'text',
  solution: 'record',
  searched: 'text',
  loadedPlan: 'number',
  sentFor: 'text',
  schedule: 'record',
  history: 'list',
  historyCleared: 'number',
  historyDeleted: 'list',
  __phaseOrderBackup: 'list',
  ...elsewhere(
    '__geoFixed',
    '__geoFixSkip',
    'upDir',
    'downDir',
    'dirManuallySet',
    'intersections',
    'overlapMode',
    '__autoOrdered',
    '__namedAfter',
  ),
};
const LINE_DEFAULTS: Partial<Line> = {
  name: '干线',
  city: '',
  adaptive: false,
  cycleMin: 60,
  cycleMax: 180,
  commonCycle: null,
  savedAt: '',
  solutionAt: '',
};
const PLAN: Fields<SavedPlan> = {
  id: 'number',
  name: 'text',
  lineId: 'text',
  city: 'city',
  cycleTime: LIMITS.cycle,
  cycleMin: LIMITS.cycle,
  cycleMax: LIMITS.cycle,
  offsets: 'list',
  outOffsets: 'list',
  inOffsets: 'list',
  phaseSchemes: 'list',
  outBand: 'record',
  inBand: 'record',
  rows: 'list',
  savedAt: 'text',
  schedule: 'record',
  ...elsewhere(
    'timeSlot',
    'timeSlotStart',
    'timeSlotEnd',
    'execStart',
    'execEnd',
    'direction',
    'outWeight',
    'inWeight',
    'upDir',
    'downDir',
    'phaseScheme',
    'minOverlapTime',
    'intersections',
    'fullBand',
    '__k',
    '__sharedRef',
  ),
};
const HEADINGS: readonly unknown[] = ['东', '西', '南', '北'] satisfies Heading[];

function soundPhases(value: unknown): Phase[] {
  const phases = records(value);
  for (const phase of phases) convert(phase, PHASE);
  return phases.filter((phase) => phase.k) as unknown as Phase[];
}

export function soundJunctions(value: unknown): Intersection[] {
  const junctions = records(value);
  for (const it of junctions) {
    readingOf(it);
    convert(it, JUNCTION);
    it.name ??= '路口';
    it.distance ??= 0;
    it.roadWidth ??= 30;
    it.phases = soundPhases(it.phases);
    const typed = soundPhases(it.typed);
    if (typed.length && typed.every(({ time }) => time > 0)) it.typed = typed;
    else delete it.typed;
    const arrangement = it.overlapArrangement as Loose | undefined;
    if (!arrangement) continue;
    arrangement.phases = soundPhases(arrangement.phases);
    if (!(arrangement.phases as Phase[]).length) delete it.overlapArrangement;
  }
  return junctions as unknown as Intersection[];
}

/** Gives every record an id of its own: a later one with a known id would be edited and deleted with the first. */
export function distinctIds(list: Loose[], next: (n: number) => unknown): void {
  const seen = new Set<unknown>();
  for (const record of list) {
    for (let n = 1; record.id === undefined || seen.has(record.id); n++) record.id = next(n);
    seen.add(record.id);
  }
}

/** Half of a solution would be drawn as if it were one: the line is solved anew instead. */
function isSolution({ mode, from, C, rows }: Loose): boolean {
  const isText = (value: unknown) => value === undefined || typeof value === 'string';
  return isText(mode) && isText(from) && Number.isFinite(C) && Array.isArray(rows) && rows.every(isRecord);
}

export function soundLines(value: unknown): Line[] {
  const lines = records(value);
  for (const line of lines) {
    // An older form kept the junctions under this name.
    if (!Array.isArray(line.intersections) && Array.isArray(line.ints)) {
      line.intersections = line.ints;
      delete line.ints;
    }
    readingOf(line);
    convert(line, LINE);
    if (isRecord(line.solution) && !isSolution(line.solution)) delete line.solution;
    for (const end of ['upDir', 'downDir']) if (!HEADINGS.includes(line[end])) delete line[end];
    for (const [name, value] of Object.entries(LINE_DEFAULTS)) line[name] ??= value;
    line.intersections = soundJunctions(line.intersections);
  }
  distinctIds(lines, (n) => `L${Date.now()}_r${n}`);
  return lines as unknown as Line[];
}

export function soundPlans(value: unknown): SavedPlan[] {
  const plans = records(value);
  const now = Date.now();
  for (const plan of plans) {
    readingOf(plan);
    convert(plan, PLAN);
    for (const offsets of [plan.offsets, plan.outOffsets, plan.inOffsets]) limitAll(offsets, LIMITS.offset);
    plan.name ??= '干线';
    plan.intersections = soundJunctions(plan.intersections);
  }
  distinctIds(plans, (n) => now + n);
  return plans as unknown as SavedPlan[];
}
