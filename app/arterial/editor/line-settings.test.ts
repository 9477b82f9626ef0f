/*
 * Checks how a green typed for the coordinated phases is shared out, and which phases then count
 * as typed. The cases call setGreen directly on small hand-made junctions and read the phase times
 * back, from the table itself or from presentPhases. The last case checks autoCoordFlags instead,
 * on a junction whose typed phases have other keys than its table.
 */
import { expect, it } from 'vitest';
import { autoCoordFlags, presentPhases, qvScaleTimesToC } from '../../core/engine/index.ts';
import { define } from '../../core/kit/registry.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { sum } from '../../core/model/numbers.ts';
import { setGreen } from './line-settings.ts';

// setGreen reports a changed junction through this operation, so it must be defined even where no
// editor is installed.
define({ ldTouchBase: () => undefined });
const line = { upDir: '东', downDir: '西', commonCycle: 120, intersections: [] } as unknown as Line;

/** Coordinated phases are written with a star. */
it.each([
  ['one phase for both directions', 'ew_str* 30, ew_left 30, ns_str 30, ns_left 30', 42, '42 26 26 26'],
  ['a phase for each', 'e_thru* 28, w_thru* 28, ns_str 44, ns_left 20', 34, '34 34 36 16'],
  ['the second one longer', 'e_thru* 20, w_thru* 30, ns_str 70', 36, '24 36 60'],
  ['one leads, one lags', 'e_thru* 10, ew_str* 21, w_thru* 10, ns_str 79', 35, '11 24 11 74'],
  ['more than the cycle has', 'e_thru* 40, w_thru* 40, ns_str 20, ns_left 20', 90, '55 55 5 5', false],
  ['nobody to take it from', 'e_thru* 60, w_thru* 60', 34, '60 60', false],
  ['nothing coordinated', 'ns_str 60, ns_left 60', 34, '60 60', false],
  ['as it was', 'e_thru* 28, w_thru* 20, ns_str 60', 28, '28 20 60'],
])('gives a junction the green that was typed: %s', (_, before, green, after, isMet = true) => {
  // The star becomes coord and is cut from the key: 'e_thru* 28' gives e_thru, coordinated, 28 s.
  const phases = before.split(', ').map((text) => {
    const [k, time] = text.split(' ');
    return { k: k.replace('*', ''), coord: k.endsWith('*'), time: Number(time) };
  });
  expect(setGreen({ phases } as Intersection, line, green)).toBe(isMet);
  expect(phases.map(({ time }) => time).join(' ')).toBe(after);
});

it.each([
  ['that was typed takes its phases along', 120, true, 120],
  ['that was scaled since leaves the others as they were typed', 100, true, 50 + 18 + 30 + 30],
  ['that nobody has typed counts as it stands', 100, false, 100],
])('a green for all junctions changes their timing of today: a cycle %s', (_, C, isTyped, today) => {
  const keys = ['ew_str', 'ew_left', 'ns_str', 'ns_left'];
  const phases = [42, 18, 30, 30].map((time, i) => ({ k: keys[i], coord: !i, time }));
  const junction = { phases, typed: isTyped ? structuredClone(phases) : undefined } as Intersection;
  // At 100 s the table reads 35, 15, 25, 25 while the typed copy keeps 42, 18, 30, 30. Only the
  // coordinated phase is then taken over as 50, which makes 128.
  qvScaleTimesToC(phases, C);
  setGreen(junction, { ...line, commonCycle: C }, 50);
  expect(sum(presentPhases(junction), 'time')).toBe(today);
});

it('finds green in the timing of today for whichever road the line follows, also where junctions were sent other phases', () => {
  const phases = (...keys: string[]) => keys.map((k) => ({ k, coord: k.startsWith('ew'), time: 30 }));
  const junction = {
    phases: phases('ew_perm', 'ns_perm'),
    typed: phases('ew_str', 'ns_str'),
  } as Intersection;
  // The flags start on the ew phases. With 南 and 北 as directions they must move to ns_str in the
  // typed phases too, not only to ns_perm in the table.
  autoCoordFlags(junction, { upDir: '南', downDir: '北' });
  expect(presentPhases(junction).map(({ coord }) => coord)).toEqual([false, true]);
});
