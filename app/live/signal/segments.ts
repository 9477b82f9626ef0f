import type { LampSegment } from '../../core/model/live.ts';

export const SEGMENT_WORD: Readonly<Record<LampSegment, string>> = {
  green: '绿灯',
  yellow: '黄灯',
  red: '全红',
};

/** Lamps on maps; grey where there is no timing. */
export const QV_SEGCOL = { green: '#2ecc71', yellow: '#f1c40f', red: '#e74c3c', gray: '#8a919c' } as const;
