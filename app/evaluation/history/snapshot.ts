/** The plan history of an arterial: what each plan was, kept apart from the line that goes on changing. */

import { bandForDir, greenWindowOfPhases, isCrossed, modC, uncrossed } from '../../core/engine/index.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { GreenWindow, Line, Phase, Solution } from '../../core/model/line.ts';
import { itCycle } from '../../core/model/line-model.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import { itEffPhases } from '../../core/model/phase-serve.ts';
import { isRecord } from '../../core/model/sound-records.ts';
import {
  type ComparedPlan,
  type ComparedRow,
  figuresOf,
  qvBaBandW,
  qvBaSim,
} from '../../live/cars/baseline.ts';
import type { Trip } from '../../live/cars/trip.ts';

export type SnapshotTag = 'opt' | 'edit' | 'manual';
type SnapshotPhase = Required<Pick<Phase, 'k' | 'time' | 'coord'>> & Pick<Phase, 'dir'>;
type SnapshotWindow = Pick<GreenWindow, 'start' | 'len' | 'segs'>;

interface SnapshotRow {
  i: number;
  name: string;
  C: number;
  /** On the clock of the day, and from the first junction as shown, s. */
  offset: number;
  offsetShown: number;
  upWin: SnapshotWindow;
  downWin: SnapshotWindow;
  phases: SnapshotPhase[];
}

/** Of one head car in each direction, s; null where the direction has no green of its own. */
interface SnapshotKpi {
  upEnd: number | null;
  dnEnd: number | null;
  upWait: number | null;
  dnWait: number | null;
  upStop: number | null;
  dnStop: number | null;
}

export interface HistorySnapshot {
  id: string;
  ts: number;
  /** 2026-03-05 07:09. */
  at: string;
  tag: SnapshotTag;
  /** What it was taken for. */
  note: string;
  C: number;
  coord: boolean;
  n: number;
  rows: SnapshotRow[];
  band: { up: number; dn: number };
  kpi: SnapshotKpi | null;
  lineName: string;
  city: string;
}

const TAG_TEXT: Readonly<Record<string, string>> = {
  opt: '绿波优化',
  edit: '人工修改',
  manual: '手动保存',
  base: '现状基准',
};
export const tagText = (tag: string | undefined): string => TAG_TEXT[tag ?? ''] ?? TAG_TEXT.edit;

/** A snapshot drawn or run like any other plan. */
export interface SnapshotPlan extends ComparedPlan {
  ok: true;
  phasesOf(i: number): SnapshotPhase[] | null;
}

const isWindow = (value: unknown): boolean =>
  isRecord(value) &&
  Number.isFinite(value.start) &&
  Number.isFinite(value.len) &&
  Array.isArray(value.segs) &&
  value.segs.every((seg) => Array.isArray(seg) && seg.length === 2 && seg.every(Number.isFinite));

const isRow = (value: unknown): boolean =>
  isRecord(value) &&
  [value.C, value.offset, value.offsetShown].every(Number.isFinite) &&
  isWindow(value.upWin) &&
  isWindow(value.downWin) &&
  Array.isArray(value.phases) &&
  value.phases.every(isRecord);

const isSnapshot = (value: unknown): value is HistorySnapshot =>
  isRecord(value) &&
  typeof value.id === 'string' &&
  Number.isFinite(value.ts) &&
  Number.isFinite(value.C) &&
  isRecord(value.band) &&
  Array.isArray(value.rows) &&
  value.rows.length > 0 &&
  value.rows.every(isRow);

/** As they are stored, oldest first. What was damaged in storage or in a file is left out. */
export const storedSnapshots = (line: Pick<Line, 'history'> | null | undefined): HistorySnapshot[] =>
  (line?.history ?? []).filter(isSnapshot);

/** Whether a snapshot was taken while up was down: its line has been turned since. */
function isReversed({ rows }: HistorySnapshot, { intersections }: Pick<Line, 'intersections'>): boolean {
  const [first, last] = [rows[0].name, rows[rows.length - 1].name];
  return first !== last && first === intersections.at(-1)?.name && last === intersections[0].name;
}

function reversed(snapshot: HistorySnapshot): HistorySnapshot {
  const rows = snapshot.rows.toReversed();
  const from = rows[0].offset;
  return {
    ...snapshot,
    rows: rows.map((row, i) => ({
      ...row,
      i,
      offsetShown: snapshot.coord ? Math.round(modC(row.offset - from, row.C)) % row.C : row.offsetShown,
      upWin: row.downWin,
      downWin: row.upWin,
    })),
  };
}

