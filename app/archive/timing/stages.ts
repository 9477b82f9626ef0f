/** Draws a period's lanes and flows into its stage, and takes over what is entered there. */

import { spotSolveOf } from '../../core/junction/solver.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import type { ArmRef } from '../../core/model/spot.ts';
import { hasLanes } from '../periods/approaches.ts';
import { archViewSeedFlow, type Movement, setArmFlow, setMovementFlow } from '../periods/flows.ts';
import { type CycleChoice, chooseCycle, enterCycle, enterTiming } from '../periods/period-edits.ts';
import { designOfPeriod, periodMoves, qvFlowResOf } from '../periods/period-plan.ts';
import type { Timing } from '../periods/periods.ts';
import { edit, editedStage, frontStage, idpOfStage, periodAt, type Stage } from './open-periods.ts';
import { archPeriodTagHTML } from './period-cards.ts';
import { archHeadSel } from './stage-view.ts';

const operations = {
  /** The phases are part of the stage's markup; what is drawn comes once that is on the page. */
  archStagePaint(stage: Stage): void {
    const { e, pr } = stage;
    const idp = idpOfStage(stage);
    tolerate(`${idp}Diag`, () => {
      const plan = designOfPeriod(e, pr);
      const options = stage.flowsOnly ? {} : { clickFn: 'qvLaneClick' as const };
      if (hasLanes(plan)) qv.renderSpotDiagram(spotSolveOf(plan), `${idp}Diag`, options);
    });
    tolerate(`${idp}Flow`, () => {
      const entered = periodMoves(e, pr);
      const res = qvFlowResOf(e, null, entered);
      if (!res) return;
      // Lanes carry whole vehicles: their sums can be off by one from what was entered.
      const moves = Object.fromEntries(
        Object.entries(entered).map(([ref, { L, T, R }]) => [ref, { L, T, R, total: L + T + R }]),
      );
      qv.renderSpotFlow({ ...res, moves, __flowEdit: true }, `${idp}Flow`);
    });
  },

  archHeadSet(i: number, key: 'mode' | 'algo' | 'C', text: string): void {
    const own = periodAt(i);
    if (!own) return;
    const { e, pr } = own;
    const change = () => {
      if (key === 'algo') chooseCycle(e, pr, text as CycleChoice);
      else if (key === 'C') enterCycle(pr, text);
      else if (e.plan) e.plan.mode = text === 'one' ? 'one' : 'sym';
    };
    edit(own, change, key === 'mode');
  },

  archHeadTiming(i: number, key: keyof Timing, text: string): void {
    const own = periodAt(i);
    if (!own) return;
    edit(own, () => enterTiming(own.pr, key, text));
  },

  /** Puts a field over a figure of the flow drawing. Enter or leaving it takes the flow over, Escape does not. */
  archViewOpenEditor(figure: HTMLElement): void {
    const home = figure.closest('.pt-drawing');
    if (!home) return;
    const { ref, mv, v } = figure.dataset;
    const [box, frame] = [figure.getBoundingClientRect(), home.getBoundingClientRect()];
    const field = document.createElement('input');
    Object.assign(field, {
      id: 'archFlowInlineInp',
      type: 'number',
      min: '0',
      max: FIELD_MAX.flow,
      step: '1',
      value: v,
    });
    field.ariaLabel = '流量 pcu/h';
    field.style.left = `${box.left + box.width / 2 - frame.left}px`;
    field.style.top = `${box.top + box.height / 2 - frame.top}px`;

    let isOpen = true;
    const close = (take: boolean, byKey: boolean) => {
      if (!isOpen) return;
      isOpen = false;
      field.remove();
      figure.style.visibility = '';
      if (byKey) figure.focus({ preventScroll: true });
      if (take) qv.archViewFlowMove(ref!, mv as Movement | '*', field.value);
    };
    field.addEventListener('keydown', (e) => {
      if (e.isComposing || !['Enter', 'Escape'].includes(e.key)) return;
      e.preventDefault();
      e.stopPropagation();
      close(e.key === 'Enter', true);
    });
    field.addEventListener('blur', () => close(field.value !== v, false));
    home.append(field);
    figure.style.visibility = 'hidden';
    field.select();
  },

  /** A new flow of one movement or, with `*`, of a whole approach, in the period whose drawing is in front. */
  archViewFlowMove(ref: ArmRef, movement: Movement | '*', flow: unknown): void {
    const stage = frontStage();
    if (!stage) return;
    edit(stage, () => {
      archViewSeedFlow(stage.e, stage.pr);
      if (movement === '*') setArmFlow(stage.e, stage.pr, ref, flow);
      else setMovementFlow(stage.e, stage.pr, ref, movement, flow);
    });
  },
};
const table = {
  ...operations,
  /** Only one period is edited at a time. */
  archStageForEdit: (): Stage | null => editedStage(),
  idpOfStage,
  archHeadSel,
  archPeriodTagHTML,
};
type StageOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends StageOperations {}
}

export function install(): void {
  define(table);
}
