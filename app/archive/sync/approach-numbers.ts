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

/** The phases that an entry keeps, its own and its arterial's. Snapshots have approaches of their own. */
export function renumberEntry(entry: ArchiveEntry, design: SpotDesign): void {
  const renumber = renumbering(design);
  if (!renumber) return;
  const { plan, schemes = [], periods = [] } = entry;
  for (const record of [plan, ...schemes, ...[entry, plan, ...schemes].map((of) => of?.linePhases)])
    if (record?.phases) record.phases = renumber<{ dir?: string }>(record.phases) as never;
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
