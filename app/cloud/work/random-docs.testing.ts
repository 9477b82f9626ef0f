/** What is edited on random days: arterials with junctions, entries with periods, and plans. */
import { renamePeriod } from '../../archive/periods/period-edits.ts';
import { awFmtMin } from '../../archive/periods/times.ts';
import { normaliseDesign } from '../../core/junction/design.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { freshId, junctionKey, keepKey } from '../../core/model/identity.ts';
import type { SpotDesign } from '../../core/model/spot.ts';

/** A junction of an arterial, or a period of a junction. Its number is not the program's, and stays the same. */
interface Part {
  no: number;
  id?: string;
  name: string;
}
interface Junction extends Part {
  lat: number;
  lng: number;
  distance: number;
  phases: { k: string; time: number }[];
}
interface Period extends Part {
  start: string;
}

export const FIELDS = ['name', 'timeSlot', 'note'] as const;
/** Documents never change: each edit makes a new one. */
export type Doc = { id: number } & Record<(typeof FIELDS)[number], string> & {
    intersections?: Junction[];
    periods?: Period[];
    periodFlow?: Record<string, { N: number }>;
    plan?: SpotDesign;
  };

/** Everything that a user can change by itself. */
export type Typed = Record<string, unknown>;
export function typedIn(doc: Doc | undefined): Typed {
  if (!doc) return {};
  const { intersections = [], periods = [], periodFlow = {}, plan } = doc;
  const typed: Typed = Object.fromEntries(FIELDS.map((name) => [name, doc[name]]));
  for (const { q } of plan?.arms.N.lanes ?? []) typed[`lane of ${q}`] = true;
  intersections.forEach(({ no, name, lat, distance, phases }, i) => {
    Object.assign(typed, { [`${no} name`]: name, [`${no} lat`]: lat, [`${no} time`]: phases[0].time });
    if (i) typed[`${intersections[i - 1].no}-${no}`] = distance;
  });
  for (const { no, name, start } of periods)
    Object.assign(typed, {
      [`${no} name`]: name,
      [`${no} start`]: start,
      [`${no} flow`]: periodFlow[name]?.N,
    });
  return typed;
}

const marks = new WeakMap<Doc, string>();
export function markOf(doc: Doc): string {
  const mark = marks.get(doc) ?? JSON.stringify(typedIn(doc));
  marks.set(doc, mark);
  return mark;
}

const junction = (no: number, name: string, i: number): Junction => ({
  ...{ no, name, lat: 31 + i / 100, lng: 121, distance: i && 400.5 },
  phases: [{ k: 'ew_str', time: 30.5 }],
});

export function newDoc(kind: string, no: number): Doc {
  const text = `${no}`;
  const doc: Doc = { id: no, name: text, timeSlot: text, note: text };
  const names = [0, 1, 2].map((i) => `${text}-${i}`);
  if (kind === 'line') doc.intersections = names.map((name, i) => junction(no * 1000 + i, name, i));
  if (kind !== 'point') return doc;
  const arms = [...'NESW'].map((side) => [
    side,
    { name: '', crossLen: 20, lanes: [{ t: 'straight', q: 100.5 }] },
  ]);
  doc.plan = { type: 'cross', arms: Object.fromEntries(arms) } as SpotDesign;
  doc.periods = names.map((name, i) => ({ no: no * 1000 + i, name, start: `0${i}:00` }));
  doc.periodFlow = Object.fromEntries(names.map((name) => [name, { N: 100.5 }]));
  return doc;
}

type Roll = (below: number) => number;
/** The junctions that somebody has taken out of their arterials. */
export const removed = new Set<number>();
/** Those that somebody has laid again, to put their place right. With another name as well, nobody would know them. */
const laidAgain = new Set<number>();

const one = <T>(roll: Roll, list: readonly T[]): T => list[roll(list.length)];

function editJunctions(list: Junction[], no: number, roll: Roll): void {
  const it = one(roll, list);
  const at = Math.min(1, list.length - 1) + roll(Math.max(1, list.length - 1));
  const acts = [
    // Where it lies gives it its name.
    () =>
      laidAgain.has(it.no) ||
      keepKey(it, junctionKey, () => Object.assign(it, { name: `${no}`, lat: 30 + no / 1000 })),
    () => Object.assign(it.phases[0], { time: no }),
    () => {
      if (it.id) return;
      laidAgain.add(it.no);
      list.splice(list.indexOf(it), 1, { ...it, id: freshId(), lat: it.lat + no / 1e6 });
    },
    () => Object.assign(list[at], { distance: no }),
    () => {
      list.splice(at, 0, { ...junction(no, `${no}`, 5), id: freshId(), distance: no });
      list[at + 1].distance = no + 0.5;
    },
    () => {
      for (const { no } of list.splice(at, 1)) removed.add(no);
      if (list[at]) list[at].distance = no;
    },
  ];
  acts[roll(list.length > 2 ? 6 : 4)]();
}

function editDay(doc: Doc, no: number, roll: Roll): void {
  const { periods, periodFlow, plan } = doc as Required<Doc>;
  const period = one(roll, periods);
  const acts = [
    () => renamePeriod(doc as unknown as ArchiveEntry, period, `${no}`),
    () => Object.assign(period, { start: awFmtMin(no) }),
    () => Object.assign(periodFlow, { [period.name]: { N: no } }),
    () => plan.arms.N.lanes.push({ t: 'straight', q: no }),
  ];
  one(roll, acts)();
  // Some places of the page write down the whole design, as they have opened it.
  if (roll(2)) normaliseDesign(plan);
}

/** Changes one thing. Each value is typed but once. */
export function editDoc(before: Doc, no: number, roll: Roll): Doc {
  const doc = structuredClone(before);
  if (roll(2) && doc.intersections?.length) editJunctions(doc.intersections, no, roll);
  else if (roll(2) && doc.periods) editDay(doc, no, roll);
  else doc[one(roll, FIELDS)] = `${no}`;
  return doc;
}
