/** An archive entry as a row of the workbook, and back. */

import { spotHcm } from '../../core/junction/delay.ts';
import { SPOT_DIR_LABEL, spotArmsOf, spotDefault, spotNearestDir } from '../../core/junction/design.ts';
import { leadOn, openLane } from '../../core/junction/open-turns.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { FIELD_MAX, MOST_LANES } from '../../core/model/limits.ts';
import {
  COMPASS,
  type Compass,
  type SpotArm,
  type SpotDesign,
  type SpotLane,
  type SpotShape,
} from '../../core/model/spot.ts';
import { cityOf, provinceOf } from '../../geo/regions.ts';
import { archCycleOf, CONTROL_MODES, createdAt } from '../entries/entry-facts.ts';
import { figuresOf, judgedDesign } from '../entries/entry-figures.ts';
import { ARCH_TYPE_LABEL, archProvOfCity, archTypeLabel } from '../entries/regions.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { qvMakeAllDayScheme } from '../schemes/period-schemes.ts';
import { archLaneFold, type ColumnKey, headingOf, TURNS } from './columns.ts';
import { archParseSchemes, archSchemesToStr } from './scheme-cell.ts';

/** The lanes that stand for a side in the workbook. A custom approach counts to the one nearest to it. */
function lanesFrom(plan: SpotDesign | null | undefined, side: Compass): SpotLane[] {
  return archPeriodArmList(plan)
    .filter(({ ref, arm }) => ('ang' in arm ? spotNearestDir(arm.ang) : ref) === side)
    .flatMap(({ arm }) => arm.lanes ?? []);
}

type LaneColumn = Extract<ColumnKey, `${Compass}_${string}`>;

/** Lanes and flows of all sides. */
function laneCells(plan: SpotDesign | undefined): Record<LaneColumn, number> {
  const cells = {} as Record<LaneColumn, number>;
  for (const side of COMPASS) {
    const { lanes, flows } = archLaneFold(lanesFrom(plan, side));
    for (const { key, movement } of TURNS) {
      cells[`${side}_${key}`] = Math.round(lanes[movement]);
      cells[`${side}_${key}q`] = Math.round(flows[movement]);
    }
  }
  return cells;
}

/** The cells of an entry's row. `mode` says who controls it, as entries store it. */
export function entryToRow(entry: ArchiveEntry, mode: string): Record<ColumnKey, string | number> {
  const { plan, linePhases, standalone } = entry;
  // The cycle belongs to the traffic beside it, unless an arterial gives the junction one.
  const figures = linePhases?.phases?.length && !standalone ? null : figuresOf(entry);
  return {
    name: entry.name ?? '',
    prov: provinceOf(entry),
    city: cityOf(entry),
    type: archTypeLabel(plan?.type || 'cross'),
    ctrl: mode,
    C: figures && !figures.invalid ? Math.round(figures.C) : archCycleOf(entry),
    ...laneCells(judgedDesign(entry)),
    schemes: archSchemesToStr(entry.schemes ?? []),
    pos: positionOf(entry)?.join() ?? '',
    savedAt: createdAt(entry),
  };
}

/** Reads the cell of a column; empty where the file lacks the column. */
type CellReader = (key: ColumnKey) => string;

/** Empty cells count 0. */
function wholeOf(cell: CellReader, key: ColumnKey): number {
  const text = cell(key).trim();
  const n = Number(text || 0);
  if (!Number.isFinite(n)) throw new Error(`${headingOf(key)}「${text}」不是数字`);
  if (n < 0) throw new Error(`${headingOf(key)}「${text}」不能为负数`);
  return Math.round(n);
}

function lanesOf(cell: CellReader, side: Compass): SpotLane[] {
  return TURNS.flatMap(({ key, label, lane: t }) => {
    const flow = wholeOf(cell, `${side}_${key}q`);
    const count = Math.max(wholeOf(cell, `${side}_${key}`), flow > 0 ? 1 : 0);
    // They are flows that stand in the wrong column, or dates that a spreadsheet program has made of a flow.
    if (count > MOST_LANES) throw new Error(`${SPOT_DIR_LABEL[side]}的${label}车道数（${count}）过大`);
    if (flow > FIELD_MAX.flow) throw new Error(`${SPOT_DIR_LABEL[side]}的${label}流量（${flow}）过大`);
    return Array.from({ length: count }, () => ({ t, q: Math.max(0, Math.round(flow / count)) }));
  });
}

/** The columns describe neither rings nor custom shapes. */
function shapeOf(label: string): SpotShape {
  const [shape] = Object.entries(ARCH_TYPE_LABEL).find(([, text]) => text === label) ?? [];
  return shape && shape !== 'ring' && shape !== 'custom' ? (shape as SpotShape) : 'cross';
}

/** Whether a junction has become a cross though its row says something else. */
export const isBeyondColumns = (label: string): boolean =>
  label !== '' && label !== ARCH_TYPE_LABEL[shapeOf(label)];

/** Whether a T junction is given lanes towards the road that it lacks. */
export function leadsNowhere(cell: CellReader): boolean {
  const type = shapeOf(cell('type').trim());
  return spotArmsOf(type).some((side) =>
    lanesOf(cell, side).some((lane) => !openLane(type, side, lane).share),
  );
}

function designOf(cell: CellReader): SpotDesign {
  const type = shapeOf(cell('type').trim());
  const arm = (side: Compass): SpotArm => {
    return { name: '', crossLen: 20, lanes: leadOn(type, side, lanesOf(cell, side)) };
  };
  const design = spotDefault();
  return {
    ...design,
    type,
    ctrlMode: cell('ctrl').trim() === '干线绿波' ? 'arterial' : 'standalone',
    arms: { ...design.arms, ...Object.fromEntries(spotArmsOf(type).map((side) => [side, arm(side)])) },
  };
}

export function rowToEntry(cell: CellReader, id: string, now = new Date()): ArchiveEntry {
  const city = cell('city').trim();
  const ctrlMode = cell('ctrl').trim();
  const plan = designOf(cell);
  let res = spotSolveOf({ ...plan });
  // A junction whose flows are beyond every formula begins with proposed greens.
  if (res.noCalc) res = solveAsSet(Object.assign(plan, { __greensProposed: true }));
  const { los, delay } = spotHcm(res);
  const entry: ArchiveEntry = {
    id,
    name: cell('name').trim(),
    prov: cell('prov').trim() || archProvOfCity(city),
    city,
    sub: city,
    lat: null,
    lng: null,
    savedAt: localDateTime(now),
    C: Math.round(res.Cact || res.C0),
    los: res.phases.length ? los : '',
    delay: delay ?? 0,
    plan,
    tplSeeded: true,
    periods: [],
  };
  if ((CONTROL_MODES as readonly string[]).includes(ctrlMode)) entry.ctrlMode = ctrlMode;
  entry.schemes = archParseSchemes(cell('schemes'), now.getTime()) ?? undefined;
  if (entry.schemes) return entry;
  const template = qvMakeAllDayScheme(entry, null, now);
  entry.schemes = [template];
  plan.phases = structuredClone(template.phases);
  entry.C = template.C || entry.C;
  return entry;
}
