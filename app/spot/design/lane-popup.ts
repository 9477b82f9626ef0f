/** The popup of one lane: its type, flow and options, each taken over as soon as it changes. */
import './popups.css';
import {
  defaultSatFlow,
  laneSatFlow,
  SPOT_LANE_TYPES,
  SPOT_WA_TYPES,
  spotArmLabel,
  spotArmRef,
} from '../../core/junction/design.ts';
import { chosenLeftMode, type LeftMode, leftModeOf, leftTurnChoices } from '../../core/junction/left-turn.ts';
import { CLOSED_LANE, lacksRoad, leadsNowhere, NO_ROAD } from '../../core/junction/open-turns.ts';
import { checked, on, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, nothing, put, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { segmented } from '../../core/kit/segmented.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef, LaneType, SpotLane } from '../../core/model/spot.ts';
import { closeFromOutside, placeBesidePoint } from '../../shell/point-popup.ts';
import { spotArrowIcon } from '../drawing/lane-glyphs.ts';
import { edited, laneAt } from './design-edit.ts';

/**
 * The lane the popup is open for, or null. It holds the approach and index, not the lane itself,
 * so each use looks the lane up in the design as it then stands.
 */
let __spotPick: { ref: ArmRef; index: number } | null = null;

/**
 * Null without a pick and also when the picked lane is gone, so every handler that needs the lane
 * has to check for it.
 */
const picked = (): SpotLane | null => __spotPick && laneAt(__spotPick.ref, __spotPick.index);

/**
 * "lr" stands in both lists, so the popup shows such a lane the left-turn and the right-turn
 * settings together.
 */
const LEFT_TURNS: readonly LaneType[] = ['left', 'leftU', 'lr'];
const RIGHT_TURNS: readonly LaneType[] = ['right', 'sr', 'lr'];

/** A zigzag along one side of the variable lane. */
function zigzag(x: number): string {
  // Six points 6 units apart from y = -15 to 15, swinging 2.6 to either side of x. For x = 9 the
  // line starts "6.4,-15 11.6,-9".
  const points = Array.from({ length: 6 }, (_, i) => `${x + (i % 2 ? 2.6 : -2.6)},${-15 + 6 * i}`);
  return points.join(' ');
}

const VARIABLE_LANE = html`<rect x="-9" y="-15.5" width="18" height="31" fill="#3b4046"/>
  ${[-9, 9].map((x) => html`<polyline points="${zigzag(x)}" fill="none" stroke="#fff" stroke-width="1"/>`)}
  ${[...'可变'].map((c, i) => html`<text y="${-2.2 + 13 * i}" text-anchor="middle" font-size="12" font-weight="700" fill="#fff">${c}</text>`)}`;

const LEFT_HINTS = {
  auto: '默认：按左转流量自适应（流量大→单独相位，流量小→合放）',
  pro: '已强制左转单独放行相位',
  perm: '已强制左转与直行合放（不参与单独左转相位）',
};
const RIGHT_MODES = [
  ['free', 'free 不受限'],
  ['perm', 'perm 与直行合放'],
] as const;

function leftTurn(lane: SpotLane): Markup {
  const mode = leftModeOf(lane);
  return html`<div class="turn"><b>左转属性</b>
    ${leftTurnChoices(mode, (choice) => on('click', 'spotSetLtMode', choice))}
    <p class="hint">${LEFT_HINTS[mode]}</p></div>`;
}

function rightTurn(lane: SpotLane): Markup {
  // Anything but "perm" counts as free, including a lane on which no mode was ever set.
  const mode = lane.rtMode === 'perm' ? 'perm' : 'free';
  const how = mode === 'free' ? '不受限' : '与直行合放';
  return html`<div class="turn"><b>右转属性</b>
    ${segmented(RIGHT_MODES, mode, (key) => on('click', 'spotSetRtMode', key))}
    <p class="hint">右转${how}，仅显示红绿状态，不参与计算</p></div>`;
}

/**
 * The rounded flow the field shows. Saving compares the field with this same value, so both must
 * go on using one rounding.
 */
const satOf = (lane: SpotLane): number => Math.round(laneSatFlow(lane, defaultSatFlow(qv.spotEnsure())));

const operations = {
  /** The button picture of a lane type. */
  spotLaneIconSVG(type: LaneType, current?: boolean): Markup {
    const sign =
      type === 'variable' ? VARIABLE_LANE : html`<g transform="scale(.92)">${spotArrowIcon(type)}</g>`;
    return html`<svg viewBox="-17 -17 34 34" width="34" height="34" aria-hidden="true"><rect x="-17" y="-17" width="34" height="34" rx="6" fill="${current ? '#409eff' : '#8a8f96'}"/>${sign}</svg>`;
  },

  /** Without a point of the drawing it opens at its middle. */
  spotOpenLanePop(ref: ArmRef, index: number, x = 280, y = 280): void {
    const s = qv.spotEnsure();
    // Has to be set before picked() is called, which reads it.
    __spotPick = { ref, index };
    const lane = picked();
    if (!lane) return;
    const el = byId('spotLanePop');
    const isFlared = !!lane.exp;
    const title = `${spotArmLabel(s, ref)} · 第 ${index + 1} 车道`;
    // Types that need a road this junction lacks stay visible but disabled, with the reason in
    // their title. A lane that already leads nowhere has its flow field locked and a hint below
    // it.
    const isBarred = (type: LaneType) => lacksRoad(s.type, ref, type);
    const takesNone = leadsNowhere(s.type, ref, lane.t);
    // The fields call their handlers by name on change, so edits reach the design while the popup
    // is open. The delete button is hidden when the approach has fewer than two lanes, which keeps
    // the popup from emptying an approach.
    put(
      el,
      html`<div class="point-popup-h"><b id="spotPopTitle">${title}</b><button type="button" class="close-btn" aria-label="关闭"${on('click', 'spotCloseLanePop')}>×</button></div>
        <div class="param-group">
          <div id="spotPopTypes">${SPOT_LANE_TYPES.map(
            ([type, label]) =>
              html`<button type="button" title="${label}${isBarred(type) && `（${NO_ROAD}）`}" aria-pressed="${String(type === lane.t)}"${flag('disabled', isBarred(type))}${on('click', 'spotPickLaneType', type)}>${qv.spotLaneIconSVG(type, type === lane.t)}</button>`,
          )}</div>
          <label>流量<input id="spotPopFlow" type="number" min="0" max="${FIELD_MAX.flow}" step="10" value="${num(lane.q)}"${flag('disabled', takesNone)}${on('input', 'spotPopFlowChange', value)}${on('change', 'spotPopSettle')}><span class="unit">pcu/h</span></label>
          ${takesNone && html`<p class="hint">${CLOSED_LANE}</p>`}
          <label>饱和流率<input id="spotPopSat" type="number" min="300" max="${FIELD_MAX.saturation}" step="50" value="${satOf(lane)}"${on('change', 'spotPopSatChange', value)}><span class="unit">pcu/h/车道</span></label>
          <label class="tick"><input id="spotPopExp" type="checkbox"${flag('checked', isFlared)}${on('change', 'spotPopExpChange', checked)}>拓展车道<span class="unit">渐变引入（展宽渐变段）</span></label>
          <label id="spotPopTaperWrap"${flag('hidden', !isFlared)}>渐变段长度<input id="spotPopTaper" type="number" min="5" max="80" step="5" value="${num(lane.taper) || 30}"${on('change', 'spotPopTaperChange', value)}><span class="unit">m</span></label>
          <label id="spotPopWaWrap" class="tick"${flag('hidden', !SPOT_WA_TYPES.includes(lane.t))}><input id="spotPopWa" type="checkbox"${flag('checked', lane.wa)}${on('change', 'spotPopWaChange', checked)}>待行区</label>
          <div id="spotPopTurn"></div>
          <div class="dialog-foot">
            <button type="button" id="spotPopDel" class="btn small danger"${flag('hidden', (spotArmRef(s, ref)?.lanes.length ?? 0) < 2)}${on('click', 'spotPopDelete')}>删除此车道</button>
            <button type="button" class="btn small main"${on('click', 'spotPopApply')}>保存</button>
          </div>
        </div>`,
    );
    show(el, true);
    // Comes after the markup is put in, because it fills the spotPopTurn element created there.
    qv.spotRenderTurnWrap();
    if (el) placeBesidePoint(el, byId('spotDiagram'), x, y, 14);
  },

  /** How the picked lane's turns are released. */
  spotRenderTurnWrap(): void {
    const lane = picked();
    const el = byId('spotPopTurn');
    // Two flags, one per list, both false when no lane is picked. The section is then hidden and
    // emptied.
    const [turnsLeft, turnsRight] = [LEFT_TURNS, RIGHT_TURNS].map(
      (types) => !!lane && types.includes(lane.t),
    );
    show(el, turnsLeft || turnsRight);
    put(el, lane ? html`${turnsLeft && leftTurn(lane)}${turnsRight && rightTurn(lane)}` : nothing);
  },

  spotSetLtMode(choice: LeftMode | 'custom'): void {
    const lane = picked();
    if (!lane) return;
    lane.ltMode = chosenLeftMode(lane, choice);
    // Redraws just the turn section, so the buttons and the hint follow the new mode while the
    // other fields keep what is typed in them.
    qv.spotRenderTurnWrap();
    edited();
  },

  spotSetRtMode(mode: 'free' | 'perm'): void {
    const lane = picked();
    if (!lane) return;
    lane.rtMode = mode;
    qv.spotRenderTurnWrap();
    edited();
  },

  spotPickLaneType(type: LaneType): void {
    // Kept in a local because closing the popup sets __spotPick to null. The popup closes first,
    // as its fields were built for the old type.
    const pick = __spotPick;
    qv.spotCloseLanePop();
    if (pick) qv.spotSetLaneType(pick.ref, pick.index, type);
  },

  spotPopFlowChange(flow: unknown): void {
    const lane = picked();
    if (!lane) return;
    // Runs on every keystroke and leaves the field alone, so typing is not disturbed. A negative
    // entry counts as 0 here, and the field shows that once spotPopSettle runs on change.
    lane.q = Math.max(0, num(flow));
    edited();
  },

  /** Shows in every field what counts, whatever was typed there. */
  spotPopSettle(): void {
    // Reads the lane after the setters have corrected it: a taper typed as 100 is stored as 80,
    // and the field then changes to 80. Without a picked lane the fields are left as they are.
    const lane = picked();
    if (!lane) return;
    const counted = {
      spotPopFlow: num(lane.q),
      spotPopSat: satOf(lane),
      spotPopTaper: num(lane.taper) || 30,
    };
    for (const [id, shown] of Object.entries(counted)) {
      const field = byId<HTMLInputElement>(id);
      if (field) field.value = String(shown);
    }
  },

  spotPopSatChange(flow: unknown): void {
    if (__spotPick) qv.spotSetLaneSat(__spotPick.ref, __spotPick.index, flow);
    // Must follow the setter, or the field would go back to the earlier flow.
    qv.spotPopSettle();
  },

  spotPopExpChange(isFlared: boolean): void {
    if (!__spotPick) return;
    qv.spotSetLaneExp(__spotPick.ref, __spotPick.index, isFlared);
    // Just shows or hides the length field. The default length is set in the design by
    // spotSetLaneExp.
    show(byId('spotPopTaperWrap'), isFlared);
  },

  spotPopTaperChange(metres: unknown): void {
    if (__spotPick) qv.spotSetLaneTaper(__spotPick.ref, __spotPick.index, metres);
    qv.spotPopSettle();
  },

  spotPopWaChange(has: boolean): void {
    if (__spotPick) qv.spotSetLaneWa(__spotPick.ref, __spotPick.index, has);
  },

  spotPopDelete(): void {
    // The popup closes after the deletion because the same index would now point to the following
    // lane, or to none.
    if (__spotPick) qv.spotDelLane(__spotPick.ref, __spotPick.index);
    qv.spotCloseLanePop();
  },

  // Reads the fields once more and passes them through the same handlers as single changes, so the
  // same limits apply. Each handler solves and draws by itself. If the lane is gone, nothing is
  // saved and the popup just closes.
  spotPopApply(): void {
    const read = (id: string) => byId<HTMLInputElement>(id);
    const lane = picked();
    if (__spotPick && lane) {
      // Copied out so that the setters below all work on the same lane.
      const { ref, index } = __spotPick;
      const isFlared = !!read('spotPopExp')?.checked;
      qv.spotPopFlowChange(read('spotPopFlow')?.value);
      // A lane that shows the design's own goes on following it.
      const sat = read('spotPopSat')?.value;
      // The field holds text, hence the comparison as strings. If 1650 was shown and 1650 is still
      // there, nothing is written to lane.sat.
      if (sat !== String(satOf(lane))) qv.spotSetLaneSat(ref, index, sat);
      // Goes before the length: it puts in 30 m where none is set, and the length from the field
      // then replaces it. For a lane that is not flared the hidden length field is not read.
      qv.spotSetLaneExp(ref, index, isFlared);
      if (isFlared) qv.spotSetLaneTaper(ref, index, read('spotPopTaper')?.value);
      qv.showToast('车道参数已保存');
    }
    qv.spotCloseLanePop();
  },

  spotCloseLanePop(): void {
    show(byId('spotLanePop'), false);
    // Clearing the pick turns later handler calls into no-ops, so a late change event cannot alter
    // the lane.
    __spotPick = null;
  },
};
type LanePopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LanePopupOperations {}
}

export function install(): void {
  define(operations);
  expose('__spotPick', () => __spotPick);
  // A click outside goes through the registered close operation, so the pick is cleared along with
  // hiding the popup.
  closeFromOutside('spotLanePop', () => qv.spotCloseLanePop());
}
