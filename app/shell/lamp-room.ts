/** What lamps on a map have no room for, because the post of another stands there: the plate with the phase, the seconds. */

interface Foot {
  x: number;
  y: number;
}
type Part = Record<'left' | 'right' | 'top' | 'bottom', number>;

/** From a lamp's foot, in pixels: the post with its badge, the seconds beside it, and the plate above. */
export const LAMP_PARTS = {
  post: { left: -21, right: 7, top: -50, bottom: 5 },
  seconds: { left: 7, right: 37, top: -45, bottom: -26 },
  plate: { left: -6, right: 28, top: -84, bottom: -50 },
};
const { seconds, plate } = LAMP_PARTS;
/** What stands there without lamps. It is round: a name beside it may touch its box. */
export const BADGE_PART = { left: -10, right: 10, top: -11, bottom: 11 };
/** The badge stands at the foot only; and neighbours on a slanting road may touch. */
const HEAD_LEFT = -11;
const TOUCH = 8;

export function crowdedLamps(feet: readonly Foot[]): boolean[] {
  const order = feet.map((_, i) => i).sort((a, b) => feet[a].y - feet[b].y);
  const crowded = feet.map(() => false);
  order.forEach((i, k) => {
    const { x, y } = feet[i];
    for (let j = k - 1; j >= 0 && !crowded[i]; j--) {
      const other = feet[order[j]];
      if (other.y <= y + plate.top) break;
      crowded[i] =
        other.y < y - TOUCH &&
        other.x + HEAD_LEFT < x + plate.right &&
        other.x + seconds.right > x + plate.left;
    }
  });
  return crowded;
}

/** Whose own part meets that of another lamp at its right. */
function meeting(feet: readonly Foot[], own: Part, its: Part): boolean[] {
  const order = feet.map((_, i) => i).sort((a, b) => feet[a].x - feet[b].x);
  const met = feet.map(() => false);
  order.forEach((i, k) => {
    const { x, y } = feet[i];
    for (let j = k + 1; j < order.length && !met[i]; j++) {
      const other = feet[order[j]];
      if (other.x + its.left >= x + own.right) break;
      met[i] =
        other.x + its.right > x + own.left &&
        other.y + its.top < y + own.bottom &&
        other.y + its.bottom > y + own.top;
    }
  });
  return met;
}

/** The seconds as they are written, and the lamps of a post. */
const SECONDS = { left: 14, right: 29, top: -43, bottom: -28 };
const HEAD = { left: -11, right: 5, top: -50, bottom: -12 };
/** The mark of an offset on its way, and the junction's number. */
const MARK = { left: 13, right: 39, top: -22, bottom: -9 };
const NUMBER = { left: -21, right: -2, top: -18, bottom: 1 };

/** Half covered, 16 would read as 1. */
export const coveredSeconds = (feet: readonly Foot[]): boolean[] => meeting(feet, SECONDS, HEAD);
/** Lamps whose mark would lie on a neighbour's number. */
export const coveringMarks = (feet: readonly Foot[]): boolean[] => meeting(feet, MARK, NUMBER);
