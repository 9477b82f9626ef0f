/** What is picked in 绿波监控: an arterial, and the saved plan that its time-space diagram is open for. */
import { byId } from '../../core/kit/markup.ts';
import { expose, qv } from '../../core/kit/registry.ts';
import { state } from '../../core/work/state.ts';

let isPicked = false;
let plan = -1;

/** While the diagram is open, the arterial that it shows is the picked one. */
const isDiagramOpen = (): boolean => byId('solmonTsdp')?.hidden === false;

/** The picked arterial is the current line, so that all that the page shows of one arterial shows the same. */
export const picked = {
  /** None shows all green waves alike. */
  get lineId(): string | null {
    return isPicked || isDiagramOpen() ? qv.qvCurLine().id : null;
  },
  set lineId(id) {
    isPicked = id !== null;
    if (id !== null && qv.qvCurLine().id !== id) qv.selectLine(id);
  },
  /** Index among the saved plans; -1 for none. */
  get plan(): number {
    return state.savedPlans[plan]?.lineId === picked.lineId ? plan : -1;
  },
  set plan(index) {
    plan = index;
  },
};

export function install(): void {
  expose('solCurLineId', () => picked.lineId);
  expose('solCurIdx', () => picked.plan);
}
