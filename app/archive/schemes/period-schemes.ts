/** Schemes that follow from the rest of an entry: one for each named period, and one for the whole day. */
import { localDateTime } from '../../core/kit/local-time.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import { defaultPhases } from '../../core/model/line-model.ts';
import { num } from '../../core/model/numbers.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { spotSolveOf } from '../../spot/solver/solver.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { archPeriodHasFlow, archPeriodSum } from '../periods/flows.ts';
import { archPhaseListOf } from '../periods/period-phases.ts';

/** What the lanes of a design carry, pcu/h. */
export function qvPlanFlowTotal(plan: SpotDesign | null | undefined): number {
  const lanes = archPeriodArmList(plan).flatMap(({ arm }) => arm.lanes ?? []);
  return Math.round(lanes.reduce((sum, lane) => sum + num(lane.q), 0));
}

/** What is stored as the plan of a scheme, in words. */
export const planText = (C: number, phaseCount: number): string => `周期 ${C}s · ${phaseCount} 相位`;

interface TimedPhases {
  /** Cycle, s. */
  C: number;
  phases: { k: string; time: number }[];
}

/** The phases of a design as it is solved, or those that every junction starts with. */
export function qvSchemePhasesOfPlan(plan: SpotDesign | null | undefined): TimedPhases {
  let solved: TimedPhases | null = null;
  try {
    if (plan) {
      const res = spotSolveOf({ ...plan });
      const phases = res.phases.map(({ k, time }) => ({ k, time: Math.max(1, Math.round(num(time, 25))) }));
      solved = { C: Math.round(res.Cact || res.C0 || 0), phases };
    }
  } catch {
    // Designs without approaches can't be solved.
  }
  if (solved?.phases.length) return solved;
  const phases = defaultPhases().map(({ k, time }) => ({ k, time }));
  return { C: phases.reduce((sum, phase) => sum + phase.time, 0), phases };
}

/** The scheme of an entry that has no other. */
export function qvMakeAllDayScheme(
  { plan }: Pick<ArchiveEntry, 'plan'>,
  open?: SpotDesign | null,
  now = new Date(),
): TimingScheme {
  const { C, phases } = qvSchemePhasesOfPlan(plan ?? open);
  return {
    id: `SC${now.getTime()}_ALL`,
    name: '全天',
    start: '00:00',
    end: '23:59',
    days: 'all',
    startDate: '',
    endDate: '',
    fromTemplate: true,
    C,
    phaseCount: phases.length,
    flowTotal: qvPlanFlowTotal(plan ?? open),
    phases,
    savedAt: localDateTime(now),
  };
}

/**
 * Gives an entry without schemes one for the whole day. Only once: who deletes all schemes gets none back, unless
 * that is asked for.
 */
export function qvEnsureAllDayScheme(
  entry: ArchiveEntry | null | undefined,
  force = false,
  open?: SpotDesign | null,
): boolean {
  if (!entry || (entry.tplSeeded && !force)) return false;
  entry.tplSeeded = true;
  if (entry.schemes?.length) return false;
  entry.schemes = [qvMakeAllDayScheme(entry, open)];
  return true;
}

const trimmed = ({ name }: { name?: string }): string => (name ?? '').trim();

/** What a period runs: phases of the user's own, what was optimised for it, else what its flows ask for. */
function timingOfPeriod(entry: ArchiveEntry, period: ArchivePeriod): Partial<TimingScheme> {
  const { phaseMode, optPhases, customPhases } = period;
  const own = phaseMode === 'custom' && (!optPhases || optPhases.length === customPhases?.length);
  if (own || (!(num(period.C) > 0) && archPeriodHasFlow(entry, period))) {
    const { list, C } = archPhaseListOf(entry, period);
    if (list.length) return { C, phaseCount: list.length };
  }
  const phaseCount = optPhases?.length || customPhases?.length;
  return { ...(num(period.C) > 0 && { C: num(period.C) }), ...(phaseCount && { phaseCount }) };
}

