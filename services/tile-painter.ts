/** Paints map tiles of the made-up town: a pale street map, a muted aerial view and the traffic overlay. */
import { distances } from './country-painter.ts';
import { png } from './png.ts';
import {
  type Axis,
  bendU,
  bendV,
  chance,
  isRiver,
  MAIN,
  nearestStreet,
  SHRINK,
  STREET,
  streetAt,
  streetBefore,
} from './street-plan.ts';
import { Block, PARK_CELL, Park } from './town-blocks.ts';
import { trafficAt } from './traffic.ts';

export type Layer = 'map' | 'aerial' | 'traffic';

const SIZE = 256;
const WORLD = 2 * Math.PI * 6_378_137;

type Colour = readonly [r: number, g: number, b: number];
interface Palette {
  ground: Colour;
  building: Colour;
  park: Colour;
  water: Colour;
  street: Colour;
  casing: Colour;
  express: Colour;
  number: Colour;
}

const MAP: Palette = {
  ground: [223, 229, 232],
  building: [210, 217, 221],
  park: [208, 227, 211],
  water: [186, 213, 229],
  street: [255, 255, 255],
  casing: [196, 206, 211],
  express: [249, 229, 180],
  number: [184, 194, 200],
};
const AERIAL: Palette = {
  ground: [112, 120, 104],
  building: [156, 156, 148],
  park: [76, 102, 70],
  water: [60, 86, 96],
  street: [140, 142, 140],
  casing: [100, 108, 94],
  express: [160, 160, 154],
  number: [176, 182, 172],
};
/** By status: unknown, flowing, slow, jammed, blocked. */
const TRAFFIC: Colour[] = [
  [144, 147, 153],
  [52, 176, 90],
  [243, 156, 18],
  [231, 76, 60],
  [160, 30, 40],
];

/** Remembers what `make` gives for a pair of whole numbers; neighbouring pixels mostly ask for the same. */
function remembered<T>(make: (i: number, j: number) => T): (i: number, j: number) => T {
  const known = new Map<number, T>();
  let lastI = Number.NaN;
  let lastJ = Number.NaN;
  let last: T;
  return (i, j) => {
    if (i === lastI && j === lastJ) return last;
    const key = i * 4_194_304 + j;
    let found = known.get(key);
    if (found === undefined) {
      found = make(i, j);
      known.set(key, found);
    }
    lastI = i;
    lastJ = j;
    last = found;
    return found;
  };
}

/** How much of a pixel lies inside an edge; distances in pixels, negative inside. */
const cover = (distance: number) => (distance <= -0.5 ? 1 : distance >= 0.5 ? 0 : 0.5 - distance);

/** Whether a side street leaves out a block. */
const ends = (street: number, block: number, step: number, salt: number) =>
  step === 1 && street % MAIN !== 0 && chance(street, block, salt) < 0.14;

/** One tile in the making: the colour under the brush, and what the pixels before it have found out. */
class Painter {
  private r = 0;
  private g = 0;
  private b = 0;
  private a = 0;
  private i = 0;
  private j = 0;
  private west = Number.NaN;
  private east = Number.NaN;
  private south = Number.NaN;
  private north = Number.NaN;
  private readonly block = remembered((i, j) => new Block(i, j));
  private readonly park = remembered((i, j) => Park.at(i, j));
  /** Every so many streets are drawn: from afar only the main ones, or those that stand clear of each other. */
  private readonly step: number;
  /** How clearly the lowest rank of streets is drawn. */
  private readonly clear: number;

  private readonly metres: number;
  private readonly colours: Palette;

  constructor(metresToPixel: number, colours: Palette) {
    this.metres = metresToPixel;
    this.colours = colours;
    const metres = metresToPixel;
    let step = 1;
    while ((STREET * step) / metres < 9) step *= MAIN;
    this.step = step;
    this.clear = 0.4 + 0.6 * Math.min(1, ((STREET * step) / metres - 9) / 24);
  }

  private fill(colour: Colour): void {
    this.r = colour[0];
    this.g = colour[1];
    this.b = colour[2];
    this.a = 1;
  }

