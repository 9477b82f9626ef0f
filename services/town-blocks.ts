/** What stands between the streets of the made-up town: lanes, buildings, parks with lakes. Distances in metres. */
import { chance, streetAt } from './street-plan.ts';

/** A part of a block between two lanes, cut into equal lots of which most carry a building. */
class Yard {
  private readonly columns: number;
  private readonly rows: number;
  private readonly width: number;
  private readonly depth: number;
  /** Half the width and depth of the building on each lot; negative for an empty one. */
  private readonly halves: Float64Array;
  private readonly west: number;
  private readonly south: number;

  constructor(west: number, east: number, south: number, north: number, seed: number) {
    const lot = 42 + 34 * chance(seed, 0, 21);
    this.west = west;
    this.south = south;
    this.columns = Math.max(1, Math.round((east - west) / lot));
    this.rows = Math.max(1, Math.round((north - south) / (lot * (0.8 + 0.5 * chance(seed, 0, 22)))));
    this.width = (east - west) / this.columns;
    this.depth = (north - south) / this.rows;
    this.halves = new Float64Array(this.columns * this.rows * 2);
    for (let n = 0; n < this.columns * this.rows; n++) {
      const empty = chance(seed, n, 23) < 0.16;
      this.halves[2 * n] = empty ? -1e9 : this.width * (0.28 + 0.13 * chance(seed, n, 24));
      this.halves[2 * n + 1] = empty ? -1e9 : this.depth * (0.26 + 0.14 * chance(seed, n, 25));
    }
  }

  /** Distance to the nearest wall, negative inside. */
  wall(u: number, v: number): number {
    const x = (u - this.west) / this.width;
    const y = (v - this.south) / this.depth;
    const column = Math.min(this.columns - 1, Math.max(0, Math.floor(x)));
    const row = Math.min(this.rows - 1, Math.max(0, Math.floor(y)));
    const n = 2 * (row * this.columns + column);
    return Math.max(
      Math.abs(x - column - 0.5) * this.width - this.halves[n],
      Math.abs(y - row - 0.5) * this.depth - this.halves[n + 1],
    );
  }
}

/** The ground between two neighbouring streets of each axis. */
export class Block {
  /** Middle of the lane that leads north and of the one that leads east; without one, out of reach. */
  private readonly laneU: number;
  private readonly laneV: number;
  private readonly yards: Yard[];

  constructor(i: number, j: number) {
    const [west, east] = [streetAt('u', i) + 16, streetAt('u', i + 1) - 16];
    const [south, north] = [streetAt('v', j) + 16, streetAt('v', j + 1) - 16];
    const lane = (from: number, to: number, likely: number, salt: number) =>
      chance(i, j, salt) < likely ? from + (to - from) * (0.35 + 0.3 * chance(i, j, salt + 1)) : 1e9;
    this.laneU = lane(west, east, 0.75, 31);
    this.laneV = lane(south, north, 0.5, 33);
    const seed = Math.floor(chance(i, j, 35) * 1e9);
    const yard = (right: boolean, upper: boolean) =>
      new Yard(
        right ? this.laneU + 9 : west,
        right || this.laneU > east ? east : this.laneU - 9,
        upper ? this.laneV + 9 : south,
        upper || this.laneV > north ? north : this.laneV - 9,
        seed + (right ? 1 : 0) + (upper ? 2 : 0),
      );
    this.yards = [
      yard(false, false),
      this.laneU > east ? yard(false, false) : yard(true, false),
      this.laneV > north ? yard(false, false) : yard(false, true),
      this.laneU > east || this.laneV > north ? yard(false, false) : yard(true, true),
    ];
  }

  wall(u: number, v: number): number {
    return this.yards[(u > this.laneU ? 1 : 0) + (v > this.laneV ? 2 : 0)].wall(u, v);
  }

  /** Distance to the middle of the nearest lane. */
  lane(u: number, v: number): number {
    return Math.min(Math.abs(u - this.laneU), Math.abs(v - this.laneV));
  }
}

export const PARK_CELL = 3100;

/** The park in one cell of a wide grid, or null: most cells have none. */
export class Park {
  private readonly u: number;
  private readonly v: number;
  private readonly flat: number;
  readonly size: number;
  /** The lake fills the middle; 0 without one. */
  readonly lake: number;

  private constructor(i: number, j: number) {
    this.u = (i + 0.35 + 0.3 * chance(i, j, 14)) * PARK_CELL;
    this.v = (j + 0.35 + 0.3 * chance(i, j, 15)) * PARK_CELL;
    this.flat = 0.6 + 0.5 * chance(i, j, 13);
    this.size = 260 + 440 * chance(i, j, 12);
    this.lake = chance(i, j, 16) < 0.6 ? this.size * 0.5 : 0;
  }

  static at(i: number, j: number): Park | null {
    return chance(i, j, 11) < 0.45 ? new Park(i, j) : null;
  }

  /** Distance from the middle, with a gently waved rim. */
  away(u: number, v: number): number {
    const du = u - this.u;
    const dv = (v - this.v) / this.flat;
    const far = Math.sqrt(du * du + dv * dv);
    if (far > this.size * 1.3) return far;
    const angle = Math.atan2(dv, du);
    return far / (1 + 0.08 * Math.sin(2 * angle + this.u) + 0.05 * Math.sin(3 * angle + this.v));
  }
}
