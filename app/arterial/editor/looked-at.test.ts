/*
 * Checks that the mark markOf takes of a line ignores what the program writes into it while it is
 * being viewed, yet still notices a real edit. The needed operations are installed once, and a
 * solved three-junction line becomes the current one. The looks then run in turn on that same
 * object, so their additions pile up while the mark is compared with the one taken at the start.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { markOf } from '../../cloud/work/objects.ts';
import { qv } from '../../core/kit/registry.ts';
import type { Line } from '../../core/model/line.ts';
import { install as installWork } from '../../core/work/lines.ts';
import { state } from '../../core/work/state.ts';
import { install as installNaming } from '../map/naming.ts';
import { install as installSolving, solveAndCommit } from '../solve/optimise.ts';
import { orderOnce } from './directions.ts';
import { install as installSchedule } from './line-schedule.ts';

beforeAll(() => {
  for (const install of [installWork, installSchedule, installSolving, installNaming]) install();
  vi.stubGlobal('document', { getElementById: () => null });
  // Replaced after the installs, so that they cannot put the real operation back over the mock.
  vi.spyOn(qv, 'qvAutoNameIt').mockReturnValue(undefined);
});

/** As stored by somebody who has solved it, before anybody has looked at it here. */
function arterial(): Line {
  const line = {
    ...{ id: 'L1', name: '人民路', city: '上海市', upDir: '东', downDir: '西', upSpeed: 40, downSpeed: 40 },
    ...{ cycleMin: 60, cycleMax: 120, commonCycle: 80, savedAt: '', solutionAt: '2026-05-01 08:00:00' },
    intersections: [0, 420, 350].map((distance, i) => ({
      ...{
        id: `J${i}`,
        name: `路口${i + 1}`,
        nameAuto: true,
        distance,
        roadWidth: 30,
        outSpeed: 40,
        inSpeed: 40,
      },
      ...{ lat: 31.2, lng: 121.4 + i / 200 },
      phases: [
        { k: 'ew_str', coord: true, time: 45 },
        { k: 'ns_str', coord: false, time: 35 },
      ],
    })),
  } as unknown as Line;
  // Solved before the first mark is taken, so the solution belongs to the baseline.
  solveAndCommit(line);
  return line;
}

test('what the program adds to an arterial that somebody looks at is no edit of his', () => {
  const line = arterial();
  const before = markOf(line);
  state.lines = [line];
  state.currentLineId = line.id;
  const looks: [field: string, look: () => unknown][] = [
    ['"schedule"', () => qv.qvLineSchedule(line)],
    ['"__autoOrdered"', () => orderOnce(line)],
    ['"greenTime"', () => qv.calculate()],
    ['"__nameTried"', () => qv.qvAutoNamePending()],
  ];
  for (const [field, look] of looks) {
    // Proves that this look, and not an earlier one, adds the field; the order of the looks
    // therefore matters.
    expect(JSON.stringify(line)).not.toContain(field);
    look();
    expect(JSON.stringify(line)).toContain(field);
    expect([field, markOf(line)]).toEqual([field, before]);
  }
  // One second less, 44 for 45, has to show; otherwise a constant mark would pass too.
  line.intersections[1].phases[0].time = 44;
  expect(markOf(line)).not.toBe(before);
});
