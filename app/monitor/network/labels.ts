/** Where names stand on the map, so that none covers another name or a lamp. */
import { LAMP_PARTS } from '../../shell/lamp-room.ts';

/** By its middle. */
interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}
interface Pixel {
  x: number;
  y: number;
}

const GAP = 4;
const CELL = 160;
/** Tells apart the cells of neighbouring columns, however large the map. */
const COLUMNS = 1e6;

const meet = (a: Box, b: Box): boolean =>
  Math.abs(a.x - b.x) * 2 < a.width + b.width + GAP && Math.abs(a.y - b.y) * 2 < a.height + b.height + GAP;

/** What is taken of the map already. Kept by cells: a city has a thousand lamps. */
export class Room {
  private readonly cells = new Map<number, Box[]>();

  /** True as soon as `visit` says so of one of the cells that a box lies in. */
  private some({ x, y, width, height }: Box, visit: (cell: number) => boolean): boolean {
    const [left, right] = [x - width / 2 - GAP, x + width / 2 + GAP];
    const [top, bottom] = [y - height / 2 - GAP, y + height / 2 + GAP];
    for (let column = Math.floor(left / CELL); column * CELL <= right; column++)
      for (let row = Math.floor(top / CELL); row * CELL <= bottom; row++)
        if (visit(column * COLUMNS + row)) return true;
    return false;
  }

  take(box: Box): void {
    this.some(box, (key) => {
      const cell = this.cells.get(key);
      if (cell) cell.push(box);
      else this.cells.set(key, [box]);
      return false;
    });
  }

  isFree(box: Box): boolean {
    return !this.some(box, (key) => this.cells.get(key)?.some((other) => meet(other, box)) ?? false);
  }

  /** The first of these places that is free, from now on taken. */
  find<B extends Box>(boxes: Iterable<B>): B | null {
    for (const box of boxes) {
      if (!this.isFree(box)) continue;
      this.take(box);
      return box;
    }
    return null;
  }
}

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

/** On the line, else below it or beside it. */
const asides = (width: number): Pixel[] => [
  { x: 0, y: 0 },
  { x: 0, y: 20 },
  { x: -width / 2 - 22, y: 0 },
];

/** The middle of each line's name, in pixels; none where there is no room. */
export function placeLabels(
  labels: readonly { points: readonly Pixel[]; width: number; height: number }[],
  room: Room = new Room(),
): (Pixel | null)[] {
  return labels.map(({ points, width, height }) => {
    const along = places(points);
    function* wanted(): Generator<Box> {
      for (const by of asides(width))
        for (const p of along) yield { x: p.x + by.x, y: p.y + by.y, width, height };
    }
    const found = room.find(wanted());
    return found && { x: found.x, y: found.y };
  });
}

/** Chinese characters are as wide as they are high. */
export const nameWidth = (name: string): number =>
  [...name].reduce((sum, c) => sum + (c > '\u2e80' ? 12 : 7.5), 0);

/** A junction's chip: whole or with the name alone beside its lamp's foot, the name below it, or none. */
export type ChipForm = 'whole' | 'name' | 'below' | 'none';

const CHIP = { aside: 12, height: 20, padding: 14, dot: 11, word: 38, maxWidth: 160 };

/** `bottom` tells how far a junction's lamp or badge reaches below its foot. */
export function placeChips(
  chips: readonly { foot: Pixel; name: string }[],
  room: Room,
  bottom: number = LAMP_PARTS.post.bottom,
): ChipForm[] {
  return chips.map(({ foot: { x, y }, name }) => {
    const { aside, height, padding, dot, word, maxWidth } = CHIP;
    const text = Math.min(maxWidth, nameWidth(name) + padding);
    const beside = (form: ChipForm, wanted: number) => {
      const width = Math.min(maxWidth, wanted);
      return { form, width, height, x: x + aside + width / 2, y: y - 1 - height / 2 };
    };
    const below = { form: 'below' as const, width: text, height, x, y: y + bottom + 3 + height / 2 };
    return room.find([beside('whole', text + dot + word), beside('name', text + dot), below])?.form ?? 'none';
  });
}
