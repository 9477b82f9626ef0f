/** What is painted on an approach besides its lanes' arrows and figures; in the north frame of `Approach`. */

import { SPOT_WA_LEFT, SPOT_WA_STRAIGHT } from '../../core/junction/design.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { LaneType, SpotLane } from '../../core/model/spot.ts';
import { type Approach, type Crossing, crossingOf, type Drawing, LANE, laneEdge, room } from './approach.ts';
import { short } from './kerbs.ts';
import { spotArrowIcon } from './lane-glyphs.ts';
import type { DiagramPalette } from './palette.ts';

/**
 * Where the lane lines begin. The first turn of the zigzag in `divider`, at 62, is this plus one
 * step of 6, so the two change together.
 */
const LANES_TOP = 56;

/**
 * A tree is drawn only where it keeps clear of the lower end: with `end` at 100 the one at 96 is
 * left out and the one at 76 is the last.
 */
function median({ median: fill, tree }: DiagramPalette, end: number): Markup {
  return html`<rect x="275" y="5" width="10" height="${end - 5}" rx="5" fill="${fill}" stroke="#fff" stroke-width="1.5"/><g fill="${tree}">${[16, 36, 56, 76, 96].map((y) => y < end - 6 && html`<circle cx="280" cy="${y}" r="3"/>`)}</g>`;
}

/**
 * Stripes are 7 wide and repeat every 12, so n of them take 12n − 5. From 212 to 348 there is room
 * for 11, which take 127 and start at 216.5, leaving 4.5 on both sides. Four are drawn even where
 * the road is narrower than they are.
 */
function zebra(approach: Approach, { from, depth }: Crossing): Markup {
  const left = 282 - room(approach, 0, from);
  const right = 278 + room(approach, 1, from);
  const stripes = Math.max(4, Math.floor((right - left) / 12));
  const start = (left + right - (12 * stripes - 5)) / 2;
  return html`<path fill="#fff" d="${Array.from({ length: stripes }, (_, i) => `M${short(start + 12 * i)} ${280 - from}h7v${-depth}h-7z`).join('')}"/>`;
}

/** The line between two lanes; beside a variable lane it runs in a zigzag. */
function divider(lanes: readonly SpotLane[], i: number, end: number): string {
  // Lanes are counted from the centre line outwards, so x falls as `i` grows. `i` must be at least
  // 1, as the lane before it is read too.
  const x = laneEdge(i);
  if (lanes[i - 1].t !== 'variable' && lanes[i].t !== 'variable') return `M${x} ${LANES_TOP}V${end}`;
  // Turns follow every 6 units, to the left and right by 3.5. With `end` at 110 there are nine,
  // the last exactly at 110; otherwise the line stops less than one step short.
  const turns = Array.from(
    { length: Math.floor((end - LANES_TOP) / 6) },
    (_, k) => `L${x + (k % 2 ? 3.5 : -3.5)} ${62 + 6 * k}`,
  );
  return `M${x} ${LANES_TOP}${turns.join('')}`;
}

/** The edge of a flared lane, where the road widens for it. */
function taper({ half }: Approach, lane: SpotLane, i: number): Markup {
  // The first lane narrows from 252 to the centre line at 280, the others from their inner edge
  // outwards.
  const x = i ? laneEdge(i) : 252;
  // A taper of 30, also used where none is given, draws 66 long. One of 50 would give 110 and is
  // held at 84, so the tip never rises above 31.
  const length = clamp(2.2 * num(lane.taper, 30), 20, 84);
  // The tip moves out by one lane at most, and stays 6 inside the edge of the road.
  const tip = i ? Math.max(280 - half + 6, x - LANE) : 280;
  return html`<path d="M${x} 125V115L${tip} ${115 - length}" fill="none" stroke="#fff" stroke-width="1.4" stroke-dasharray="5 3"/><path d="M${x - 3} 117h6L${x} 108z" fill="#fff"/>`;
}

