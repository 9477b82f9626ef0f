/** Every junction drawing on the page, so that all of them can follow a change of the theme. */
import './drawings.css';
import { byId, put } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { drawNow, outdated } from '../../core/kit/views.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import type { SpotDiagramOptions } from './approach.ts';
import { channelisation } from './channelisation.ts';
import { type FlowInput, flowDiagram } from './flow-diagram.ts';
import { resultLoads } from './result-loads.ts';

/** What was drawn last into an element: by reference, so that a redraw shows its latest state. */
type DiagramRegistration =
  { kind: 'diag'; res: { s: SpotDesign }; opt?: SpotDiagramOptions } | { kind: 'flow'; res: FlowInput };

const __qvDiagRes = new Map<string, DiagramRegistration>();

/** Tells a drawing's texts how many of its units a pixel on screen takes, and when there is no room for names. */
const followSize = (entries: ResizeObserverEntry[]): void => {
  for (const { target, contentRect } of entries) {
    const { width, height } = (target as SVGSVGElement).viewBox.baseVal;
    const scale = Math.min(contentRect.width / width, contentRect.height / height);
    if (!(scale > 0)) continue;
    (target as SVGSVGElement).style.setProperty('--px', (1 / scale).toFixed(3));
    target.classList.toggle('small', scale < 0.5);
  }
};
let sizes: ResizeObserver | null = null;

function prepare(el: SVGSVGElement, ground: string): void {
  el.style.setProperty('--ground', ground);
  sizes ??= new ResizeObserver(followSize);
  sizes.observe(el);
}

const operations = {
  /** Draws the channelisation of the record's design into an element with the view box 0 0 560 560. */
  renderSpotDiagram(res: { s: SpotDesign }, svgId = 'spotDiagram', options?: SpotDiagramOptions): void {
    const el = byId<SVGSVGElement>(svgId);
    if (!el) return;
    const palette = qv.qvDiagPal();
    put(el, channelisation(res.s, palette, options, svgId === 'spotDiagram', resultLoads(res)));
    prepare(el, palette.bg);
    __qvDiagRes.set(svgId, { kind: 'diag', res, opt: options });
  },

  /** Draws a junction's turning flows into an element with the view box -40 -48 640 660. */
  renderSpotFlow(res: FlowInput, svgId = 'spotFlow'): void {
    const el = byId<SVGSVGElement>(svgId);
    if (!el) return;
    const palette = qv.qvDiagPal();
    put(el, flowDiagram(res, palette));
    prepare(el, palette.flowBg);
    __qvDiagRes.set(svgId, { kind: 'flow', res });
  },

  /** Draws anew, in the theme that is in force now, whatever takes its colours while it is drawn. */
  qvDiagRefreshAll(): void {
    for (const [id, drawn] of [...__qvDiagRes]) {
      if (!byId(id)) __qvDiagRes.delete(id);
      else if (drawn.kind === 'flow') attempt('renderSpotFlow', drawn.res, id);
      else attempt('renderSpotDiagram', drawn.res, id, drawn.opt);
    }
    outdated('theme');
    drawNow();
  },
};
type DrawnDiagramOperations = typeof operations & { __qvDiagRes: typeof __qvDiagRes };
declare module '../../core/kit/registry.ts' {
  interface Registry extends DrawnDiagramOperations {}
}

export function install(): void {
  define({ ...operations, __qvDiagRes });
}
