/** The small picture of a whole junction in map popups: all movements, those that a phase releases in green. */
import { html, type Markup } from '../kit/markup.ts';
import { define } from '../kit/registry.ts';
import { COMPASS, type Compass } from '../model/spot.ts';
import { LEADS_TO, type Movement, possible, releasedBy } from './phase-key.ts';

/**
 * Side of the drawing's own coordinate box. Every position below is in these units, and the
 * `viewBox` scales them to whatever pixel size is asked for.
 */
const SIZE = 88;
const CENTRE = 44;
const GREEN = '#34c759';
const GROUND = '#101d29';
const RELEASED_WIDTH = 3.6;
/** The head is drawn in a box of 10 and grows with the line. */
const HEAD_SCALE = 0.46 * RELEASED_WIDTH;
/**
 * Each arm's end lies 32 units from the centre. The names sit further out, almost at the edge of
 * the box.
 */
const ARMS: Record<Compass, { x: number; y: number; name: string; nameX: number; nameY: number }> = {
  N: { x: 44, y: 12, name: '北', nameX: 44, nameY: 4 },
  E: { x: 76, y: 44, name: '东', nameX: 85, nameY: 44 },
  S: { x: 44, y: 76, name: '南', nameX: 44, nameY: 83 },
  W: { x: 12, y: 44, name: '西', nameX: 3, nameY: 44 },
};

/**
 * A left turn from the north starts at (44, 12) and leads to the east arm at (76, 44). The end is
 * pushed out to x = 85.6, and the bend is the midpoint (60, 28) drawn towards the centre, (48.8,
 * 39.2). This gives `M44 12Q48.8 39.2 85.6 44.0`.
 */
function movementPath(arm: Compass, movement: Movement, released: boolean): Markup {
  const p = ARMS[arm];
  const q = ARMS[LEADS_TO[arm][movement]];
  const beyond = (v: number) => v + 0.3 * (v - CENTRE);
  const end = { x: beyond(q.x), y: beyond(q.y) };
  const bend = movement !== 'T' && {
    x: CENTRE + 0.3 * ((p.x + q.x) / 2 - CENTRE),
    y: CENTRE + 0.3 * ((p.y + q.y) / 2 - CENTRE),
  };
  const at = (point: { x: number; y: number }) => `${point.x.toFixed(1)} ${point.y.toFixed(1)}`;
  const d = `M${p.x} ${p.y}${bend ? `Q${at(bend)} ` : 'L'}${at(end)}`;
  if (!released)
    return html`<path d="${d}" stroke="#3a5068" stroke-width="1.5" stroke-linecap="round" opacity="0.5"/>`;
  // A quadratic curve arrives along the line from its control point to its end, so the head turns
  // with that line. A straight movement has no bend and takes its start instead. The left turn
  // from the north gives about 7.4 degrees.
  const from = bend || p;
  const turn = (Math.atan2(end.y - from.y, end.x - from.x) * 180) / Math.PI;
  // The transforms work from right to left: the head is first moved so that a point just behind
  // its tip is the origin, then scaled, turned and put on the line's end. In another order it
  // would swing away from the line.
  return html`<path d="${d}" stroke="${GREEN}" stroke-width="${RELEASED_WIDTH}" stroke-linecap="round"/>
    <path d="M0 1L9 5L0 9Z" fill="${GREEN}" transform="translate(${at(end)}) rotate(${turn.toFixed(1)}) scale(${HEAD_SCALE}) translate(-8 -5)"/>`;
}

/**
 * A size that is missing, zero or not a number becomes 88. A key that is not standard lights up
 * through traffic east and west.
 */
export function archPhaseMini(key: string, size?: number, roads: readonly string[] = COMPASS): Markup {
  const px = Number(size) || SIZE;
  const released = releasedBy(key);
  const arms = COMPASS.filter((arm) => roads.includes(arm));
  // Without a north road, nine movements start from the other three arms. `possible` drops the
  // three that would leave to the north, and six are drawn.
  const movements = possible(
    arms.flatMap((from) => (['L', 'T', 'R'] as const).map((mov) => ({ from, mov }))),
    roads,
  );
  // Later elements cover earlier ones, so the names come last, each outlined in the ground colour
  // to stay legible across the lines.
  return html`<svg width="${px}" height="${px}" viewBox="0 0 ${SIZE} ${SIZE}" fill="none" aria-hidden="true">
    <rect width="${SIZE}" height="${SIZE}" rx="8" fill="${GROUND}"/>
    <rect x="30" y="30" width="28" height="28" rx="4" stroke="#2f4658"/>
    ${arms.map((arm) => html`<circle cx="${ARMS[arm].x}" cy="${ARMS[arm].y}" r="4.2" fill="#24384a"/>`)}
    ${movements.map(({ from, mov }) =>
      movementPath(
        from,
        mov,
        released.some((flow) => flow.from === from && flow.mov === mov),
      ),
    )}
    <g font-size="8" text-anchor="middle" dominant-baseline="central" fill="#d5e1ea" stroke="${GROUND}" stroke-width="1" paint-order="stroke">
      ${arms.map((arm) => html`<text x="${ARMS[arm].nameX}" y="${ARMS[arm].nameY}">${ARMS[arm].name}</text>`)}
    </g>
  </svg>`;
}

const operations = { archPhaseMini };
type PictogramOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends PictogramOperations {}
}

export function install(): void {
  define(operations);
}