interface Span {
  left: number;
  right: number;
}

/** The part of the junction that the lanes' waiting area takes, beside the centre line. */
function waitingSpan(lanes: readonly SpotLane[], takesPart: (lane: SpotLane) => boolean): Span | null {
  const indices = lanes.flatMap((lane, i) => (takesPart(lane) ? i : []));
  if (!indices.length) return null;
  const right = laneEdge(indices[0]);
  // The area reaches from the first to the last lane that takes part, including lanes between them
  // that don't. 71 is the whole room between 207 and 278.
  const width = Math.min(71, right - laneEdge(indices[indices.length - 1] + 1));
  // Shifts the area into that room without changing its width: a right edge of 220 and a width of
  // 24 would start at 196, so it becomes 207 to 231.
  const left = Math.min(278 - width, Math.max(207, right - width));
  return { left, right: left + width };
}

/** The ends of waiting areas: just past the crossing, and well inside the junction. */
const WAIT_END = 240;

function throughArea({ left, right }: Span, top: number, palette: DiagramPalette, edge: Markup): Markup {
  const width = right - left;
  // The arrows sit a little right of the middle, and 1.5 further in a narrow area: 207 to 231 puts
  // them at 223.5.
  const x = left + width / 2 + 3 + (width <= 26 ? 1.5 : 0);
  const combs = [188, 208, 228].map((y) => `M${left} ${y}H${right}`).join('');
  // Vehicles drive down the drawing towards the junction, so the arrows are turned by 180 degrees.
  return html`<rect x="${left}" y="${top}" width="${width}" height="${WAIT_END - top}" rx="3" ${edge}/>
    <path d="${combs}" stroke="${palette.waStroke}" stroke-dasharray="4 3"/>
    ${[0.72, 0.95].map((t) => html`<g transform="translate(${x} ${short(top + t * (WAIT_END - top))}) rotate(180) scale(.66)">${spotArrowIcon('straight', palette.waArrow)}</g>`)}`;
}

/** A band that bends towards the side into which its vehicles turn. */
function leftArea({ left, right }: Span, top: number, palette: DiagramPalette, edge: Markup): Markup {
  const c = (left + right) / 2;
  // Half the width of the band, which is thus never wider than 20, however many lanes wait in it.
  const h = Math.min(10, (right - left) / 2);
  const arrows = [
    [0.42, 171],
    [0.8, 140],
  ].map(([t, turn]) => {
    // The arrows lie on the quadratic curve that the band follows, from (c, top) by way of (c,
    // 240) to (c + 15, 240). With `top` at 180, t = 0.8 gives c + 9.6 and 237.6. The path below
    // writes 240 out, so it must move along with `WAIT_END`.
    const y = (1 - t) ** 2 * top + (2 * t - t * t) * WAIT_END;
    return html`<g transform="translate(${short(c + 15 * t * t)} ${short(y)}) rotate(${turn}) scale(.5)">${spotArrowIcon('left', palette.waArrow)}</g>`;
  });
  return html`<path d="M${c - h} ${top}Q${c - h} 240 ${c - h + 15} ${240 - h}L${c + h + 15} ${240 + h}Q${c + h} 240 ${c + h} ${top}Z" ${edge}/>${arrows}`;
}

function waitingAreas({ palette }: Drawing, approach: Approach): Markup {
  const top = 283 - crossingOf(approach).from;
  const edge = html`fill="${palette.waFill}" stroke="${palette.waStroke}" stroke-dasharray="6 4"`;
  const spanOf = (types: readonly LaneType[]) =>
    waitingSpan(approach.lanes, (lane) => !!lane.wa && types.includes(lane.t));
  let through = spanOf(SPOT_WA_STRAIGHT);
  let left = spanOf(SPOT_WA_LEFT);
  // Spans worked out separately could overlap, so two areas get fixed places instead, with the
  // left turn beside the centre line and a gap of 23 between them.
  if (through && left) {
    through = { left: 207, right: 231 };
    left = { left: 254, right: 278 };
  }
  return html`${through && throughArea(through, top, palette, edge)}${left && leftArea(left, top, palette, edge)}`;
}

