/** The protractor of a custom junction and the handles that turn, delete and add its approaches. */
import { clientX, clientY, event, on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Approach, Drawing } from './approach.ts';
import { pointAt, short } from './kerbs.ts';

// Controls look alike in both themes.
const GREEN = '#3f9b46';
const BLUE = '#409eff';
const ORANGE = '#e8622d';
const RED = '#e74c3c';

const EVERY_5 = Array.from({ length: 72 }, (_, i) => 5 * i);
const EVERY_15 = Array.from({ length: 24 }, (_, i) => 15 * i);

/**
 * A point as path data, given by its angle, its distance from the centre and its offset to the
 * side.
 */
const p = (angle: number, distance: number, aside = 0): string => pointAt(angle, distance, aside).join(' ');
const radial = (angle: number, from: number, to: number): string => `M${p(angle, from)}L${p(angle, to)}`;

/**
 * False where the drawing is not editable, so the element gets no click handler.
 */
const add = ({ editable }: Drawing) => editable && on('click', 'spotProtractorClick', clientX, clientY);

/** The scale under the roads; its guides can be clicked where no road covers them. */
export function protractor(drawing: Drawing): Markup {
  // Ticks at multiples of 15° run from 235 to 248, the others from 241. Each guide is drawn twice:
  // a thin dashed line to see, and a transparent stroke 16 wide to click, since a transparent
  // stroke still takes the pointer while "none" would not.
  return html`<circle cx="280" cy="280" r="248" fill="${drawing.palette.protBg}" stroke="${GREEN}" stroke-width="1.5"/>
    <circle cx="280" cy="280" r="212" fill="none" stroke="${GREEN}" stroke-width=".8" opacity=".6"/>
    <path d="${EVERY_5.map((a) => radial(a, a % 15 ? 241 : 235, 248)).join('')}" stroke="${GREEN}"/>
    <g class="legible" fill="${drawing.palette.label}" text-anchor="middle">${EVERY_15.map((a) => {
      const [x, y] = pointAt(a, 224);
      return html`<text x="${x}" y="${y}" dy=".36em" transform="rotate(${a} ${x} ${y})">${a}°</text>`;
    })}</g>
    <path d="${EVERY_15.map((a) => radial(a, 46, 232)).join('')}" stroke="${GREEN}" stroke-width=".8" stroke-dasharray="4 5" opacity=".5"/>
    ${EVERY_15.map(
      (a) =>
        html`<path class="sp-protractor-line qv-op-btn" d="${radial(a, 46, 232)}" stroke="transparent" stroke-width="16"${add(drawing)}><title>点击「${a}°」中轴线添加进口</title></path>`,
    )}`;
}

/**
 * Marks the middle of an empty junction; it gives way as soon as there is an approach or a name.
 */
const centre = html`<circle cx="280" cy="280" r="14" fill="#fff" stroke="#2e7d32" stroke-width="7"/><circle cx="280" cy="280" r="3" fill="#2e7d32"/>`;

/** Above the roads: the ring that adds an approach, and where each approach points. */
export function approachRing(drawing: Drawing): Markup {
  const { approaches, s } = drawing;
  // The ring is two circles drawn in opposite directions, so the fill leaves the inside open and
  // clicks there reach the guides below. Each arc ends 0.01 beside its start because an arc
  // between identical points is not drawn at all. The arrows ignore the pointer, so the ring can
  // be clicked through them.
  return html`${!approaches.length && !s.name?.trim() && centre}<path class="sp-protractor qv-op-btn" d="M280 32A248 248 0 1 1 279.99 32ZM280 68A212 212 0 1 0 280.01 68Z" fill="transparent"${add(drawing)}><title>点击刻度环添加进口（5° 步进）</title></path>
    ${approaches.map(
      ({ angle }) =>
        html`<g pointer-events="none"><path d="${radial(angle, 186, 244)}" stroke="${ORANGE}" stroke-width="5"/><path d="M${p(angle, 252)}L${p(angle, 238, 7)}L${p(angle, 238, -7)}Z" fill="${ORANGE}"/></g>`,
    )}`;
}

/** Above the markings: the turning handle would take the clicks. */
export function deleteButtons({ approaches, editable }: Drawing): Markup {
  // These stand outside the turned groups, so pointAt does the turning. In the north frame a
  // button is centred at y 14 and overlaps the turning strip, which covers y 0 to 15. The
  // operation gets the index from 0, while an unnamed approach is counted from 1 in the title.
  return html`${approaches.map(({ angle, custom, name }) => {
    const [x, y] = pointAt(angle, 266, -22);
    return html`<g class="sp-arm-del-btn qv-op-btn" data-i="${custom}"${editable && on('click', 'spotDelCustomArm', custom)}><title>删除「${name || `方向${custom + 1}`}」</title><circle cx="${x}" cy="${y}" r="9.5" fill="#fff" stroke="${RED}" stroke-width="1.5"/><path d="M${short(x - 3.5)} ${short(y - 3.5)}l7 7m0 -7l-7 7" stroke="${RED}" stroke-width="2" stroke-linecap="round"/></g>`;
  })}`;
}

/** The handle at the outer end of an approach, in its north frame. */
export function turningHandle({ editable }: Drawing, { custom, half, name }: Approach): Markup {
  // Shared by the strip and the knob, so that a drag can start on either.
  const drag = editable && on('mousedown', 'spotBindCustomDrag', event, custom);
  // Ends of the knob's circular arrow, as angles clockwise from the top on a circle of radius 3.8
  // about (280, 7.5). From 30° to 270° is 240°, more than half a turn, so the path below needs the
  // large-arc flag.
  const arc = [30, 270].map((a) => {
    const rad = (a * Math.PI) / 180;
    return `${short(280 + 3.8 * Math.sin(rad))} ${short(7.5 - 3.8 * Math.cos(rad))}`;
  });
  // The transparent strip spans the whole carriageway: with three lanes half is 86, so it runs
  // from x 194 to 366. The knob comes second to lie on top of it.
  return html`<g class="sp-arm-rot qv-op-btn" data-i="${custom}"${drag}><title>拖动旋转「${name || `进口${custom + 1}`}」进口方向</title><rect x="${280 - half}" y="0" width="${2 * half}" height="15" fill="transparent"/></g>
    <g class="sp-arm-rot qv-op-btn" data-i="${custom}"${drag}><title>拖动旋转进口方向（可 5° 微调）</title><circle cx="280" cy="7.5" r="7.2" fill="#fff" stroke="${BLUE}" stroke-width="1.5"/><path d="M${arc[0]}A3.8 3.8 0 1 1 ${arc[1]}" fill="none" stroke="${BLUE}" stroke-width="1.4"/><path d="M283.2 1.9l1 3.6l-3.6 -.9z" fill="${BLUE}"/></g>`;
}
