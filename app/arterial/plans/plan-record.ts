/** The record of a saved plan. Pure: the seed builder makes its plans with the same function. */
import type { CoordMode, Line, SavedPlan, Solution } from '../../core/model/line.ts';
import { recordCity } from '../../core/model/place.ts';
import type { AppState } from '../../core/model/state.ts';

type PlanSettings = Pick<AppState, 'city' | 'outWeight' | 'inWeight' | 'phaseScheme' | 'minOverlapTime'>;

const ALL_DATES = '全部日期';
export const CUSTOM_SLOT = '__custom';

/** What the user enters when saving. All but the name may be left out. */
export interface PlanEntry {
  name: string;
  /** A preset such as "早高峰", `CUSTOM_SLOT`, or nothing. */
  slot?: string;
  slotStart?: string;
  slotEnd?: string;
  execStart?: string;
  execEnd?: string;
}

interface SaveMoment {
  /** Milliseconds since the epoch: the plan's id, and its place in the order of a line's plans. */
  id: number;
  /** The same moment as a local date-time text. */
  savedAt: string;
}

/** Counts on where a plan of that name is still there, as after the deletion of another one. */
export function defaultPlanName(line: Pick<Line, 'name'>, plans: readonly Pick<SavedPlan, 'name'>[]): string {
  const taken = new Set(plans.map(({ name }) => name));
  let n = plans.length + 1;
  while (taken.has(`${line.name || '干线'} · 方案${n}`)) n++;
  return `${line.name || '干线'} · 方案${n}`;
}

/** The name of a plan's line: the plan's name without its running number. */
export function planLineName(planName: string): string {
  return planName.replace(/ · 方案\d+$/, '');
}

/** What is wrong with an entry, in words; nothing when it can be saved. */
export function entryFault({ name, slot, slotStart, slotEnd, execStart, execEnd }: PlanEntry): string | null {
  if (!name.trim()) return '请填写方案名称';
  if (execStart && execEnd && execEnd < execStart) return '执行结束日期不能早于开始日期';
  if (slot === CUSTOM_SLOT && slotStart && slotEnd && slotEnd <= slotStart)
    return '自定义时段结束时间须晚于开始时间';
  return null;
}

/** What the user has noted of a plan: its hours, unless those that count are told, and its days. */
export function planRemark(plan: SavedPlan, withHours = true): string {
  const { timeSlot, timeSlotStart, timeSlotEnd, execStart, execEnd } = plan;
  const hours = timeSlotStart || timeSlotEnd ? `${timeSlotStart || '—'}–${timeSlotEnd || '—'}` : timeSlot;
  return [
    withHours && hours && hours !== ALL_DATES && `时间段 ${hours}`,
    (execStart || execEnd) && `执行期 ${execStart || '—'} ~ ${execEnd || '—'}`,
  ]
    .filter(Boolean)
    .join('，');
}

/** The same as it is entered; nothing is noted of a new plan. */
export function noted(plan?: SavedPlan): Required<Omit<PlanEntry, 'name'>> {
  const { timeSlot = '', timeSlotStart = '', timeSlotEnd = '', execStart = '', execEnd = '' } = plan ?? {};
  const custom = timeSlotStart || timeSlotEnd;
  return {
    slot: custom ? CUSTOM_SLOT : timeSlot === ALL_DATES ? '' : timeSlot,
    slotStart: custom ? timeSlotStart : '07:00',
    slotEnd: custom ? timeSlotEnd : '09:00',
    execStart,
    execEnd,
  };
}

export function planRecord(
  line: Line,
  solution: Solution,
  settings: PlanSettings,
  entry: PlanEntry,
  moment: SaveMoment,
): SavedPlan {
  const twoWay = solution.mode === 'two-way';
  const custom = entry.slot === CUSTOM_SLOT;
  const offsets = () => solution.rows.map((row) => Math.round(row.offsetRel));
  return {
    id: moment.id,
    name: entry.name,
    timeSlot: (!custom && entry.slot) || ALL_DATES,
    timeSlotStart: (custom && entry.slotStart) || '',
    timeSlotEnd: (custom && entry.slotEnd) || '',
    execStart: entry.execStart ?? '',
    execEnd: entry.execEnd ?? '',
    lineId: line.id,
    city: line.city || recordCity(settings.city),
    cycleTime: solution.C,
    cycleMin: line.cycleMin,
    cycleMax: line.cycleMax,
    direction: solution.mode as CoordMode,
    outWeight: twoWay ? solution.wUp : settings.outWeight,
    inWeight: twoWay ? solution.wDn : settings.inWeight,
    upDir: line.upDir,
    downDir: line.downDir,
    phaseScheme: settings.phaseScheme,
    minOverlapTime: settings.minOverlapTime,
    intersections: structuredClone(line.intersections),
    offsets: offsets(),
    outOffsets: offsets(),
    inOffsets: offsets(),
    phaseSchemes: solution.rows.map((row) => (row.overlapApplied ? 'single-side' : 'sync')),
    outBand: { bandwidth: solution.bandUp?.width ?? 0 },
    inBand: { bandwidth: solution.bandDown?.width ?? 0 },
    fullBand: solution.fullBand,
    rows: solution.rows.map((row) => ({
      name: row.it.name,
      offset: row.offsetShown,
      rUp: row.rUp,
      rDn: row.rDn,
      combo: row.cand.label,
      upWin: row.upWin.len,
      downWin: row.downWin.len,
    })),
    savedAt: moment.savedAt,
  };
}
