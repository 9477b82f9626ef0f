/** The standard order of a junction's phases on a line. */
import { editTable } from '../../core/engine/scaling.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { phaseServe } from '../../core/model/phase-serve.ts';
import { lineAxis, phaseType } from '../../core/model/phase-types.ts';

type OrderKey = [group: number, subgroup: number, position: number];

const SUBGROUP = { up: 0, both: 1, down: 2, none: 0 } as const;

/** Phases of the line first (up, both, down), then the left turns of its road, then the rest. */
export function phaseOrderKey({ phases }: Pick<Intersection, 'phases'>, index: number, line: Line): OrderKey {
  const phase = phases[index];
  if (!phase) return [2, 0, index];
  const { kind } = phaseServe(phase.k, line);
  if (kind !== 'none') return [0, SUBGROUP[kind], index];
  const type = phaseType(phase.k);
  return type.left && type.axis === lineAxis(line) ? [1, 0, index] : [2, 0, index];
}

/** Tells whether anything moved. */
export function orderPhases(it: Pick<Intersection, 'phases' | 'typed'>, line: Line): boolean {
  const order = it.phases
    .map((_, i) => phaseOrderKey(it, i, line))
    .sort((a, b) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2]);
  if (order.every(([, , position], i) => position === i)) return false;
  editTable(it, () => {
    it.phases = order.map(([, , position]) => it.phases[position]);
  });
  return true;
}
