/** The junctions of a time-space diagram: their reference lines, and name, offset and distance below the axis. */
import { html, type Markup } from '../../core/kit/markup.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import { type DiagramStyle, sized } from './diagram-frame.ts';
import type { DiagramLayout } from './diagram-layout.ts';
import { cut, fix, spread, textWidth } from './diagram-text.ts';
import { distinctNames } from './short-names.ts';

/** Free room between two labels. */
const GAP = 8;

/** How the labels of a line are written: the more junctions, the shorter. */
interface Writing {
  /** More than six junctions: names in several rows. */
  many: boolean;
  /** Figures without their words, which then stand once, left of the first junction. */
  brief: boolean;
  /** Where the first label may begin, and how wide a label may be. */
  from: number;
  room: number;
  name: number;
  note: number;
  perRow: number;
}

function writingFor(l: DiagramLayout, count: number, style: DiagramStyle): Writing {
  const many = count > 6;
  const brief = textWidth('相位差 00s', 10) > l.width / count - GAP;
  const from = brief ? l.left - 8 : 2;
  const room = (l.width - from - 2) / count - GAP;
  const wanted = room >= 66 ? 6 : room >= 44 ? 4 : 2;
  const name = sized(style, many ? 11 : 11.5, many ? Math.max(11, room / wanted) : 16);
  const note = sized(style, 10, Math.max(10, room / textWidth(brief ? '000m' : '相位差 00s', 1)));
  const perRow = clamp(Math.floor(room / name + 0.01), 2, 6);
  return { many, brief, from, room, name, note, perRow };
}

const mostRows = ({ perRow }: Writing): number => (perRow < 4 ? 3 : 2);
const nameChars = (writing: Writing): number => (writing.many ? writing.perRow * mostRows(writing) : 9);

function nameRows(name: string, writing: Writing): string[] {
  const { many, perRow } = writing;
  if (!many) return [cut(name, nameChars(writing))];
  const most = mostRows(writing);
  const chars = [...cut(name, perRow * most)];
  const rows: string[] = [];
  while (chars.length) {
    // The sign for missing characters hangs on the last row.
    rows.push(chars.splice(0, rows.length === most - 1 ? perRow + 1 : perRow).join(''));
  }
  return rows;
}

interface Label {
  rows: string[];
  offset: string;
  distance: string;
  /** Everything, for the pointer. */
  tip: string;
  width: number;
}

function labelsOf(line: Line, solution: Solution, writing: Writing): Label[] {
  const { brief, room, name, note } = writing;
  const names = distinctNames(line.intersections.map(junctionName), nameChars(writing));
  return line.intersections.map((it, i) => {
    const rows = nameRows(names[i], writing);
    const shown = `${solution.rows[i].offsetShown}s`;
    const metres = `${Math.max(0, Math.round(num(it.distance)))}m`;
    const offset = i ? `相位差 ${shown}` : '起点';
    const texts = { offset: brief && i ? shown : offset, distance: brief ? metres : `间距 ${metres}` };
    const width = Math.max(
      ...rows.map((row) => textWidth(row, name)),
      ...Object.values(texts).map((text) => textWidth(text, note)),
    );
    return {
      rows,
      ...texts,
      tip: `${junctionName(it, i)}\n${offset} · 间距 ${metres}`,
      width: (brief ? Math.min(room, width) : width) + GAP,
    };
  });
}

/** Where junctions stand close, their labels move apart, and a short line leads to each. */
export function junctions(l: DiagramLayout, line: Line, solution: Solution, style: DiagramStyle): Markup {
  const writing = writingFor(l, line.intersections.length, style);
  const labels = labelsOf(line, solution, writing);
  const centres = spread(
    l.xs,
    labels.map((label) => label.width),
    writing.from,
    l.width - 2,
  );

  const base = l.height - l.bottom;
  const rows = Math.max(...labels.map((label) => label.rows.length));
  const rowHeight = Math.max(13, writing.name * 1.12);
  const noteHeight = Math.max(15, writing.note * 1.2);
  // Names in one row take the closer spacing of short lines.
  const nameY = base + (rows > 1 ? 30 : 34) + Math.max(0, writing.name - 12);
  const noteY = Math.max(base + (rows > 1 ? 58 : 50), nameY + (rows - 1) * rowHeight + writing.note * 1.35);

  const references = l.xs.map((x) => `M${fix(x)} ${l.top - 6}V${base + 14}`).join('');
  const leaders = l.xs
    .map((x, i) =>
      Math.abs(centres[i] - x) > 4 ? `M${fix(x)} ${base + 14}L${fix(centres[i])} ${base + 20}` : '',
    )
    .join('');
  const text = (x: number, y: number, content: string, look: Markup | false = false) =>
    html`<text x="${fix(x)}" y="${fix(y)}"${look}>${content}</text>`;
  const strong = html` font-size="${writing.name}" font-weight="600" fill="${style.ink}"`;
  const faint = html` fill="${style.inkFaint}"`;
  const heading = (y: number, word: string) => text(l.left - 18, y, word, html` text-anchor="end"${faint}`);
  return html`<g stroke="${style.gridStrong}" fill="none"><path d="${references}" stroke-dasharray="4 4"/><path d="${leaders}"/></g>
<g text-anchor="middle" font-size="${writing.note}" fill="${style.inkSoft}">${labels.map(
    (label, i) =>
      html`<g><title>${label.tip}</title>${label.rows.map((row, k) => text(centres[i], nameY + k * rowHeight, row, strong))}${text(centres[i], noteY, label.offset)}${text(centres[i], noteY + noteHeight, label.distance, faint)}</g>`,
  )}${writing.brief && [heading(noteY, '相位差'), heading(noteY + noteHeight, '间距')]}</g>`;
}
