/** What the wizard has gathered of a junction. Nothing outside changes until it is saved. */

import type { ClosedRoads } from '../../core/junction/closed-roads.ts';
import { normaliseDesign, spotDefault, withoutArterial } from '../../core/junction/design.ts';
import { positionOf } from '../../core/junction/positions.ts';
import type { Markup } from '../../core/kit/markup.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow, TimingScheme } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import type { LatLng } from '../../core/model/place.ts';
import type { ArmRef, SpotDesign, SpotShape } from '../../core/model/spot.ts';
import { cityOf, provinceOf } from '../../geo/regions.ts';
import { keptApproaches } from '../periods/approaches.ts';
import { coverageOf } from '../periods/coverage.ts';
import { archPeriodFlowMap } from '../periods/flows.ts';
import { separatePeriods } from '../periods/period-edits.ts';
import { archPeriodPlanOf, phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { newPeriod } from '../periods/periods.ts';
import { settleTimes } from '../periods/times.ts';
import { isOfPlan } from '../schemes/period-schemes.ts';
import { schemeSnapshot } from '../schemes/schemes.ts';
import { isUsed, tiePlans } from '../sync/filed-plans.ts';
import { takeSettings } from '../sync/period-write-back.ts';

/** Lane flows by approach, in the order of its lanes, pcu/h. */
export type ArmLaneFlows = Record<ArmRef, number[]>;

export interface ArchWizPeriod extends ArchivePeriod {
  id: string;
  start: string;
  end: string;
  customPhases: { k: string; dir?: string; time: number }[];
  /** It began as a peak, whatever it is called by now. */
  isPeak?: boolean;
  /** The period whose plan fills this gap of the day. */
  refFrom?: string;
  /** The archive's period that this one was, or was copied from, with its plan and its flows as they are stored. */
  origin?: {
    period: ArchivePeriod;
    plan?: TimingScheme;
    flow: PeriodFlow;
    lanes: ArmLaneFlows;
    isStored: boolean;
  };
}

export type OwnPhases = Pick<ArchWizPeriod, 'phaseMode' | 'customPhases'>;

/** What the second step asks for. */
export interface ArchWizInfo {
  name: string;
  group: string;
  prov: string;
  city: string;
  ctrl: string;
  type: SpotShape;
}

export interface ArchWizState extends ArchWizInfo {
  step: 1 | 2 | 3 | 4 | 5;
  lat: number | null;
  lng: number | null;
  /** Where the marker stood at first: nobody has moved it from there. Ask `located`. */
  roughLL?: string;
  /** A record of the wizard's own: the design that is open for editing stays as it is. */
  design: SpotDesign;
  /** The entry being edited, and what the wizard showed of it at first. */
  editId?: string;
  before?: ArchWizInfo & Pick<ArchWizState, 'lat' | 'lng' | 'roughLL' | 'design'>;
  /** The custom approaches that the user has removed, by their ids. */
  removed?: string[];
  /** What the junction has lost with its roads since the wizard opened, and what to say of the shape. */
  roads?: ClosedRoads<OwnPhases> & { note: string };
  /** The entry, by its id, that the user has agreed to replace. */
  replaces?: string;
  /** What is known of the place's name. */
  hint?: { look: '' | 'ok' | 'warn'; text: Markup };
  geoName: string;
  geoAt: LatLng | null;
  geoSeq: number;
  nameManual: boolean;
  lastAutoName: string;
  periods: ArchWizPeriod[];
  /** By what the entry's periods are known, as it was last seen. */
  knew?: string[];
  periodFlows: Record<string, ArmLaneFlows>;
  /** The periods of a new junction, by their ids, for which nobody has typed any flows. */
  proposed?: string[];
  curPeriod: string;
  /** The period that the fourth step shows in full. */
  openPeriod: string | null;
}

type Days = Pick<ArchivePeriod, 'days' | 'startDate' | 'endDate'>;

let sequence = 0;
export const archWizPeriodSeq = (): string => `P${Date.now().toString(36)}_${++sequence}`;

export const lanesOf = (design: SpotDesign | null): ArmLaneFlows =>
  Object.fromEntries(
    keptApproaches(design).map(({ ref, arm }) => [ref, arm.lanes.map(({ q }) => Number(q) || 0)]),
  );

export function newWizPeriod(name: string, start: string, end: string): ArchWizPeriod {
  const { customPhases, ...period } = newPeriod(name, start, end);
  return { ...period, start, end, customPhases: [], id: archWizPeriodSeq() };
}

/** The usual day: peaks on workdays only. */
export const ARCH_PERIODS = [
  { name: '早高峰', start: '07:00', end: '09:00', days: 'workday' },
  { name: '平峰', start: '09:00', end: '17:00', days: 'all' },
  { name: '晚高峰', start: '17:00', end: '19:00', days: 'workday' },
  { name: '夜间', start: '19:00', end: '07:00', days: 'all' },
] as const;

const defaultPeriods = (): ArchWizPeriod[] =>
  ARCH_PERIODS.map(({ name, start, end, days }) => ({
    ...newWizPeriod(name, start, end),
    days,
    isPeak: days === 'workday',
  }));

const FRESH = { step: 1, geoName: '', geoAt: null, geoSeq: 0, lastAutoName: '', openPeriod: null } as const;

export function newWizard(prov: string, city: string): ArchWizState {
  const periods = defaultPeriods();
  const design = normaliseDesign(spotDefault());
  return {
    ...FRESH,
    name: '',
    group: '组织资源',
    prov,
    city,
    ctrl: '单点优化',
    type: 'cross',
    lat: null,
    lng: null,
    design,
    nameManual: false,
    periods,
    periodFlows: Object.fromEntries(periods.map(({ id }) => [id, lanesOf(design)])),
    proposed: periods.map(({ id }) => id),
    curPeriod: periods[0].id,
  };
}

/** Name and hours of a period as the wizard shows them. */
export const scheduleOf = (period: ArchivePeriod): Pick<ArchWizPeriod, 'name' | 'start' | 'end'> & Days => ({
  name: period.name || '时段',
  days: period.days || 'all',
  startDate: period.startDate || '',
  endDate: period.endDate || '',
  start: period.start || '00:00',
  end: period.end || '23:59',
});

export function wizPeriodOf(entry: ArchiveEntry, period: ArchivePeriod): ArchWizPeriod {
  const own = phasesOfPeriod(period);
  settleTimes(period);
  return {
    ...newWizPeriod('', '', ''),
    ...scheduleOf(period),
    phaseMode: own ? 'custom' : 'auto',
    customPhases: own ?? [],
    origin: structuredClone({
      period,
      plan: planOfPeriod(entry, period),
      flow: archPeriodFlowMap(entry, period),
      lanes: lanesOf(archPeriodPlanOf(entry, period)),
      isStored: !!entry.periods?.includes(period),
    }),
  };
}

/** Beside plans that somebody has filed, or where no period is in use, the junction's own design has the rest of the day. */
function restOfDay(entry: ArchiveEntry): ArchivePeriod[] {
  const { periods = [] } = entry;
  const isCovered = !coverageOf(periods).gaps.some(({ key }) => key !== 'custom');
  const areOwn = !periods.some(isOfPlan) && periods.some((period) => isUsed(entry, period));
  if (isCovered || areOwn) return [];
  const period = newPeriod(freeName('全天', new Set(periods.map(({ name }) => name.trim()))));
  // It keeps a cycle that was fixed, and greens that were set where none can be found.
  const snapshot = schemeSnapshot({ ...withoutArterial(entry.plan!), __archCustomPhases: undefined });
  takeSettings(period, snapshot);
  entry.schemes = [...(entry.schemes ?? []), { name: period.name, fromPeriod: true, snapshot }];
  return [period];
}

export function wizardOf(entry: ArchiveEntry, ctrl: string): ArchWizState {
  const design = normaliseDesign({ ...spotDefault(), ...structuredClone(entry.plan) });
  const [lat, lng] = positionOf(entry) ?? positionOf(entry.plan) ?? [null, null];
  const place = { lat, lng, roughLL: entry.plan?.roughLL };
  const { periods: own, periodFlow, schemes } = entry;
  const full = { ...entry, ...structuredClone({ periods: own, periodFlow, schemes }), plan: design };
  tiePlans(full);
  separatePeriods(full);
  const stored = full.periods ?? [];
  const shown = [...stored, ...restOfDay(full)];
  const periods = shown.map((period) => wizPeriodOf(full, period));
  const info: ArchWizInfo = {
    name: entry.name ?? '',
    group: entry.group || '组织资源',
    prov: provinceOf(entry),
    city: cityOf(entry),
    ctrl,
    type: design.type,
  };
  return {
    ...FRESH,
    ...info,
    ...place,
    design,
    nameManual: !!info.name,
    editId: entry.id,
    before: { ...info, ...place, design: structuredClone(design) },
    periods,
    knew: stored.map(periodKey),
    periodFlows: Object.fromEntries(periods.map(({ id, origin }) => [id, structuredClone(origin!.lanes)])),
    curPeriod: periods[0].id,
  };
}
