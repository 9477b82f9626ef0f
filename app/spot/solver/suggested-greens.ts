/** Greens for junctions whose demand is beyond every cycle formula. */
import type { SpotPhase, SpotSolveResult } from '../../core/model/spot.ts';

/** Effective green that is proposed for a phase while no cycle can be computed, s. */
export function suggestedGreen(res: SpotSolveResult, phase: SpotPhase): number {
  const total = Math.max(60, Math.round(120 - res.L));
  return Math.max(5, Math.round((total * phase.y) / (res.Y || 1)));
}

/** The proposed greens by phase name. */
export function suggestedGreens(res: SpotSolveResult): Record<string, number> {
  return Object.fromEntries(res.phases.map((phase) => [phase.name, suggestedGreen(res, phase)]));
}
