/** The phases of the period being edited: its own list or solved ones, and the popup of a single phase. */

import { on, tellGone, value } from '../../core/kit/events.ts';
import { byId, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed, shows } from '../../core/kit/views.ts';
import type { ArchivePeriod } from '../../core/model/archive.ts';
import { chooseType } from '../../core/model/lone-approach.ts';
import { closeFromOutside, placeUnder, pointPopup } from '../../shell/point-popup.ts';
import { archPhaseToCustom } from '../periods/period-edits.ts';
import { archTimingOf, phaseSeconds } from '../periods/periods.ts';
import { edit, editedStage, periodAt, TIMING_DIALOG } from './open-periods.ts';
import { phaseChoice } from './phase-choice.ts';

const POPUP = 'archPhasePop';

/** Which phase the popup edits, by its place in the cycle. */
let picked = -1;
/** The cycle as that place was picked in it: others may change it from elsewhere. */
let sequence = '';
/**
 * Movements and direction in order, but not the time: changing a length must not look like a
 * changed cycle. A phase `ew_str` without `dir` gives `[["ew_str",null]]`.
 */
const sequenceOf = ({ customPhases = [] }: ArchivePeriod): string =>
  JSON.stringify(customPhases.map(({ k, dir }) => [k, dir]));

/**
 * The period's own array, not a copy, so changes made to it are changes to the period. It is empty
 * when no period is being edited.
 */
const ownPhases = (): NonNullable<ArchivePeriod['customPhases']> => editedStage()?.pr.customPhases ?? [];

/**
 * Queried each time, because redrawing the bar replaces its segments.
 */
const segment = (): HTMLElement | null =>
  document.querySelector<HTMLElement>(`#aeBar .ph-seg[data-ph="${picked}"]`);

