/** The cycle as a ring: its phases clockwise from the top, each as long as its share. */

import { missingIn } from '../../core/junction/solver-notes.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define } from '../../core/kit/registry.ts';
import type { SpotSolveResult } from '../../core/model/spot.ts';

const COLOURS = ['#409eff', '#67c23a', '#e6a23c', '#e74c3c', '#9b59b6', '#00b8a9', '#f06eaa', '#8d6e63'];
const [CENTRE, RADIUS, NUMBERS] = [78, 52, 69];
/** Degrees between two phases. */
const GAP = 1.5;

/**
 * Turns an angle in degrees, counted clockwise from the top, into the "x y" text an SVG path
 * takes. Sine goes to x and cosine is subtracted from y because y grows downwards in SVG: point(0,
 * 52) gives "78.00 26.00", the top of the ring, and point(90, 52) gives "130.00 78.00", its right
 * edge.
 */
function point(angle: number, radius: number): string {
  const rad = (angle * Math.PI) / 180;
  return `${(CENTRE + radius * Math.sin(rad)).toFixed(2)} ${(CENTRE - radius * Math.cos(rad)).toFixed(2)}`;
}

function ring({ phases, Cact, C0 }: SpotSolveResult): Markup {
  // A Cact of zero or none falls back to C0, and both the shares and the number in the middle use
  // the result.
  const cycle = Cact || C0;
  let start = 0;
  const arcs = phases.map(({ name, time }, i) => {
    const sweep = (time / cycle) * 360;
    // A phase of 30 s in a cycle of 90 s sweeps 120° and is drawn over 118.5°. The floor of 0.5°
    // keeps a very short phase visible. The gap also keeps a single phase from ending where it
    // starts, since SVG draws nothing for an arc whose two ends coincide.
    const drawn = Math.max(0.5, sweep - GAP);
    const colour = COLOURS[i % COLOURS.length];
    const [x, y] = point(start + drawn / 2, NUMBERS).split(' ');
    // SVG needs the large-arc flag for more than half a turn, or it would draw the short way
    // round. Dividing degrees by 3.6 gives percent, so 120° reads as 33%.
    const arc = html`<path d="M${point(start, RADIUS)}A${RADIUS} ${RADIUS} 0 ${drawn > 180 ? 1 : 0} 1 ${point(start + drawn, RADIUS)}" fill="none" stroke="${colour}" stroke-width="20"><title>相位 ${i + 1} ${name}：${time}s（占周期 ${Math.round(sweep / 3.6)}%）</title></path>
      <text x="${x}" y="${(Number(y) + 4.5).toFixed(2)}" font-size="13" font-weight="700" style="fill:color-mix(in srgb, ${colour} 50%, var(--ink))">${i + 1}</text>`;
    // Advances by the full sweep, not the drawn part, so the gaps do not add up and shift later
    // phases.
    start += sweep;
    return arc;
  });
  return html`<svg viewBox="0 0 156 156" role="img" aria-label="信号周期 ${cycle} 秒" text-anchor="middle">${arcs}
    <text x="${CENTRE}" y="76" font-size="14.5" font-weight="700" style="fill:var(--ink)">C = ${cycle}s</text><text x="${CENTRE}" y="93" font-size="13" style="fill:var(--ink-3)">信号周期</text></svg>`;
}

const MISSING = {
  approaches: '自定义路口尚未添加进口：请点击量角器刻度环逐个添加进口，形成路口后此处展示周期环图。',
  lanes: '各进口还没有车道：点击路口底图中进口旁的「＋」逐条添加，之后此处展示周期环图。',
  flows: '各进口还没有流量：点击路口底图中的车道箭头填写，之后此处展示周期环图。',
} as const;

/**
 * The refusal to calculate is checked before the empty phase list, so an overloaded junction gets
 * its own warning and not a hint about missing input.
 */
function content(res: SpotSolveResult): Markup {
  if (res.noCalc)
    return html`<div class="banner warn"><b>周期环图不可用</b> 总流量比 Y = ${res.Y.toFixed(3)} ≥ 1，1−Y ≤ 0 使配时公式失效；请人工指定周期或先调整车道/流量/相位。</div>`;
  if (!res.phases.length) return html`<div class="banner">${MISSING[missingIn(res.s)]}</div>`;
  return ring(res);
}

const operations = {
  renderSpotRing(res: SpotSolveResult): void {
    put(byId('spotCycleRing'), content(res));
  },
};
type RingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RingOperations {}
}

export function install(): void {
  define(operations);
}
