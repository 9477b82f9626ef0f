/** Custom approaches are known by their numbers. When one has gone, those behind it bear others, wherever they are named. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection } from '../../core/model/line.ts';
import { isCustomRef, renumberPhases, renumberTimes } from '../../core/model/lone-approach.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { changeLines } from './design-to-line.ts';
import { isSameJunction, type NamedPlace } from './same-junction.ts';

/** Tells phases the numbers that the design gives its approaches; nothing where they are those of before. */
function renumbering({ type, __cameFrom: from }: SpotDesign) {
  if (type === 'custom' && !from) return null;
  return <T extends { dir?: string }>(phases: T[]): T[] =>
    renumberPhases(phases, type === 'custom' ? from! : null);
}

/**
 * A plan runs on with the approaches that it was saved with: those that are left get their new numbers, the others come
 * after them, and one that is new has no lanes there.
 */
function renumberPlan(plan: SpotDesign, { carms = [], __cameFrom: from }: SpotDesign): void {
  const former = plan.carms;
  if (plan.type !== 'custom' || !former || !from) return;
  const order = [...from, ...former.map((_, i) => i).filter((i) => !from.includes(i))];
  plan.carms = order.map((i, now) => former[i] ?? { ...carms[now], lanes: [] });
  if (plan.__archCustomPhases) plan.__archCustomPhases = renumberPhases(plan.__archCustomPhases, order);
  if (plan.lineTimeMap) plan.lineTimeMap = renumberTimes(plan.lineTimeMap, order);
}

/** What an entry keeps by these numbers: its plans, and the phases of its own and of its arterial. */
export function renumberEntry(entry: ArchiveEntry, design: SpotDesign): void {
  const renumber = renumbering(design);
  if (!renumber) return;
  const { plan, schemes = [], periods = [] } = entry;
  for (const record of [plan, ...schemes, ...[entry, plan, ...schemes].map((of) => of?.linePhases)])
    if (record?.phases) record.phases = renumber<{ dir?: string }>(record.phases) as never;
  for (const { snapshot } of schemes) if (snapshot) renumberPlan(snapshot, design);
  for (const period of periods) if (period.customPhases) period.customPhases = renumber(period.customPhases);
  if (plan?.lineTimeMap) plan.lineTimeMap = renumberTimes(plan.lineTimeMap, design.__cameFrom ?? []);
}

const sequencesOf = ({ phases, overlapArrangement }: Intersection) => [
  phases,
  overlapArrangement?.phases ?? [],
];

/** A saved design's numbers count from here on, in arterials and their saved plans too. */
export function settleApproaches(design: SpotDesign, junction: NamedPlace): void {
  const renumber = renumbering(design);
  delete design.__cameFrom;
  if (!renumber) return;
  const isIt = (it: Intersection): boolean =>
    isSameJunction(it, junction) &&
    sequencesOf(it)
      .flat()
      .some(({ dir }) => isCustomRef(dir));
  const change = ({ intersections }: { intersections: Intersection[] }): void => {
    for (const it of intersections.filter(isIt)) {
      it.phases = renumber(it.phases);
      if (it.overlapArrangement) it.overlapArrangement.phases = renumber(it.overlapArrangement.phases);
    }
  };
  state.savedPlans.forEach(change);
  const lines = state.lines.filter((line) => line.intersections.some(isIt));
  if (lines.length) changeLines(lines, change);
}
