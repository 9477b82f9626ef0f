/** What several subsystems share about the page, and the work that waits for the first render. */

import { qv, tolerate } from '../kit/registry.ts';
import type { ArchivePeriod } from '../model/archive.ts';
import type { LatLng } from '../model/place.ts';
import type { SpotDesign, SpotSolveResult } from '../model/spot.ts';

/** The few page-wide variables that several modules share. A module's own view state stays in the module. */
export const page = {
  /** The centre last applied to the maps, and the city it belongs to. */
  __qvCityCenter: null as LatLng | null,
  __qvCityCenterCity: '',
  /** The last real city switched to (never the nationwide view). */
  __qvLastRealCity: '',
  /** The open single-intersection design as last solved. */
  __spotRes: null as SpotSolveResult | null,
  /** The archive period that the open design is optimised for, and the entry it belongs to. */
  __qvOptFromPeriod: null as ArchivePeriod | null,
  __qvOptFromLedgerId: null as string | null,
  __qvOptFromLedgerName: null as string | null,
  /** The region that the signed-in user is held to. Either may be empty: the province, or the city for a whole one. */
  __qvRegionLock: null as { province: string; city: string } | null,
  /** The user's own city while the page shows another: a guest's, or a region's. `visitCity` sets it. */
  __qvOwnCity: null as string | null,
  /** The city whose junctions the congestion panel ranks: stays on the last real one in the nationwide view. */
  congestionCity: '',
};

/** The result of the open design, which is solved now if that hasn't been done yet. */
export const solvedDesign = (s: SpotDesign): SpotSolveResult =>
  page.__spotRes?.s === s ? page.__spotRes : qv.spotSolve();

/** Says for which archive period, and of which entry, the open design is being optimised; for none without it. */
export function optimisePeriod(
  period: ArchivePeriod | null = null,
  id: string | null = null,
  name: string | null = null,
): void {
  page.__qvOptFromPeriod = period;
  page.__qvOptFromLedgerId = id;
  page.__qvOptFromLedgerName = name;
}

const afterFirstRender: { name: string; work: () => void }[] = [];
let stands = false;

/** Work that runs once the page stands: after the first render, in order of registration, or at once. */
export function whenReady(name: string, work: () => void): void {
  if (stands) tolerate(name, work);
  else afterFirstRender.push({ name, work });
}

export function runReady(): void {
  stands = true;
  for (const { name, work } of afterFirstRender.splice(0)) tolerate(name, work);
}
