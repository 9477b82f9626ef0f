/** Greens for junctions whose demand is beyond every cycle formula. */
import type { SpotDesign, SpotPhase, SpotSolveResult } from '../model/spot.ts';
import { type SolveOptions, spotSolveOf } from './solver.ts';

export const PROPOSED = '总流量比 Y≥1，暂按建议绿灯配时';

/** Effective green that is proposed for a phase while no cycle can be computed, s. */
export function suggestedGreen(res: SpotSolveResult, phase: SpotPhase): number {
  const total = Math.max(60, Math.round(120 - res.L));
  return Math.max(5, Math.round((total * phase.y) / (res.Y || 1)));
}

/** The proposed greens by phase name. */
export function suggestedGreens(res: SpotSolveResult): Record<string, number> {
  return Object.fromEntries(res.phases.map((phase) => [phase.name, suggestedGreen(res, phase)]));
}

/**
 * Times a design with all that was set for it: phases of the user's own, and greens that are proposed anew for its
 * present flows where those were never set by hand.
 */
export function solveAsSet(s: SpotDesign, options?: SolveOptions): SpotSolveResult {
  const solve = () => spotSolveOf(s, { ...options, archPhases: true });
  if (!s.__greensProposed) return solve();
  delete s.__manualGreen;
  const open = solve();
  if (!open.noCalc) return open;
  s.__manualGreen = suggestedGreens(open);
  return solve();
}

/** Whether a timing runs proposed greens: nobody has set them. */
export const isProposed = ({ s, manualTiming, archPhases }: SpotSolveResult): boolean =>
  manualTiming && !archPhases && !!s.__greensProposed;