const RIGHT_TURN_INTO: Record<string, string> = { N: 'W', E: 'N', S: 'E', W: 'S' };

/** Parts the right-turn lane from its neighbour at the crossing, with the line along which it turns. */
function rightTurnIsland({ s, palette, approaches }: Drawing, approach: Approach): Markup | false {
  const { ref, lanes } = approach;
  // An island needs a neighbouring lane to part from and a road to turn into. A direction missing
  // from the table matches no approach, and so gets none.
  if (!s.chanIsle || lanes.length < 2 || !approaches.some((a) => a.ref === RIGHT_TURN_INTO[ref]))
    return false;
  const x = laneEdge(lanes.length - 1);
  // The island is drawn for a crossing that begins at 115 and shifted for others: one at 105 moves
  // it down by 10. The dashed turning line stays put.
  return html`<g transform="translate(0 ${115 - crossingOf(approach).from})"><path d="M${x} 130L${x + 9} 175Q${x + 9} 180 ${x + 2} 180L${x - 7} 180Q${x - 9} 180 ${x - 9} 175Z" fill="${palette.median}" stroke="#fff" stroke-width="1.5"/></g>
    <path d="M${x - 12} 120Q${x - 12} 264 ${x - 52} 264" fill="none" stroke="${palette.waStroke}" stroke-width="1.5" stroke-dasharray="5 4"/>`;
}

/** Centre line, crossing, stop line and lane lines. */
export function roadMarkings({ s, palette }: Drawing, approach: Approach): Markup {
  const { lanes } = approach;
  const crossing = crossingOf(approach);
  const { stopLine } = crossing;
  // The stop line takes the last 4 units, and the lane lines end 4 before it.
  const lanesEnd = stopLine - 8;
  // Approaches of nearly one direction leave each other no room.
  const entry = Math.max(4, room(approach, 0, 280 - stopLine));
  const bands = lanes.map(
    (lane, i) =>
      lane.t === 'variable' &&
      html`<rect x="${laneEdge(i + 1)}" y="${LANES_TOP}" width="${LANE}" height="${lanesEnd - LANES_TOP}" fill="${palette.varBand}"/>`,
  );
  // Without the first lane there is one entry for each boundary, and `i + 1` restores the lane's
  // index. A single lane gives an empty path.
  const dividers = lanes.slice(1).map((_, i) => divider(lanes, i + 1, lanesEnd));
  // Later shapes cover earlier ones, so the bands come before the dividers, whose zigzag would
  // otherwise vanish under them. With `entry` at its least, 4, the stop line has width 0 and never
  // a negative one.
  return html`<path d="M280 ${s.type === 'custom' ? 0 : -320}V${stopLine}" stroke="${palette.yellow}" stroke-width="2"/>
    ${s.median && median(palette, stopLine - 4)}${zebra(approach, crossing)}
    <rect x="${short(284 - entry)}" y="${stopLine - 4}" width="${short(entry - 4)}" height="4" fill="#fff"/>
    ${bands}<path d="${dividers.join('')}" fill="none" stroke="#fff" stroke-width="1.8" stroke-linejoin="round"/>
    ${lanes.map((lane, i) => lane.exp && taper(approach, lane, i))}`;
}

/** What only standard junctions have beyond the stop line and in the exit half. */
export function junctionMarkings(drawing: Drawing, approach: Approach): Markup {
  return html`${waitingAreas(drawing, approach)}${rightTurnIsland(drawing, approach)}
    <g opacity=".55">${[290, 312].map((x) => html`<g transform="translate(${x} 80)">${spotArrowIcon('straight', drawing.palette.exitArrow)}</g>`)}</g>`;
}
