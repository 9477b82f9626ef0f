/** The popup of one phase that the user sets for a period. */

import { on, value } from '../../core/kit/events.ts';
import { byId, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { chooseType } from '../../core/model/lone-approach.ts';
import { closeFromOutside, placeUnder, pointPopup } from '../../shell/point-popup.ts';
import { phaseSeconds } from '../periods/periods.ts';
import { phaseChoice } from '../timing/phase-choice.ts';
import { editWizard, openWizard, PHASE_POPUP, WIZARD } from './open-wizard.ts';
import { periodById } from './wizard-periods.ts';
import type { ArchWizPeriod } from './wizard-state.ts';

/**
 * Holds the position and not the phase itself, which is looked up afresh each time. The popup
 * therefore has to close before a phase is taken out.
 */
let __awPhasePop: { id: string; index: number } | null = null;

type OwnPhase = ArchWizPeriod['customPhases'][number];

/**
 * Gives the period's own array, so a change to it changes the wizard. The empty one stands in when
 * there is no wizard, popup or period.
 */
function phases(): OwnPhase[] {
  const w = openWizard();
  return (w && __awPhasePop && periodById(w, __awPhasePop.id)?.customPhases) || [];
}
const picked = () => (__awPhasePop ? phases()[__awPhasePop.index] : undefined);
const segment = (): HTMLElement | null =>
  document.querySelector<HTMLElement>(`#awBar .ph-seg[data-ph="${__awPhasePop?.index}"]`);

/**
 * Changes the phase in place, inside editWizard so that the wizard is rendered afterwards.
 */
function edit(change: (phase: OwnPhase) => void): void {
  const phase = picked();
  if (phase) editWizard(() => change(phase));
}

const operations = {
  archWizPeriodPhasePopOpen(id: string, index: number): void {
    __awPhasePop = { id, index };
    if (!picked()) return;
    const el = pointPopup(PHASE_POPUP, byId(WIZARD)!);
    // Comes before the focus, which a hidden element can't take.
    show(el, true);
    qv.archWizPeriodPhasePopRender();
    el.focus({ preventScroll: true });
  },

  archWizPeriodPhasePopRender(): void {
    const phase = picked();
    const el = byId(PHASE_POPUP);
    // The phase may have gone since the popup was opened; then it closes.
    if (!phase || !el || !__awPhasePop) {
      qv.archWizPeriodPhasePopClose();
      return;
    }
    const { index } = __awPhasePop;
    // A phase with a `dir` of its own marks no type as chosen. Removal is offered only while
    // another phase would be left.
    put(
      el,
      phaseChoice({
        index,
        key: phase.dir ? '' : phase.k || 'ew_str',
        time: phaseSeconds(phase.time),
        pick: (key) => on('click', 'archWizPeriodPhasePopPick', key),
        enterTime: on('change', 'archWizPeriodPhasePopTime', value),
        close: on('click', 'archWizPeriodPhasePopClose'),
        ...(phases().length > 1 && { remove: on('click', 'archWizPeriodPhasePopDel') }),
      }),
    );
    const at = segment();
    if (at) placeUnder(el, at);
  },

  archWizPeriodPhasePopPick(key: string): void {
    edit((phase) => {
      chooseType(phase, key);
    });
  },

  archWizPeriodPhasePopTime(seconds: string): void {
    edit((phase) => {
      phase.time = phaseSeconds(seconds, 180);
    });
  },

  archWizPeriodPhasePopDel(): void {
    // Index and array are read first, because closing forgets both. With no popup the array is
    // empty, so the -1 never reaches `splice`.
    const index = __awPhasePop?.index ?? -1;
    const own = phases();
    if (own.length < 2) {
      qv.showToast('至少保留一个相位', 'error');
      return;
    }
    // Closes before the removal: of three phases without the one at 1, index 1 would mean the
    // former third.
    qv.archWizPeriodPhasePopClose();
    editWizard(() => own.splice(index, 1));
  },

  archWizPeriodPhasePopClose(): void {
    const el = byId(PHASE_POPUP);
    // Comes first, since segment() needs the position that is cleared below. Focus that is already
    // elsewhere stays there.
    if (el?.contains(document.activeElement)) segment()?.focus({ preventScroll: true });
    show(el, false);
    __awPhasePop = null;
  },
};
type PhasePopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PhasePopupOperations {}
}

export function install(): void {
  define(operations);
  closeFromOutside(PHASE_POPUP, () => qv.archWizPeriodPhasePopClose());
}
