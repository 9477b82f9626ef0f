/** The columns of the archive's workbook, and how lanes are counted in them. */

import { SPOT_DIR_LABEL } from '../../core/junction/design.ts';
import { num } from '../../core/model/numbers.ts';
import { COMPASS, type LaneType, type SpotLane } from '../../core/model/spot.ts';
import { type ArmMoves, MOVEMENTS, type Movement } from '../periods/flows.ts';

/** In the workbook, right turns from a lane count with it, whether or not left turns give way. */
export const TURNS: readonly { movement: Movement; key: 'l' | 's' | 'r'; label: string; lane: LaneType }[] = [
  { movement: 'L', key: 'l', label: '左转', lane: 'left' },
  { movement: 'T', key: 's', label: '直行', lane: 'straight' },
  { movement: 'R', key: 'r', label: '右转', lane: 'right' },
];

/** Key and heading of each column, in their order. Imports go by the headings. */
export const ARCH_EXCEL_COLS = [
  { key: 'name', label: '路口名' },
  { key: 'prov', label: '省份' },
  { key: 'city', label: '城市' },
  { key: 'type', label: '路口类型' },
  { key: 'ctrl', label: '控制方式' },
  { key: 'C', label: '周期(s)' },
  ...COMPASS.flatMap((side) =>
    TURNS.flatMap(({ key, label }) => [
      { key: `${side}_${key}` as const, label: `${SPOT_DIR_LABEL[side]}_${label}车道数` },
      { key: `${side}_${key}q` as const, label: `${SPOT_DIR_LABEL[side]}_${label}流量` },
    ]),
  ),
  { key: 'schemes', label: '时间计划' },
  { key: 'pos', label: '位置(纬度,经度)' },
  { key: 'savedAt', label: '建档时间' },
] as const;
export type ColumnKey = (typeof ARCH_EXCEL_COLS)[number]['key'];

export const headingOf = (key: ColumnKey): string =>
  ARCH_EXCEL_COLS.find((column) => column.key === key)?.label ?? key;

/** Cells in the order of their columns. */
export const inOrder = (cells: Readonly<Record<ColumnKey, string | number>>): (string | number)[] =>
  ARCH_EXCEL_COLS.map(({ key }) => cells[key]);

const SHARED: Partial<Record<LaneType, string>> = {
  left: 'L',
  leftU: 'L',
  usturn: 'L',
  right: 'R',
  sl: 'LT',
  variable: 'LT',
  sr: 'TR',
  lr: 'LR',
};

/** How much of a lane counts towards a movement. */
export function archLaneFrac(type: LaneType | undefined, movement: Movement): number {
  const served = (type && SHARED[type]) ?? 'T';
  return served.includes(movement) ? 1 / served.length : 0;
}

/** Lanes and flows of an approach by movement, not yet rounded. */
export function archLaneFold(lanes: readonly SpotLane[]): { lanes: ArmMoves; flows: ArmMoves } {
  const fold = { lanes: { L: 0, T: 0, R: 0 }, flows: { L: 0, T: 0, R: 0 } };
  for (const lane of lanes)
    for (const movement of MOVEMENTS) {
      const share = archLaneFrac(lane.t, movement);
      fold.lanes[movement] += share;
      fold.flows[movement] += share * num(lane.q);
    }
  return fold;
}
