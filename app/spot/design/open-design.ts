/** The design that the tab has open, and the road from a change of it to the drawings. */

import { withTurns } from '../../archive/periods/period-plan.ts';
import { normaliseDesign, spotDefault } from '../../core/junction/design.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { byId } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';

/** The arterial that the design was opened from, while it exists. */
export function sourceLine(s: SpotDesign): Line | null {
  return qv.lineById(s.src?.lineId);
}

/** A junction that no arterial holds any more runs on its own. True when that has just come about. */
export function leaveLostArterial(): boolean {
  const s = qv.spotEnsure();
  if (s.ctrlMode !== 'arterial' || qv.spotArterialEligible().ok) return false;
  s.ctrlMode = 'standalone';
  return true;
}

const operations = {
  /** The open design, complete in every field. */
  spotEnsure(): SpotDesign {
    state.spot ??= spotDefault();
    return normaliseDesign(state.spot);
  },

  spotOn(): boolean {
    return byId('tab-spot') !== null;
  },

  /** Only the open design takes the phases of the archive period that it was loaded from. */
  spotSolve(): SpotSolveResult {
    return solveAsSet(qv.spotEnsure(), { follows: !!qv.spotFollows() });
  },

  /**
   * Solves and draws the open design, after it was opened or edited. What the user calculates goes through `spotCalc`,
   * which asks for the right to do so.
   */
  spotShow(): void {
    if (!qv.spotOn()) return;
    leaveLostArterial();
    const res = qv.spotSolve();
    page.__spotRes = res;
    qv.renderSpotDiagram(res);
    qv.renderSpotFlow(withTurns(res));
    qv.renderSpotResult(res);
    qv.spotCtrlRender();
  },

  spotCalc(): void {
    qv.spotShow();
  },

  /** The arterial junction that the design was opened from. */
  spotSrcRef(): Intersection | null {
    const s = qv.spotEnsure();
    return sourceLine(s)?.intersections[s.src?.idx ?? -1] ?? null;
  },
};
type OpenDesignOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends OpenDesignOperations {
    readonly __spotRes: SpotSolveResult | null;
  }
}

export function install(): void {
  define(operations);
  expose('__spotRes', () => page.__spotRes);
}
