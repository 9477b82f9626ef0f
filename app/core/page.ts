/** What several subsystems share about the page, and the work that waits for the first render. */
import { tolerate } from './registry.ts';

export type LatLng = [lat: number, lng: number];

/** The few page-wide variables that several modules share. A module's own view state stays in the module. */
export const page = {
  /** The centre last applied to the maps, and the city it belongs to. */
  __qvCityCenter: null as LatLng | null,
  __qvCityCenterCity: '',
  /** The last real city switched to (never the nationwide view). */
  __qvLastRealCity: '',
};

const afterFirstRender: { name: string; work: () => void }[] = [];

/** Work that runs once the page stands: after the first render, in order of registration. */
export function whenReady(name: string, work: () => void): void {
  afterFirstRender.push({ name, work });
}

export function runReady(): void {
  for (const { name, work } of afterFirstRender.splice(0)) tolerate(name, work);
}
