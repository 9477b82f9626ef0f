/** The lamp that stands on a junction on every map: its phase, colour and seconds. */
import './lamp-icon.css';
import { inkOn } from '../../core/kit/colours.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { LiveContext, LiveMarkerOptions, LiveState } from '../../core/model/live.ts';
import { qvPhaseStdGlyph } from '../../core/phases/phase-icon.ts';
import { qvLiveTrProg } from '../signal/glide.ts';
import { QV_SEGCOL, SEGMENT_WORD } from '../signal/segments.ts';

/** What the icons have room for. */
export interface ZoomMode {
  /**
   * Null while no map's zoom is known; `qvIconZoomMode` then allows both phase and seconds.
   */
  zoom: number | null;
  arrow: boolean;
  /**
   * Begins at a lower zoom than the phase: zoom 13 has seconds but no arrow.
   */
  remain: boolean;
}

/**
 * Without a state the lamp is gray, which has its own entry among the colours.
 */
const lampOf = (state: LiveState | null): keyof typeof QV_SEGCOL => state?.seg ?? 'gray';

/** The text that tells a pointer what the lamp shows. */
function iconTitle(context: LiveContext | null, state: LiveState | null): string {
  const name = context?.name ?? '';
  if (!state) return `${name} · 无配时方案`;
  const mark = glideMark(context, state);
  // The mark loses its T for the sentence: T1/2 becomes 1/2.
  const shift = mark && ` · ${mark}：相位差过渡中，第 ${mark.slice(1)} 周期`;
  return `${name} · ${state.phase.label} ${SEGMENT_WORD[state.seg]} ${state.remain}s${shift}`;
}

/** The running cycle of a glide, as T1/2. */
export function glideMark(context: LiveContext | null, state: LiveState | null): string {
  // `tr` is asked first, so a context without one needs no look at its progress.
  const glide = state && context?.tr ? qvLiveTrProg(context) : null;
  return glide && !glide.done ? `T${glide.cycleIdx}/${glide.cycles}` : '';
}

/**
 * The heights of the lamp centres, 11 apart, within the housing that reaches from 38 to 77.
 */
const LAMPS = [
  ['red', 46.5],
  ['yellow', 57.5],
  ['green', 68.5],
] as const;

/** Which of them is lit stands at the icon itself, as its class and colour. */
const LAMP_BOX = ((): Markup => {
  // Painted from back to front: the wide glow, a dark ring, then the lamp. All three lamps are in
  // each icon, so changing the light needs no new drawing.
  const lamp = ([name, y]: (typeof LAMPS)[number]) =>
    html`<circle class="lv-glow ${name}" cx="22" cy="${y}" r="7.9" fill="${QV_SEGCOL[name]}"/><circle cx="22" cy="${y}" r="6.3" fill="#1b242b"/><circle class="lv-lamp ${name}" cx="22" cy="${y}" r="5.1" fill="${QV_SEGCOL[name]}"/>`;
  return html`<path d="M20.4 76h3.2v10h-3.2zM15.2 86h13.6v3.2H15.2z" fill="#56646e"/><rect x="10" y="38" width="24" height="39" rx="4" fill="#56646e"/><rect x="9" y="36.4" width="26" height="4.8" rx="2" fill="#74828c"/>${LAMPS.map(lamp)}`;
})();

/**
 * The frame takes `currentColor`, so it follows the colour set on the icon, as the seconds and the
 * phase do.
 */
const plate = (x: number, y: number, w: number, h: number): Markup =>
  html`<rect x="${x}" y="${y}" width="${w}" height="${h}" rx="4" fill="#10181e" stroke="currentColor" stroke-width="1.4"/>`;

/**
 * `relight` replaces the whole class, so the fixed names must be written along with the lit one.
 */
const iconClass = (lit: string): string => `qv-sig-icon qv-sig-live ${lit}`;

/** Writes what changes from second to second into an icon that shows the same phase. */
export function relight(icon: HTMLElement, context: LiveContext, state: LiveState): void {
  const { seg, remain } = state;
  if (!icon.classList.contains(seg)) {
    icon.className = iconClass(seg);
    icon.style.color = QV_SEGCOL[seg];
  }
  // Changes the text node in place. An icon drawn without seconds has no such element and is
  // passed over.
  const seconds = icon.querySelector('.lv-sec')?.firstChild;
  if (seconds) seconds.nodeValue = String(remain);
  icon.title = iconTitle(context, state);
}

export function lampIcon(
  context: LiveContext | null,
  state: LiveState | null,
  options: LiveMarkerOptions,
  { arrow, remain: seconds }: ZoomMode,
): Markup {
  const { badge, badgeColor = '#409eff', noPhase, noSeconds, noMark } = options;
  const remain = seconds && !noSeconds;
  const lit = lampOf(state);
  // Needs room at this zoom, room among the neighbours and a state to take the phase from.
  const glyph = arrow && !noPhase && state && qvPhaseStdGlyph(state.phase, 'currentColor', 9);
  // Without a phase the empty top is cut away: the view box starts at 34 with a height of 56
  // instead of 0 with 90. Both end at 90, so the foot of the post stays at the lower edge, at
  // nearly the same scale.
  const [top, height] = glyph ? [0, 84] : [34, 52];
  // The mark of a glide appears only together with the seconds, under which it stands.
  const mark = remain && !noMark && glideMark(context, state);
  return html`<div class="${iconClass(lit)}" style="color:${QV_SEGCOL[lit]}" title="${iconTitle(context, state)}"><svg width="60" height="${height}" viewBox="0 ${top} 64 ${90 - top}" aria-hidden="true">${
    glyph && html`${plate(14.5, 0.6, 35, 33.6)}<g transform="translate(17 2.2) scale(.25)">${glyph}</g>`
  }${LAMP_BOX}${
    remain &&
    html`${plate(37, 47, 20, 17.5)}<text class="lv-sec" x="47" y="60" fill="currentColor">${state?.remain ?? '--'}</text>`
  }${mark && html`<rect x="36.4" y="65.8" width="27" height="13.4" rx="3" fill="#2567b5"/><text class="lv-mark" x="49.9" y="76.7">${mark}</text>`}${
    badge !== undefined &&
    badge !== '' &&
    html`<circle cx="9.6" cy="79.6" r="8.8" fill="${badgeColor}" stroke="#fff" stroke-width="1.4"/><text class="lv-badge" x="9.6" y="83.8" fill="${inkOn(badgeColor)}">${badge}</text>`
  }</svg></div>`;
}
