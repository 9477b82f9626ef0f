/**
 * What identifies the records that operations take by their place in a list. Controls carry that, and it is looked up at
 * the click (`lookedUp`).
 */
import { type Arg, lookedUp } from '../../core/kit/events.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { type JunctionLike, junctionKey } from '../../core/model/identity.ts';
import type { Intersection, Line, Phase, SavedPlan } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { archSchemeKey } from '../schemes/running.ts';
import { isSamePlace } from './same-junction.ts';

const findScheme = lookedUp(
  '该配时计划',
  (id: string, key: string) => entryById(id)?.schemes?.findIndex((s) => archSchemeKey(s) === key) ?? -1,
);
/** The place of an entry's plan among its plans. */
export const schemeNow = ({ id }: ArchiveEntry, scheme: TimingScheme): Arg<number> =>
  findScheme(id, archSchemeKey(scheme));

const findPlan = lookedUp('该绿波方案', (id: number) => state.savedPlans.findIndex((plan) => plan.id === id));
/** The place of a saved plan. */
export const planNow = ({ id }: Pick<SavedPlan, 'id'>): Arg<number> => findPlan(id);

const junctionsOf = (lineId: string | undefined): readonly Intersection[] =>
  state.lines.find(({ id }) => id === lineId)?.intersections ?? [];

/**
 * Where a junction stands in its arterial now; -1 when it is gone. Records come anew from other windows: one that isn't the
 * same object any more is known by its key, else by its name, else by its place alone.
 */
export function placeInLine(lineId: string | undefined, junction: JunctionLike): number {
  const intersections = junctionsOf(lineId);
  const isThere = ({ lat, lng }: JunctionLike): boolean => lat === junction.lat && lng === junction.lng;
  const isNamed = ({ name }: JunctionLike): boolean => name === junction.name;
  const key = junctionKey(junction);
  const ways: ((it: Intersection) => boolean)[] = [
    (it) => it === junction,
    (it) => junctionKey(it) === key,
    (it) => isNamed(it) && isSamePlace(it, junction),
    isThere,
  ];
  const way = ways.find((isIt) => intersections.some(isIt));
  return way ? intersections.findIndex(way) : -1;
}

const findJunction = lookedUp('该路口', (line: string, id: string, name: string, lat: number, lng: number) =>
  placeInLine(line, { id, name, lat, lng }),
);
/** The place of a junction in its arterial. */
export const junctionNow = (lineId: string, it: JunctionLike): Arg<number> =>
  findJunction(lineId, junctionKey(it), it.name, it.lat, it.lng);

/** Tells things apart that may be alike: of those with the same text, each gets the number that it has among them. */
function counted(texts: readonly string[]): string[] {
  const seen = new Map<string, number>();
  return texts.map((text) => {
    const twin = seen.get(text) ?? 0;
    seen.set(text, twin + 1);
    return twin ? `${text} ${twin}` : text;
  });
}
const keysOf = (junctions: readonly JunctionLike[]): string[] => counted(junctions.map(junctionKey));
const phasesOf = (phases: readonly Phase[]): string[] =>
  counted(phases.map(({ k, dir = '' }) => `${k} ${dir}`));

const findItem = lookedUp('该路口', (line: string, key: string) => keysOf(junctionsOf(line)).indexOf(key));
const findPhase = lookedUp('该相位', (line: string, key: string, phase: string) => {
  const junctions = junctionsOf(line);
  return phasesOf(junctions[keysOf(junctions).indexOf(key)]?.phases ?? []).indexOf(phase);
});

export interface JunctionItem {
  /** The `data-key` of its item. */
  key: string;
  at: Arg<number>;
  phases: Arg<number>[];
}
/**
 * The same for a list of an arterial's junctions with fields in it: each by its key alone, so that its fields stay the same,
 * with what is being typed, when it is renamed or moved.
 */
export function junctionItems({ id, intersections }: Line): JunctionItem[] {
  return keysOf(intersections).map((key, i) => {
    const phases = phasesOf(intersections[i].phases).map((phase) => findPhase(id, key, phase));
    return { key, at: findItem(id, key), phases };
  });
}
