/** Where the names of the lines stand on the map, so that none covers another. */

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}
export interface Pixel {
  x: number;
  y: number;
}

const GAP = 4;
const meet = (a: Box, b: Box): boolean =>
  Math.abs(a.x - b.x) * 2 < a.width + b.width + GAP && Math.abs(a.y - b.y) * 2 < a.height + b.height + GAP;

/** The middle junction first, then what lies ever farther from it. */
function places(points: readonly Pixel[]): Pixel[] {
  const middle = Math.floor(points.length / 2);
  const between = points.slice(1).map((p, i) => ({ x: (p.x + points[i].x) / 2, y: (p.y + points[i].y) / 2 }));
  const all = [
    ...points.map((p, i) => ({ p, far: Math.abs(i - middle) })),
    ...between.map((p, i) => ({ p, far: Math.abs(i + 0.5 - middle) })),
  ];
  return all.sort((a, b) => a.far - b.far).map(({ p }) => p);
}

/** The middle of each label, in pixels; none where there is no room. */
export function placeLabels(
  labels: readonly { points: readonly Pixel[]; width: number; height: number }[],
): (Pixel | null)[] {
  const taken: Box[] = [];
  return labels.map(({ points, width, height }) => {
    const free = places(points).find((p) => !taken.some((box) => meet(box, { ...p, width, height })));
    if (free) taken.push({ ...free, width, height });
    return free ?? null;
  });
}
