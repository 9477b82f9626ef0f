/**
 * Clicks on a channelisation drawing. While a period of the archive is being edited on its own drawing, they are
 * meant for it; otherwise for the open single-intersection design. Drawings elsewhere show other junctions: a
 * click there must not edit a design that is out of sight.
 */
import { byId } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArmRef } from '../../core/model/spot.ts';
import { frontStage } from './open-periods.ts';

function isDesignInReach(): boolean {
  const dialogs = [...document.querySelectorAll('.modal.open, .qv-modal-mask')];
  return byId('spotDiagram')?.checkVisibility() !== false && !dialogs.some((mask) => mask.checkVisibility());
}

const operations = {
  qvLaneClick(arm: ArmRef, lane: number, x: number, y: number): void {
    const stage = frontStage();
    if (stage) stage.flowsOnly || qv.archLaneOpen(stage.i, arm, lane, x, y);
    else if (isDesignInReach()) qv.spotOpenLanePop(arm, lane, x, y);
  },

  qvLaneAdd(arm: ArmRef): void {
    if (frontStage()) qv.showToast('增减车道请到「去优化」的渠化编辑里调整', 'error');
    else if (isDesignInReach()) qv.spotAddLane(arm);
  },

  /** `J` stands for the junction's own name. */
  qvNameClick(arm: 'J' | ArmRef, x: number, y: number): void {
    if (frontStage()) qv.showToast('道路名称请到「去优化」的渠化编辑里修改', 'error');
    else if (isDesignInReach()) qv.spotNameEditOpen(arm, x, y);
  },
};
type DiagramClickOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DiagramClickOperations {}
}

export function install(): void {
  define(operations);
}