/** For the line as it runs now. */
export const snapshotsOf = (
  line: Pick<Line, 'history' | 'intersections' | 'upDir' | 'downDir'>,
): HistorySnapshot[] =>
  storedSnapshots(line).map((stored) => {
    const snapshot = isReversed(stored, line) ? reversed(stored) : stored;
    const rows = snapshot.rows.map((row) => (isCrossed(row, row.phases, line) ? uncrossed(row) : row));
    return { ...snapshot, rows };
  });

/**
 * Whether the rows of a snapshot are the line's junctions as they follow each other now. Only their names are known, and some
 * may have been renamed since.
 */
export function isOfLine({ rows }: HistorySnapshot, { intersections }: Pick<Line, 'intersections'>): boolean {
  const names = intersections.map(junctionName);
  return (
    rows.length === names.length && rows.every(({ name }, i) => name === names[i] || !names.includes(name))
  );
}

const windowOf = ({ start, len, segs }: GreenWindow): SnapshotWindow => ({
  start,
  len,
  segs: structuredClone(segs),
});
const phaseOf = (p: Phase): SnapshotPhase => ({
  k: p.k,
  ...loneApproach(p),
  time: num(p.time, 25),
  coord: !!p.coord,
});

/** Without a plan every junction counts by itself. */
function rowsOf(line: Line, plan: Solution | null): SnapshotRow[] {
  return line.intersections.map((it, i) => {
    const row = plan?.rows[i];
    const phases = row?.cand.phases ?? itEffPhases(it);
    return {
      i,
      name: junctionName(it, i),
      C: Math.round(plan?.C ?? itCycle(it)),
      offset: row?.offset ?? 0,
      offsetShown: row?.offsetShown ?? 0,
      upWin: windowOf(row?.upWin ?? greenWindowOfPhases(phases, line, 'up')),
      downWin: windowOf(row?.downWin ?? greenWindowOfPhases(phases, line, 'down')),
      phases: phases.map(phaseOf),
    };
  });
}

function kpiOf(up: Trip | null, dn: Trip | null): SnapshotKpi {
  const [u, d] = [up && figuresOf(up), dn && figuresOf(dn)];
  const whole = (value: number | undefined) => (value === undefined ? null : Math.round(value));
  return {
    upEnd: whole(u?.time),
    dnEnd: whole(d?.time),
    upWait: whole(u?.wait),
    dnWait: whole(d?.wait),
    upStop: u?.stops ?? null,
    dnStop: d?.stops ?? null,
  };
}

const two = (n: number): string => String(n).padStart(2, '0');
function minuteText(ms: number): string {
  const d = new Date(ms);
  return `${d.getFullYear()}-${two(d.getMonth() + 1)}-${two(d.getDate())} ${two(d.getHours())}:${two(d.getMinutes())}`;
}

/** None of a line without junctions. */
export function takeSnapshot(
  line: Line,
  plan: Solution | null,
  { tag, note, city, now }: { tag: SnapshotTag; note: string; city: string; now: number },
): HistorySnapshot | null {
  if (!line.intersections.length) return null;
  const rows = rowsOf(line, plan);
  const snapshot: HistorySnapshot = {
    id: `h${now.toString(36)}${Math.random().toString(36).slice(2, 6)}`,
    ts: now,
    at: minuteText(now),
    tag,
    note,
    C: Math.round(plan?.C ?? (num(line.commonCycle) || Math.max(...rows.map((row) => row.C)))),
    coord: !!plan,
    n: rows.length,
    rows,
    band: { up: 0, dn: 0 },
    kpi: null,
    lineName: line.name || '',
    city,
  };
  const { up, dn } = qvBaSim(line, plan ?? planOfSnapshot(snapshot));
  snapshot.kpi = kpiOf(up, dn);
  if (plan) {
    const widths = qvBaBandW(plan);
    snapshot.band = { up: widths.up, dn: widths.down };
  }
  return snapshot;
}

/** The note of a plan that ran before the first change of its line. */
export const FORMER = '修改前的方案';

