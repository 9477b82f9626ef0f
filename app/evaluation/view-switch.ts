/** 干线评价 and 单点评价, of which 交通评价 shows one. */
import { byId, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';

/**
 * The class and aria-pressed must change together, or the look and what a screen reader announces
 * drift apart. A missing button is passed over.
 */
function mark(id: string, on: boolean): void {
  byId(id)?.classList.toggle('active', on);
  byId(id)?.setAttribute('aria-pressed', String(on));
}

const operations = {
  // Any word but 'spot' selects the line view. The pane is shown before it is rendered, since a
  // Leaflet map made in a hidden box would measure it as having no size.
  evalSwitchSub(which: string): void {
    const [line, spot] = [byId('evalPaneLine'), byId('evalPaneSpot')];
    if (!line || !spot) return;
    const toSpot = which === 'spot';
    show(line, !toSpot);
    show(spot, toSpot);
    mark('evalSubLine', !toSpot);
    mark('evalSubSpot', toSpot);
    if (toSpot) qv.renderEvalSpotPane();
    else qv.renderEvaluationTab();
  },
};
type ViewSwitchOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends ViewSwitchOperations {}
}

export function install(): void {
  define(operations);
}
