/** The toolbar of the design view: fills its controls from the open design, and reads them back into it. */
import { byId, setField, setText, show } from '../core/markup.ts';
import type { SpotDesign, SpotShape } from '../core/model/spot.ts';
import { num } from '../core/numbers.ts';
import { define, qv } from '../core/registry.ts';
import { spotArmDefault, spotArmsOf } from './design.ts';
import { edited } from './design-edit.ts';
import { sourceLine } from './open-design.ts';
import { qvFmtLL, qvParseLL } from './positions.ts';
import { nameApproaches } from './road-names.ts';

/** Number fields, with the value that an empty one stands for. */
const PARAMETERS = [
  ['spotYellow', 'yellow', 3],
  ['spotAllRed', 'allRed', 2],
  ['spotLost', 'lost', 3],
  ['spotPhf', 'phf', 0.8],
  ['spotSat', 'satFlow', 1550],
  ['spotLeftTh', 'leftTh', 100],
] as const satisfies readonly (readonly [string, keyof SpotDesign, number])[];

type Control = HTMLInputElement | HTMLSelectElement;

/** Selects and tick boxes hold nothing half typed: they are written also while they have the focus. */
function setChoice(id: string, value: string | boolean): void {
  const el = byId<HTMLInputElement>(id);
  if (!el) return;
  if (typeof value === 'boolean') el.checked = value;
  else el.value = value;
}

/** The archive calls the shortest cycle `min`; here it goes by the toolbar's name. */
const shownAlgo = (s: SpotDesign): string => (s.algo === 'min' ? 'shortest' : s.algo);

function showNames(s: SpotDesign): void {
  for (const id of ['spotJnameTop', 'spotJname']) setField(id, s.name);
  setText('spotCalcName', s.name || '未命名路口');
}

function fillToolbar(): void {
  const s = qv.spotEnsure();
  const custom = s.type === 'custom';
  setChoice('spotType', s.type);
  setChoice('spotMode', s.mode);
  setChoice('spotCtrlMode', s.ctrlMode);
  setChoice('spotAlgo', shownAlgo(s));
  setChoice('spotK', String(s.k));
  for (const [id, key] of PARAMETERS) setField(id, s[key]);
  setField('spotManualC', s.manualC > 0 ? s.manualC : '');
  setChoice('spotAllowOl', s.allowOverlap);
  setChoice('spotMedian', s.median);
  setChoice('spotChanIsle', s.chanIsle);
  show(byId('spotKWrap'), s.algo === 'akcelik');
  showNames(s);
  qv.spotSyncGpsInputs();
  const mode = byId<HTMLSelectElement>('spotMode');
  if (mode) mode.disabled = custom;
  show(byId('spotAddArmBtn'), custom);
}

/** A value that only changes its form, as from "0" to 0, is no edit. */
function take(s: SpotDesign, key: (typeof PARAMETERS)[number][1] | 'k' | 'manualC', value: number): void {
  if (num(s[key], Number.NaN) !== value) s[key] = value;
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
    const algo = byId<Control>('spotAlgo')?.value;
    if (algo && algo !== shownAlgo(s)) s.algo = algo as SpotDesign['algo'];
    const k = byId<Control>('spotK')?.value;
    if (k && Number.isFinite(Number(k))) take(s, 'k', Number(k));
    for (const [id, key, empty] of PARAMETERS) {
      const field = byId<Control>(id);
      if (field && (committed || field !== document.activeElement)) take(s, key, num(field.value, empty));
    }
    const cycle = byId<Control>('spotManualC');
    if (cycle) take(s, 'manualC', Math.max(0, Math.round(num(cycle.value))));
    const overlap = byId<HTMLInputElement>('spotAllowOl');
    if (overlap) s.allowOverlap = overlap.checked;
    show(byId('spotKWrap'), s.algo === 'akcelik');
    return s;
  },

  spotCalcFromUI(): void {
    qv.spotPullParams();
    edited();
  },

  onSpotParamChange(): void {
    qv.spotPullParams(true);
    edited();
  },

  onSpotModeChange(mode: SpotDesign['mode']): void {
    qv.spotEnsure().mode = mode === 'one' ? 'one' : 'sym';
    edited();
  },

  /** Each shape keeps its approaches; a custom junction is drawn anew whenever it is chosen. */
  onSpotTypeChange(type: SpotShape): void {
    const s = qv.spotEnsure();
    if (type === 'custom' && (s.type !== 'custom' || !s.carms)) s.carms = [];
    s.type = type;
    if (type !== 'custom') for (const dir of spotArmsOf(type)) s.arms[dir] ??= spotArmDefault('', dir);
    qv.spotAutoArmNames(s);
    fillToolbar();
    edited();
  },

  spotSetChk(key: 'median' | 'chanIsle', on: boolean): void {
    qv.spotEnsure()[key] = on;
    edited();
  },

  spotSetJname(name: string): void {
    const s = qv.spotEnsure();
    const junction = qv.spotSrcRef();
    // The line may have changed since: only the junction that the design still speaks of is renamed with it.
    const renames = junction !== null && junction.name !== name && junction.name.trim() === s.name.trim();
    s.name = name;
    qv.spotAutoArmNames(s);
    if (renames) {
      junction.name = name;
      qv.updateAll();
    }
    showNames(s);
    edited();
  },

  /** True when the junction's name holds the names of two roads. */
  spotAutoArmNames(s: SpotDesign): boolean {
    return nameApproaches(s, sourceLine(s));
  },

  spotSetGps(text: string): void {
    const s = qv.spotEnsure();
    const position = qvParseLL(text);
    if (text.trim() && !position) {
      qv.showToast('GPS 坐标格式不对，请填「纬度, 经度」，如 28.682000, 115.858000', 'error');
      qv.spotSyncGpsInputs();
      return;
    }
    [s.lat, s.lng] = position ?? [null, null];
    qv.spotSyncGpsInputs();
    qv.qvPersist();
    if (position) qv.showToast(`已记录 GPS：${qvFmtLL(...position)}`);
  },

  spotSetSub(text: string): void {
    qv.spotEnsure().sub = text.trim();
    qv.spotSyncGpsInputs();
    qv.qvPersist();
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
declare module '../core/registry.ts' {
  interface Registry extends ToolbarOperations {}
}

export function install(): void {
  define(operations);
}
