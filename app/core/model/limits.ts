/**
 * Numbers of foreign origin that nobody can mean, or that would hold up the page. They are set aside: the record works
 * with another value, and goes on storing and sending the one found until the user edits it.
 */
import { clamp } from './numbers.ts';

type Loose = Record<string, unknown>;

/** Zero always passes: it stands for none. */
export interface Limit {
  label: string;
  least: number;
  most: number;
  /** What counts in its place; without it, the field is as if it were missing. */
  instead?: number | null;
}

const limit = (label: string, least: number, most: number, instead?: number | null): Limit => ({
  label,
  least,
  most,
  instead,
});

/** The longest cycle or phase, s. */
export const MOST_SECONDS = 3600;
/** The most vehicles an hour in one lane or movement. */
const MOST_FLOW = 100_000;

/** The most lanes of one approach, and so of one movement. */
export const MOST_LANES = 20;
export const LANES_FULL = `每个进口最多 ${MOST_LANES} 条车道`;

/** The most that the fields of the page take. */
export const FIELD_MAX = { distance: 20_000, width: 200, flow: 20_000, saturation: 5_000, seconds: 300 };

/** The design speeds that can be chosen, km/h. */
export const DESIGN_SPEED = { least: 10, most: 90 };
export const toDesignSpeed = (kmh: number): number => clamp(kmh, DESIGN_SPEED.least, DESIGN_SPEED.most);

export const LIMITS = {
  distance: limit('间距', 0, 50_000, 0),
  width: limit('路口宽度', 0, 1000, 30),
  speed: limit('速度', 5, 300, 40),
  cycle: limit('周期', 0, MOST_SECONDS),
  seconds: limit('时长', 0, MOST_SECONDS),
  phase: limit('相位时长', 0, MOST_SECONDS, 25),
  offset: limit('相位差', -86_400, 86_400, 0),
  flow: limit('流量', 0, MOST_FLOW, 0),
  saturation: limit('饱和流率', 0, MOST_FLOW),
  metres: limit('长度', 0, 1000),
  factor: limit('系数', 0, 1000),
  angle: limit('角度', -3600, 3600, 0),
  latitude: limit('纬度', -90, 90, null),
  longitude: limit('经度', -360, 360, null),
};

export const isWithin = (n: number, { least, most }: Limit): boolean => n === 0 || (n >= least && n <= most);

interface Aside {
  found: Loose;
  /** The values of the record that the user could edit, as the program has left them. */
  left: Loose;
}
const asides = new WeakMap<object, Aside>();
const holders: WeakRef<object>[] = [];

const isEdited = (record: object, { left }: Aside): boolean =>
  Object.keys(left).some((name) => (record as Loose)[name] !== left[name]);

/** The record as it is to be stored. */
export function asStored(record: object): object {
  const aside = asides.get(record);
  if (!aside) return record;
  const copy = Array.isArray(record) ? [...record] : { ...record };
  return isEdited(record, aside) ? copy : Object.assign(copy, aside.found);
}

/** What `work` changes is the program's doing, and no edit. */
export function withoutEdit(work: () => void): void {
  const untouched = holders.flatMap((holder) => {
    const record = holder.deref();
    const aside = record && asides.get(record);
    return aside && !isEdited(record, aside) ? [{ record: record as Loose, aside }] : [];
  });
  try {
    work();
  } finally {
    for (const { record, aside } of untouched)
      for (const name of Object.keys(aside.left)) aside.left[name] = record[name];
  }
}

function keep(record: object, aside: Aside): void {
  if (!asides.has(record)) holders.push(new WeakRef(record));
  asides.set(record, aside);
  // Whoever writes the record as JSON then gets what was found.
  Object.defineProperty(record, 'toJSON', { value: () => asStored(record), configurable: true });
}

/** Another record takes the place of this one, with all its values. */
export function inheritAsides(from: object, to: object): void {
  const aside = asides.get(from);
  if (aside) keep(to, aside);
}

/** Whose values are being read. */
let owner = '';
export function readingOf(record: Loose): void {
  owner = typeof record.name === 'string' ? record.name : '';
}

type Listener = (what: string) => void;
const early: string[] = [];
let tell: Listener = (what) => void early.push(what);

/** `listener` hears of each value that is set aside, and of those that have been. */
export function heedAsides(listener: Listener): void {
  tell = listener;
  early.splice(0).forEach(listener);
}

export function setAside(record: object, name: string, { label, instead }: Limit): void {
  const values = record as Loose;
  const aside = asides.get(record) ?? { found: {}, left: {} };
  const found = Number(values[name]);
  const told = Math.abs(found) < 1e12 ? found : found.toExponential();
  tell(`${owner && `「${owner}」`}${label} ${told}`);
  aside.found[name] = values[name];
  aside.left[name] = instead;
  if (instead === undefined) delete values[name];
  else values[name] = instead;
  keep(record, aside);
}

/** These fields of the record have been read. */
export function endReading(record: object, names: readonly string[]): void {
  const aside = asides.get(record);
  if (!aside) return;
  for (const name of names) {
    const value = (record as Loose)[name];
    if (value !== undefined && typeof value !== 'object') aside.left[name] = value;
  }
}

/** Checks these numbers of a record, or all of one whose names are not known; a list's too. */
export function limitAll(values: unknown, limit: Limit, names?: readonly string[]): void {
  if (typeof values !== 'object' || !values) return;
  for (const name of names ?? Object.keys(values)) {
    const value = (values as Loose)[name];
    const n = typeof value === 'string' ? Number(value) : value;
    if (typeof n === 'number' && !Number.isNaN(n) && !isWithin(n, limit)) setAside(values, name, limit);
  }
}
