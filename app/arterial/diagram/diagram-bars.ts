/** The signal bars of a time-space diagram: one a junction, or one a direction where the two differ. */
import { html, type Markup } from '../../core/kit/markup.ts';
import type { GreenWindow, SolutionRow } from '../../core/model/line.ts';
import { type DiagramLayout, type TimeScale, timeY } from './diagram-layout.ts';
import { fix } from './diagram-text.ts';
import { dirBarSegs, SIG } from './signal-bars.ts';

/** Whether one bar tells the greens of both directions. */
export function sameWindow(a: GreenWindow, b: GreenWindow): boolean {
  const whole = (w: GreenWindow) => w.segs.map(([s, e]) => `${Math.round(s)}-${Math.round(e)}`).join();
  return Math.abs(a.len - b.len) < 0.5 && whole(a) === whole(b);
}

/** True when some junction shows its two directions different greens: then all show up and down side by side. */
export function hasTwoBars(rows: readonly SolutionRow[]): boolean {
  return rows.some((row) => !sameWindow(row.upWin, row.downWin));
}

/** Red is drawn thinner than the bar: it recedes, and the greens can be followed from junction to junction. */
const RED_SHARE = 0.5;

/** One path a colour keeps the drawing small. Green lies on top: it may begin in the cycle before. */
const LAYERS = ['r', 'y', 'g'] as const;

/** One signal bar over the whole time that a drawing shows. */
export function signalBar(
  l: TimeScale & Pick<DiagramLayout, 'C'>,
  win: GreenWindow | null | undefined,
  offset: number,
  centre: number,
  barWidth: number,
): Markup[] {
  const paths = { r: '', y: '', g: '' };
  const oneCycle = dirBarSegs(win, l.C);
  for (let k = -2; k <= Math.ceil(l.span / l.C) + 2; k++) {
    for (const { t0, t1, c } of oneCycle) {
      const from = Math.max(0, t0 + offset + k * l.C);
      const to = Math.min(l.span, t1 + offset + k * l.C);
      if (to - from <= 0.01) continue;
      const y = timeY(l, to);
      const height = fix(Math.max(1, timeY(l, from) - y));
      const width = c === 'r' ? barWidth * RED_SHARE : barWidth;
      paths[c] += `M${fix(centre - width / 2)} ${fix(y)}h${width}v${height}h${-width}z`;
    }
  }
  return LAYERS.filter((c) => paths[c]).map((c) => html`<path d="${paths[c]}" fill="${SIG[c]}"/>`);
}

export function drawBars(l: DiagramLayout, rows: readonly SolutionRow[], twoBars: boolean): Markup {
  return html`<g stroke="#fff" stroke-width="${l.barWidth < 12 ? 0.25 : 0.6}">${rows.map((row, i) => {
    const offset = row.offsetRel ?? row.offset ?? 0;
    if (!twoBars) return signalBar(l, row.upWin, offset, l.xs[i], l.barWidth);
    return [
      signalBar(l, row.upWin, offset, l.xs[i] - l.barWidth / 2 - 1.5, l.barWidth - 4),
      signalBar(l, row.downWin, offset, l.xs[i] + 1.5, l.barWidth - 4),
    ];
  })}</g>`;
}
