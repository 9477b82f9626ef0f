/** What each lane and each approach of an evaluated junction shows of the figure that the user looks at. */

import {
  type HcmApproach,
  type HcmMovement,
  type HcmResult,
  hcmLos,
  hcmLosColor,
} from '../../core/junction/delay.ts';
import { armRefs, spotArmLabel, spotArmRef, spotLaneName } from '../../core/junction/design.ts';
import { spotLaneShare } from '../../core/junction/movements.ts';
import { num, sum } from '../../core/model/numbers.ts';
import type { ArmRef, SpotArm, SpotDesign, SpotLane } from '../../core/model/spot.ts';
import type { SpotLaneMark } from '../../spot/drawing/approach.ts';

export type MetricKey = 'delay' | 'los' | 'flow' | 'stops' | 'queue';
interface EvalMetric {
  k: MetricKey;
  n: string;
  u: string;
}

export const QV_EVAL_METRICS: readonly EvalMetric[] = [
  { k: 'delay', n: '延误', u: 's/pcu' },
  { k: 'los', n: '服务水平', u: '级' },
  { k: 'flow', n: '流量', u: 'pcu/h' },
  { k: 'stops', n: '停车次数', u: '次/pcu' },
  { k: 'queue', n: '最大排队长度', u: 'm' },
];
/**
 * A key that no entry bears yields the first entry, delay, so callers get a definition for
 * whatever string they pass. Moving another metric to the front changes that fallback.
 */
export const evalMetricDef = (key: string): EvalMetric =>
  QV_EVAL_METRICS.find(({ k }) => k === key) ?? QV_EVAL_METRICS[0];

const NONE = '#b0b6bf';
const FLOW = '#2f6fe4';
const GOOD = '#27ae60';
const FAIR = '#e6a23c';
const POOR = '#e74c3c';

/**
 * The value is a number for every key but 'los', where it is the grade letter itself. Bounds
 * differ by metric: exactly 1 stop is already FAIR and exactly 2 POOR, whereas a queue of exactly
 * 50 m is still GOOD and one of 100 m still FAIR.
 */
export function evalMetricColor(key: string, value: number | string): string {
  switch (key) {
    case 'delay':
      // Whatever standard grades the junction.
      return hcmLosColor(hcmLos(num(value)));
    case 'los':
      return hcmLosColor(String(value));
    case 'flow':
      return FLOW;
    case 'stops':
      return num(value) < 1 ? GOOD : num(value) < 2 ? FAIR : POOR;
    case 'queue':
      return num(value) <= 50 ? GOOD : num(value) <= 100 ? FAIR : POOR;
    default:
      return '#909399';
  }
}

interface MetricLegend {
  caption: string;
  /**
   * Empty where the colour carries no grading, as for flow.
   */
  chips: [text: string, colour: string][];
  more?: string;
}

/**
 * Built once when the module loads; the delay and los legends share this one array, so a change to
 * it would show in both.
 */
const GRADES = [...'ABCDEF'].map((los): [string, string] => [los, hcmLosColor(los)]);
/**
 * The chips for stops and queue repeat the bounds of evalMetricColor by hand, down to which side
 * includes the limit. Change both together, or the legend will contradict the colours.
 */
export const LEGENDS: Readonly<Record<MetricKey, MetricLegend>> = {
  delay: {
    caption: '颜色＝服务水平（CJJ/T 141 延误分级）',
    chips: GRADES,
    more: 'A≤10s · B≤20s · C≤35s · D≤55s · E≤80s · F>80s',
  },
  los: { caption: '颜色＝服务水平（按上方所选评价标准判定）', chips: GRADES },
  flow: {
    caption: '数值＝该车道到达流量（pcu/h）· 蓝色；单车道饱和流率约 1400–1650 pcu/h',
    chips: [],
  },
  stops: {
    caption: '颜色＝每车平均停车次数',
    chips: [
      ['<1 次', GOOD],
      ['1–2 次', FAIR],
      ['≥2 次', POOR],
    ],
  },
  queue: {
    caption: '颜色＝红灯末最大排队长度',
    chips: [
      ['≤50 m', GOOD],
      ['50–100 m', FAIR],
      ['>100 m', POOR],
    ],
  },
};

export interface ArmMetricChip {
  label: string;
  /** Of the road. */
  name: string;
  /**
   * Already formatted for display; '—' where the approach has no result.
   */
  v: string;
  u: string;
  col: string;
  los: string;
}

/**
 * Handed in by the caller, so the functions below grade by whichever standard is in force without
 * knowing it.
 */
type LosOf = (delay: number, saturation: number) => string;

