/**
 * The popup of one lane while a period is edited. The flow is the period's; all else belongs to the junction and holds
 * in every period.
 */

import {
  SPOT_WA_LEFT,
  SPOT_WA_STRAIGHT,
  spotArmLabel,
  spotLaneName,
  USUAL_TIMING,
} from '../../core/junction/design.ts';
import { chosenLeftMode, type LeftMode, leftModeOf, leftTurnChoices } from '../../core/junction/left-turn.ts';
import { closedTurns, NO_ROAD, TURN_NAME } from '../../core/junction/open-turns.ts';
import { checked, on, tellGone, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { ArmRef, SpotLane } from '../../core/model/spot.ts';
import { spotPhaseArrowsFull } from '../../core/phases/phase-icon.ts';
import { phaseLabel, phaseShort } from '../../core/phases/phase-names.ts';
import { closeFromOutside, placeBesidePoint, pointPopup } from '../../shell/point-popup.ts';
import { archArmOfPlan } from '../periods/approaches.ts';
import { archViewSeedFlow, setMovementFlow } from '../periods/flows.ts';
import { archAxisOfRef, archLeftPhaseKeys, archSyncLaneProToPhases } from '../periods/left-turns.ts';
import { archLaneFlowVal, archLaneMv } from '../periods/period-edits.ts';
import { archTimingOf } from '../periods/periods.ts';
import { edit, editedStage, type Stage, TIMING_DIALOG } from './open-periods.ts';

/**
 * Id of the popup element, shared by opening, drawing, hiding and the outside-click rule.
 */
const POPUP = 'archLanePop';
/** Least saturation flow of a lane, pcu/h. */
const LEAST = 300;

/** The lane by its place among those of its approach, and the point of the drawing that was clicked. */
let target: { ref: ArmRef; li: number; lanes: string; x: number; y: number } | null = null;

/**
 * A fingerprint of the approach: the lane types in order and nothing else, for example
 * `["left","lr"]`. Editing saturation flow or taper leaves it equal, while adding, removing or
 * retyping a lane changes it.
 */
const lanesOf = (stage: Stage | null, ref: ArmRef): string =>
  JSON.stringify(archArmOfPlan(stage?.e.plan, ref)?.lanes?.map(({ t }) => t));

/**
 * The clicked lane with the stage it belongs to. It is looked up anew for each use and not kept,
 * because the records may be exchanged while the popup is open.
 */
interface OpenLane extends Stage {
  lane: SpotLane;
  ref: ArmRef;
  /**
   * Counted from 0; the heading shows `li + 1`.
   */
  li: number;
}

function openLane(): OpenLane | null {
  // `editedStage` yields null once the editor's drawing is out of sight, so the popup loses its
  // lane however the dialog was closed.
  const stage = target && editedStage();
  if (!stage?.e.plan || !target) return null;
  const { ref, li } = target;
  // The place alone finds whatever lane now stands there. That it is still the clicked one is
  // checked separately, through the fingerprint in `archLanePopRender`.
  const lane = archArmOfPlan(stage.e.plan, ref)?.lanes?.[li];
  return lane ? { ...stage, lane, ref, li } : null;
}

/** Flows belong to the period, all else to every period. */
function editLane(work: (open: OpenLane) => void, common = true): void {
  // If the lane or the stage has gone, the change is dropped silently. `common` defaults to true,
  // so a setter for something that belongs to the period has to pass false; `archLaneSetFlow` is
  // the one that does.
  const open = openLane();
  if (open) edit(open, () => work(open), common);
}

/**
 * Typed as a full record, so a new left-turn mode without a hint fails to compile.
 */
const HINTS: Record<LeftMode, string> = {
  auto: '默认：按左转流量与左转阈值自适应（大流量→单独左转相位，小流量→合放）',
  pro: '已强制单独左转相位（不受阈值影响）',
  perm: '已强制与直行合放（左转流量并入直行）',
};

function leftTurn({ e, pr, lane }: OpenLane): Markup {
  const mode = leftModeOf(lane);
  // A lit chip means a ban, not a permission: `aria-pressed` is true when the key is in the lane's
  // `ltBan`. A lane without that list has no bans.
  const chips = archLeftPhaseKeys(e, pr).map((key) => {
    const banned = !!lane.ltBan?.includes(key);
    const how = banned ? '已限制（该车道左转不在此相位单放）' : '未限制';
    return html`<button type="button" class="chip" aria-pressed="${String(banned)}" title="${phaseLabel(key)}：${how}"${on('click', 'archLaneBanToggle', key)}>${spotPhaseArrowsFull({ key }, 24, 'currentColor')}${phaseShort(key)}</button>`;
  });
  return html`<div class="turn"><b>左转属性（${spotLaneName(lane.t)}）</b>
    ${leftTurnChoices(mode, (choice) => on('click', 'archLaneLt', choice))}
    <p class="hint">${HINTS[mode]}</p></div>
    <div class="turn"><b>已限制左转单独放行相位</b><div class="chips">${chips}</div>
    <p class="hint">点亮的相位 = 该车道左转在这些相位中不再单独放行（并入直行 / 对向通行）。</p></div>`;
}

/**
 * `change` is a ready handler attribute, placed inside the input tag. An undefined `isOn` is
 * allowed because the lane and plan flags are optional.
 */
function tick(label: string, hint: string, isOn: boolean | undefined, change: Markup): Markup {
  return html`<label class="tick"><input type="checkbox"${flag('checked', isOn)}${change}>${label}<span class="unit">${hint}</span></label>`;
}

function content(open: OpenLane): Markup {
  const { e, pr, lane, ref, li } = open;
  // `openLane` returns null for an entry without a plan, so the assertion holds here.
  const plan = e.plan!;
  // The usual rate is the plan's, then the period's timing, then the general default. `||` is
  // deliberate: a rate of 0 counts as not given and falls through.
  const usual = num(plan.satFlow) || archTimingOf(pr, plan).satFlow || USUAL_TIMING.satFlow;
  // The lane's own rate wins. Without one the usual rate is shown, raised to the minimum: a usual
  // rate of 250 appears as 300. The figure is only displayed and is not stored until the field is
  // changed.
  const sat = Math.round(num(lane.sat)) || Math.max(LEAST, usual);
  // The flow field holds the total of the lane's movement on this approach, not the share of this
  // one lane, hence its label.
  const movement = archLaneMv(lane);
  // A movement with no road to leave by keeps its field, but disabled and with the reason below
  // it.
  const isClosed = closedTurns(plan.type, ref).includes(movement);
  // The waiting-area tick appears only for the lane types in these two lists.
  const waits = [...SPOT_WA_LEFT, ...SPOT_WA_STRAIGHT].includes(lane.t);
  // Parts written with `&&` depend on the lane: the taper length needs a widened lane, and the
  // left-turn section needs the type `left`, `leftU` or `lr`. Median and island are read from the
  // plan, so they look the same from whichever lane the popup was opened.
  return html`<div class="point-popup-h"><b>${spotArmLabel(plan, ref)} · 第${li + 1}车道</b><button type="button" class="close-btn" aria-label="关闭"${on('click', 'archLaneClose')}>×</button></div>
    <label>${spotArmLabel(plan, ref)}${TURN_NAME[movement]}合计<input type="number" min="0" max="${FIELD_MAX.flow}" step="10" value="${archLaneFlowVal(e, pr, ref, lane)}"${flag('disabled', isClosed)}${on('change', 'archLaneSetFlow', value)}><span class="unit">pcu/h</span></label>
    ${isClosed && html`<p class="hint">${NO_ROAD}，不能填写流量</p>`}
    <label>饱和流率<input type="number" min="${LEAST}" max="${FIELD_MAX.saturation}" step="50" value="${sat}"${on('change', 'archLaneSetSat', value)}><span class="unit">pcu/h/车道</span></label>
    ${tick('拓展车道', '渐变引入（展宽渐变段）', lane.exp, on('change', 'archLaneSetExp', checked))}
    ${lane.exp && html`<label>渐变段<input type="number" min="5" max="80" step="5" value="${Math.round(num(lane.taper)) || 30}"${on('change', 'archLaneSetTaper', value)}><span class="unit">m</span></label>`}
    ${waits && tick('待行区', '按车道设置，画在停止线之后', lane.wa, on('change', 'archLaneSetWa', checked))}
    <div class="turn"><b>路口几何（全进口生效）</b>
      ${tick('中央分隔带', '各进口中线绿化带', plan.median, on('change', 'archLaneSetMedian', checked))}
      ${tick('右转渠化岛', '转角导流岛与右转弧线', plan.chanIsle, on('change', 'archLaneSetChanIsle', checked))}</div>
    ${['left', 'leftU', 'lr'].includes(lane.t) && leftTurn(open)}
    <p class="hint">流量按本时段保存；饱和流率 / 拓展车道 / 待行区 / 左转属性写入路口渠化，对全部时段生效。</p>`;
}

const operations = {
  archLaneOpen(i: number, ref: ArmRef, li: number, x: number, y: number): void {
    // The click is ignored unless period `i` is the one being edited and its drawing is visible.
    const stage = editedStage(i);
    if (!stage) return;
    // A missing or zero coordinate becomes 280, the middle of the 560-unit drawing. The target
    // must be set before the next check, because `openLane` reads it.
    target = { ref, li, lanes: lanesOf(stage, ref), x: num(x) || 280, y: num(y) || 280 };
    if (!openLane()) return;
    const el = pointPopup(POPUP, byId(TIMING_DIALOG)!);
    show(el, true);
    qv.archLanePopRender();
    // Focus moves into the popup for keyboard use; `preventScroll` keeps the dialog behind it from
    // jumping.
    el.focus({ preventScroll: true });
  },

  archLanePopRender(): void {
    const stage = editedStage();
    // Compares the approach with its fingerprint from the moment of opening. If `["left","lr"]`
    // has become `["lr"]`, place 0 is now another lane, and further edits would land on it. So the
    // popup closes and tells the user why.
    if (stage && target && lanesOf(stage, target.ref) !== target.lanes) {
      qv.archLaneClose();
      tellGone('该路口的车道', '更改');
      return;
    }
    const open = openLane();
    const el = byId(POPUP);
    // Here the lane or the drawing is simply gone, so the popup closes without a message.
    if (!open || !target || !el) {
      qv.archLaneClose();
      return;
    }
    put(el, content(open));
    // The anchor is the point stored at opening, so redraws after an edit keep the popup beside
    // the lane that was clicked.
    placeBesidePoint(el, byId('aeDiag'), target.x, target.y, 16);
  },

  archLaneClose(): void {
    show(byId(POPUP), false);
    // Clearing the target makes `openLane` return null, so a setter called after closing changes
    // nothing.
    target = null;
  },

  archLaneSetFlow(flow: unknown): void {
    editLane(({ e, pr, ref, lane }) => {
      // Seeding comes before the typed value is set, so that the value is written over the seeded
      // flows and not the other way round.
      archViewSeedFlow(e, pr);
      setMovementFlow(e, pr, ref, archLaneMv(lane), flow);
    }, false);
  },

  archLaneSetSat(flow: unknown): void {
    editLane(({ lane }) => {
      // Zero falls back to the usual rate before clamping; other values are held within 300 to
      // 2400. So 250 becomes 300 and 2600 becomes 2400.
      lane.sat = clamp(Math.round(num(flow)) || USUAL_TIMING.satFlow, LEAST, 2400);
    });
  },

  archLaneSetExp(isOn: boolean): void {
    editLane(({ lane }) => {
      lane.exp = isOn;
      // A widened lane needs a taper length, so 30 m is filled in if there is no positive one.
      // Unticking leaves the length alone, and ticking again brings it back.
      if (isOn && !(num(lane.taper) > 0)) lane.taper = 30;
    });
  },

  archLaneSetTaper(metres: unknown): void {
    editLane(({ lane }) => {
      // Zero gives the default of 30 m; otherwise 3 becomes 5 and 95 becomes 80.
      lane.taper = clamp(Math.round(num(metres)) || 30, 5, 80);
    });
  },

  archLaneSetWa(isOn: boolean): void {
    editLane(({ lane }) => {
      lane.wa = isOn;
    });
  },

  archLaneSetMedian(isOn: boolean): void {
    editLane(({ e }) => {
      // Written to the plan and not to the lane, so it applies to all approaches. An open lane is
      // still required, which also guarantees the plan.
      e.plan!.median = isOn;
    });
  },

  archLaneSetChanIsle(isOn: boolean): void {
    editLane(({ e }) => {
      e.plan!.chanIsle = isOn;
    });
  },

  archLaneLt(choice: LeftMode | 'custom'): void {
    editLane(({ pr, ref, lane }) => {
      // `custom` is a choice in the popup but not a mode that can be stored, so it is first
      // resolved against the lane's present state.
      lane.ltMode = chosenLeftMode(lane, choice);
      // Only a forced separate left turn is carried over to the period's phases, for the axis of
      // this approach. The other modes leave the phases untouched here.
      if (lane.ltMode === 'pro') archSyncLaneProToPhases(pr, archAxisOfRef(ref));
    });
  },

  archLaneBanToggle(key: string): void {
    editLane(({ lane }) => {
      const banned = lane.ltBan ?? [];
      // Toggles by building a new list: `ew_left` on `['ew_left']` gives an empty list, and once
      // more gives `['ew_left']` again.
      lane.ltBan = banned.includes(key) ? banned.filter((k) => k !== key) : [...banned, key];
    });
  },
};
type LanePopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  // The registry type follows the object above, so a new operation there can be called through
  // `qv` without a separate declaration.
  interface Registry extends LanePopupOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive'], POPUP, 'archLanePopRender');
  // The arrow function looks the operation up in `qv` when a click happens, not during
  // installation.
  closeFromOutside(POPUP, () => qv.archLaneClose());
}
