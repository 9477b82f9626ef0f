/** One junction of the workspace in figures, for the model and for answers without one. */
import { judgedDesign, trafficOf } from '../archive/entries/entry-figures.ts';
import { archTypeLabel } from '../archive/entries/regions.ts';
import { archPeriodArmList, hasLanes } from '../archive/periods/approaches.ts';
import { compassOf, SPOT_DIR_LABEL, spotArmLabel } from '../core/junction/design.ts';
import { type OpResult, qv } from '../core/kit/registry.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import type { Line } from '../core/model/line.ts';
import { num } from '../core/model/numbers.ts';
import { phaseLabel } from '../core/phases/phase-names.ts';
import { state } from '../core/work/state.ts';
import { type Named, namedIn } from './named.ts';
import { TEMPLATE } from './template.ts';

export interface IntersectionBrief {
  label: string;
  /** What the model is told. */
  block: string;
  /** s; 0 for none. */
  C: number;
  phN: number;
  /** Of the critical movement; none where there is no timing. */
  vc: number | null;
  /** s/pcu. */
  delay: number | null;
  los: string;
}

interface Timing {
  plan: string;
  C: number;
  phases: readonly { name: string; time: number }[];
}

/** What runs now. */
function timingOf(entry: ArchiveEntry): Timing {
  const { name: plan, C, phases } = qv.qvRunsNow(entry);
  return {
    plan,
    C,
    phases: phases.list.map(({ name, k, time }) => ({ name: name || phaseLabel(k), time })),
  };
}

const isTimed = (entry: ArchiveEntry): boolean => {
  const { C, phases } = timingOf(entry);
  return C > 0 && phases.length > 0;
};

const isPlaced = (at: { lat?: number | null; lng?: number | null } | undefined): boolean =>
  !!(at?.lat || at?.lng);
const hasData = (entry: ArchiveEntry): boolean =>
  isPlaced(entry.plan) || isPlaced(entry) || hasLanes(entry.plan) || timingOf(entry).phases.length > 0;

/**
 * The traffic that a junction has now; where nothing is known of that, what judges it in 单点评价. Approaches that the shape
 * doesn't have keep their lanes, but bring no traffic.
 */
function flows(entry: ArchiveEntry, now: OpResult<'qvFaresNow'>): string {
  const plan = now?.design ?? (trafficOf(entry) && judgedDesign(entry));
  const period = now ? now.traffic : trafficOf(entry)?.period?.name;
  let total = 0;
  let count = 0;
  const arms = archPeriodArmList(plan);
  const labels = arms.map(({ ref }) => spotArmLabel(plan!, ref));
  const approaches = arms.map(({ ref, arm }, i) => {
    if (!arm.lanes?.length) return '';
    const flow = arm.lanes.reduce((sum, { q }) => sum + num(q, 0), 0);
    total += flow;
    count += arm.lanes.length;
    // A custom junction may have two approaches of one road.
    const isAlone = labels.filter((label) => label === labels[i]).length === 1;
    const side = isAlone ? '' : SPOT_DIR_LABEL[compassOf(plan!, ref)];
    const name = [...new Set([side, labels[i], arm.name])].join('');
    return `${name} ${flow} pcu/h（${arm.lanes.length} 车道）；`;
  });
  return `${period ? `（${period}时段）` : ''}：${approaches.join('') || '未录入'}总需求 ${total} pcu/h，${count} 条车道`;
}

export function briefOfEntry(entry: ArchiveEntry): IntersectionBrief {
  const { plan, C, phases } = timingOf(entry);
  const now = qv.qvFaresNow(entry);
  const phN = phases.length;
  const { maxX: vc = null, delay = null, los = '' } = now?.hcm ?? {};
  const list = phases.map(({ name, time }) => `${name} ${time}s`).join('、');
  const block = [
    `路口：${entry.name || '未命名'}；形状：${archTypeLabel(entry.plan?.type ?? 'cross')}`,
    `现状运行：${plan || '路口自身配时'}；周期：${C ? `${C} s` : '未配置'}；相位数：${phN}${list && `（${list}）`}`,
    `各进口流量${flows(entry, now)}`,
    `服务水平：${los || '未评价'}${vc === null ? '' : `；最大饱和度 v/c≈${vc.toFixed(2)}`}${delay === null ? '' : `；控制延误≈${delay.toFixed(1)} s/pcu`}`,
  ].join('\n');
  return { label: entry.name || '当前路口', block, C, phN, vc, delay, los };
}

function briefOfLine(line: Line, j: number): IntersectionBrief {
  const [first] = line.intersections;
  const block = [
    `干线：${line.name || `线路${j + 1}`}`,
    `首路口：${first.name || '未命名'}`,
    `路口数：${line.intersections.length}；设计速度：${line.upSpeed || '?'} km/h`,
  ].join('\n');
  const label = first.name || line.name || '首路口';
  return { label, block, C: 0, phN: 0, vc: null, delay: null, los: '' };
}

/** A template in which nobody has entered a lane: its timing is the program's own, and there is nothing to judge. */
const isBlank = ({ id, plan }: ArchiveEntry): boolean => id.startsWith(TEMPLATE) && !hasLanes(plan);

/** Those that the user may see, the city in view before all others. */
function judgeable(): ArchiveEntry[] {
  const all = new Set([...qv.qvCityLedger(), ...qv.qvVisibleLedger()]);
  return [...all].filter((entry) => !isBlank(entry));
}

/** The first junction that has a timing, else the first of which anything is known. */
export function aiCollectIntersectionData(): IntersectionBrief | null {
  const entries = judgeable();
  const entry = entries.find(isTimed) ?? entries.find(hasData);
  if (entry) return briefOfEntry(entry);
  const j = state.lines.findIndex((line) => line.intersections.length > 0);
  return j < 0 ? null : briefOfLine(state.lines[j], j);
}

/** The junctions and arterials that a question names. */
export const namedNow = (question: string): Named[] =>
  namedIn(question, judgeable(), [...new Set([...qv.qvCityLines(), ...state.lines])]);
