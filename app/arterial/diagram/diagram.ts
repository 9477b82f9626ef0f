/** The time-space diagrams of the page: trial section of 干线优化 and time-space popup of 绿波监控. */
import { byId, html, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { clamp } from '../../core/model/numbers.ts';
import type { WavesEnded } from './diagram-bands.ts';
import { timeSpaceDrawing } from './diagram-drawing.ts';
import type { DiagramStyle } from './diagram-frame.ts';
import { DIAGRAM_WIDTH, LEAST_HEIGHT } from './diagram-layout.ts';
import { BAND, bandPolygonPts, dirBarSegs, SIG, YEL_CLEAR } from './signal-bars.ts';

/** Smallest text on screen, in pixels. */
const LEGIBLE = 11;

type Palette = Omit<DiagramStyle, 'minText'>;
const palettes = new Map<string | undefined, Palette>();

/**
 * Colours are written into the drawing, so that an exported picture keeps them; they come from the roles of a theme, that
 * in force if no other is asked for.
 */
function palette(theme = document.documentElement.dataset.theme): Palette {
  const known = palettes.get(theme);
  if (known) return known;
  const themed = document.createElement('i');
  if (theme) themed.dataset.theme = theme;
  document.body.append(themed);
  const roles = getComputedStyle(themed);
  const role = (name: string) => roles.getPropertyValue(name).trim();
  const colours = {
    font: role('--font'),
    ground: role('--panel'),
    ink: role('--ink'),
    inkSoft: role('--ink-2'),
    inkFaint: role('--ink-3'),
    up: role('--up-text'),
    down: role('--down-text'),
    grid: role('--line'),
    gridStrong: role('--edge'),
  };
  themed.remove();
  palettes.set(theme, colours);
  return colours;
}

interface Size {
  width: number;
  height: number;
}
/** What an element shows, and how large it is: asking the page for that would cost a layout at every redraw. */
interface Shown extends Size {
  look: Look;
  line: Line;
  solution: Solution | null;
}
const shown = new WeakMap<Element, Shown>();

/** In drawing units: the smaller the drawing is shown, the larger its smallest text. */
function legibleText(shrunk: number): number {
  return Math.round(LEGIBLE * clamp(shrunk, 1, 1.65) * 2) / 2;
}

interface Look {
  minText: number;
  /** In drawing units; 0 lets the drawing be as high as it wants. */
  height: number;
}

/** A drawing marked with `data-fit` fills its element, whose height the page gives. */
function lookFor(svg: Element, { width, height }: Size): Look {
  const fits = svg.hasAttribute('data-fit') && width > 0;
  return {
    minText: legibleText(Math.max(width && DIAGRAM_WIDTH / width, fits ? LEAST_HEIGHT / height : 0)),
    height: fits ? Math.round((height / width) * DIAGRAM_WIDTH) : 0,
  };
}

/** Size of text that is laid over an element's drawing. */
export const textSizeOver = (svg: Element): number => shown.get(svg)?.look.minText ?? LEGIBLE;

const followSize = (entries: ResizeObserverEntry[]): void => {
  for (const { target, contentRect } of entries) {
    const last = shown.get(target);
    if (!last) continue;
    last.width = contentRect.width;
    last.height = contentRect.height;
    const { minText, height } = lookFor(target, last);
    if (last.width && (minText !== last.look.minText || height !== last.look.height))
      qv.renderDiagramV2(last.line, last.solution, target.id);
  }
};
let sizes: ResizeObserver | null = null;

/** What an element shows as a drawing of its own, on white and as high as it wants: for documents, whatever the window shows. */
export function wholeDiagram(svg: SVGSVGElement): SVGSVGElement {
  const copy = svg.cloneNode() as SVGSVGElement;
  const { line, solution } = shown.get(svg)!;
  const style = { ...palette('light'), minText: LEGIBLE };
  const ended = wavesEnded(line, solution);
  const drawing = timeSpaceDrawing(line, solution, `${svg.id}Copy`, style, 0, ended);
  // On the page this stands beside the diagram.
  const reasons = (ended.up ?? ended.down)?.split('；') ?? [];
  const height = drawing.height + 20 * reasons.length;
  const notes = reasons.map(
    (reason, i) => html`<text x="12" y="${drawing.height + 20 * i + 6}">${reason}</text>`,
  );
  copy.setAttribute('viewBox', `0 0 ${drawing.width} ${height}`);
  put(
    copy,
    html`<rect width="${drawing.width}" height="${height}" fill="${style.ground}"/>${drawing.content}<g font-family="${style.font}" font-size="13" fill="${style.ink}">${notes}</g>`,
  );
  return copy;
}

/** Saved plans promise what they would bring; the line's own has to keep it. */
function wavesEnded(line: Line, solution: Solution | null): WavesEnded {
  if (!solution || solution !== line.solution) return {};
  const { up, down, text } = qv.qvWaveNow(line);
  return { ...(!up && { up: text }), ...(!down && { down: text }) };
}

const operations = {
  SIG,
  BAND,
  YEL_CLEAR,
  dirBarSegs,
  bandPolygonPts,

  svgEl(tag: string, attributes: Record<string, string | number> = {}, text?: string | number): SVGElement {
    const el = document.createElementNS('http://www.w3.org/2000/svg', tag);
    for (const [name, value] of Object.entries(attributes)) el.setAttribute(name, String(value));
    if (text !== undefined && text !== null) el.textContent = String(text);
    return el;
  },

  renderDiagramV2(line: Line, solution: Solution | null, id = 'diagram'): void {
    const svg = byId<SVGSVGElement>(id);
    if (!svg) return;
    const { width, height } = shown.get(svg) ?? { width: svg.clientWidth, height: svg.clientHeight };
    const look = lookFor(svg, { width, height });
    const style = { ...palette(), minText: look.minText };
    const drawing = timeSpaceDrawing(line, solution, id, style, look.height, wavesEnded(line, solution));
    svg.setAttribute('viewBox', `0 0 ${drawing.width} ${drawing.height}`);
    put(svg, drawing.content);
    if (!shown.has(svg)) {
      sizes ??= new ResizeObserver(followSize);
      sizes.observe(svg);
    }
    shown.set(svg, { line, solution, width, height, look });
  },

  renderDiagram(): void {
    qv.renderDiagramV2(qv.qvCurLine(), qv.calculate());
  },

  adjustScale(): void {
    qv.renderDiagram();
  },
};
type DiagramOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DiagramOperations {}
}

export function install(): void {
  define(operations);
}
