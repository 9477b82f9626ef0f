/** The part of the day that evaluations look at: the hours in which the line's plan runs. */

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

/** Minutes of the day. */
function toMin(text: string | null | undefined): number | null {
  const parts = /^(\d{1,2}):(\d\d)$/.exec(text ?? '');
  if (!parts) return null;
  const [hours, minutes] = [Number(parts[1]), Number(parts[2])];
  return hours < 24 && minutes < 60 ? hours * 60 + minutes : null;
}

function fmtMin(minutes: number): string {
  const whole = Math.floor((((minutes % DAY) + DAY) % DAY) + 0.5);
  const two = (n: number) => String(n).padStart(2, '0');
  return `${two(Math.floor(whole / 60) % 24)}:${two(whole % 60)}`;
}

/** Minutes between two points, by the length of the window. */
const STEPS: readonly (readonly [upTo: number, step: number])[] = [
  [90, 5],
  [210, 10],
  [450, 15],
  [720, 30],
  [DAY, 60],
];

export function evalWindow(schedule: LineSchedule | null | undefined): EvalWindow {
  const [from, to] = [toMin(schedule?.start), toMin(schedule?.end)];
  const timed = from !== null && to !== null && from !== to;
  const hasSched = timed || !!schedule?.allDay;
  const first = timed ? from : 0;
  const span = timed ? (to - from + DAY) % DAY : DAY;
  const base = STEPS.find(([upTo]) => span <= upTo)![1];
  const count = Math.max(2, Math.floor(span / base + 0.5));
  const minutes = Array.from({ length: count + 1 }, (_, i) => first + (i * span) / count);
  const desc = qvDateModeDesc(schedule ?? {});
  const [start, end] = timed ? [fmtMin(from), fmtMin(to)] : ['00:00', '24:00'];
  return {
    hasSched,
    start,
    end,
    xs: minutes.map((m) => m / 60),
    labels: minutes.map(fmtMin),
    desc,
    label: `生效日期：${desc}${hasSched ? ` · 评价时段 ${start}–${end}` : ''}`,
  };
}
