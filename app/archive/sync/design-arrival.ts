/**
 * An archive entry comes anew while its design is being edited: what others have changed of it goes into the design, and what
 * the user has changed there stays.
 */

import { approachId, editApproaches, followApproaches, identify } from '../../core/junction/approaches.ts';
import { armRefs, normaliseDesign, spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import { positionOf } from '../../core/junction/positions.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { follow } from '../../core/model/follow.ts';
import { alike } from '../../core/model/same.ts';
import { COMPASS, type SpotArm, type SpotDesign, type SpotLane } from '../../core/model/spot.ts';
import { designOf } from '../entries/entry-design.ts';
import { movesOf } from '../periods/flows.ts';
import { placeMovements } from '../periods/lane-flows.ts';
import { archSchemeKey } from '../schemes/running.ts';
import { designToEdit, openedFor } from '../schemes/scheme-design.ts';

/** What stands beside the approaches, as the page calls it. */
const FIELDS: readonly (readonly [label: string, ...names: (keyof SpotDesign)[]])[] = [
  ['路口名称', 'name'],
  ['GPS 坐标', 'lat', 'lng'],
  ['所属子区', 'sub'],
  ['路口类型', 'type'],
  ['相位模式', 'mode'],
  ['控制模式', 'ctrlMode'],
  ['周期算法', 'algo', 'k'],
  ['黄灯', 'yellow'],
  ['全红', 'allRed'],
  ['启动损失', 'lost'],
  ['高峰系数', 'phf'],
  ['饱和流率', 'satFlow'],
  ['左转保护阈值', 'leftTh'],
  ['人工指定周期', 'manualC'],
  ['允许搭接', 'allowOverlap'],
  ['中央分隔带', 'median'],
  ['右转渠化岛', 'chanIsle'],
  ['人工配时', '__manualGreen'],
  ['自定义相位', '__archCustomPhases'],
];
/** What follows from the rest, or is the arterial's. */
const OTHERS = ['roughLL', 'linePhases', 'lineTimeMap', '__greensProposed'] as const;

/** What an entry says of its junction itself, whatever of it is open. */
export function identityOf(entry: ArchiveEntry): Pick<SpotDesign, 'name' | 'lat' | 'lng' | 'sub'> {
  const [lat, lng] = positionOf(entry) ?? positionOf(entry.plan) ?? [null, null];
  return { name: entry.name, lat, lng, sub: entry.sub?.trim() ?? '' };
}

/** The design of an entry as it opens, or that of what was opened of it; nothing when it has lost that. */
export function asOpened(
  entry: ArchiveEntry,
  { __period, __scheme }: Pick<SpotDesign, '__period' | '__scheme'>,
): SpotDesign | undefined {
  const part = openedFor({ __period, __scheme }, entry);
  if ((__period || __scheme) && !part) return undefined;
  const scheme = __scheme && entry.schemes?.find((own) => archSchemeKey(own) === __scheme);
  const design = scheme ? designToEdit(scheme, entry) : designOf(entry, part?.period);
  return design && normaliseDesign(structuredClone({ ...design, schemes: [], ...identityOf(entry) }));
}

/** Which lane of a former list each one is; −1 for one that was added. */
function formerLanes(lanes: readonly SpotLane[], former: readonly SpotLane[]): number[] {
  const more = lanes.length - former.length;
  const other = lanes.findIndex(({ t }, i) => t !== former[i]?.t);
  const start = other < 0 ? lanes.length : other;
  return lanes.map((_, i) => (i < start ? i : i < start + more ? -1 : i - more));
}

/**
 * The lanes of an approach that both have changed since they `was`: of a value that both have typed, `own` counts. Lanes that
 * either has added or removed come and go.
 */
export function uniteLanes(
  own: readonly SpotLane[],
  was: readonly SpotLane[],
  now: readonly SpotLane[],
): SpotLane[] {
  const isOwnList = own.length !== was.length;
  const list = isOwnList ? own : now;
  const [mine, theirs] = [own, now].map((lanes) => formerLanes(lanes, was));
  const from = isOwnList ? mine : theirs;
  const lanes = list.flatMap((lane, i) => {
    const former = was[from[i]];
    if (!former) return { ...lane };
    const [here, there] = [own[mine.indexOf(from[i])], now[theirs.indexOf(from[i])]];
    if (here && there) return follow(here, former, there);
    return alike(lane, former) ? [] : { ...lane };
  });
  if (now.length === was.length) return lanes;
  if (isOwnList) {
    const isKnown = ({ t }: SpotLane) => own.some((lane, i) => mine[i] < 0 && lane.t === t);
    now.forEach((lane, i) => {
      if (theirs[i] < 0 && !isKnown(lane)) lanes.splice(i, 0, { ...lane });
    });
    // Each may have taken away what the other has left.
    return lanes.length ? lanes : [...own];
  }
  // Lanes share the traffic of their approach: those in which none was typed carry what the others leave.
  const typed = lanes.filter((_, i) => own[from[i]]?.q !== was[from[i]]?.q);
  const [ours, before, others, given] = [own, was, now, typed].map(movesOf);
  const rest = (m: 'L' | 'T' | 'R') => Math.max(0, others[m] + ours[m] - before[m] - given[m]);
  placeMovements(
    lanes.filter((lane) => !typed.includes(lane)),
    { L: rest('L'), T: rest('T'), R: rest('R') },
  );
  return lanes;
}

/** An approach that others have added or removed comes or goes, unless the user has worked on it. */
function takeArm<T extends SpotArm>(own?: T, was?: T, now?: T): T | undefined {
  if (own && was && now)
    return { ...follow(own, was, now), lanes: uniteLanes(own.lanes, was.lanes, now.lanes) };
  return alike(own?.lanes, was?.lanes) ? now : own;
}

/**
 * Takes the step from the approaches of one design to those of another, but for what differs here already. Their record stays:
 * by it the page knows that the same junction is open.
 */
export function takeApproaches(design: SpotDesign, was: SpotDesign, now: SpotDesign): void {
  const arms = COMPASS.map((dir) => [dir, takeArm(design.arms[dir], was.arms[dir], now.arms[dir])]);
  for (const dir of COMPASS) Reflect.deleteProperty(design.arms, dir);
  Object.assign(design.arms, Object.fromEntries(arms.filter(([, arm]) => arm)));
  const all = [design, was, now].map(({ carms = [] }) => carms);
  if (!all.flat().length) return;
  const idsOf = (s: Pick<SpotDesign, 'carms'>) => (s.carms ?? []).map((_, i) => approachId(s, `c${i}`));
  if (!alike(idsOf(was), idsOf(now))) identify(design);
  const [own, former, next] = [design, was, now].map(
    (s) => new Map(idsOf(s).map((id, i) => [id, s.carms![i]])),
  );
  editApproaches(design, () => {
    design.carms = [...new Set([...own.keys(), ...next.keys()])].flatMap(
      (id) => takeArm(own.get(id), former.get(id), next.get(id)) ?? [],
    );
  });
}

/** A design with the approaches of another one: phases and greens go with theirs. */
function redrawn(design: SpotDesign, { type, carms }: SpotDesign): SpotDesign {
  const next = { ...design, type, carms };
  followApproaches(next, design);
  return next;
}

/** Takes the step from one design to another, but for what differs here already. */
function advance(design: SpotDesign, was: SpotDesign, now: SpotDesign): void {
  takeApproaches(design, was, now);
  const former = redrawn(was, now);
  for (const name of [...FIELDS.flatMap(([, ...names]) => names), ...OTHERS])
    if (!alike(former[name], now[name]) && alike(design[name], former[name]))
      Object.assign(design, { [name]: structuredClone(now[name]) });
}

/** What the user has changed of a design that was opened, and others since, in words. */
function changedTwice(s: SpotDesign, opened: SpotDesign, next: SpotDesign): string[] {
  const isBoth = (own: unknown, former: unknown, now: unknown): boolean =>
    !alike(own, former) && !alike(former, now) && !alike(own, now);
  const approaches = armRefs(s).filter((ref) => {
    const [own, former, now] = [s, opened, next].map((design) => {
      const there = armRefs(design).find((other) => approachId(design, other) === approachId(s, ref));
      return there && { ...spotArmRef(design, there), id: '' };
    });
    return isBoth(own, former, now);
  });
  const [here, there] = [s, next].map((design) => redrawn(opened, design));
  const fields = FIELDS.filter(([, ...names]) =>
    names.some(
      (name) => !alike(s[name], here[name]) && !alike(there[name], next[name]) && !alike(s[name], next[name]),
    ),
  );
  return [...approaches.map((ref) => `「${spotArmLabel(s, ref)}」`), ...fields.map(([label]) => label)];
}

/**
 * Brings into a design what its entry has `now` otherwise than it `was`. Gives the design without the user's changes, as it
 * was `saved` or opened and with the same news, and names what he has changed as well.
 */
export function takeNews(
  s: SpotDesign,
  saved: Partial<SpotDesign>,
  was: SpotDesign,
  now: SpotDesign,
): { saved: SpotDesign; both: string[] } {
  // Whoever signs in finds his design beside a former user's entry: what he has changed is told by what was saved alone.
  const opened = { ...was, ...saved };
  const next = structuredClone(opened);
  advance(next, was, now);
  const both = changedTwice(s, opened, next);
  advance(s, opened, next);
  return { saved: next, both };
}
