/** A line lies in one prefecture city; one that crosses into another can't be saved. */

import { define, qv } from '../../core/kit/registry.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { type CrossCity, lineCrossCity } from '../../geo/ownership.ts';

const operations = {
  qvLineCrossCity(line: Line): CrossCity {
    return lineCrossCity(line, state.city);
  },

  /** Why a line can't be saved; empty when it can. */
  qvLineCrossCityTip(line: Line): string {
    const { bad, home, items } = qv.qvLineCrossCity(line);
    if (!bad) return '';
    const elsewhere = items.map(({ name, city }) => `${name}（${city}）`).join('、');
    return `一条干线只能位于同一个地级市：当前为「${home || '未设置'}」，但 ${elsewhere} 不在本市。请改用本市路口后重试。`;
  },
};
type LineCityOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineCityOperations {}
}

export function install(): void {
  define(operations);
}
