/** How well the green wave fills the greens of each section of a line. */
import { coordinatedMode, greenWindowOfPhases, QV_BAND_GRADES } from '../../core/engine/index.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Direction, Line, Solution } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import type { WaveNow } from '../../live/timing/wave.ts';

export interface SegmentGrade {
  g: string;
  /** Ground of its badge, and its colour on maps. */
  c: string;
  line: string;
  key: (typeof QV_BAND_GRADES)[number]['key'];
}

export interface BandSegmentRow {
  from: string;
  to: string;
  /** Band widths, s. */
  upBw: number;
  dnBw: number;
  /** The shorter coordinated green of the two junctions, s. */
  upMin: number;
  dnMin: number;
  upR: number;
  dnR: number;
  upG: SegmentGrade;
  dnG: SegmentGrade;
  /** Whether drivers no longer meet the band: the wave has ended by then. */
  upEnded: boolean;
  dnEnded: boolean;
  /** The section as a whole. */
  r: number;
  g: string;
  c: string;
  key: SegmentGrade['key'];
  ended: boolean;
  /** No band in either direction. */
  noCalc: boolean;
}

/** The grade of a band by the green that it could fill. */
export function bandGradeOf(ratio: number | null | undefined): SegmentGrade {
  const share = Number.isFinite(ratio) ? ratio! : 0;
  const row = QV_BAND_GRADES.find(({ min }) => share >= min) ?? QV_BAND_GRADES[QV_BAND_GRADES.length - 1];
  return { g: row.text, c: row.color, line: row.line, key: row.key };
}

/** The coordinated green of every junction under a plan, s. */
export function coordinatedGreens(line: Line, plan: Solution, dir: Direction): number[] {
  return plan.rows.map(({ cand }) => greenWindowOfPhases(cand.phases, line, dir).len);
}

/** The direction that alone is coordinated, if one is. */
export function onlyDirection(plan: Pick<Solution, 'mode' | 'wUp' | 'wDn'>): Direction | null {
  const mode = coordinatedMode(plan);
  return mode === 'outbound' ? 'up' : mode === 'inbound' ? 'down' : null;
}

type Lost = WaveNow['lost'];
const NOTHING_LOST: Lost = { up: [], down: [] };

/** `lost` withdraws the grades of bands that drivers don't meet. */
export function segmentRows(line: Line, plan: Solution | null, lost = NOTHING_LOST): BandSegmentRow[] {
  if (!plan?.ok || line.intersections.length < 2) return [];
  const greens = { up: coordinatedGreens(line, plan, 'up'), down: coordinatedGreens(line, plan, 'down') };
  const only = onlyDirection(plan);
  return line.intersections.slice(1).map((next, i): BandSegmentRow => {
    const side = (dir: Direction) => {
      const band = dir === 'up' ? plan.bandUp : plan.bandDown;
      const width = num(band?.pairs.find((pair) => pair.i === i)?.width);
      const green = Math.min(greens[dir][i], greens[dir][i + 1]);
      const ratio = green > 0 ? width / green : 0;
      return { width, green, ratio, grade: bandGradeOf(ratio), ended: width > 0 && lost[dir].includes(i) };
    };
    const [up, down] = [side('up'), side('down')];
    const worse = up.ratio <= down.ratio ? up : down;
    const overall =
      only === 'up'
        ? up
        : only === 'down'
          ? down
          : up.green > 0 && down.green > 0
            ? worse
            : up.green > 0
              ? up
              : down;
    return {
      from: junctionName(line.intersections[i], i),
      to: junctionName(next, i + 1),
      upBw: up.width,
      dnBw: down.width,
      upMin: up.green,
      dnMin: down.green,
      upR: up.ratio,
      dnR: down.ratio,
      upG: up.grade,
      dnG: down.grade,
      upEnded: up.ended,
      dnEnded: down.ended,
      r: overall.ratio,
      g: overall.grade.g,
      c: overall.grade.c,
      key: overall.grade.key,
      ended: only ? overall.ended : up.ended || down.ended,
      noCalc: up.width <= 0 && down.width <= 0,
    };
  });
}

/** The colour of a section on the map: that of its grade as a whole. */
export const segmentColour = ({ r, ended }: BandSegmentRow): string => bandGradeOf(ended ? 0 : r).line;