/** A figure as text and colour, with what a hover text says of it. */
function figure(
  key: MetricKey,
  { d, st, q }: Pick<HcmMovement, 'd' | 'st' | 'q'>,
  los: string,
): { txt: string; col: string; tip: string; badge?: boolean } {
  // Flow has no case here: it would land in the default and show the delay. Both callers therefore
  // deal with flow before they call. The default's hover text grades with hcmLos, whatever
  // standard gave the grade passed in.
  switch (key) {
    case 'los':
      return {
        txt: los,
        col: hcmLosColor(los),
        badge: true,
        tip: `延误 ${d.toFixed(1)} s/pcu · 服务水平 ${los} 级`,
      };
    case 'stops':
      return { txt: st.toFixed(2), col: evalMetricColor(key, st), tip: `停车 ${st.toFixed(2)} 次/pcu` };
    case 'queue':
      return {
        txt: String(Math.round(q)),
        col: evalMetricColor(key, q),
        tip: `最大排队 ${Math.round(q)} m`,
      };
    default:
      return {
        txt: d.toFixed(1),
        col: evalMetricColor('delay', d),
        tip: `控制延误 ${d.toFixed(1)} s/pcu · ${hcmLos(d)} 级`,
      };
  }
}

const MOVEMENTS = [
  ['L', '左转'],
  ['T', '直行'],
  ['R', '右转'],
] as const;

/**
 * Flow comes from the lane's own input and so shows even without a calculated row. Every other
 * metric is put together from the approach's movements, each weighted by the share that the lane
 * has in it.
 */
function laneMark(
  lane: SpotLane,
  label: string,
  row: HcmApproach | undefined,
  key: MetricKey,
  losOf: LosOf,
): SpotLaneMark {
  // A lane without a type is named as a straight one.
  const lead = `${label} · ${spotLaneName(lane.t || 'straight')}`;
  if (key === 'flow') {
    const flow = num(lane.q);
    return flow > 0
      ? { txt: String(Math.round(flow)), col: FLOW, tip: `${lead}：${Math.round(flow)} pcu/h` }
      : { txt: '—', col: NONE, tip: `${lead}：无流量` };
  }
  // The Chinese names are the join key to the rows: they must equal the entries' mv exactly, or
  // the movement drops out unnoticed. So does one with no share in this lane.
  const parts = MOVEMENTS.flatMap(([movement, mv]) => {
    const share = spotLaneShare(lane, movement);
    const moved = row?.rows.find((entry) => entry.mv === mv);
    return share > 0 && moved ? [{ share, moved }] : [];
  });
  if (!parts.length) return { txt: '—', col: NONE, tip: `${lead}：该流向未参与计算` };
  // Dividing by the shares actually found, not by 1, keeps the mean right when a movement dropped
  // out. Half a share at 20 s and a quarter at 50 s give (10 + 12.5) / 0.75 = 30 s. The total is
  // above zero, since only positive shares got in.
  const total = sum(parts, 'share');
  const mean = (name: 'd' | 'st' | 'x') =>
    parts.reduce((sum, { share, moved }) => sum + share * moved[name], 0) / total;
  const [d, st, x] = [mean('d'), mean('st'), mean('x')];
  // The queue is the longest of the movements, not their mean. The grade is taken from the
  // averaged delay and saturation, not averaged from the movements' grades.
  const shown = figure(key, { d, st, q: Math.max(...parts.map(({ moved }) => moved.q)) }, losOf(d, x));
  return { ...shown, tip: `${lead}（${parts.map(({ moved }) => moved.mv).join('+')}）：${shown.tip}` };
}

function armChip(
  arm: SpotArm,
  label: string,
  row: HcmApproach | undefined,
  key: MetricKey,
  losOf: LosOf,
): ArmMetricChip {
  const base = { label, name: arm.name ?? '', u: evalMetricDef(key).u };
  if (!row) return { ...base, v: '—', col: NONE, los: '?' };
  // Worked out ahead of the flow branch because a chip carries its grade whichever metric it
  // displays.
  const los = losOf(row.d, row.x);
  if (key === 'flow') return { ...base, v: String(Math.round(row.v)), col: FLOW, los };
  const { txt, col } = figure(key, row, los);
  return { ...base, v: txt, col, los };
}

export interface MetricMaps {
  lanes: Record<ArmRef, SpotLaneMark[]>;
  chips: ArmMetricChip[];
}

/**
 * The lanes are filled as a side effect of the pass that builds the chips. An approach that
 * spotArmRef doesn't find is missing from both. Marks keep the order of arm.lanes, so the index of
 * a mark is the index of its lane.
 */
export function evalSpotMetricMaps(s: SpotDesign, hcm: HcmResult, key: MetricKey, losOf: LosOf): MetricMaps {
  const lanes: Record<ArmRef, SpotLaneMark[]> = {};
  const chips = armRefs(s).flatMap((ref) => {
    const arm = spotArmRef(s, ref);
    if (!arm) return [];
    const row = hcm.rows.find((entry) => entry.ref === ref);
    const label = spotArmLabel(s, ref);
    lanes[ref] = arm.lanes.map((lane) => laneMark(lane, label, row, key, losOf));
    return [armChip(arm, label, row, key, losOf)];
  });
  return { lanes, chips };
}
