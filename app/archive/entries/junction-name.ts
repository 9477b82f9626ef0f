/** A junction has one name: in every arterial, saved plan and entry of the user's own, and in the open design. */

import { knownPlaceOf, positionOf } from '../../core/junction/positions.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { freeName, withoutNumber } from '../../core/kit/texts.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionKey, keepKey } from '../../core/model/identity.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { amendDesign, amendLine } from '../../shell/unsaved.ts';
import { fitRoads } from '../sync/fitting-phases.ts';
import { isOpenJunction } from '../sync/junction-change.ts';
import {
  entryOfJunction,
  isAt,
  isPlaceholderName,
  isSameJunction,
  isSamePlace,
  NAMED_ALIKE,
  type NamedPlace,
  namesake,
  nextName,
  unplacedOn,
} from '../sync/same-junction.ts';
import { followersOf, goesAlong } from './junction-place.ts';
import { isForeign, noteEdit, ownEntry } from './own-entries.ts';

/** What an arterial takes over of a junction that is known already. */
export type KnownJunction = Pick<Intersection, 'name' | 'lat' | 'lng' | 'phases'>;

interface HasJunctions {
  intersections: Intersection[];
}

/**
 * A junction as it stands on an arterial. Others that merely bear the same name are left alone: with its `entry`, these are
 * also the ones whose entry is another.
 */
function junctionOn(
  { intersections }: HasJunctions,
  junction: NamedPlace,
  entry?: ArchiveEntry | null,
): Intersection | undefined {
  const it = namesake(intersections, junction);
  const owner = it && entry && entryOfJunction(state.spotLedger, it);
  return owner && owner !== entry ? undefined : it;
}

/** Why a junction can't take a new name: its neighbour on an arterial bears it, and would pass for it. */
export function whyNameTaken(junction: NamedPlace, name: string, entry?: ArchiveEntry | null): string {
  if (junction.name?.trim() === name) return '';
  const line = state.lines.find((own) => {
    const it = junctionOn(own, junction, entry);
    return it && own.intersections.some((other) => other !== it && other.name.trim() === name);
  });
  return line ? `干线「${line.name}」中已有另一个「${name}」` : '';
}

/** The arterials, plans and entries in which junctions of these names stand. */
export function recordsNaming(names: readonly string[]): object[] {
  const known = new Set(names.map((name) => name.trim()));
  if (!known.size) return [];
  const isNamed = ({ name }: NamedPlace): boolean => known.has(name?.trim() ?? '');
  const lines = [...state.lines, ...state.savedPlans].filter((line) => line.intersections.some(isNamed));
  return [...lines, ...state.spotLedger.filter(isNamed)];
}

/** The arterials' junctions take a new name; tells in how many. The `entry` is still to be renamed. */
export function renameJunctions(
  { name: former, lat, lng, roughLL, city, sub }: NamedPlace,
  name: string,
  entry?: ArchiveEntry | null,
): number {
  const before = { name: former, lat, lng, roughLL, city, sub };
  const rename = (record: HasJunctions): void => {
    const it = junctionOn(record, before, entry);
    if (it) keepKey(it, junctionKey, () => Object.assign(it, { name }));
  };
  let count = 0;
  for (const line of state.lines) {
    if (!junctionOn(line, before, entry)) continue;
    amendLine(line, rename);
    count++;
  }
  // Loaded once more, a plan would bring the former name back. Nobody has edited it by that.
  const planned = state.savedPlans.filter((plan) => junctionOn(plan, before, entry));
  if (planned.length) qv.qvDataSync.followEdit(planned, () => planned.forEach(rename));
  if (count) changed('line', 'lines', 'plans');
  return count;
}

const namesIn = (junctions: readonly NamedPlace[]): Set<string> =>
  new Set(junctions.map(({ name }) => name?.trim() ?? ''));
const onAllLines = (): Intersection[] => state.lines.flatMap(({ intersections }) => intersections);
const lineWith = (it: NamedPlace): Line | undefined =>
  state.lines.find(({ intersections }) => intersections.some((own) => own === it));
const lineOf = (it: NamedPlace): readonly Intersection[] => lineWith(it)?.intersections ?? [];

