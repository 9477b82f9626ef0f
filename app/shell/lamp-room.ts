/** Which lamps on a map have no room for the plate with their phase, because the post of another stands there. */

export interface Foot {
  x: number;
  y: number;
}

/** From a lamp's foot, in pixels: the post with its badge, the seconds beside it, and the plate above. */
export const LAMP_PARTS = {
  post: { left: -21, right: 7, top: -50, bottom: 5 },
  seconds: { left: 7, right: 37, top: -45, bottom: -26 },
  plate: { left: -6, right: 28, top: -84, bottom: -50 },
};
const { seconds, plate } = LAMP_PARTS;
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