function schemeOfPeriod(entry: ArchiveEntry, period: ArchivePeriod): Partial<TimingScheme> {
  return {
    start: period.start || '00:00',
    end: period.end === '24:00' ? '23:59' : period.end || '23:59',
    days: period.days || 'all',
    startDate: period.startDate || '',
    endDate: period.endDate || '',
    fromPeriod: true,
    ...timingOfPeriod(entry, period),
    // The design that was saved with the scheme has other flows.
    ...(period.outdated && { snapshot: null, planUpdated: false }),
    flowTotal: archPeriodHasFlow(entry, period) ? archPeriodSum(entry, period) : 0,
  };
}

/**
 * The periods that have a scheme or are to get one, each with the one that it has. Of several periods with one name,
 * each has its own.
 */
function schemesOfPeriods({
  periods = [],
  schemes = [],
}: ArchiveEntry): Map<ArchivePeriod, TimingScheme | undefined> {
  const free = new Set(schemes);
  const found = new Map<ArchivePeriod, TimingScheme | undefined>();
  for (const period of periods) {
    if (!trimmed(period) || period.noScheme) continue;
    const scheme = [...free].find((s) => trimmed(s) === trimmed(period));
    if (scheme) free.delete(scheme);
    found.set(period, scheme);
  }
  return found;
}

/** Brings the schemes of an entry's periods in line with them; tells how many periods have one. */
export function qvSyncPeriodsToSchemes(entry: ArchiveEntry | null | undefined, now = Date.now()): number {
  if (!entry?.periods?.length) return 0;
  const schemes = entry.schemes ?? [];
  const taken = new Set<TimingScheme>();
  let made = 0;
  for (const [period, known] of schemesOfPeriods(entry)) {
    const scheme = known ?? { id: `SC${now}_${++made}`, name: period.name, snapshot: null };
    if (!known) schemes.push(scheme);
    Object.assign(scheme, schemeOfPeriod(entry, period));
    delete period.outdated;
    taken.add(scheme);
  }
  entry.schemes = schemes.filter((s) => !s.fromPeriod || taken.has(s));
  return taken.size;
}

/** Gives every period its scheme again, also where the user had deleted it. */
export function renewPeriodSchemes(entry: ArchiveEntry): number {
  for (const period of entry.periods ?? []) delete period.noScheme;
  return qvSyncPeriodsToSchemes(entry);
}

/** Takes a scheme out of an entry. The period that it followed from stays, and gets no other by itself. */
export function removeScheme(entry: ArchiveEntry, scheme: TimingScheme): void {
  const [period] = [...schemesOfPeriods(entry)].find(([, own]) => own === scheme) ?? [];
  if (period) period.noScheme = true;
  entry.schemes = entry.schemes?.filter((s) => s !== scheme);
}

const FOLLOWED = [
  ...([
    'id',
    'name',
    'start',
    'end',
    'days',
    'startDate',
    'endDate',
    'fromPeriod',
    'C',
    'phaseCount',
    'flowTotal',
    'planUpdated',
  ] as const),
];

/**
 * Takes an entry's schemes over into a design. Those that the design has keep their snapshots, and those that the
 * user added there stay. True when anything changed.
 */
export function takeSchemes(design: SpotDesign, entry: ArchiveEntry): boolean {
  const ids = new Set(entry.schemes?.map(({ id }) => id));
  const schemes = [...design.schemes];
  const unmatched = new Set(schemes.filter(({ id }) => !id || !ids.has(id)));
  let changed = false;
  for (const source of entry.schemes ?? []) {
    const own =
      schemes.find(({ id }) => id && id === source.id) ??
      [...unmatched].find((s) => trimmed(s) === trimmed(source));
    if (own) unmatched.delete(own);
    else schemes.push(structuredClone({ ...source, snapshot: source.snapshot ?? null }));
    if (own?.planUpdated && source.planUpdated === false) own.snapshot = null;
    const fresh = FOLLOWED.filter((key) => source[key] !== undefined && own?.[key] !== source[key]);
    if (own) for (const key of fresh) Object.assign(own, { [key]: source[key] });
    changed ||= fresh.length > 0 || !own;
  }
  const kept = schemes.filter((s) => !(s.fromPeriod && unmatched.has(s)));
  changed ||= kept.length !== schemes.length;
  if (changed) design.schemes = kept;
  return changed;
}
