/** The popups on the drawing of the third step: one for a lane, one for the name of a road or of the junction. */

import { editApproaches } from '../../core/junction/approaches.ts';
import { spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import { CLOSED_LANE, leadsNowhere } from '../../core/junction/open-turns.ts';
import { on, value } from '../../core/kit/events.ts';
import { byId, html, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArmRef } from '../../core/model/spot.ts';
import { closeFromOutside, placeBesidePoint, pointPopup } from '../../shell/point-popup.ts';
import { type LaneField, laneControls } from './lane-step.ts';
import { editWizard, LANE_POPUP, openWizard, WIZARD } from './open-wizard.ts';
import { currentPeriod } from './wizard-periods.ts';

/** `lane` is none for the name of a road; `J` stands for the junction. */
let __awLane: { ref: 'J' | ArmRef; lane?: number; x: number; y: number } | null = null;

/**
 * The target is set first, because rendering reads it and does nothing without one. Focus comes
 * last, as the fields exist only after rendering: the name popup has a text field to take it, the
 * lane popup has none and is focused itself. The wizard must be in the page, since the popup is
 * attached to it.
 */
function open(target: NonNullable<typeof __awLane>): void {
  __awLane = target;
  const el = pointPopup(LANE_POPUP, byId(WIZARD)!);
  show(el, true);
  qv.archWizLanePopRender();
  (el.querySelector<HTMLElement>('input[type="text"]') ?? el).focus({ preventScroll: true });
}

const close = html`<button type="button" class="close-btn" aria-label="关闭"${on('click', 'archWizLanePopClose')}>×</button>`;

const operations = {
  archWizLanePopOpen(ref: ArmRef, lane: number, x: number, y: number): void {
    open({ ref, lane, x, y });
  },

  archWizNameOpen(ref: 'J' | ArmRef, x: number, y: number): void {
    open({ ref, x, y });
  },

  // Builds the content from the design at each call, by approach and lane number, so it can be
  // called again after an edit and shows the present values.
  archWizLanePopRender(): void {
    const w = openWizard();
    const el = byId(LANE_POPUP);
    if (!w || !el || !__awLane) return;
    const { ref, lane: i, x, y } = __awLane;
    const arm = ref === 'J' ? null : spotArmRef(w.design, ref);
    const label = arm ? spotArmLabel(w.design, ref) : '';
    // Missing for a name popup as well as for a lane that is gone, which is why `i` is tested
    // before `lane` below.
    const lane = i === undefined ? undefined : arm?.lanes[i];
    if (i === undefined) {
      const [title, name] = arm ? [`${label} · 道路名称`, arm.name] : ['路口名称', w.name];
      put(
        el,
        html`<div class="point-popup-h"><b>${title}</b>${close}</div><input type="text" aria-label="${title}" value="${name}"${on('change', 'archWizNameKeep', ref, value)}>
          <div class="dialog-foot"><button type="button" class="btn small main"${on('click', 'archWizLanePopClose')}>完成</button></div>`,
      );
    } else if (lane) {
      // The same controls as in the list; they call archWizLaneSet with approach and number
      // themselves and don't go through `__awLane`.
      const { t, q, sat, wa } = laneControls(w, ref, i, lane);
      put(
        el,
        html`<div class="point-popup-h"><b>${label} · 第${i + 1}车道</b>${close}</div>
          <label>车道类型${t}</label><label>流量${q}<span class="unit">pcu/h</span></label>
          ${leadsNowhere(w.design.type, ref, lane.t) && html`<p class="hint">${CLOSED_LANE}</p>`}
          <label>饱和流量${sat}<span class="unit">pcu/h/车道</span></label><label>${wa}待行区<span class="unit">画在停止线之后</span></label>
          <p class="hint">流量按当前时段「${currentPeriod(w).name}」保存；车道类型 / 待行区 / 饱和流量对该路口全部时段生效。</p>
          <div class="dialog-foot"><button type="button" class="btn small danger"${on('click', 'archWizPopLaneDel')}>删除本车道</button>
            <button type="button" class="btn small"${on('click', 'archWizPopLaneAdd')}>＋ 添加车道</button></div>`,
      );
    } else {
      // The lane no longer exists, for example number 3 when only 0 to 2 are left, so the popup
      // closes instead of standing at nothing.
      qv.archWizLanePopClose();
      return;
    }
    // Placed after the content is in, at the point where it was opened, because a lane and a name
    // need popups of different size.
    qv.archWizLanePopPlace(x, y);
  },

  archWizLanePopPlace(x: number, y: number): void {
    const el = byId(LANE_POPUP);
    if (el) placeBesidePoint(el, byId('awDiag'), x, y, 16);
  },

  /** Changes the lane that the popup stands at. */
  archWizLanePopSet(field: LaneField, entered: string | boolean): void {
    // Compared with undefined because 0 is a valid lane number, the first of its approach.
    if (__awLane?.lane !== undefined) qv.archWizLaneSet(__awLane.ref, __awLane.lane, field, entered);
  },

  archWizNameKeep(ref: 'J' | ArmRef, typed: string): void {
    const name = typed.trim();
    // A name of nothing but spaces is ignored, and the former one stays.
    if (!name) return;
    editWizard((w) => {
      // Either branch also marks the name as typed: `nameManual` for the junction, `nameAuto` for
      // a road. If the approach is gone, the values go into a throwaway object and nothing
      // changes.
      if (ref === 'J') Object.assign(w, { name, nameManual: true });
      else
        editApproaches(w.design, () =>
          Object.assign(spotArmRef(w.design, ref) ?? {}, { name, nameAuto: false }),
        );
      // Keeps the design's name equal to the wizard's; after naming a road this writes the same
      // name once more.
      w.design.name = w.name;
    });
  },

  archWizPopLaneAdd(): void {
    // Read before closing, which sets `__awLane` to null.
    const ref = __awLane?.ref;
    qv.archWizLanePopClose();
    if (ref) qv.archWizLaneAdd(ref);
  },

  archWizPopLaneDel(): void {
    const target = __awLane;
    // Closed before the deletion, because the lanes behind the deleted one move up: with lane 1 of
    // three gone, the popup would stand at what had been lane 2.
    qv.archWizLanePopClose();
    if (target?.lane !== undefined) qv.archWizLaneDel(target.ref, target.lane);
  },

  archWizLanePopClose(): void {
    show(byId(LANE_POPUP), false);
    __awLane = null;
  },
};
type DrawingPopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DrawingPopupOperations {}
}

export function install(): void {
  define(operations);
  // Clicks outside end in the same operation as the close button, so the target is forgotten along
  // with the popup.
  closeFromOutside(LANE_POPUP, () => qv.archWizLanePopClose());
}
