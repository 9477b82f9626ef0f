/** Figures on coloured pills, as they label the bands of a time-space diagram. */
import { html, type Markup } from '../../core/kit/markup.ts';
import { fix, textWidth } from './diagram-text.ts';

/** A place that a label takes, by its middle. */
export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

export function isFree(taken: readonly Box[], box: Box): boolean {
  return taken.every(
    (b) => Math.abs(b.x - box.x) * 2 >= b.w + box.w || Math.abs(b.y - box.y) * 2 >= b.h + box.h,
  );
}

interface PillKind {
  /** Text size, and how far it may grow. */
  size: number;
  most: number;
  height: number;
  perChar: number;
  pad: number;
}

/** The width of a band along the whole line, and of one between two junctions. */
export const WIDTH_PILL: PillKind = { size: 10.5, most: 18, height: 18, perChar: 6.4, pad: 14 };
export const PAIR_PILL: PillKind = { size: 10, most: 18, height: 16, perChar: 6.2, pad: 11 };

interface PillBox extends Box {
  size: number;
}

/** A pill and its text grow together where small text could not be read. */
export function pillBox(text: string, x: number, y: number, kind: PillKind, minText: number): PillBox {
  const size = Math.max(kind.size, Math.min(minText, kind.most));
  const grown = size / kind.size;
  const w = Math.max(([...text].length * kind.perChar + kind.pad) * grown, textWidth(text, size) + 10);
  return { x, y, w, h: kind.height * grown, size };
}

export function pill(text: string, colour: string, { x, y, w, h, size }: PillBox): Markup {
  return html`<rect x="${fix(x - w / 2)}" y="${fix(y - h / 2)}" width="${fix(w)}" height="${fix(h)}" rx="${fix(h / 2)}" fill="${colour}" stroke="#fff"/><text x="${fix(x)}" y="${fix(y + size * 0.36)}" font-size="${fix(size)}" font-weight="700" text-anchor="middle" fill="#fff">${text}</text>`;
}
