/** One junction of the workspace in figures, for the model and for answers without one. */
import { archPhaseSet, cycleOf } from '../archive/entries/entry-facts.ts';
import { archTypeLabel } from '../archive/entries/regions.ts';
import { hasLanes } from '../archive/periods/approaches.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import type { Line } from '../core/model/line.ts';
import { num } from '../core/model/numbers.ts';
import { state } from '../core/work/state.ts';
import { figuresOf } from '../evaluation/spot/entry-figures.ts';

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

const isPlaced = (at: { lat?: number | null; lng?: number | null } | undefined): boolean =>
  !!(at?.lat || at?.lng);

const hasData = (entry: ArchiveEntry): boolean =>
  isPlaced(entry.plan) || isPlaced(entry) || hasLanes(entry.plan) || archPhaseSet(entry).list.length > 0;

const isTimed = (entry: ArchiveEntry): boolean => {
  const phases = archPhaseSet(entry);
  return phases.list.length > 0 && cycleOf(phases, entry) > 0;
};

function flows({ plan }: ArchiveEntry): string {
  let total = 0;
  let count = 0;
  const approaches = (['N', 'E', 'S', 'W'] as const).map((side) => {
    const arm = plan?.arms?.[side];
    if (!arm?.lanes?.length) return '';
    const flow = arm.lanes.reduce((sum, { q }) => sum + num(q, 0), 0);
    total += flow;
    count += arm.lanes.length;
    return `${arm.name || side} ${flow} pcu/h（${arm.lanes.length} 车道）；`;
  });
  return `${approaches.join('') || '未录入'}总需求 ${total} pcu/h，${count} 条车道`;
}

function briefOfEntry(entry: ArchiveEntry): IntersectionBrief {
  const phases = archPhaseSet(entry);
  const C = cycleOf(phases, entry);
  const phN = phases.list.length;
  const found = phN && entry.plan ? figuresOf(entry) : null;
  const figures = found && !found.invalid ? found : null;
  const vc = figures?.satMax ?? null;
  const delay = figures?.delay ?? null;
  const los = entry.los || figures?.los || '';
  const list = phases.list.map(({ label, time }) => `${label || '相位'} ${time}s`).join('、');
  const block = [
    `路口：${entry.name || '未命名'}；形状：${archTypeLabel(entry.plan?.type ?? 'cross')}`,
    `周期：${C ? `${C} s` : '未配置'}；相位数：${phN}${list && `（${list}）`}`,
    `各进口流量：${flows(entry)}`,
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

/** The first junction that has a timing, else the first of which anything is known. */
export function aiCollectIntersectionData(): IntersectionBrief | null {
  const entry = state.spotLedger.find(isTimed) ?? state.spotLedger.find(hasData);
  if (entry) return briefOfEntry(entry);
  const j = state.lines.findIndex((line) => line.intersections.length > 0);
  return j < 0 ? null : briefOfLine(state.lines[j], j);
}
