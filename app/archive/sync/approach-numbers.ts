/** Custom approaches are known by their numbers. When one has gone, those behind it bear others, wherever they are named. */

import { arrangeLike, followApproaches, renumbering } from '../../core/junction/approaches.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection } from '../../core/model/line.ts';
import { isCustomRef } from '../../core/model/lone-approach.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { changeLines } from './design-to-line.ts';
import { isSameJunction } from './same-junction.ts';

/** What an entry keeps by these numbers follows from the approaches of a `former` design to those that it has now. */
export function renumberEntry(entry: ArchiveEntry, former: SpotDesign): void {
  const { plan, schemes = [], periods = [], linePhases, periodFlow = {} } = entry;
  if (!plan) return;
  followApproaches(plan, former);
  if (plan.type === 'custom')
    for (const { snapshot } of schemes) if (snapshot?.type === 'custom') arrangeLike(snapshot, plan);
  const now = renumbering(former, plan);
  if (!now) return;
  if (linePhases?.phases) entry.linePhases = { ...linePhases, phases: now.phases(linePhases.phases) };
  for (const scheme of schemes) {
    if (scheme.phases) scheme.phases = now.phases(scheme.phases);
    const sent = scheme.linePhases;
    if (sent?.phases) scheme.linePhases = { ...sent, phases: now.phases(sent.phases) };
  }
  for (const period of periods)
    if (period.customPhases) period.customPhases = now.phases(period.customPhases);
  for (const [name, flows] of Object.entries(periodFlow)) periodFlow[name] = now.keys(flows);
}

const sequencesOf = ({ phases, typed = [], overlapArrangement }: Intersection) => [
  phases,
  typed,
  overlapArrangement?.phases ?? [],
];

/** The same for arterials and their saved plans, once the entry has been saved. */
export function settleApproaches(entry: ArchiveEntry, former: SpotDesign | undefined): void {
  const now = entry.plan && renumbering(former ?? entry.plan, entry.plan);
  if (!now) return;
  const isIt = (it: Intersection): boolean =>
    isSameJunction(it, entry) &&
    sequencesOf(it)
      .flat()
      .some(({ dir }) => isCustomRef(dir));
  const change = ({ intersections }: { intersections: Intersection[] }): void => {
    for (const it of intersections.filter(isIt)) {
      it.phases = now.phases(it.phases);
      // One by one: the phase of an approach that has gone stays, and releases its direction.
      it.typed &&= it.typed.flatMap((phase) => now.phases([phase]));
      if (it.overlapArrangement) it.overlapArrangement.phases = now.phases(it.overlapArrangement.phases);
    }
  };
  const planned = state.savedPlans.filter((plan) => plan.intersections.some(isIt));
  if (planned.length) qv.qvDataSync.followEdit(planned, () => planned.forEach(change));
  const lines = state.lines.filter((line) => line.intersections.some(isIt));
  if (lines.length) changeLines(lines, change);
}
