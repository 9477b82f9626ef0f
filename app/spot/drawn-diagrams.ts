/** Every junction drawing on the page, so that all of them can follow a change of the theme. */
import { byId, put } from '../core/markup.ts';
import type { SpotDesign, SpotSolveResult } from '../core/model/spot.ts';
import { attempt, define, qv, tolerate } from '../core/registry.ts';
import type { SpotDiagramOptions } from './approach.ts';
import { channelisation } from './channelisation.ts';

interface DiagramRegistration {
  kind: 'diag' | 'flow';
  /** What was drawn: by reference, so that a redraw shows its latest state. */
  res: { s: SpotDesign };
  opt?: SpotDiagramOptions;
}

const __qvDiagRes = new Map<string, DiagramRegistration>();

const operations = {
  /** Draws the channelisation of the record's design into an element with the view box 0 0 560 560. */
  renderSpotDiagram(res: { s: SpotDesign }, svgId = 'spotDiagram', options?: SpotDiagramOptions): void {
    const el = byId<SVGSVGElement>(svgId);
    if (!el) return;
    put(el, channelisation(res.s, qv.qvDiagPal(), options, svgId === 'spotDiagram'));
    __qvDiagRes.set(svgId, { kind: 'diag', res, opt: options });
  },

  /** Redraws every junction drawing and the time-space diagrams in the theme that is in force now. */
  qvDiagRefreshAll(): void {
    for (const [id, { kind, res, opt }] of [...__qvDiagRes]) {
      if (!byId(id)) __qvDiagRes.delete(id);
      else if (kind === 'flow') attempt('renderSpotFlow', res as SpotSolveResult, id);
      else attempt('renderSpotDiagram', res, id, opt);
    }
    for (const id of ['diagram', 'cfgDiagram']) {
      if (!byId(id)?.childElementCount) continue;
      tolerate('renderDiagramV2', () => {
        const line = qv.qvCurLine();
        attempt('renderDiagramV2', line, attempt('solveLine', line) ?? null, id);
      });
    }
  },
};
type DrawnDiagramOperations = typeof operations;
declare module '../core/registry.ts' {
  interface Registry extends DrawnDiagramOperations {}
}

export function install(): void {
  define({ ...operations, __qvDiagRes });
}
