/** Says with an act's message which other arterials lose their green wave by it, at crossings that run with this one. */
import { qv } from '../../core/kit/registry.ts';
import { heed, prepares } from '../../core/kit/views.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { placesAt } from './line-timing.ts';

/** The crossings at which the waves of others end, as they were when the line was last looked at. */
let known: { line: Line; ends: ReadonlyMap<Line, readonly string[]> } | null = null;
let hasArrived = false;

function endsAround(line: Line): Map<Line, readonly string[]> {
  const crossing = new Set<Line>();
  for (const it of line.intersections) for (const place of placesAt(it)) crossing.add(place.line);
  crossing.delete(line);
  const isRunBy = (other: Line, i: number) =>
    qv.qvGoverningPlace(other.intersections[i], other).line === line;
  return new Map(
    [...crossing].map((other) => [
      other,
      qv.qvWaveNow(other).ends.flatMap(({ i, name }) => (isRunBy(other, i) ? name : [])),
    ]),
  );
}

function tell(): void {
  const line = qv.qvCurLine();
  if (!state.lines.includes(line)) return;
  const before = known?.line === line && !hasArrived ? known.ends : null;
  const ends = endsAround(line);
  known = { line, ends };
  hasArrived = false;
  if (!before) return;
  const lost = [...ends].flatMap(([other, names]) => {
    const fresh = names.filter((name) => !before.get(other)?.includes(name));
    return fresh.length ? `「${other.name}」（${fresh.join('、')}）` : [];
  });
  if (lost.length) qv.toastAlso(`绿波因此中断：${lost.join('、')}`);
}

export function install(): void {
  heed((_, arrived) => {
    if (arrived) hasArrived = true;
  });
  prepares(['line'], tell);
}