/**
 * Names that an arterial's junction can't have, because another junction bears them: one of the same line, or one that lies
 * elsewhere, as all `others` do. Under a name that is borne here as well it is the junction that is known here. Tells who bears
 * them.
 */
function namesOfOthers(
  it: NamedPlace,
  line: readonly Intersection[],
  isSame: (other: NamedPlace) => boolean = (other) => isSamePlace(other, it),
  others: readonly NamedPlace[] = [],
): Map<string, NamedPlace> {
  const entries = state.spotLedger.filter((entry) => !isForeign(entry));
  const isUnplaced = unplacedOn(state.lines);
  const known = [...onAllLines(), ...entries].filter((other) => other !== it && !isUnplaced(other));
  const here = namesIn(known.filter((other) => knownPlaceOf(other) && isSame(other)));
  const elsewhere = [...known.filter((other) => !isSame(other)), ...others];
  const onLine = line.filter((other) => other !== it);
  // Of those that several cities have imported without a place, it is the one of its own city.
  const imported = namesIn(known.filter((other) => !positionOf(other) && isSame(other)));
  const isBorneHere = (other: NamedPlace, name = other.name?.trim() ?? ''): boolean =>
    here.has(name) || (imported.has(name) && !positionOf(other));
  const bearers = [...elsewhere.filter((other) => !isBorneHere(other)), ...onLine];
  return new Map(bearers.map((bearer) => [bearer.name?.trim() ?? '', bearer]));
}

/** The junction's entry and the open design go on under its new name. Colleagues keep theirs: the user gets a copy. */
function renameEntry(before: NamedPlace, name: string): void {
  if (state.spot && isOpenJunction(state.spot, before))
    amendDesign((design) => {
      if (design.name?.trim() === before.name) design.name = name;
    });
  const known = entryOfJunction(state.spotLedger, { ...before, name });
  const former = known ? undefined : namesake(state.spotLedger, before);
  if (!former) return;
  const entry = ownEntry(former);
  noteEdit(entry);
  entry.name = name;
  if (entry.plan) entry.plan.name = name;
  if (page.__qvOptFromLedgerId === entry.id) page.__qvOptFromLedgerName = name;
  changed('archive');
}

