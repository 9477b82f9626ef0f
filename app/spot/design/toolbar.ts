/** The toolbar of the design view: fills its controls from the open design, and reads them back into it. */

import { northSouthFirst } from '../../archive/entries/road-axis.ts';
import { closeRoadKnowing } from '../../archive/periods/lane-flows.ts';
import { openedFor } from '../../archive/schemes/scheme-design.ts';
import { arterialKnowing } from '../../archive/sync/catch-up.ts';
import { enteredMoves } from '../../archive/sync/period-write-back.ts';
import {
  type ClosedRoads,
  type LaneTraffic,
  PHASES_LOST,
  reopened,
  stillLost,
  type Traffic,
  trafficLanes,
} from '../../core/junction/closed-roads.ts';
import { spotArmDefault, spotArmsOf, USUAL_TIMING } from '../../core/junction/design.ts';
import { closedNote, leadOn } from '../../core/junction/open-turns.ts';
import { dropUnfit } from '../../core/junction/phases-fit.ts';
import { positionOf, qvFmtLL, qvParseLL } from '../../core/junction/positions.ts';
import { bearsRoads, nameApproaches, spotParseRoadNames } from '../../core/junction/road-names.ts';
import { byId, setField, setText, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { LatLng } from '../../core/model/place.ts';
import type { Compass, SpotArm, SpotDesign, SpotShape } from '../../core/model/spot.ts';
import { LEADS_TO } from '../../core/phases/phase-key.ts';
import { state } from '../../core/work/state.ts';
import { openedAs, openedDrawing } from '../../shell/unsaved.ts';
import { edited } from './design-edit.ts';
import { sourceLine } from './open-design.ts';

/** Number fields, with the least and the most that the solver counts. */
const PARAMETERS = [
  ['spotYellow', 'yellow', 1, 99],
  ['spotAllRed', 'allRed', 0, 99],
  ['spotLost', 'lost', 0, 99],
  ['spotPhf', 'phf', 0.3, 1],
  ['spotSat', 'satFlow', 300, 9999],
  ['spotLeftTh', 'leftTh', 20, 9999],
] as const satisfies readonly (readonly [string, keyof typeof USUAL_TIMING, number, number])[];

type Control = HTMLInputElement | HTMLSelectElement;

/** What each control showed last. One that still shows it has nothing to tell: the design may have moved on. */
const shown = new Map<string, string>();

const isTick = (el: Control): boolean => el.type === 'checkbox';
const contentOf = (el: Control): string => (isTick(el) ? String((el as HTMLInputElement).checked) : el.value);

function initialContentOf(el: Control): string {
  if (el instanceof HTMLInputElement) return isTick(el) ? String(el.defaultChecked) : el.defaultValue;
  return ([...el.options].find((o) => o.defaultSelected) ?? el.options[0])?.value ?? '';
}

/** Half-typed text is left alone; selects and tick boxes never hold any. */
function isTypedIn(el: Control): boolean {
  return el === document.activeElement && el instanceof HTMLInputElement && !isTick(el);
}

function fillControl(id: string, value: string | number | boolean, committed: boolean): void {
  const el = byId<Control>(id);
  if (!el || (isTypedIn(el) && !committed)) return;
  if (isTick(el)) (el as HTMLInputElement).checked = value === true;
  else el.value = String(value);
  shown.set(id, contentOf(el));
}

/** The control if the user has changed it since the design was last shown or read. */
function entered(id: string, committed = false): Control | null {
  const el = byId<Control>(id);
  if (!el || (isTypedIn(el) && !committed)) return null;
  if (contentOf(el) === (shown.get(id) ?? initialContentOf(el))) return null;
  shown.set(id, contentOf(el));
  return el;
}

/** The archive calls the shortest cycle `min`; here it goes by the toolbar's name. */
const shownAlgo = (s: SpotDesign): string => (s.algo === 'min' ? 'shortest' : s.algo);

function showNames(s: SpotDesign): void {
  for (const id of ['spotJnameTop', 'spotJname']) setField(id, s.name);
  setText('spotCalcName', s.name || '未命名路口');
}

/** Shows what counts; with an entry that is `committed`, also in the field that it was typed into. */
function fillToolbar(committed = false): void {
  const s = qv.spotEnsure();
  const fill = (id: string, value: string | number | boolean) => fillControl(id, value, committed);
  const custom = s.type === 'custom';
  fill('spotType', s.type);
  fill('spotMode', s.mode);
  fill('spotCtrlMode', s.ctrlMode);
  fill('spotAlgo', shownAlgo(s));
  fill('spotK', String(s.k));
  for (const [id, key] of PARAMETERS) fill(id, s[key]);
  fill('spotManualC', s.manualC > 0 ? s.manualC : '');
  fill('spotAllowOl', s.allowOverlap);
  fill('spotMedian', s.median);
  fill('spotChanIsle', s.chanIsle);
  show(byId('spotKWrap'), s.algo === 'akcelik');
  showNames(s);
  qv.spotSyncGpsInputs();
  const mode = byId<HTMLSelectElement>('spotMode');
  if (mode) mode.disabled = custom;
  show(byId('spotAddArmBtn'), custom);
}

/** In a low window they lie out of sight below the drawings. */
function revealResults(): void {
  const results = document.querySelector('.spot-timing');
  const foot = byId('spotCalc')?.getBoundingClientRect().bottom ?? 0;
  if (results && results.getBoundingClientRect().top > foot - 60)
    results.scrollIntoView({ block: 'nearest' });
}

/** A road goes on under its name on the other side. */
function newArm({ type, arms }: SpotDesign, dir: Compass): SpotArm {
  const arm = spotArmDefault(arms[LEADS_TO[dir].T]?.name, dir);
  return { ...arm, lanes: leadOn(type, dir, arm.lanes) };
}

const NO_PLACE = 'GPS 坐标格式不对，请填「纬度, 经度」，如 28.682000, 115.858000';

/** Why the open junction can't lie at a place; empty where it can. */
function gpsRefusal(s: SpotDesign, [lat, lng]: LatLng): string {
  const opened = openedAs(s);
  const junction = opened.name ? opened : s;
  return qv.qvMoveRefusal({ ...junction, city: qv.spotOpenEntry()?.city }, { lat, lng });
}

type OwnPhases = SpotDesign['__archCustomPhases'];

/** The open design has one flow for each lane. */
const trafficOf = ({ arms, __archCustomPhases }: SpotDesign): Traffic<OwnPhases> => ({
  lanes: trafficLanes(arms, (dir, i) => ({ now: num(arms[dir].lanes[i].q) })),
  phases: { now: structuredClone(__archCustomPhases) ?? null },
});

type Closed = ClosedRoads<OwnPhases> & { arms: SpotDesign['arms'] };

/** Takes out what a design's shape has no road for, and phases that don't fit it. */
function cut(s: SpotDesign, lost: Closed['lost'] = {}): { gone: string[]; note: string; roads: Closed } {
  const before = trafficOf(s);
  const entry = qv.spotOpenEntry();
  const period = entry && openedFor(s, entry)?.period;
  const gone = closeRoadKnowing(s, period ? enteredMoves(entry, period, s) : []);
  const note = dropUnfit(s);
  const roads = { arms: s.arms, before, after: trafficOf(s), lost };
  return { gone, note, roads };
}

/** What the open design has lost with its roads. Another junction that opens in it brings approaches of its own. */
let closed: Closed | null = null;

/** The same where the page has begun anew since: the design still knows how it was opened. */
function closedEarlier(s: SpotDesign): Closed | null {
  const { type, arms } = openedDrawing(s);
  return arms && type !== s.type ? { ...cut({ ...s, arms }).roads, arms: s.arms } : null;
}

/** Looking at a shape changes nothing, and costs nothing that wasn't edited meanwhile. Tells what to say of it. */
function reopen(s: SpotDesign): string {
  if (closed?.arms !== s.arms) closed = closedEarlier(s);
  if (!closed) return '';
  const { lanes, phases, lost } = reopened(s.type, trafficOf(s), closed);
  closed.lost = lost;
  for (const [dir, own] of Object.entries(lanes) as [Compass, LaneTraffic[]][])
    s.arms[dir].lanes.forEach((lane, i) => {
      const { t, q } = own[i];
      if (lane.t !== t || num(lane.q) !== q.now) Object.assign(lane, { t, q: q.now });
    });
  if (phases.now) s.__archCustomPhases = phases.now;
  else delete s.__archCustomPhases;
  return phases.now === undefined ? PHASES_LOST : '';
}

/** Fits the design to its shape. Tells what to say of it. */
function close(s: SpotDesign): string {
  const { gone, note, roads } = cut(s, closed?.lost);
  closed = roads;
  const still = stillLost(s.type, roads.after, roads.lost);
  return [gone.length ? closedNote(s.type, gone) : '', still, note].filter(Boolean).join('；');
}

const operations = {
  /** Shows the open design in every control and drawing of the design view. */
  renderSpot(): void {
    if (!qv.spotOn()) return;
    fillToolbar();
    qv.spotShow();
  },

  /** Reads the toolbar into the design. A number still being typed waits, unless its entry is `committed`. */
  spotPullParams(committed = false): SpotDesign {
    const s = qv.spotEnsure();
    const algo = entered('spotAlgo')?.value;
    if (algo) s.algo = algo as SpotDesign['algo'];
    const k = entered('spotK')?.value;
    if (k && Number.isFinite(Number(k))) s.k = Number(k);
    for (const [id, key, least, most] of PARAMETERS) {
      const field = entered(id, committed);
      if (field) s[key] = clamp(num(field.value, USUAL_TIMING[key]), least, most);
    }
    // A cycle is typed and "计算" pressed at once.
    const cycle = entered('spotManualC', true);
    if (cycle) s.manualC = num(cycle.value) > 0 ? clamp(Math.round(num(cycle.value)), 30, 300) : 0;
    const overlap = entered('spotAllowOl');
    if (overlap) s.allowOverlap = (overlap as HTMLInputElement).checked;
    show(byId('spotKWrap'), s.algo === 'akcelik');
    return s;
  },

  /** Whoever presses the button wants to see the results. */
  spotCalcFromUI(isAsked = false): void {
    qv.spotPullParams();
    qv.spotCalc();
    if (isAsked) revealResults();
  },

  onSpotParamChange(): void {
    qv.spotPullParams(true);
    fillToolbar(true);
    edited();
  },

  onSpotModeChange(mode: SpotDesign['mode']): void {
    qv.spotEnsure().mode = mode === 'one' ? 'one' : 'sym';
    edited();
  },

  /** Each shape keeps its approaches, also while the user looks at another. */
  onSpotTypeChange(type: SpotShape): void {
    const s = qv.spotEnsure();
    const lost = reopen(s);
    s.type = type;
    if (type === 'custom') s.carms ??= [];
    else if (!s.carms?.length) delete s.carms;
    if (type !== 'custom') for (const dir of spotArmsOf(type)) s.arms[dir] ??= newArm(s, dir);
    const note = [close(s), lost].filter(Boolean).join('；');
    fillToolbar();
    edited();
    if (note) qv.showToast(note);
  },

  spotSetChk(key: 'median' | 'chanIsle', on: boolean): void {
    qv.spotEnsure()[key] = on;
    edited();
  },

  /** The archive entry and the arterials take the new name when the design is saved. */
  spotSetJname(name: string): void {
    const s = qv.spotEnsure();
    const own = qv.spotOpenEntry();
    const former = spotParseRoadNames(s.name);
    const roads = spotParseRoadNames(name);
    s.name = name;
    // Who types the roads the other way round turns them. Else the entry tells which way those run that stay.
    const isTurned = String(roads) === String(former.toReversed());
    if (String(roads) !== String(former) || !bearsRoads(s))
      qv.spotAutoArmNames(s, isTurned ? state.spotLedger.filter((entry) => entry !== own) : state.spotLedger);
    showNames(s);
    edited();
  },

  /**
   * True when the junction's name holds the names of two roads. Which runs which way is told by its arterial, else by
   * the archive.
   */
  spotAutoArmNames(s: SpotDesign, entries: readonly ArchiveEntry[] = state.spotLedger): boolean {
    const line = sourceLine(s) ?? arterialKnowing(s, s.name);
    return nameApproaches(s, line, northSouthFirst(s.name, positionOf(s), entries));
  },

  spotSetGps(text: string): void {
    const s = qv.spotEnsure();
    const position = qvParseLL(text);
    const refused = position ? gpsRefusal(s, position) : text.trim() && NO_PLACE;
    if (!refused) [s.lat, s.lng] = position ?? [null, null];
    if (position && !refused) delete s.roughLL;
    qv.spotSyncGpsInputs();
    // The text is entered, so the field shows what is stored, also while it keeps the focus.
    const field = byId<HTMLInputElement>('spotGpsTop');
    if (field) field.value = qvFmtLL(s.lat, s.lng);
    if (refused) {
      qv.showToast(refused, 'error');
      return;
    }
    if (position) qv.showToast(`已记录 GPS：${qvFmtLL(...position)}`);
  },

  spotSetSub(text: string): void {
    qv.spotEnsure().sub = text.trim();
    qv.spotSyncGpsInputs();
  },

  /** Scrolls the flow diagram a step down (1) or up (-1), or back to its top (0). */
  spotFlowScroll(step: number): void {
    const box = byId('spotFlowScroll');
    if (step) box?.scrollBy({ top: 170 * step });
    else box?.scrollTo({ top: 0 });
  },

  spotSyncGpsInputs(): void {
    const s = qv.spotEnsure();
    setField('spotGpsTop', qvFmtLL(s.lat, s.lng));
    setField('spotSubTop', s.sub ?? '');
    setText('spotGpsCity', qv.qvCurCityName() || '—');
  },
};
type ToolbarOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ToolbarOperations {}
}

export function install(): void {
  define(operations);
}
