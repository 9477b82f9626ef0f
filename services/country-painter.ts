/** The map from afar: cities as pale patches at their real places, and the highways between neighbours. */
import { __QV_CITY_EXTRA } from '../app/geo/city-centers.ts';

/** World coordinates from 0 to 1, as the map's projection has them. */
interface Point {
  x: number;
  y: number;
}

const CITIES: Point[] = Object.values(__QV_CITY_EXTRA).map(([lat, lng]) => {
  const sin = Math.sin((lat * Math.PI) / 180);
  return { x: lng / 360 + 0.5, y: 0.5 - Math.log((1 + sin) / (1 - sin)) / (4 * Math.PI) };
});

/** Each city with its three nearest neighbours. */
const HIGHWAYS: [Point, Point][] = CITIES.flatMap((city, n) =>
  CITIES.map((other, m) => ({ other, m, far: Math.hypot(other.x - city.x, other.y - city.y) }))
    .filter(({ m }) => m !== n)
    .sort((a, b) => a.far - b.far)
    .slice(0, 3)
    .map(({ other }): [Point, Point] => [city, other]),
);

interface Distances {
  /** From each pixel of the tile to the nearest highway and the nearest city's middle, in pixels; 1e9 beyond `REACH`. */
  highway: Float32Array;
  city: Float32Array;
}
const REACH = 14;

/** Measures a square tile of `size` pixels. */
export function distances(z: number, tileX: number, tileY: number, size: number): Distances {
  const scale = size * 2 ** z;
  const place = (p: Point): Point => ({ x: p.x * scale - tileX * size, y: p.y * scale - tileY * size });
  const measure = (lines: [Point, Point][]) => {
    const field = new Float32Array(size * size).fill(1e9);
    for (const [a, b] of lines) {
      const dx = b.x - a.x;
      const dy = b.y - a.y;
      const length = dx * dx + dy * dy || 1;
      const bound = (value: number) => Math.min(size, Math.max(0, Math.round(value)));
      const left = bound(Math.min(a.x, b.x) - REACH);
      const right = bound(Math.max(a.x, b.x) + REACH);
      for (let y = bound(Math.min(a.y, b.y) - REACH); y < bound(Math.max(a.y, b.y) + REACH); y++) {
        for (let x = left; x < right; x++) {
          const along = Math.min(1, Math.max(0, ((x - a.x) * dx + (y - a.y) * dy) / length));
          const far = Math.hypot(x - a.x - along * dx, y - a.y - along * dy);
          if (far < field[y * size + x]) field[y * size + x] = far;
        }
      }
    }
    return field;
  };
  return {
    highway: measure(HIGHWAYS.map(([a, b]) => [place(a), place(b)])),
    city: measure(CITIES.map(place).map((p) => [p, p])),
  };
}