const operations = {
  /**
   * A junction, given by its entry or as it stands on an arterial, is about to move: its entry and the open design go
   * along, unless they were elsewhere, and so do other arterials on which it stands. Tells whether the entry has moved: one
   * that is to lie beside another of its name stays, with its design.
   */
  qvJunctionMoves(it: NamedPlace, to: { lat: number; lng: number }): boolean {
    const { entry, left, others } = followersOf(it, to);
    if (left === it) return false;
    const stays = !!left && qv.spotOpenEntry() === left;
    if (state.spot && !stays && isOpenJunction(state.spot, it) && goesAlong(state.spot, it, to))
      amendDesign((design) => Object.assign(design, to));
    if (entry) {
      noteEdit(entry);
      Object.assign(entry, to);
      if (entry.plan) Object.assign(entry.plan, to);
      changed('archive');
    }
    for (const other of others) qv.qvJunctionMoved(other.it, other.line, to.lat, to.lng);
    // The act has a message of its own still to come.
    const names = others.map(({ line }) => `「${line.name}」`).join('');
    if (names) queueMicrotask(() => qv.toastAlso(`${names}中的位置与间距随之更新`));
    return !!entry;
  },

  /** Names an arterial's junction, wherever it stands. False when another junction bears the name. */
  qvJunctionRename(it: Intersection, name: string): boolean {
    const { lat, lng } = it;
    const before = { name: it.name.trim(), lat, lng };
    if (name === before.name) return true;
    if (qv.qvJunctionNameTaken(it, name, lineOf(it))) return false;
    if (before.name) {
      renameEntry(before, name);
      renameJunctions(before, name);
    }
    keepKey(it, junctionKey, () => Object.assign(it, { name }));
    // The archive may know the one that it has become.
    for (const line of state.lines) if (line.intersections.includes(it)) fitRoads(line, [it]);
    changed('line', 'lines');
    return true;
  },

  /**
   * An entry has come here with a new name: arterials and plans that were made here under its former one follow, unless
   * another junction there bears that. One that only counts junctions may be any new arterial's.
   */
  qvJunctionRenamed({ lat, lng, plan, name }: ArchiveEntry, former: string): void {
    const before = { name: former, lat, lng, roughLL: plan?.roughLL };
    const isTaken = state.spotLedger.some((entry) => !entry.__sharedRef && isSameJunction(entry, before));
    if (!isTaken && !isPlaceholderName(former)) renameJunctions(before, name);
  },

  /** One of two junctions that got the same name on two machines has a number now: its entry and its plans here follow. */
  qvJunctionNumbered(it: Intersection, { name: former, lat, lng }: NamedPlace): void {
    const isIt = (other: NamedPlace) => other.name?.trim() === former?.trim() && isAt(other, { lat, lng });
    const own = state.spotLedger.filter((entry) => !isForeign(entry));
    if (own.some(isIt) && !entryOfJunction(own, it)) renameEntry({ name: former, lat, lng }, it.name);
    const planned = state.savedPlans.flatMap(({ intersections }) => intersections.filter(isIt));
    for (const other of planned) keepKey(other, junctionKey, () => Object.assign(other, { name: it.name }));
    if (planned.length) changed('plans');
  },

  /** Whether another junction bears a name: one of the same line, or one that lies elsewhere. Says so. */
  qvJunctionNameTaken(it: NamedPlace, name: string, line: readonly Intersection[]): boolean {
    const bearer = namesOfOthers(it, line).get(name);
    if (!bearer) return false;
    // It may lie in a city that the user has never opened.
    const city = bearer.city || bearer.sub || lineWith(bearer)?.city || '';
    qv.showToast(`${city}已有名为「${name}」的另一个路口，请换一个名称`, 'error');
    return true;
  },

  /** A name that nobody has chosen: one that another junction bears gets a number. So does one that `others` bear. */
  qvJunctionFreeName(it: NamedPlace, name: string, others: readonly NamedPlace[] = []): string {
    const isSame = (other: NamedPlace) => isSamePlace(other, it, NAMED_ALIKE) || isSameJunction(other, it);
    return freeName(name, namesOfOthers(it, lineOf(it), isSame, others));
  },

  /**
   * The name of a place as the junction there bears it. The map begins with one road or the other, depending on where
   * exactly it is asked, and under two names one crossing would be two junctions.
   */
  qvCrossingName(at: NamedPlace, name: string): string {
    const roads = /^(.+)与(.+)交叉口$/.exec(name);
    if (!roads) return name;
    const turned = { ...at, name: `${roads[2]}与${roads[1]}交叉口` };
    const isUnplaced = unplacedOn(state.lines);
    const isKnown = [...onAllLines(), ...qv.qvVisibleLedger()].some(
      (other) => isSameJunction({ ...other, name: withoutNumber(other.name) }, turned) && !isUnplaced(other),
    );
    return isKnown ? turned.name : name;
  },

  /** 路口N for the next junction of a line. What lies near it and bears the same number would pass for it. */
  qvJunctionNextName({ intersections }: Pick<Line, 'intersections'>, at: NamedPlace, count: number): string {
    const near = [...onAllLines(), ...state.spotLedger].filter((other) => isSamePlace(other, at));
    return nextName(`路口${count}`, namesIn([...intersections, ...near]));
  },

  /** The junction that is known to stand on a spot, on an arterial or in the archive. */
  qvJunctionAt(at: NamedPlace, except: readonly Intersection[]): KnownJunction | null {
    const isUnplaced = unplacedOn(state.lines);
    const stands = (it: NamedPlace): boolean => !!it.name?.trim() && isAt(it, at) && !isUnplaced(it);
    const onLine = onAllLines().find((it) => stands(it) && !except.includes(it));
    const entry = onLine ? qv.qvEntryOf(onLine) : qv.qvVisibleLedger().find(stands);
    const known = onLine ?? entry;
    const place = positionOf(known);
    if (!known || !place || except.some((it) => isSameJunction(it, known))) return null;
    const phases = onLine ? structuredClone(onLine.phases) : qv.archiveLinePhases(entry!);
    return { name: known.name.trim(), lat: place[0], lng: place[1], phases };
  },
};
type JunctionNameOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends JunctionNameOperations {}
}

export function install(): void {
  define(operations);
}
