/** The archive's store: one entry a junction name, saved from the open design and brought back into it. */
import { localDateTime } from '../../core/kit/local-time.ts';
import { attempt, define, has, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import type { LatLng } from '../../core/model/place.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import { qvGeoCityOf } from '../../geo/ownership.ts';
import { openedAs } from '../../shell/unsaved.ts';
import { isOpenJunction, passDesignTo } from '../../spot/design/junction-change.ts';
import { isRough, knownPlaceOf, placeRoughly, positionOf } from '../../spot/design/positions.ts';
import { spotHcm } from '../../spot/solver/delay.ts';
import { archPeriodPlanCfg } from '../periods/period-plan.ts';
import { fixedCycle } from '../periods/periods.ts';
import { phasesOfPeriod } from '../scheme-panel/scheme-design.ts';
import { archiveLatestScheme, archiveSchemePush, ownScheme, qvPeriodWindow } from '../schemes/schemes.ts';
import { qvSchemeSameWindow, type SchemeWindow } from '../schemes/windows.ts';
import { entryOfJunction, isSameJunction, type NamedPlace } from '../sync/same-junction.ts';
import { renameJunctions } from './junction-name.ts';
import { followEntry, idsOf, isForeign, newEntryId } from './own-entries.ts';

/** What an entry's plan gives to the open design. */
const PLAN_FIELDS = [
  ...(['type', 'mode', 'algo', 'k', 'allowOverlap', 'ctrlMode', 'yellow', 'allRed', 'lost'] as const),
  ...(['phf', 'satFlow', 'leftTh', 'waitArea', 'median', 'chanIsle', 'arms', 'carms', 'schemes'] as const),
  'roughLL',
] satisfies (keyof SpotDesign)[];

/** What a new save takes over from the entry it replaces. */
const KEPT_FIELDS = ['schemes', 'periods', 'periodFlow', 'linePhases', 'tplSeeded'] as const;
/** What the user entered elsewhere about an entry of their own. */
const KEPT_OWN_FIELDS = [
  ...(['prov', 'city', 'group', '__geoFixed', '__geoFixSkip'] as const),
  ...(['__shared', '__shareBy', '__shareAt', '__creator'] as const),
];

function copyFields<T extends object>(from: T, to: T, fields: readonly (keyof T)[]): void {
  for (const key of fields) if (from[key] !== undefined) to[key] = structuredClone(from[key]);
}

/** The period that the open design is optimised for, if it is one of this entry. */
function periodOf(entry: ArchiveEntry | null): ArchivePeriod | null {
  const { __qvOptFromPeriod: mark, __qvOptFromLedgerName: owner } = page;
  if (!mark || (owner && owner !== entry?.name)) return null;
  return entry?.periods?.find((p) => p.name === mark.name) ?? null;
}

/** The scheme that an arterial runs in the same window. */
function arterialScheme(entry: ArchiveEntry | null, window: SchemeWindow): TimingScheme | undefined {
  return entry?.schemes?.find(
    (s) => s.active !== false && s.source === 'arterial' && qvSchemeSameWindow(s, window),
  );
}

/** Asks before the design takes the place of another junction, or of a scheme that an arterial runs. */
function mayReplace(name: string, loss: string, scheme?: TimingScheme): boolean {
  const questions = [
    loss && `路口台账中已有另一个「${name}」。\n保存会${loss}，是否继续？`,
    scheme &&
      `确认用本次单点优化方案覆盖该时段已有的干线协调方案吗？\n\n路口「${name}」时段 ${scheme.start}–${scheme.end} 已有干线下发方案（${scheme.dateDesc || '每日'}）。\n替换后将影响该路口的干线绿波通行，是否继续？`,
  ].filter(Boolean);
  return !questions.length || confirm(questions.join('\n\n'));
}

/**
 * Saves the open design's name, position and sub-area without its timing. Tells why a new name can't be taken; nothing
 * is saved then.
 */
export function saveIdentity(s: SpotDesign, entry: ArchiveEntry): string {
  const opened = openedAs(s);
  const name = s.name.trim();
  if (!name) return '路口名称为空';
  const bearer = name !== entry.name && qv.spotLedgerFind(name);
  if (bearer && !isForeign(bearer)) return `已有名为「${name}」的路口档案`;
  const identity = { name, lat: s.lat, lng: s.lng, sub: s.sub };
  Object.assign(entry, identity);
  if (entry.plan) Object.assign(entry.plan, identity, { roughLL: s.roughLL });
  if (opened.name && opened.name !== name) renameJunctions(opened, name);
  if (page.__qvOptFromLedgerId === entry.id) page.__qvOptFromLedgerName = name;
  return '';
}

/** Where an arterial has the junction. */
function placeOnLine(s: SpotDesign): LatLng | null {
  const placed = state.lines.flatMap((line) => line.intersections).filter(positionOf);
  return positionOf(placed.find((it) => isSameJunction(it, s)));
}

/** Where the user works, unless the junction is known to belong to another city. */
function placeOfWork(city?: string): LatLng | null {
  const here = qv.qvCurrentLL();
  const isElsewhere = here && city && !sameCity(qvGeoCityOf(here.lat, here.lng)?.city ?? city, city);
  return here && !isElsewhere ? [here.lat, here.lng] : null;
}

/** Position and sub-area of the design, filled from the entry it replaces or from where the user works. */
function settlePlace(s: SpotDesign, previous: ArchiveEntry | null): void {
  if (!knownPlaceOf(s)) {
    const known = knownPlaceOf(previous) ?? placeOnLine(s);
    const rough = positionOf(s) ?? positionOf(previous) ?? placeOfWork(previous?.city);
    if (known) [s.lat, s.lng] = known;
    else if (rough) placeRoughly(s, rough);
  }
  s.sub = s.sub?.trim() || previous?.sub || qv.qvCurCityName();
}

/**
 * Colleagues, other machines and hidden entries know a junction by its id, so it stays. One that other accounts hold
 * too, as everybody does those that a workspace begins with, is the user's own from here on.
 */
function idAfter(previous: ArchiveEntry | null): string {
  const stays = previous && !isForeign(previous) && !attempt('qvHeldElsewhere', previous.id);
  return stays ? previous.id : newEntryId(idsOf(state.spotLedger));
}

function entryOf(s: SpotDesign, res: SpotSolveResult, previous: ArchiveEntry | null): ArchiveEntry {
  const { delay, los } = spotHcm(res);
  const [lat, lng] = positionOf(s) ?? [null, null];
  const entry: ArchiveEntry = {
    id: idAfter(previous),
    name: s.name.trim(),
    sub: s.sub,
    lat,
    lng,
    savedAt: localDateTime(),
    C: res.Cact || res.C0,
    delay: delay ?? 0,
    los,
    plan: qv.spotLedgerSnapshot(),
    planSig: qv.qvSpotSigOf(s),
  };
  if (previous) {
    copyFields(previous, entry, KEPT_FIELDS);
    if (!isForeign(previous)) copyFields(previous, entry, KEPT_OWN_FIELDS);
  }
  // Lists and trees go by the city; without one they would take the sub-area's name for it.
  entry.city ||= qv.qvCurCityName() || qvGeoCityOf(lat, lng)?.city;
  if (!entry.schemes?.length && s.schemes.length) entry.schemes = structuredClone(s.schemes);
  return entry;
}

/** Puts the entry in the place of the first of those that it replaces. */
function store(entry: ArchiveEntry, replaced: readonly (ArchiveEntry | null)[]): void {
  const [previous] = replaced;
  const at = previous ? state.spotLedger.indexOf(previous) : -1;
  if (at >= 0) state.spotLedger[at] = entry;
  else state.spotLedger.push(entry);
  state.spotLedger = state.spotLedger.filter((e) => !replaced.includes(e));
  if (previous) followEntry(previous, entry);
}

/** The plan that a period runs, or the entry's own. A period whose plan can't be built counts as none. */
function planFor(
  entry: ArchiveEntry,
  period: ArchivePeriod | null | undefined,
): { plan: SpotDesign; period: ArchivePeriod | null } {
  const plan = period?.name ? tolerate('archPeriodPlanCfg', () => archPeriodPlanCfg(entry, period)) : null;
  return plan ? { plan, period: period! } : { plan: entry.plan!, period: null };
}

function applyPeriod(s: SpotDesign, period: ArchivePeriod): void {
  s.manualC = fixedCycle(period);
  if (period.algo) s.algo = period.algo;
  delete s.__manualGreen;
  s.__archCustomPhases = phasesOfPeriod(period);
}

/** What was set by hand, and what an arterial gave. */
function applyOwnTiming(s: SpotDesign, { plan, linePhases }: ArchiveEntry): void {
  const { manualC, __manualGreen, __greensProposed, lineTimeMap } = structuredClone(plan!);
  Object.assign(s, { manualC: manualC || 0, __manualGreen, __greensProposed, lineTimeMap });
  s.linePhases = structuredClone(linePhases ?? plan!.linePhases);
}

/** The entry that the open design belongs to. Templates share a name until they get their own. */
function openedEntry(s: SpotDesign): ArchiveEntry | null {
  const opened = openedAs(s);
  const own = state.spotLedger.find((entry) => entry.id === s.__entry && entry.name === opened.name);
  return own ?? qv.qvEntryOf(opened);
}

const operations = {
  /** The first entry of this name. */
  spotLedgerFind(name: string | null | undefined): ArchiveEntry | null {
    const wanted = (name ?? '').trim();
    return (wanted && state.spotLedger.find((entry) => entry.name === wanted)) || null;
  },

  /** The entry of an arterial's junction, or of whatever else has a name and a place. */
  qvEntryOf(junction: NamedPlace): ArchiveEntry | null {
    return entryOfJunction(state.spotLedger, junction) ?? null;
  },

  /** The entry of the open design, whatever the junction is being renamed to. */
  spotOpenEntry(): ArchiveEntry | null {
    const s = qv.spotEnsure();
    return openedEntry(s) ?? (openedAs(s).name ? null : qv.qvEntryOf(s));
  },

  /** The open design as the archive keeps it. */
  spotLedgerSnapshot(): SpotDesign {
    const { src: _, __savedSig, __period, __scheme, __entry, ...design } = qv.spotEnsure();
    return structuredClone(design);
  },

  /** Saves the open design under its name and returns the new entry; nothing when that was refused. */
  spotLedgerSave(): ArchiveEntry | null | undefined {
    const s = qv.spotPullParams();
    // Saving needs no right to calculate, and never stores the timing of other lanes.
    qv.spotShow();
    const name = s.name.trim();
    if (!name) {
      qv.showToast('请先填写路口名称，再保存到路口台账', 'error');
      return undefined;
    }
    const res = page.__spotRes?.s === s ? page.__spotRes : qv.spotSolve();
    if (res.noCalc) {
      qv.showToast(
        '总流量比 Y≥1 且未指定周期，配时无法计算，不能存入路口台账（请先指定周期或调整车道/流量）',
        'error',
      );
      return undefined;
    }
    if (!res.phases.length) {
      qv.showToast('该路口没有可配时的相位，不能存入路口台账（请先添加进口并填写流量）', 'error');
      return undefined;
    }
    const opened = openedAs(s);
    const own = openedEntry(s);
    const named = name === opened.name ? own : qv.qvEntryOf(s);
    const previous = own ?? named;
    const period = periodOf(previous);
    const window = qvPeriodWindow(period);
    const taken = named !== null && named !== own && !isForeign(named);
    const scheme = arterialScheme(previous, window);
    const loss = own ? '删除它，连同它的时段和方案' : '用当前设计覆盖它的配时';
    if (!mayReplace(name, taken ? loss : '', scheme)) {
      qv.showToast(`已取消保存，${scheme ? '干线协调方案' : `台账中的「${name}」`}保持不变`, 'error');
      return null;
    }
    settlePlace(s, previous);
    const entry = entryOf(s, res, previous);
    attempt('qvEnsureAllDayScheme', entry);
    archiveSchemePush(entry, ownScheme(entry, res.phases.length, window, period?.name));
    if (period) attempt('qvOptPeriodWriteBack', s, entry, period.name, res);
    const latest = archiveLatestScheme(entry);
    entry.C = latest?.C ?? entry.C;
    entry.ctrlMode = latest?.source === 'arterial' ? '干线绿波' : '单点优化';
    store(entry, [previous, named]);
    s.__entry = entry.id;
    if (opened.name && opened.name !== name) renameJunctions(opened, name);
    changed('archive');
    attempt('renderEvalLedger');
    attempt('qvOptSyncSpotSchemes', entry, period);
    const synced = qv.qvSpotPhasesToLineByName(name, res.phases, s);
    qv.qvSpotMarkSaved();

    const followsLine = entry.ctrlMode === '干线绿波';
    const lines = synced > 0 ? `已同步到 ${synced} 个干线路口` : '干线中暂无同名路口';
    attempt(
      'qvAudit',
      '台账',
      '保存单点配时',
      `路口「${name}」：周期 ${entry.C}s、${res.phases.length} 相位、服务水平 ${entry.los} 级，${lines}${followsLine ? '，控制模式：干线协调控制' : ''}`,
    );
    qv.showToast(
      `已保存到路口台账：${name}（周期 ${entry.C}s · 服务水平 ${entry.los} 级${followsLine ? ' · 干线协调控制' : ''}）${synced > 0 ? `；已同步到干线 ${synced} 处` : ''}${isRough(entry) ? '；尚未定位，暂标在当前地图中心' : ''}`,
    );
    return entry;
  },

  /**
   * Who controls the open junction is no part of its timing, which waits to be saved: the entry follows at once. While a
   * scheme is edited, it is that scheme's.
   */
  spotLedgerTakeMode(): void {
    const s = qv.spotEnsure();
    const entry = s.__scheme ? null : openedEntry(s);
    if (!entry?.plan || isForeign(entry) || !qv.qvPermOk('spot', 'edit')) return;
    entry.plan.ctrlMode = s.ctrlMode;
    changed('archive');
  },

  /** Brings an entry, or one of its periods, into the open design. */
  spotLedgerApplyToSpot(entry: ArchiveEntry | null | undefined, asked?: ArchivePeriod | null): void {
    if (!entry?.plan) return;
    const s = qv.spotEnsure();
    const { plan, period } = planFor(entry, asked);
    const isOther = !!s.__entry && s.__entry !== entry.id;
    if (isOther || !isOpenJunction(s, entry)) passDesignTo(s, entry, entry);
    copyFields(plan, s, PLAN_FIELDS);
    s.__period = period?.name;
    s.__entry = entry.id;
    delete s.__scheme;
    if (period) applyPeriod(s, period);
    else {
      applyOwnTiming(s, entry);
      // Custom phases are those of the period being optimised.
      if (!page.__qvOptFromPeriod) delete s.__archCustomPhases;
    }
    s.name = entry.name;
    const position = positionOf(entry) ?? positionOf(entry.plan);
    if (position) [s.lat, s.lng] = position;
    s.sub = entry.sub?.trim() || s.sub;
    qv.renderSpot();
    qv.qvSpotMarkSaved();
  },

  spotLedgerLoad(id: string): void {
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) return;
    optimisePeriod();
    qv.spotLedgerApplyToSpot(entry);
    qv.spotOpenCalc();
    attempt(
      'qvAudit',
      '台账',
      '载入单点配时',
      `路口「${entry.name}」台账方案载入到单点优化（周期 ${entry.C ?? 0}s）`,
    );
    qv.showToast(`已载入台账配时：${entry.name}`);
  },

  /** Gives an entry that other accounts hold too an id of its own, and the entry as it is then. */
  spotLedgerRenew(entry: ArchiveEntry): ArchiveEntry {
    const own = { ...entry, id: newEntryId(idsOf(state.spotLedger)) };
    store(own, [entry]);
    return own;
  },

  spotLedgerEdit(id: string): void {
    if (has('spotGotoArchiveEdit')) attempt('spotGotoArchiveEdit', id);
    else qv.showToast('请到「路口档案」修改路口信息', 'error');
  },
};
type LedgerOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LedgerOperations {}
}

export function install(): void {
  define(operations);
}
