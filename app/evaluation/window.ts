/** The part of the day that evaluations look at: the hours in which the line's plan runs. */

import { awFmtMin, awMinOf } from '../archive/periods/times.ts';
import { qvDateModeDesc } from '../core/model/date-modes.ts';
import type { LineSchedule } from '../core/model/line.ts';

export interface EvalWindow {
  hasSched: boolean;
  start: string;
  end: string;
  /** The points of every chart, in hours from midnight; after midnight they go on beyond 24. */
  xs: number[];
  labels: string[];
  /** The days, in words. */
  desc: string;
  /** Days and hours, as views show them. */
  label: string;
}

const DAY = 1440;

/** A window may go on after midnight. */
const timeText = (minutes: number): string => awFmtMin(Math.round(minutes) % DAY);

/** Minutes between two points, by the length of the window. */
const STEPS: readonly (readonly [upTo: number, step: number])[] = [
  [90, 5],
  [210, 10],
  [450, 15],
  [720, 30],
  [DAY, 60],
];

export function evalWindow(schedule: LineSchedule | null | undefined): EvalWindow {
  const [from, to] = [awMinOf(schedule?.start), awMinOf(schedule?.end)];
  const timed = from !== null && to !== null && from !== to;
  const hasSched = timed || !!schedule?.allDay;
  const first = timed ? from : 0;
  const span = (timed && (to - from + DAY) % DAY) || DAY;
  const base = STEPS.find(([upTo]) => span <= upTo)![1];
  const count = Math.max(2, Math.floor(span / base + 0.5));
  const minutes = Array.from({ length: count + 1 }, (_, i) => first + (i * span) / count);
  const desc = qvDateModeDesc(schedule ?? {});
  const [start, end] = timed ? [awFmtMin(from), awFmtMin(to)] : ['00:00', '24:00'];
  return {
    hasSched,
    start,
    end,
    xs: minutes.map((m) => m / 60),
    labels: minutes.map(timeText),
    desc,
    label: `生效日期：${desc}${hasSched ? ` · 评价时段 ${start}–${end}` : ''}`,
  };
}
