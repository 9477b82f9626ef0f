/** The third step: approaches and lanes, with the flows of each period, as a list and on the junction's drawing. */

import {
  addApproach,
  approachId,
  freeDirection,
  identify,
  removeApproach,
  renumbering,
  whyNoApproach,
} from '../../core/junction/approaches.ts';
import {
  ADDED_LANE_FLOW,
  defaultSatFlow,
  SPOT_LANE_TYPES,
  SPOT_WA_LEFT,
  SPOT_WA_STRAIGHT,
  spotArmLabel,
  spotArmRef,
  spotLaneName,
  USUAL_TIMING,
} from '../../core/junction/design.ts';
import { flowColour } from '../../core/junction/lane-colours.ts';
import { CLOSED_LANE, lacksRoad, leadsNowhere, turnOfNew } from '../../core/junction/open-turns.ts';
import { checked, on, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { FIELD_MAX, LANES_FULL, MOST_LANES } from '../../core/model/limits.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef, LaneType, SpotLane } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { placeMovements } from '../periods/lane-flows.ts';
import { editWizard, openWizard } from './open-wizard.ts';
import { tabBar } from './period-tabs.ts';
import { movesIn } from './present-periods.ts';
import { missingTraffic } from './shape.ts';
import {
  armTotal,
  currentPeriod,
  designIn,
  dropOwnPhases,
  enterFlows,
  inEveryPeriod,
  laneCount,
  laneFlows,
} from './wizard-periods.ts';
import { type ArchWizState, lanesOf } from './wizard-state.ts';

/**
 * Lists and draws the approaches and lanes and carries out the changes to them. A lane's type,
 * saturation flow and waiting area lie in the design and hold for the whole junction, while flows
 * lie in `periodFlows` by period, approach and lane number. Adding or removing a lane therefore
 * has to change the design and the flows of every period together, which changeLanes does. The
 * list, the popup and the drawing all end in the same operations, which work inside editWizard.
 * 300 is the lowest saturation flow that can be entered.
 */
const LEAST = 300;
export type LaneField = 't' | 'q' | 'sat' | 'wa';

/** The controls of a lane, for the list and for its popup. */
export function laneControls(
  w: ArchWizState,
  ref: ArmRef,
  i: number,
  lane: SpotLane,
): Record<LaneField, Markup> {
  // Serves as the spoken label of all four controls, since in the list some have no visible text
  // of their own. Numbers count from 0 in the code and from 1 for the user.
  const name = `${spotArmLabel(w.design, ref)}第${i + 1}车道`;
  // A missing or zero saturation flow shows the design's default without writing it to the lane.
  const sat = Math.round(num(lane.sat)) || defaultSatFlow(w.design);
  // A lane whose turn leads nowhere in this shape keeps its flow field, but disabled and with the
  // reason as its title.
  const takesNone = leadsNowhere(w.design.type, ref, lane.t);
  return {
    t: html`<select class="small" aria-label="${name}类型"${on('change', 'archWizLaneSet', ref, i, 't', value)}>${SPOT_LANE_TYPES.map(
      ([key, label]) =>
        html`<option value="${key}"${flag('selected', key === lane.t)}${flag('disabled', lacksRoad(w.design.type, ref, key))}>${label}</option>`,
    )}</select>`,
    q: html`<input type="number" class="small" min="0" max="${FIELD_MAX.flow}" step="10" aria-label="${name}流量" value="${Math.round(laneFlows(w, w.curPeriod, ref)[i])}"${takesNone && html` disabled title="${CLOSED_LANE}"`}${on('change', 'archWizLaneSet', ref, i, 'q', value)}>`,
    sat: html`<input type="number" class="small" min="${LEAST}" max="${FIELD_MAX.saturation}" step="50" aria-label="${name}饱和流量" value="${sat}"${on('change', 'archWizLaneSet', ref, i, 'sat', value)}>`,
    wa: html`<input type="checkbox" aria-label="${name}待行区"${flag('checked', lane.wa)}${on('change', 'archWizLaneSet', ref, i, 'wa', checked)}>`,
  };
}

function approach(w: ArchWizState, ref: ArmRef, lanes: readonly SpotLane[]): Markup {
  const label = spotArmLabel(w.design, ref);
  // Whole approaches can be deleted only in a custom shape; in the others just their lanes change.
  return html`<section data-key="arm-${ref}"><header><b>${label}</b>${
    w.type === 'custom' &&
    html`<button type="button" class="btn tiny text danger" aria-label="删除进口 ${label}"${on('click', 'archWizArmDel', ref)}>删除进口</button>`
  }<span>Σ <b>${Math.round(armTotal(w, w.curPeriod, ref))}</b> pcu/h</span></header>
    ${lanes.map((lane, i) => {
      const { t, q, sat, wa } = laneControls(w, ref, i, lane);
      return html`<div class="aw-lane">${t}${q}<span class="unit">pcu/h</span><label>饱和流量${sat}</label><label class="check">${wa}待行区</label>
        <button type="button" class="btn tiny quiet icon-only" title="删除该车道" aria-label="删除${label}第${i + 1}车道"${on('click', 'archWizLaneDel', ref, i)}>×</button></div>`;
    })}
    <button type="button" class="btn tiny text" aria-label="${label}添加车道"${on('click', 'archWizLaneAdd', ref)}>＋ 添加车道</button></section>`;
}

/**
 * These fields are not part of the wizard's state: archWizArmAdd reads them by their ids. The
 * angle starts at a direction that freeDirection proposes.
 */
const newApproach = ({
  design,
}: ArchWizState): Markup => html`<div class="aw-new-arm"><input type="text" id="awNewArmName" class="small" placeholder="进口名称" aria-label="进口名称">
  <input type="number" id="awNewArmAng" class="small" min="-360" max="360" placeholder="角度" aria-label="角度" value="${freeDirection(design)}">
  <input type="number" id="awNewArmLanes" class="small" min="1" max="8" aria-label="车道数" value="3">
  <button type="button" class="btn small secondary"${on('click', 'archWizArmAdd')}>＋ 添加进口</button></div>`;

export function laneList(w: ArchWizState): Markup {
  const approaches = archPeriodArmList(w.design);
  const custom = w.type === 'custom';
  // Only a custom junction can be told to add an approach, as only it has the form for that above
  // the list.
  const none =
    custom &&
    !approaches.length &&
    html`<p class="hint">暂无进口，请点击上方「＋ 添加进口」（角度：0=正北，顺时针）。</p>`;
  return html`${custom && newApproach(w)}${none}${approaches.map(({ ref, arm }) => approach(w, ref, arm.lanes))}`;
}

export function laneStep(w: ArchWizState): Markup {
  // Either note may be absent; those that exist are joined in one banner, and without any there is
  // no banner.
  const notes = [w.roads?.note, missingTraffic(w)].filter(Boolean);
  // The drawing is left empty here and filled by archWizDrawDiag, which finds it by the id
  // `awDiag`.
  return html`${notes.length > 0 && html`<p class="banner warn">${notes.join('；')}</p>`}<div class="aw-lanes"><section><h4 class="section-title">${w.type === 'custom' ? '自定义路口模板' : '路口渠化图 · 点击车道编辑'}</h4>
      <div data-live="awDiag"><svg id="awDiag" viewBox="0 0 560 560"></svg></div></section>
    <section><h4 id="awLaneSec" class="section-title">车道属性与流量 · 当前时段「${currentPeriod(w).name}」</h4>
      ${tabBar(w)}
      <div id="awLaneBox">${laneList(w)}</div></section></div>`;
}

/**
 * Changes the lanes of an approach, with their flows in every period. Stored periods that the user isn't working on keep
 * the traffic that they have there.
 */
function changeLanes(
  w: ArchWizState,
  ref: ArmRef,
  change: (lanes: SpotLane[]) => unknown,
  inPeriod: (flows: number[]) => number[] = (flows) => flows,
): void {
  const lanes = spotArmRef(w.design, ref)?.lanes;
  if (!lanes) return;
  // Must be read before anything changes, as the movements follow from the former lanes. With A
  // current, B stored and C new, only B is kept here; A and C simply take what `inPeriod` makes of
  // their flows.
  const kept = w.periods
    .filter(({ id, origin }) => id !== w.curPeriod && origin?.isStored)
    .map((p) => ({ id: p.id, moves: movesIn(w, p, ref) }));
  // The flow lists and the lanes have to end up equally long, because the loop below pairs them by
  // number.
  inEveryPeriod(w, ref, inPeriod);
  change(lanes);
  for (const { id, moves } of kept) {
    // Works on copies, so that another period's flows don't get into the design. The movements are
    // laid on the new lanes there, and only the resulting flows are taken back.
    const traffic = lanes.map((lane, i) => ({ ...lane, q: laneFlows(w, id, ref)[i] }));
    placeMovements(traffic, moves);
    // Replaces the flows of this approach alone; the period's other approaches keep theirs.
    w.periodFlows[id] = { ...w.periodFlows[id], [ref]: traffic.map(({ q }) => q) };
  }
}

const operations = {
  /** Draws the lanes with the flows of the current period. */
  archWizDrawDiag(): void {
    const w = openWizard();
    if (!w) return;
    // The design with the current period's flows filled in, so that each lane's `q` below is the
    // one of that period.
    const s = designIn(w, w.curPeriod);
    const marks = archPeriodArmList(s).map(({ ref, arm }) => {
      const label = spotArmLabel(s, ref);
      // Flows are rounded for the text only; the colour follows the exact value.
      const lanes = arm.lanes.map(({ t, q, sat }) => ({
        txt: String(Math.round(q)),
        col: flowColour(q),
        tip: `${label} · ${spotLaneName(t)} · ${Math.round(q)} pcu/h · 饱和流量 ${Math.round(num(sat)) || USUAL_TIMING.satFlow}（点击编辑车道）`,
      }));
      return [ref, lanes];
    });
    // A drawing that fails must not stop the step, as the list beside it can still be used. The
    // operations are handed over by name, so renaming one means changing it here too.
    tolerate('awDiag', () =>
      qv.renderSpotDiagram({ s }, 'awDiag', {
        flowMode: true,
        laneMap: Object.fromEntries(marks),
        clickFn: 'archWizLanePopOpen',
        addFn: 'archWizLaneAdd',
        nameFn: 'archWizNameOpen',
      }),
    );
  },

  // Only a flow belongs to the current period; the other three fields hold for all. A lane that
  // doesn't exist is ignored. Saturation flow is rounded and raised to the minimum: 250 becomes
  // 300, while 0 gives the usual value.
  archWizLaneSet(ref: ArmRef, i: number, field: LaneField, entered: string | boolean): void {
    editWizard((w) => {
      const lane = spotArmRef(w.design, ref)?.lanes[i];
      if (!lane) return;
      // A new type changes which movements the lane can carry, so the flows of stored periods have
      // to be laid out again. Waiting area and saturation flow leave them alone.
      if (field === 't')
        changeLanes(w, ref, () => {
          lane.t = entered as LaneType;
          // Only the types in these two lists can have a waiting area; for another type the mark
          // is cleared, or it would stay on from the former type.
          if (![...SPOT_WA_LEFT, ...SPOT_WA_STRAIGHT].includes(lane.t)) lane.wa = false;
        });
      else if (field === 'wa') lane.wa = !!entered;
      else if (field === 'sat') lane.sat = Math.max(LEAST, Math.round(num(entered)) || USUAL_TIMING.satFlow);
      else {
        // Makes a new list instead of changing the present one, with the flow whole and never
        // negative: -5 becomes 0 and 120.6 becomes 121.
        const flows = laneFlows(w, w.curPeriod, ref).with(i, Math.max(0, Math.round(num(entered))));
        enterFlows(w, w.curPeriod, { [ref]: flows });
      }
    });
  },

  archWizLaneAdd(ref: ArmRef): void {
    editWizard((w) => {
      // Counted inside the edit, on the design as it is now; a full approach gets a message and
      // stays unchanged.
      if ((spotArmRef(w.design, ref)?.lanes.length ?? 0) >= MOST_LANES) {
        qv.showToast(LANES_FULL, 'error');
        return;
      }
      const t = turnOfNew(w.design, ref);
      // Lane and flow are both added at the end, so the numbers of the present lanes, and with
      // them their flows, stay right.
      changeLanes(
        w,
        ref,
        (lanes) => lanes.push({ t, q: ADDED_LANE_FLOW.wizard, taper: 0 }),
        (flows) => [...flows, ADDED_LANE_FLOW.wizard],
      );
    });
  },

  archWizLaneDel(ref: ArmRef, i: number): void {
    editWizard((w) => {
      const arm = spotArmRef(w.design, ref);
      if (!arm?.lanes[i]) return;
      // An approach keeps at least one lane; in a custom shape the whole approach can be deleted
      // instead.
      if (arm.lanes.length < 2) {
        qv.showToast('每个进口至少保留一条车道', 'error');
        return;
      }
      // Both lists lose the same number: flows of 120, 300 and 80 without lane 1 become 120 and
      // 80, still beside their own lanes.
      changeLanes(
        w,
        ref,
        (lanes) => lanes.splice(i, 1),
        (flows) => flows.toSpliced(i, 1),
      );
    });
  },

  archWizArmAdd(): void {
    const typed = (id: string) => byId<HTMLInputElement>(id)?.value ?? '';
    const ang = num(typed('awNewArmAng'));
    // Asked before the edit begins, so a refused direction leaves the wizard and the typed fields
    // as they are.
    const why = whyNoApproach(openWizard()?.design ?? {}, ang);
    if (why) {
      qv.showToast(why, 'error');
      return;
    }
    // Set within the edit by dropOwnPhases and shown after it, if there is anything to tell.
    let note = '';
    editWizard((w) => {
      const arms = w.design.carms ?? [];
      const count = laneCount(typed('awNewArmLanes'));
      // The first lane turns left and, from three lanes on, the last turns right: one lane gives
      // left, two give left and straight, four give left, straight, straight and right.
      const kind = (i: number): LaneType =>
        i === 0 ? 'left' : count > 2 && i === count - 1 ? 'right' : 'straight';
      const lanes = Array.from(
        { length: count },
        (_, i): SpotLane => ({ t: kind(i), q: ADDED_LANE_FLOW.wizard, taper: 0 }),
      );
      // Without a typed name the approach is called by its number: the third one becomes 进口3.
      const name = typed('awNewArmName').trim() || `进口${arms.length + 1}`;
      addApproach(w.design, { name, nameAuto: false, ang, crossLen: 20, lanes });
      const ref = `c${arms.length}`;
      // Each period needs flows for the new approach, not just the current one; all start with
      // those of the design.
      for (const { id } of w.periods)
        w.periodFlows[id] = { ...w.periodFlows[id], [ref]: lanesOf(w.design)[ref] };
      note = dropOwnPhases(w);
    });
    if (note) qv.showToast(note);
    // Back to the values given in the markup, for instance 3 lanes, so that the next approach
    // doesn't start with this one's name.
    for (const id of ['awNewArmName', 'awNewArmAng', 'awNewArmLanes']) {
      const field = byId<HTMLInputElement>(id);
      if (field) field.value = field.defaultValue;
    }
  },

  /** The approaches behind it take its number, and their flows go along. */
  archWizArmDel(ref: ArmRef): void {
    editWizard((w) => {
      const { design, before } = w;
      if (!spotArmRef(design, ref)) return;
      // The approaches need ids before one goes, because their numbers shift: with c1, c2 and c3,
      // deleting c2 makes c3 the new c2.
      identify(design);
      const id = approachId(design, ref);
      // Has a list of its own, so that the former order outlasts the removal; renumbering compares
      // the two.
      const former = { ...design, carms: [...design.carms!] };
      removeApproach(design, ref);
      const now = renumbering(former, design)!;
      for (const p of w.periods) {
        w.periodFlows[p.id] = now.keys(w.periodFlows[p.id]);
        p.customPhases = now.phases(p.customPhases);
        if (!p.origin) continue;
        // What the period came from is stored under the same numbers and has to move along, or one
        // approach's traffic would be read as another's. Its own phases are renumbered only if it
        // has them.
        const { flow, lanes, period } = p.origin;
        Object.assign(p.origin, { flow: now.keys(flow), lanes: now.keys(lanes) });
        if (period.customPhases) period.customPhases = now.phases(period.customPhases);
      }
      // Kept as an id, since the number may already belong to another approach.
      w.removed = [...(w.removed ?? []), id];
      if (!before) return;
      // The earlier design loses the same approach, found by its id and not by its number, as the
      // two designs may count differently.
      identify(before.design);
      before.design.carms = before.design.carms?.filter((arm) => arm.id !== id);
    });
  },

  archWizLaneNext(): void {
    const w = openWizard();
    if (!w) return;
    const approaches = archPeriodArmList(w.design);
    // Asked first, because without approaches the flow check would fail as well and give the less
    // helpful message. One lane with a flow in the current period is enough; other periods aren't
    // checked here.
    if (!approaches.length) qv.showToast('请先添加进口后再生成流量图', 'error');
    else if (!approaches.some(({ ref }) => armTotal(w, w.curPeriod, ref) > 0))
      qv.showToast('请至少录入一个车道的流量', 'error');
    else qv.archWizStep(4);
  },
};
type LaneStepOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LaneStepOperations {}
}

export function install(): void {
  define(operations);
}
