/**
 * The entry may change while the wizard has it open, in another window or before a kept draft is taken up. The wizard goes
 * along, but for what the user has changed in it: all that is saved at the end is as the entry has it now, or his.
 */
import { approachId, editApproaches, identify, renumbering } from '../../core/junction/approaches.ts';
import { spotArmRef } from '../../core/junction/design.ts';
import { isRough, knownPlaceOf } from '../../core/junction/positions.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { same } from '../../core/model/same.ts';
import type { SpotCustomArm, SpotDesign } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { lanesWithFlowsOf } from '../periods/lane-flows.ts';
import { renumberEntry } from '../sync/approach-numbers.ts';
import { followPeriods } from './present-periods.ts';
import { designBefore, designIn } from './wizard-periods.ts';
import { type ArchWizState, lanesOf, wizardOf } from './wizard-state.ts';

/** The entry without the custom approaches that the user has removed in the wizard, and so with its numbers. */
function asNumbered(found: ArchiveEntry, { removed = [] }: ArchWizState): ArchiveEntry {
  const entry = structuredClone({ ...found, schemes: found.schemes ?? [] });
  const { plan } = entry;
  if (plan?.type !== 'custom' || !removed.length) return entry;
  identify(plan);
  const former = { ...plan };
  plan.carms = plan.carms?.filter(({ id }) => !removed.includes(id!));
  renumberEntry(entry, former);
  return entry;
}

const INFO = ['name', 'group', 'prov', 'city', 'ctrl', 'lat', 'lng', 'roughLL'] as const;

function followInfo(w: ArchWizState, now: ArchWizState): boolean {
  const before = w.before!;
  // A marker that nobody has moved goes to the place that the entry has got.
  if (isRough(w) && knownPlaceOf(now)) Object.assign(before, { lat: w.lat, lng: w.lng });
  const news = INFO.filter((name) => same(w[name], before[name]) && !same(w[name], now[name]));
  for (const name of news) Object.assign(w, { [name]: now[name] });
  for (const name of INFO) Object.assign(before, { [name]: now[name] });
  return news.length > 0;
}

/** The approaches by what they are known by, without their traffic, which each period has for itself. */
const layoutOf = (design: SpotDesign): Map<string, unknown> =>
  new Map(
    archPeriodArmList(design).map(({ ref, arm }) => {
      const { id, ...rest } = arm as SpotCustomArm;
      return [approachId(design, ref), { ...rest, lanes: arm.lanes.map(({ q, ...lane }) => lane) }];
    }),
  );

/** Approach by approach; where the junction has got another shape, a layout that the user has changed stays his. */
function followLanes(w: ArchWizState, now: ArchWizState): boolean {
  const before = w.before!;
  const { design } = w;
  const [was, own, next] = [before.design, design, now.design].map(layoutOf);
  const changed = archPeriodArmList(design).filter(({ ref }) => {
    const id = approachId(design, ref);
    return !same(own.get(id), was.get(id));
  });
  // A ring has the approaches of a cross.
  const isReshaped = design.type !== before.design.type;
  const ids = [was, own, next].map((layout) => [...layout.keys()]);
  const isOneShape = now.design.type === before.design.type && same(ids[0], ids[1]) && same(ids[1], ids[2]);
  if (!isOneShape && (isReshaped || changed.length || !same(ids[0], ids[1]))) return false;

  const present = structuredClone(now.design);
  if (isReshaped) present.type = design.type;
  editApproaches(present, () => {
    for (const { ref, arm } of changed) Object.assign(spotArmRef(present, ref)!, arm);
  });
  const renumbered = renumbering(before.design, now.design);
  for (const p of w.periods) {
    const shown = designIn(w, p.id);
    w.periodFlows[p.id] = lanesOf({ ...present, ...lanesWithFlowsOf(present, shown) });
    if (renumbered) p.customPhases = renumbered.phases(p.customPhases);
    if (!p.origin) continue;
    const stored = designBefore(w, p);
    p.origin.lanes = lanesOf({ ...now.design, ...lanesWithFlowsOf(now.design, stored) });
    const { period } = p.origin;
    if (renumbered && period.customPhases) period.customPhases = renumbered.phases(period.customPhases);
  }
  if (w.type === before.type) w.type = now.type;
  before.type = now.type;
  before.design = now.design;
  w.design = present;
  return !same([...next], [...was]);
}

const approaches = (design: SpotDesign): unknown =>
  archPeriodArmList(design).map(({ ref }) => approachId(design, ref));

/**
 * Whether the entry has got other custom approaches while the user has worked on those that it had: flows and phases go by
 * their numbers, and would reach the wrong ones.
 */
export function haveParted(w: ArchWizState, found: ArchiveEntry): boolean {
  const before = w.before?.design;
  if (!before) return false;
  const { design: now } = wizardOf(asNumbered(found, w), w.ctrl);
  return [before, now].some(({ type }) => type === 'custom') && !same(approaches(before), approaches(now));
}

/** Takes over what has changed of the entry, as far as the user has left it alone. True when anything has. */
export function followEntry(w: ArchWizState, found: ArchiveEntry, ctrl: string): boolean {
  const entry = asNumbered(found, w);
  const now = wizardOf(entry, ctrl);
  const followed = w.before ? [followInfo(w, now), followLanes(w, now)] : [];
  if (!haveParted(w, found)) followed.push(followPeriods(w, entry));
  return followed.includes(true);
}
