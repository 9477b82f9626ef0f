/** What is picked in 绿波监控: an arterial, and the saved plan that its time-space diagram is open for. */
import { byId } from '../../core/kit/markup.ts';
import { expose, qv } from '../../core/kit/registry.ts';
import { prepares } from '../../core/kit/views.ts';
import { state } from '../../core/work/state.ts';

let isPicked = false;
/** By its id: others may come or go before it. */
let plan: number | undefined;

/** The arterial that was there when it was picked, or when anything was last changed. */
let last = '';
/** Another one takes the place of a deleted arterial, but nobody has picked that. */
const isGone = (): boolean => !!last && !qv.lineById(last);

/** While the diagram is open, the arterial that it shows is the picked one. */
const isDiagramOpen = (): boolean => byId('solmonTsdp')?.hidden === false;

/** The picked arterial is the current line, so that all that the page shows of one arterial shows the same. */
export const picked = {
  /** None shows all green waves alike. */
  get lineId(): string | null {
    return (isPicked || isDiagramOpen()) && !isGone() ? qv.qvCurLine().id : null;
  },
  set lineId(id) {
    isPicked = id !== null;
    if (id !== null) last = id;
    if (id !== null && qv.qvCurLine().id !== id) qv.selectLine(id);
  },
  /** Index among the saved plans; -1 for none. */
  get plan(): number {
    return state.savedPlans.findIndex(({ id, lineId }) => id === plan && lineId === picked.lineId);
  },
  set plan(index) {
    plan = state.savedPlans[index]?.id;
  },
};

function followDeletion(): void {
  if (isGone()) {
    qv.solmonCloseTsdp();
    isPicked = false;
  }
  last = qv.qvCurLine().id;
}

export function install(): void {
  prepares(['line', 'lines'], followDeletion);
  expose('solCurLineId', () => picked.lineId);
  expose('solCurIdx', () => picked.plan);
}