const operations = {
  archPhaseModeSet(i: number, mode: 'auto' | 'custom'): void {
    // Works on any period of the open entry, whether or not its drawing is in sight.
    const own = periodAt(i);
    if (!own) return;
    edit(own, () => {
      if (mode === 'custom') archPhaseToCustom(own.e, own.pr);
      else own.pr.phaseMode = 'auto';
    });
  },

  /** A solved phase can be edited too: all of them become the period's own then. */
  archPhaseOpen(i: number, index: number): void {
    const stage = editedStage(i);
    if (!stage) return;
    // Solved phases are not in `customPhases`, so they have to be taken over before one can be
    // addressed by its place.
    if (stage.pr.phaseMode !== 'custom') {
      edit(stage, () => archPhaseToCustom(stage.e, stage.pr));
      qv.showToast('已转为自定义相位，可编辑相位导向');
    }
    const last = (stage.pr.customPhases?.length ?? 0) - 1;
    // The list taken over may be shorter than the bar that was clicked: index 4 with three phases
    // opens place 2. With no phases the place is -1, and the next operation does nothing.
    qv.archPhaseOpenIdx(i, Math.min(index, last));
  },

  /** Opens the popup on one of the period's own phases, at the bar as it is drawn now. */
  archPhaseOpenIdx(i: number, index: number): void {
    if (!editedStage(i)?.pr.customPhases?.[index]) return;
    changed('archive');
    // The bar is drawn at once, because the popup is placed under one of its segments.
    qv.archTimingRender();
    // Set only after the drawing: a popup still open on another phase may be closed by it, which
    // resets `picked` to -1.
    picked = index;
    // Has to match the period before the popup is rendered, or the popup would close itself as
    // outdated.
    sequence = sequenceOf(editedStage(i)!.pr);
    show(pointPopup(POPUP, byId(TIMING_DIALOG)!), true);
    qv.archPhasePopRender();
    byId(POPUP)?.focus({ preventScroll: true });
  },

  archPhaseAddAt(i: number): void {
    const stage = editedStage(i);
    if (!stage) return;
    edit(stage, () => {
      archPhaseToCustom(stage.e, stage.pr);
      // A new phase starts as the east-west through movement with 25 s, and its popup opens
      // directly so that both can be changed.
      stage.pr.customPhases!.push({ k: 'ew_str', time: 25 });
    });
    qv.archPhaseOpenIdx(i, stage.pr.customPhases!.length - 1);
  },

  archPhasePopRender(): void {
    const stage = editedStage();
    const phase = stage?.pr.customPhases?.[picked];
    const el = byId(POPUP);
    // After closing, `picked` is -1 and no phase is found, so a late render ends here without a
    // message.
    if (!stage || !phase || !el) {
      qv.archPhasePopClose();
      return;
    }
    // Someone else changed the order or the movements, so the stored place may now mean another
    // phase. The popup gives up instead of editing the wrong one.
    if (sequenceOf(stage.pr) !== sequence) {
      qv.archPhasePopClose();
      tellGone('该时段的相位', '更改');
      return;
    }
    const { yellow, allRed } = archTimingOf(stage.pr, stage.e.plan);
    const time = phaseSeconds(phase.time);
    // Rounded for the breakdown shown below. A phase of 30 s with 3 s yellow and 2 s all-red
    // leaves 25 s green, and the green never drops below 0.
    const [y, r] = [Math.round(yellow), Math.round(allRed)];
    // A phase with `dir` is passed an empty key, so none of the offered movements appears as
    // chosen.
    put(
      el,
      phaseChoice({
        index: picked,
        key: phase.dir ? '' : phase.k || 'ew_str',
        time,
        split: `绿 ${Math.max(0, time - y - r)} · 黄 ${y} · 全红 ${r}`,
        pick: (key) => on('click', 'archPhasePick', key),
        enterTime: on('change', 'archPhaseTimeIn', value),
        close: on('click', 'archPhasePopClose'),
        remove: on('click', 'archPhaseDelAt'),
      }),
    );
    const at = segment();
    // Without a segment to hang on, the popup stays where it is.
    if (at) placeUnder(el, at);
  },

  archPhasePick(key: string): void {
    const stage = editedStage();
    const phase = ownPhases()[picked];
    if (!stage || !phase) return;
    edit(stage, () => {
      chooseType(phase, key);
      // The popup's own change must be recorded before `edit` announces it. Otherwise the next
      // render would see a different sequence and close the popup as if someone else had made the
      // change.
      sequence = sequenceOf(stage.pr);
    });
  },

  archPhaseTimeIn(seconds: unknown): void {
    const stage = editedStage();
    const phase = ownPhases()[picked];
    if (!stage || !phase) return;
    edit(stage, () => {
      // 180 is also the upper limit of the popup's input field.
      phase.time = phaseSeconds(seconds, 180);
    });
  },

  archPhaseDelAt(): void {
    const stage = editedStage();
    const phases = ownPhases();
    if (!stage || !phases[picked]) return;
    // A cycle needs a phase, so the last one stays.
    if (phases.length < 2) {
      qv.showToast('至少保留一个相位', 'error');
      return;
    }
    // Closing resets `picked` to -1, and `splice(-1, 1)` would remove the last phase instead. The
    // popup closes before the edit so that no render meets the shortened cycle.
    const gone = picked;
    qv.archPhasePopClose();
    edit(stage, () => phases.splice(gone, 1));
  },

  archPhasePopClose(): void {
    const el = byId(POPUP);
    // Focus returns to the phase in the bar if it was inside the popup. This has to come before
    // `picked` is reset, because `segment` searches by it.
    if (el?.contains(document.activeElement)) segment()?.focus({ preventScroll: true });
    show(el, false);
    picked = -1;
  },
};
type PhasePopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PhasePopupOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive'], POPUP, 'archPhasePopRender');
  // Like the close button, a click outside goes through `archPhasePopClose`, so focus and `picked`
  // are handled in one place.
  closeFromOutside(POPUP, () => qv.archPhasePopClose());
}
