/**
 * Where the roads of a junction end: from any number of approaches at any angles to the lines along their
 * kerbs and round the corners. Everything is given in the drawing's frame of 560 × 560.
 */

export const CENTRE = 280;

export interface Road {
  /** Degrees clockwise from north. */
  angle: number;
  /** Half the carriageway's width. */
  half: number;
}

/** The space between an approach and its clockwise neighbour. */
export interface Corner<R extends Road = Road> {
  from: R;
  to: R;
  /** Degrees from one approach to the next; 360 when there is only one. */
  gap: number;
}

type Point = [x: number, y: number];

const RAD = Math.PI / 180;
/** Radius of the kerb round a corner. */
const ROUND = 24;
/** Kerbs that meet nearer to the centre than this, or never, have no corner: the kerb runs on to the other road. */
const CORNER_FROM = 30;
/** There it leaves the line of its road, this far from the centre. */
const BEND = 105;

export const short = (v: number): number => +v.toFixed(2);

/** A point at a distance from the centre, beside the axis of a direction: positive is right, seen from the centre. */
export function pointAt(angle: number, distance: number, aside = 0): Point {
  const [sin, cos] = [Math.sin(angle * RAD), Math.cos(angle * RAD)];
  return [short(CENTRE + distance * sin + aside * cos), short(CENTRE - distance * cos + aside * sin)];
}

const at = (angle: number, distance: number, aside: number): string =>
  pointAt(angle, distance, aside).join(' ');

export function cornersOf<R extends Road>(roads: readonly R[]): Corner<R>[] {
  const sorted = [...roads].sort((a, b) => a.angle - b.angle);
  return sorted.map((from, i) => {
    const to = sorted[(i + 1) % sorted.length];
    return { from, to, gap: i + 1 < sorted.length ? to.angle - from.angle : to.angle + 360 - from.angle };
  });
}

/**
 * How far out the kerbs of two neighbouring roads meet, along the first and along the second; null when they
 * form no corner. `inset` moves both kerbs towards the middle of their roads.
 */
export function meeting({ from, to, gap }: Corner, inset = 0): [along: number, alongNext: number] | null {
  if (gap >= 179) return null;
  const [sin, cos] = [Math.sin(gap * RAD), Math.cos(gap * RAD)];
  const [a, b] = [from.half - inset, to.half - inset];
  const along = (b + a * cos) / sin;
  const alongNext = (a + b * cos) / sin;
  return Math.min(along, alongNext) < CORNER_FROM ? null : [along, alongNext];
}

/** Start, two control points and end of the curve that takes the kerb on where there is no corner. */
function passage({ from, to, gap }: Corner, inset: number): Point[] {
  const [a, b] = [from.half - inset, to.half - inset];
  // On a straight road the control points divide the curve evenly, round a bend they lie beyond the centre.
  const beyond = gap > 181 ? (Math.min(a, b) * (1 + Math.cos(gap * RAD))) / -Math.sin(gap * RAD) : 0;
  const pull = BEND / 3 - 1.3 * Math.min(beyond, 110);
  return [
    pointAt(from.angle, BEND, a),
    pointAt(from.angle, pull, a),
    pointAt(to.angle, pull, -b),
    pointAt(to.angle, BEND, -b),
  ];
}

/**
 * The line along a corner's kerb, from the outer end of the first road to that of the second. `inset` moves it
 * towards the middle of the roads, negative away from it. Empty where the two roads run side by side.
 */
export function kerbLine(corner: Corner, inset: number, reach: number): string {
  const { from, to, gap } = corner;
  const [a, b] = [from.half - inset, to.half - inset];
  const start = `M${at(from.angle, reach, a)}`;
  const end = `L${at(to.angle, reach, -b)}`;
  if (gap >= 360) return `${start}L${at(from.angle, 0, a)}A${a} ${a} 0 0 1 ${at(to.angle, 0, -b)}${end}`;
  const corners = meeting(corner, inset);
  if (!corners) {
    const [p0, p1, p2, p3] = passage(corner, inset);
    return `${start}L${p0.join(' ')}C${p1.join(' ')} ${p2.join(' ')} ${p3.join(' ')}${end}`;
  }
  const radius = Math.max(0.1, ROUND + inset);
  const tangent = radius / Math.tan((gap / 2) * RAD);
  if (Math.max(...corners) + tangent >= reach) return '';
  return `${start}L${at(from.angle, corners[0] + tangent, a)}A${radius} ${radius} 0 0 0 ${at(to.angle, corners[1] + tangent, -b)}${end}`;
}

/** The whole paved ground within the kerbs. */
export function pavedGround(corners: readonly Corner[], reach: number): string {
  const lines = corners.map(
    (c) =>
      kerbLine(c, 0, reach) ||
      `M${at(c.from.angle, reach, c.from.half)}L${at(c.to.angle, reach, -c.to.half)}`,
  );
  return `${lines.map((line, i) => (i ? line.replace('M', 'L') : line)).join('')}Z`;
}

const TREE_GAP = 24;

/** Places along the line that `kerbLine` draws: along each road, and eight where the kerb has no corner. */
export function treesAlong(corner: Corner, inset: number, reach: number): Point[] {
  const { from, to, gap } = corner;
  const corners = meeting(corner, inset);
  const last = 268 + TREE_GAP * Math.floor((reach - 268) / TREE_GAP);
  const row = (angle: number, aside: number, end: number): Point[] =>
    Array.from({ length: Math.max(0, Math.ceil((last - end) / TREE_GAP)) }, (_, i) =>
      pointAt(angle, last - TREE_GAP * i, aside),
    );
  const [endA, endB] = corners ? corners.map((along) => along + 8) : [BEND + 12, BEND + 12];
  const rows = [...row(from.angle, from.half - inset, endA), ...row(to.angle, inset - to.half, endB)];
  if (corners || gap >= 360) return rows;
  const curve = passage(corner, inset);
  const across = Array.from({ length: 8 }, (_, i): Point => {
    const t = (i + 0.5) / 8;
    const weights = [(1 - t) ** 3, 3 * t * (1 - t) ** 2, 3 * t * t * (1 - t), t ** 3];
    const sum = (axis: 0 | 1) =>
      short(curve.reduce((total, point, k) => total + weights[k] * point[axis], 0));
    return [sum(0), sum(1)];
  });
  return [...rows, ...across];
}
