/**
 * The waves that a line has by plans which it has issued and goes on with. Its solution is that of one plan alone; the others
 * are known by what its junctions have got, whatever has become of their records.
 */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { isIssuedBy } from '../../archive/schemes/running.ts';
import { bandsAsGiven } from '../../core/engine/index.ts';
import { heedRecords } from '../../core/kit/views.ts';
import type { LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import { type Band, DIRECTIONS, type Direction, type Line } from '../../core/model/line.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { endsBand } from './ended-bands.ts';
import type { Place } from './line-timing.ts';
import type { Running } from './running.ts';
import { lampsOf } from './wave.ts';

type Bands = Record<Direction, Band>;

/** The bands of each plan, by when it was issued. */
let known = new WeakMap<Line, Map<number | undefined, Bands>>();

/** What the junctions of a line have got with one of its schemes; nothing where one lacks that plan. */
function recordsOf(line: Line, { issuedAt }: TimingScheme): (LineSyncRecord | undefined)[] {
  const isIts = isIssuedBy(line);
  return line.intersections.map((it) => {
    const its = entriesOf(it)[0]?.schemes?.find((s) => isIts(s) && s.issuedAt === issuedAt);
    return its?.linePhases;
  });
}

function bandsOf(line: Line, scheme: TimingScheme, C: number): Bands {
  const its = known.get(line) ?? new Map<number | undefined, Bands>();
  known.set(line, its);
  let bands = its.get(scheme.issuedAt);
  if (!bands) {
    const given = recordsOf(line, scheme).map((record) => record ?? { phases: [], offset: 0 });
    bands = bandsAsGiven(line, C, given, {});
    its.set(scheme.issuedAt, bands);
  }
  return bands;
}

/** Whether the wave of an issued plan ends at a junction by what that runs instead. */
export function endsIssuedWave(
  place: Place,
  scheme: TimingScheme,
  { C, base = 0 }: LineSyncRecord,
  runs: Running,
): boolean {
  const { line } = place;
  const solution = qvLineSolution(line);
  const isCoordinated = { up: !!solution?.wUp, down: !!solution?.wDn };
  const bands = bandsOf(line, scheme, C);
  const lamps = lampsOf(runs, place, base);
  return DIRECTIONS.some((dir) => isCoordinated[dir] && endsBand(bands[dir], C, dir, lamps));
}

export function install(): void {
  heedRecords(() => {
    known = new WeakMap();
  });
}
