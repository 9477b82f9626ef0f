/** The names of the roads on the channelisation drawing: upright, and clear of what else stands there. */
import { html, type Markup } from '../../core/kit/markup.ts';
import { type Approach, control, type Drawing, isControl } from './approach.ts';
import { pointAt, short } from './kerbs.ts';
import { addLaneX } from './lane-figures.ts';

/** As large as the text is where the drawing is shown small. */
const SIZE = 15.5;
const LINE = 16;

/** Width of a text in the size's units: a Chinese character fills one, a Latin letter about 0.6. */
const widthOf = (text: string): number =>
  [...text].reduce((width, char) => width + (char > '\u2e7f' ? 1 : 0.6), 0);

/** Breaks a text into lines of about the same length, none wider than `most`. */
function wrap(text: string, most: number): string[] {
  const count = Math.ceil(widthOf(text) / most);
  if (count < 2) return [text];
  const lines = [''];
  let width = 0;
  for (const char of text) {
    if (width >= (lines.length * widthOf(text)) / count - 0.01) lines.push('');
    lines[lines.length - 1] += char;
    width += widthOf(char);
  }
  return lines;
}

interface Placed {
  lines: string[];
  x: number;
  /** Baseline of the first line, or of the last one where the name grows upwards. */
  y: number;
  last?: boolean;
  anchor: 'start' | 'middle' | 'end';
}

/**
 * Along the north and south roads a long name moves towards the exit half, off the add-lane button. One of several lines
 * moves wholly there, off the lanes' figures.
 */
function placeOnNorthSouth(text: string, approach: Approach): Placed {
  const lines = wrap(text, 10);
  const half = (Math.max(...lines.map(widthOf)) * SIZE) / 2;
  const clear = approach.lanes.length < 8 ? addLaneX(approach) + 13 : 0;
  const from = lines.length > 1 ? 284 : clear;
  const x = Math.max(280, from + half);
  return approach.ref === 'N'
    ? { lines, x, y: 26, anchor: 'middle' }
    : { lines, x: 560 - x, y: 540, last: true, anchor: 'middle' };
}

function placeOnCustom(text: string, { angle }: Approach): Placed {
  const lines = wrap(text, 6);
  const half = (Math.max(...lines.map(widthOf)) * SIZE) / 2;
  const across = Math.abs(Math.cos((angle * Math.PI) / 180));
  const [x, y] = pointAt(angle, 252, 24 + Math.max(0, half - 20) * across);
  return {
    lines,
    x: short(Math.min(556 - half, Math.max(4 + half, x))),
    y: Math.min(552 - LINE * (lines.length - 1), Math.max(14, y)),
    anchor: 'middle',
  };
}

function place(approach: Approach): Placed {
  const text = approach.name || approach.label;
  if (approach.custom >= 0) return placeOnCustom(text, approach);
  if (approach.ref === 'N' || approach.ref === 'S') return placeOnNorthSouth(text, approach);
  // Beside the centre line, in the exit half: that lies below it in the east and above it in the west.
  const lines = wrap(text, 4.7);
  return approach.ref === 'E'
    ? { lines, x: 548, y: 290, anchor: 'end' }
    : { lines, x: 12, y: 279, last: true, anchor: 'start' };
}

/** The upper left corner of a name that grows upwards from the middle of its last line. */
export function cornerOf(approach: Approach): [left: number, top: number] {
  const { lines, x, y } = place(approach);
  return [x - (Math.max(...lines.map(widthOf)) * SIZE) / 2, y - LINE * lines.length];
}

export function roadName(drawing: Drawing, approach: Approach): Markup {
  const { palette } = drawing;
  const { lines, x, y, anchor, last } = place(approach);
  return html`<g class="sp-road-name legible" text-anchor="${anchor}" font-weight="600" fill="${palette.label}" stroke="${palette.labelHalo}" stroke-width="3" paint-order="stroke"${control(drawing, 'nameFn', approach.ref, x, y)}>${isControl(drawing, 'nameFn') && html`<title>点击修改道路名称</title>`}${lines.map(
    (line, i) =>
      html`<text x="${x}" y="${y}" dy="${short(1.05 * (last ? i + 1 - lines.length : i))}em">${line}</text>`,
  )}</g>`;
}
