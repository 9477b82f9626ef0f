/** The drawings of the login gate: streets behind it, and a crossing with its signals before a globe. */
import { html, type Markup } from '../../core/kit/markup.ts';

const round = (n: number): number => Math.round(n * 10) / 10;

/** A polyline of the points that `at` gives for 0 to 1; points without a place interrupt it. */
function curve(steps: number, at: (t: number) => readonly [number, number] | null): string {
  let path = '';
  let drawing = false;
  // Both ends are included: 60 steps give 61 points.
  for (let i = 0; i <= steps; i++) {
    const point = at(i / steps);
    // The first point, and the first after a gap, gets an M, so no stroke bridges the gap. This
    // also lets finished paths be joined into one `d`.
    if (point) path += `${drawing ? 'L' : 'M'}${round(point[0])} ${round(point[1])}`;
    drawing = point !== null;
  }
  return path;
}

/**
 * In radians: TILT leans the north pole towards the viewer, ROLL then turns the picture so that it
 * leans left.
 */
const TILT = 0.36;
const ROLL = -0.26;
const RADIUS = 164;

/** A place on the globe as seen from in front; null on its far side. */
function onGlobe(lat: number, lng: number): readonly [number, number] | null {
  // On a unit sphere x points right, y up and z at the viewer.
  const x = Math.cos(lat) * Math.sin(lng);
  const y = Math.sin(lat) * Math.cos(TILT) - Math.cos(lat) * Math.cos(lng) * Math.sin(TILT);
  const z = Math.sin(lat) * Math.sin(TILT) + Math.cos(lat) * Math.cos(lng) * Math.cos(TILT);
  if (z < 0) return null;
  const [sin, cos] = [Math.sin(ROLL), Math.cos(ROLL)];
  // SVG counts y downwards, hence the minus. Latitude and longitude 0 land near (267, 292). The
  // centre 252, 236 is repeated in the circle of `globe` and has to move with it.
  return [252 + RADIUS * (x * cos + y * sin), 236 - RADIUS * (y * cos - x * sin)];
}

function globe(): Markup {
  const rad = Math.PI / 180;
  const parallels = [-60, -40, -20, 0, 20, 40, 60].map((lat) =>
    curve(60, (t) => onGlobe(lat * rad, (t * 360 - 180) * rad)),
  );
  // Each runs only from pole to pole, so a full turn takes twelve at 30° apart.
  const meridians = [0, 30, 60, 90, 120, 150, 180, 210, 240, 270, 300, 330].map((lng) =>
    curve(30, (t) => onGlobe((t * 180 - 90) * rad, lng * rad)),
  );
  return html`<circle class="globe" cx="252" cy="236" r="${RADIUS}"/><path class="globe-lines" d="${[...parallels, ...meridians].join('')}"/>`;
}

/** `y` is the upper edge of the head, `foot` where the pole stands. */
function signal(x: number, y: number, width: number, foot: number): Markup {
  // For a width of 58 the height is 153.7; from y = 150 the lamps then sit at about 179, 227 and
  // 274.5.
  const height = width * 2.65;
  const lamp = (colour: string, n: number) =>
    html`<circle class="${colour}" cx="${x}" cy="${round(y + height * (0.19 + 0.31 * n))}" r="${round(width * 0.335)}"/>`;
  // Later shapes cover earlier ones: the head hides the top 4 units of the pole, and the glow, at
  // 0.81 like the green lamp, shows only around it.
  return html`<path class="pole" stroke-width="${round(width * 0.14)}" d="M${x} ${y + height - 4}V${foot}"/>
    <ellipse class="pole-foot" cx="${x}" cy="${foot}" rx="${round(width * 0.17)}" ry="${round(width * 0.065)}"/>
    <rect class="head" x="${x - width / 2}" y="${y}" width="${width}" height="${round(height)}" rx="${round(width * 0.27)}"/>
    <circle class="glow" cx="${x}" cy="${round(y + height * 0.81)}" r="${round(width * 0.43)}"/>
    ${lamp('red', 0)}${lamp('yellow', 1)}${lamp('green', 2)}`;
}

/** The crossing lies on the ground: drawn from above, turned, and seen at an angle. */
function crossing(): Markup {
  const arm = (angle: number) => html`<g transform="rotate(${angle})">
    <path class="centre-line" d="M46 0H138"/>
    <path class="zebra" d="M36-18V18"/>
  </g>`;
  // Transforms apply from the right: turn, flatten, then move. The ellipses match the flattening,
  // 140 × 0.34 = 47.6. The roads reach 150, so the clip path, which `scene` defines, trims them at
  // the edge.
  return html`<ellipse class="side" cx="252" cy="397" rx="140" ry="47.6"/><path class="side" d="M112 379h280v18H112z"/>
    <ellipse class="ground" cx="252" cy="379" rx="140" ry="47.6"/>
    <g clip-path="url(#qvGateGround)"><g transform="translate(252 379) scale(1 .34) rotate(45)">
      <path class="road" d="M-150-22H150V22H-150zM-22-150H22V150H-22z"/>${[0, 90, 180, 270].map(arm)}
    </g></g>`;
}

export const scene = (): Markup => html`<svg class="scene" viewBox="0 0 504 513" aria-hidden="true">
  <clipPath id="qvGateGround"><ellipse cx="252" cy="379" rx="140" ry="47.6"/></clipPath>
  ${globe()}
  <ellipse class="ring dotted" cx="252" cy="393" rx="213" ry="72"/><ellipse class="ring" cx="252" cy="393" rx="179" ry="60"/>
  ${crossing()}${signal(155, 262, 30, 382)}${signal(349, 262, 30, 382)}${signal(252, 150, 58, 351)}
</svg>`;

/** Streets bend a little, as they do on a map. */
const bend = (n: number, t: number): number =>
  14 * Math.sin(n * 1.7 + t * 4) + 26 * Math.sin(n * 0.6 + t * 2);

function streets(gap: number, from: number, skip: number): string {
  let path = '';
  // Runs past the width of 1440 because `bend` can shift a street by up to 40 either way.
  for (let n = 0; from + n * gap < 1540; n++) {
    const x = from + n * gap;
    // A scattered but repeatable value between -1 and 1 for each ninth of a street, so every
    // drawing is the same.
    const part = (t: number) => (Math.sin(n * 12.9 + Math.floor(t * 9) * 78.2) * 43758.5) % 1;
    // With a skip of 0 streets are whole. With 0.55, street 0 lacks its first ninth, where `part`
    // is 0.
    const drawn = (t: number) => !skip || Math.abs(part(t)) > skip;
    path += curve(36, (t) => (drawn(t) ? [x + bend(n, t), t * 900] : null));
    // The same positions serve as heights for the cross streets, which end at 900 and climb 40
    // towards the right.
    if (x < 900) path += curve(54, (t) => (drawn(t) ? [t * 1440, x + bend(n + 5, t) - t * 40] : null));
  }
  return path;
}

export const streetMap =
  (): Markup => html`<svg class="streets" viewBox="0 0 1440 900" preserveAspectRatio="xMidYMid slice" aria-hidden="true">
  <path class="park" d="M0 0H196L142 66 58 100 0 84zM1180 690l84-18 40 22-28 30-92 6z"/>
  <path class="river" d="M0 716C240 740 420 760 620 720S1000 690 1180 740 1360 780 1440 770"/>
  <path class="lane" d="${streets(31, 8, 0.55)}"/><path class="avenue" d="${streets(118, 64, 0)}"/>
</svg>`;
