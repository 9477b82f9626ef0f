/** The wizard that is open. Its views and operations share it; only one can be open at a time. */
import { qv } from '../../core/kit/registry.ts';
import type { ArchWizState } from './wizard-state.ts';

export const WIZARD = 'archWizModal';
export const LANE_POPUP = 'awLanePop';
export const PHASE_POPUP = 'awPhasePop';

let __archWiz: ArchWizState | null = null;
export const openWizard = (): ArchWizState | null => __archWiz;
export function setWizard(w: ArchWizState | null): void {
  __archWiz = w;
}

/** Changes what the wizard holds and shows it. Nothing happens once it is closed. */
export function editWizard(change: (w: ArchWizState) => unknown): void {
  if (!__archWiz) return;
  change(__archWiz);
  qv.archWizRender();
}