  private mix(colour: Colour, amount: number): void {
    if (amount <= 0) return;
    this.r += (colour[0] - this.r) * amount;
    this.g += (colour[1] - this.g) * amount;
    this.b += (colour[2] - this.b) * amount;
    this.a += (1 - this.a) * amount;
  }

  /** Distance to the nearest street of a rank, in pixels, when it is within `reach` pixels; else far away. */
  private street(
    u: number,
    v: number,
    i: number,
    j: number,
    step: number,
    river: boolean,
    reach: number,
  ): number {
    const { metres } = this;
    let nearest = 1e9;
    const nextU = nearestStreet(u, step);
    const along = Math.abs(u - streetAt('u', nextU)) / metres;
    // Only main roads have bridges, and from afar not all of those.
    const bridged = nextU % (metres > 25 ? 6 * MAIN : MAIN) === 0;
    if (along < reach && (bridged || !river) && !ends(nextU, j, step, 51)) nearest = along;
    const nextV = nearestStreet(v, step);
    const across = Math.abs(v - streetAt('v', nextV)) / metres;
    if (across < nearest && across < reach && !river && !ends(nextV, i, step, 52)) nearest = across;
    return nearest;
  }

  /** Finds the block of a point, which mostly is that of the pixel before it. */
  private enter(u: number, v: number): void {
    if (!(u >= this.west && u < this.east)) {
      this.i = streetBefore('u', u);
      this.west = streetAt('u', this.i);
      this.east = streetAt('u', this.i + 1);
    }
    if (!(v >= this.south && v < this.north)) {
      this.j = streetBefore('v', v);
      this.south = streetAt('v', this.j);
      this.north = streetAt('v', this.j + 1);
    }
  }

  ground(u: number, v: number): void {
    const { colours, metres, step } = this;
    this.enter(u, v);
    const { i, j } = this;
    const river = isRiver(j);
    this.fill(colours.ground);

    const park = this.park(Math.floor(u / PARK_CELL), Math.floor(v / PARK_CELL));
    const fromPark = park ? park.away(u, v) : 1e9;
    const inPark = park !== null && fromPark < park.size;
    if (metres < 9 && !river && !inPark) {
      const visible = Math.min(1, (9 - metres) / 4);
      const block = this.block(i, j);
      this.mix(colours.building, cover(block.wall(u, v) / metres) * visible);
      this.mix(colours.street, cover((block.lane(u, v) - 4) / metres) * visible);
    }
    if (park) {
      this.mix(colours.park, cover((fromPark - park.size) / metres));
      this.mix(colours.water, park.lake && cover((fromPark - park.lake) / metres));
    }
    let water = false;
    if (river) {
      this.mix(colours.park, 0.8);
      const bank = Math.max(this.south - v, v - this.north) + 45;
      this.mix(colours.water, cover(bank / metres));
      water = bank < 0;
    }

    // A park keeps its paths to itself; main roads lead through.
    const strength = inPark ? 0 : this.clear;
    const lowHalf = Math.max(0.55, 9 / metres);
    const highHalf = Math.max(1.1, 16 / metres);
    const low = strength ? this.street(u, v, i, j, step, water, lowHalf + 2) : 1e9;
    const high = this.street(u, v, i, j, step * MAIN, water, highHalf + 2);
    this.mix(colours.casing, cover(low - lowHalf - 0.9) * strength);
    this.mix(colours.casing, cover(high - highHalf - 0.9));
    this.mix(colours.street, cover(low - lowHalf) * strength);
    this.mix(colours.street, cover(high - highHalf));
    this.expressway(u, v);
  }

  /** Leads across the streets at a slant. */
  private expressway(u: number, v: number): void {
    const { colours, metres } = this;
    const across = 0.5 * u + 0.86 * v + 900 * Math.sin((0.86 * u - 0.5 * v) / 7000) - 3000;
    const away = Math.abs(across - Math.round(across / 16_000) * 16_000) / metres;
    const half = Math.max(1.1, 13 / metres);
    this.mix(colours.casing, cover(away - half - 0.9));
    this.mix(colours.express, cover(away - half));
  }

