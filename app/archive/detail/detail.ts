/** The dialog 路口档案 of one entry: opening it, its drawings, and the chart that follows the running plan. */
import './detail.css';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { controlMayCall } from '../../core/kit/events.ts';
import { byId, setText } from '../../core/kit/markup.ts';
import { callByName, define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { everySecond, type Timer } from '../../core/kit/time.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { archiveAnyPeriodFlow } from '../periods/flows.ts';
import { designOfPeriod, periodMoves, qvFlowResOf } from '../periods/period-plan.ts';
import { clockText } from '../schemes/windows.ts';
import { withPlansTied } from '../sync/filed-plans.ts';
import { chartNames, detailOf, followedName, STATUS } from './detail-view.ts';
import { followEntryIn } from './follow-entry.ts';

const DIALOG = 'archDetailModal';
const CHART = 'archDetailPeriodFlow';

/**
 * Id of the entry shown last. It outlives the dialog, so an equal id alone doesn't mean that the
 * dialog is still open.
 */
let __adFlowEid = '';
/** The user has chosen a period: the chart no longer follows the clock. */
let __adFlowManual = false;
/**
 * The one ticking timer of the dialog. An opening stops the timer before it, whose callback still
 * holds the entry of that earlier opening.
 */
let __adFlowTimer: Timer | null = null;

/**
 * Without a name, null goes in place of a period's moves and the result rests on the entry alone.
 * Where there is no result, nothing is drawn.
 */
function drawFlow(entry: ArchiveEntry, name: string | undefined, svgId: string): void {
  tolerate(svgId, () => {
    const moves = name === undefined ? null : periodMoves(withPlansTied(entry), { name });
    const res = qvFlowResOf(entry, null, moves);
    if (res) qv.renderSpotFlow(res, svgId);
  });
}

const operations = {
  archiveOpenDetail(id: string): void {
    const entry = entryById(id);
    if (!entry) return;
    const known = withPlansTied(entry);
    const flowPeriod = archiveAnyPeriodFlow(known)?.name;
    // Both this and the choice below must be read before `qvModal` draws the dialog anew, for the
    // select that holds the choice is part of what is drawn.
    const isAgain = id === __adFlowEid && !!byId(CHART)?.checkVisibility();
    const chosen = isAgain && __adFlowManual && byId<HTMLSelectElement>('archDetailPeriodPick')?.value;
    const shown = chosen || followedName(entry);
    qv.qvModal(DIALOG, `路口档案 · ${entry.name || '未命名'}`, detailOf(entry, flowPeriod, shown), {
      width: 'wide',
    });
    __adFlowEid = id;
    // Another entry, or the same one after its chart has gone, starts by following the clock
    // again; a redraw in place keeps the user's period.
    __adFlowManual = !!chosen;
    qv.qvSpotStatusBind(entry, STATUS);
    tolerate('archDetailDiag', () => {
      const period = known.periods?.find(({ name }) => name === flowPeriod);
      const design = (period && designOfPeriod(known, period)) ?? entry.plan;
      // Solved from a copy, because the solver may drop a field of the design it is given.
      if (design) qv.renderSpotDiagram(spotSolveOf({ ...design }), 'archDetailDiag');
    });
    // This drawing stays with the period that has flows. The one below it is the chart that
    // changes with the clock or the user's choice.
    drawFlow(entry, flowPeriod, 'archDetailFlow');
    qv.archDetailFlowRender(entry, shown);
    followEntryIn(DIALOG, entry, () => qv.archiveOpenDetail(id));
    __adFlowTimer?.stop();
    __adFlowTimer = everySecond(CHART, () => {
      setText('archDetailNow', clockText());
      const name = followedName(entry);
      // The period's name on the page serves as memory of what is drawn. When 平峰 gives way to 晚高峰,
      // one tick redraws the chart and writes the new name; the next tick finds them equal and
      // leaves the chart alone.
      if (!__adFlowManual && name !== byId('archDetailPeriod')?.textContent)
        qv.archDetailFlowRender(entry, name);
    });
  },

  /** Draws the flows of a period. For a name that no period bears, these are the flows of the junction's design. */
  archDetailFlowRender(entry: ArchiveEntry, name: string, manual?: boolean): void {
    const pick = byId<HTMLSelectElement>('archDetailPeriodPick');
    if (!pick) return;
    // A manual call leaves the select as it is. The flag isn't cleared here, so the clock takes
    // over again only through `archiveOpenDetail`.
    if (manual) __adFlowManual = true;
    else pick.value = name;
    drawFlow(entry, chartNames(entry).includes(name) ? name : undefined, CHART);
    setText('archDetailPeriod', name);
  },

  archDetailFlowPick(name: string): void {
    const entry = entryById(__adFlowEid);
    if (entry) qv.archDetailFlowRender(entry, name, true);
  },

  /** Closes the dialog and goes on with its entry. */
  archDetailLeave(operation: string, id: string): void {
    // Asked before the dialog closes, so that a refused operation leaves it open.
    if (!controlMayCall(operation)) return;
    qv.qvCloseModal(DIALOG);
    callByName(operation, [id]);
  },
};
type DetailOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DetailOperations {}
}

export function install(): void {
  define(operations);
  // Exposed as functions, since both variables are reassigned and a value taken at install would
  // go stale.
  expose('__adFlowEid', () => __adFlowEid);
  expose('__adFlowManual', () => __adFlowManual);
}
