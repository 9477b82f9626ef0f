/** What stands around the bars and bands of a time-space diagram: axes, grid, title and legend. */
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Line } from '../../core/model/line.ts';
import { type DiagramLayout, gridStep, timeY } from './diagram-layout.ts';
import { cut, fix, textWidth } from './diagram-text.ts';
import { BAND, SIG } from './signal-bars.ts';

/** Font and colours of the theme in force, and the smallest text that can be read at the size at which the drawing is shown. */
export interface DiagramStyle {
  font: string;
  ground: string;
  ink: string;
  inkSoft: string;
  inkFaint: string;
  /** For words about a direction, where its band's own colour would be hard to read. */
  up: string;
  down: string;
  grid: string;
  gridStrong: string;
  minText: number;
}

/** Text sizes grow when the drawing is shown smaller than it is. */
export const sized = (style: DiagramStyle, size: number, most = size * 1.5): number =>
  fix(Math.max(size, Math.min(style.minText, most)));

/** Beside times of four figures there is no room for their unit: it stands on the axis. */
const isLong = ({ span }: DiagramLayout): boolean => span >= 1000;
/** Where the labels of the times end. */
const LABEL_GAP = 21;

export function axes(l: DiagramLayout, style: DiagramStyle): Markup {
  const x = l.left - 18;
  const y = l.height - l.bottom + 14;
  const size = sized(style, 12, 18);
  return html`<g stroke="${style.inkSoft}" fill="${style.inkSoft}"><path d="M${x} ${y}V${l.top - 8}M${x} ${y}H${l.width - 8}" fill="none" shape-rendering="crispEdges"/><path d="M${x} ${l.top - 12}l-3.5 7h7zM${l.width - 4} ${y}l-7 -3.5v7z" stroke="none"/></g>
<g fill="${style.inkSoft}" font-size="${size}"><text x="${l.left - 46}" y="${l.top - 12}">时间${isLong(l) && '（s）'}</text><text x="${l.width - 14}" y="${y - 3}" text-anchor="end">距离</text></g>`;
}

export function grid(l: DiagramLayout, style: DiagramStyle): Markup {
  const step = gridStep(l);
  const lines = { cycles: '', steps: '' };
  const labels: Markup[] = [];
  const unit = isLong(l) ? '' : 's';
  const longest = textWidth(`${Math.round(l.span)}${unit}`, 1);
  const size = fix(Math.min(sized(style, 10, 18), (l.left - LABEL_GAP) / longest));
  for (let t = 0; t <= l.span + 0.001; t += step) {
    const y = fix(timeY(l, t));
    const whole = t % l.C === 0;
    lines[whole ? 'cycles' : 'steps'] += `M${l.left - 18} ${y}H${l.width - l.right}`;
    labels.push(
      html`<text x="${l.left - LABEL_GAP}" y="${fix(y + 3.5)}"${whole && html` font-weight="600" fill="${style.ink}"`}>${Math.round(t)}${unit}</text>`,
    );
  }
  return html`<path d="${lines.steps}" stroke="${style.grid}" stroke-dasharray="3 3" fill="none"/><path d="${lines.cycles}" stroke="${style.gridStrong}" stroke-width="1.4" fill="none"/>
<g font-size="${size}" text-anchor="end" fill="${style.inkFaint}">${labels}</g>`;
}

const LEGEND = [
  ['上行绿波带', BAND.up.fill, BAND.up.stroke],
  ['下行绿波带', BAND.down.fill, BAND.down.stroke],
  ['绿灯（协调相位）', SIG.g, SIG.g],
  ['黄灯（3s 清空）', SIG.y, SIG.y],
  ['红灯', SIG.r, SIG.r],
] as const;

export function heading(l: DiagramLayout, line: Line, twoBars: boolean, style: DiagramStyle): Markup {
  const facts = [`公共周期 ${l.C}s`, `上行→${line.upDir} / 下行→${line.downDir}`];
  if (twoBars) facts.push('左条=上行灯 / 右条=下行灯');
  if (l.cycles > 2) facts.push(`纵轴 ${l.cycles} 个周期（按行程时间自适应，整条带完整显示）`);
  const info = facts.join(' · ');
  const size = sized(style, 11, 18);
  const titleSize = sized(style, 13.5);

  let x = l.left + 40;
  const legend = LEGEND.map(([text, fill, stroke]) => {
    const at = x;
    x += Math.max(116, 17 + textWidth(text, size) + 12);
    return html`<rect x="${fix(at)}" y="33" width="12" height="12" rx="2" fill="${fill}" stroke="${stroke}"/><text x="${fix(at + 17)}" y="43">${text}</text>`;
  });

  // The facts follow the legend; when they are too long for that, they take the free end of the title's line.
  const after = x + 6;
  const infoWidth = textWidth(info, size);
  const besideLegend = after + infoWidth <= l.width - 8;
  const titleRoom = besideLegend ? l.width - 24 : l.width - 40 - infoWidth;
  const title = cut(`绿波时距图 · ${line.name}`, Math.max(12, Math.floor(titleRoom / titleSize)));
  return html`<text x="12" y="22" font-size="${titleSize}" font-weight="700" fill="${style.ink}">${title}</text>
<g font-size="${size}" fill="${style.inkSoft}">${legend}${
    besideLegend
      ? html`<text x="${fix(after)}" y="43">${info}</text>`
      : html`<text x="${l.width - 12}" y="22" text-anchor="end">${info}</text>`
  }</g>`;
}