  country(highway: number, city: number, z: number): void {
    const { colours } = this;
    this.fill(colours.ground);
    const size = 1.5 + z * 0.5;
    this.mix(colours.building, cover((city - size) / 3));
    this.mix(colours.casing, cover(highway - 1.6));
    this.mix(colours.street, cover(highway - 0.7));
    this.mix(colours.street, cover(city - size * 0.4));
  }

  traffic(u: number, v: number): void {
    this.a = 0;
    this.flow('u', u, v);
    this.flow('v', v, u);
  }

  private flow(axis: Axis, across: number, along: number): void {
    const { metres } = this;
    const street = nearestStreet(across, MAIN);
    const offset = across - streetAt(axis, street);
    // Both directions side by side, once there is room for two lines.
    const away = Math.abs(Math.abs(offset) - (metres < 5 ? 7 : 0)) / metres;
    const amount = cover(away - Math.max(1.3, 3 / metres)) * 0.9;
    if (!amount) return;
    const block = streetBefore(axis === 'u' ? 'v' : 'u', along);
    this.mix(TRAFFIC[trafficAt(axis, street, block, metres < 5 && offset > 0).status], amount);
  }

  write(pixels: Uint8Array, at: number): void {
    pixels[at] = this.r;
    pixels[at + 1] = this.g;
    pixels[at + 2] = this.b;
    pixels[at + 3] = this.a * 255;
  }
}

/** Figures of three by five dots, a row in three bits; the last is the stroke between two numbers. */
const FIGURES = [
  '75557',
  '26227',
  '71747',
  '71717',
  '55711',
  '74717',
  '74757',
  '71111',
  '75757',
  '75717',
  '11244',
];

/** The tile's numbers in its corner: small and pale, to tell tiles apart while working on the map. */
function paintNumber(pixels: Uint8Array, text: string, [r, g, b]: Colour): void {
  [...text].forEach((character, place) => {
    const rows = FIGURES[character === '/' ? 10 : Number(character)];
    for (let y = 0; y < 5; y++)
      for (let x = 0; x < 3; x++)
        if ((Number(rows[y]) >> (2 - x)) & 1)
          pixels.set([r, g, b, 255], ((246 + y) * SIZE + 5 + place * 4 + x) * 4);
  });
}

/** Up to this zoom the map shows the country, from the next one on the streets. */
const COUNTRY_ZOOM = 9;

function paintCountry(pixels: Uint8Array, colours: Palette, z: number, x: number, y: number): void {
  const { highway, city } = distances(z, x, y, SIZE);
  const painter = new Painter(1, colours);
  for (let n = 0; n < SIZE * SIZE; n++) {
    painter.country(highway[n], city[n], z);
    painter.write(pixels, n * 4);
  }
}

function paintTown(
  pixels: Uint8Array,
  colours: Palette,
  z: number,
  x: number,
  y: number,
  traffic: boolean,
): void {
  const step = (WORLD / 2 ** z / SIZE) * SHRINK;
  const painter = new Painter(step, colours);
  const columns = Array.from({ length: SIZE }, (_, n) => (x * SIZE + n + 0.5) * step - (WORLD / 2) * SHRINK);
  const bends = columns.map(bendV);
  for (let row = 0, at = 0; row < SIZE; row++) {
    const north = (WORLD / 2) * SHRINK - (y * SIZE + row + 0.5) * step;
    const bend = bendU(north);
    for (let column = 0; column < SIZE; column++, at += 4) {
      if (traffic) painter.traffic(columns[column] + bend, north + bends[column]);
      else painter.ground(columns[column] + bend, north + bends[column]);
      painter.write(pixels, at);
    }
  }
}

export function paintTile(layer: Layer, z: number, x: number, y: number): Buffer {
  const pixels = new Uint8Array(SIZE * SIZE * 4);
  const colours = layer === 'aerial' ? AERIAL : MAP;
  if (z > COUNTRY_ZOOM) paintTown(pixels, colours, z, x, y, layer === 'traffic');
  else if (layer !== 'traffic') paintCountry(pixels, colours, z, x, y);
  if (layer !== 'traffic') paintNumber(pixels, `${z}/${x}/${y}`, colours.number);
  return png(SIZE, SIZE, pixels);
}
