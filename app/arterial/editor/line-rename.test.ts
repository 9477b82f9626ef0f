/*
 * Installs the naming modules in the registry, puts two lines of the same name into the shared
 * state and lets the program make the names differ. The archive entries then show which references
 * followed. The audit operation is replaced by an empty one, so the rename runs without the module
 * that keeps the audit.
 */
import { expect, test } from 'vitest';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import * as lineNames from '../../core/work/line-names.ts';
import * as lines from '../../core/work/lines.ts';
import { state } from '../../core/work/state.ts';
import * as lineRename from './line-rename.ts';

test('what names an arterial follows when the program renames that, but for junctions of the other of its name', () => {
  for (const part of [lineNames, lines, lineRename]) part.install();
  define({ qvAudit: () => undefined });
  const at = (name: string, lat: number) => ({ name, lat, lng: 121 });
  const line = (id: string, ...intersections: object[]) => ({ id, name: '干线1', intersections }) as Line;
  const entry = (name: string, lat: number) =>
    ({
      ...at(name, lat),
      id: name,
      linePhases: { line: '干线1', lineName: '干线1' },
      schemes: [{ name: '干线1 早高峰', fromLine: '干线1', source: 'arterial' }],
    }) as unknown as ArchiveEntry;
  Object.assign(state, {
    lines: [line('a', at('甲', 31), at('共同', 31.1)), line('b', at('共同', 31.1), at('乙', 31.2))],
    savedPlans: [],
    spotLedger: [entry('甲', 31), entry('共同', 31.1), entry('乙', 31.2), entry('乙', 35)],
  });
  expect(qv.qvDedupeLineNames()).toBe(1);
  const names = state.spotLedger.map(({ linePhases, schemes }) =>
    [linePhases!.line, schemes![0].fromLine].join(),
  );
  // Line b becomes 干线2, so 乙 at 31.2 follows. 共同 stands in both lines and keeps the old name; so
  // does the other 乙, at latitude 35, which has only its name in common with b's junction.
  expect(names).toEqual(['干线1,干线1', '干线1,干线1', '干线2,干线2', '干线1,干线1']);
  expect(state.spotLedger[2].schemes![0].name).toBe('干线2 早高峰');
});
