/** The one zoom of the two drawings of the design view. */
import { byId, setText } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { clamp } from '../../core/model/numbers.ts';
import { whenReady } from '../../core/work/page.ts';

const STEP = 0.25;
const LEAST = 0.4;
const MOST = 3;
let spotZoomVal = 1;

const operations = {
  /** One step closer (1) or away (-1), or back to the width of the box (0). */
  spotZoomSet(step: number): void {
    const zoom = step ? spotZoomVal + Math.sign(step) * STEP : 1;
    spotZoomVal = Math.round(clamp(zoom, LEAST, MOST) * 100) / 100;
    qv.spotZoomApply();
  },

  spotZoomApply(): void {
    const percent = `${Math.round(spotZoomVal * 100)}%`;
    for (const id of ['spotDiagram', 'spotFlow']) {
      const drawing = byId<SVGSVGElement>(id);
      if (!drawing) continue;
      drawing.style.width = percent;
      // As large as it can be seen whole.
      drawing.classList.toggle('fitted', spotZoomVal === 1);
    }
    for (const id of ['spotZoomLabelA', 'spotZoomLabelB']) setText(id, spotZoomVal === 1 ? '适应' : percent);
    for (const id of ['spotDiaScroll', 'spotFlowScroll']) byId(id)?.scrollTo({ top: 0 });
  },
};
type ZoomOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ZoomOperations {}
}

export function install(): void {
  define(operations);
  expose('spotZoomVal', () => spotZoomVal);
  whenReady('spotZoom', () => qv.spotZoomApply());
}