/** The same cycle, offsets and phases; names and coordination marks don't count. */
function contentOf({ C, rows }: HistorySnapshot): string {
  return JSON.stringify([
    C,
    rows.map((row) => [row.C, row.offset.toFixed(1), row.phases.map(({ k, time }) => [k, time])]),
  ]);
}

export const MAX_SNAPSHOTS = 40;
/** Within it one change follows another, as from the arrows of a field. */
export const BURST_MS = 1200;

/** Above the limit, the oldest that nobody has saved by hand goes first. */
function trimmed(history: readonly HistorySnapshot[]): HistorySnapshot[] {
  const kept = [...history];
  while (kept.length > MAX_SNAPSHOTS) {
    const oldest = kept.findIndex(({ tag }) => tag !== 'manual');
    kept.splice(Math.max(0, oldest), 1);
  }
  return kept;
}

/**
 * The history with a snapshot more. An unchanged plan takes what else is known of it now, as the names of its junctions; the new
 * time only where it is optimised or saved again.
 */
export function withSnapshot(
  history: readonly HistorySnapshot[],
  snapshot: HistorySnapshot,
  force = false,
): HistorySnapshot[] {
  const newest = history[history.length - 1];
  if (force || !newest) return trimmed([...history, snapshot]);
  const earlier = history.slice(0, -1);
  if (contentOf(newest) === contentOf(snapshot)) {
    const isEdit = snapshot.tag !== 'opt';
    const { ts, at } = isEdit ? newest : snapshot;
    // 配置向导 saves what its line already runs on trial: that is the saved plan then.
    const { tag, note } = newest.note === FORMER && !isEdit ? snapshot : newest;
    const { id } = newest;
    return [...earlier, { ...snapshot, id, ts, at, tag, note }];
  }
  // A newest one from the future was made by a clock that was wrong, and is no part of this burst.
  const since = snapshot.ts - newest.ts;
  const goesOn =
    newest.tag !== 'manual' &&
    newest.tag === snapshot.tag &&
    newest.note === snapshot.note &&
    since >= 0 &&
    since < BURST_MS;
  return trimmed([...(goesOn ? earlier : history), snapshot]);
}

/** The history with a plan that ran before its newest one, unless it is there already. */
export function withFormer(
  history: readonly HistorySnapshot[],
  snapshot: HistorySnapshot,
): HistorySnapshot[] {
  if (history.some((known) => contentOf(known) === contentOf(snapshot))) return [...history];
  const newest = history.slice(-1);
  const ts = Math.min(snapshot.ts, ...newest.map((known) => known.ts - 1));
  return trimmed([...history.slice(0, -1), { ...snapshot, ts }, ...newest]);
}

/** `from` is where the time of its diagram begins: else with the first junction's cycle. */
export function planOfSnapshot(snapshot: HistorySnapshot, from?: number): SnapshotPlan {
  const { C, rows, coord } = snapshot;
  const cycle = num(C, 120);
  const window = (win: SnapshotWindow, own: number): GreenWindow => ({ ...structuredClone(win), C: own });
  return {
    ok: true,
    base: !coord,
    C: cycle,
    rows: rows.map((row): ComparedRow & { i: number } => {
      const own = row.C || cycle;
      return {
        i: row.i,
        it: { name: row.name },
        C: own,
        offset: row.offset,
        // Drawn like the line's present plan.
        ...(coord ? { offsetRel: modC(row.offset - (from ?? rows[0].offset), cycle) } : {}),
        offsetShown: row.offsetShown ?? row.offset,
        upWin: window(row.upWin, own),
        downWin: window(row.downWin, own),
      };
    }),
    bandUp: null,
    bandDown: null,
    phasesOf: (i) => rows[i]?.phases ?? null,
  };
}

/** With the green bands that the plan has on the line as it is now; snapshots keep only their widths. */
export function bandedPlan(
  line: Line,
  snapshot: HistorySnapshot,
  minBandWidth: number,
  from?: number,
): SnapshotPlan {
  const plan = planOfSnapshot(snapshot, from);
  if (!snapshot.coord) return plan;
  const offsets = plan.rows.map((row) => row.offsetRel ?? row.offset);
  const rows = plan.rows as Parameters<typeof bandForDir>[4];
  plan.bandUp = bandForDir(line, plan.C, offsets, 'up', rows, minBandWidth);
  plan.bandDown = bandForDir(line, plan.C, offsets, 'down', rows, minBandWidth);
  return plan;
}
