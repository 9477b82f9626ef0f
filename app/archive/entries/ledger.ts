/** The archive's store: one entry a junction name, saved from the open design and brought back into it. */
import { spotHcm } from '../../core/junction/delay.ts';
import { type KnownPhase, namedPhases } from '../../core/junction/movements.ts';
import { isRough, knownPlaceOf, placeRoughly, positionOf } from '../../core/junction/positions.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Phase } from '../../core/model/line.ts';
import { itEffPhases } from '../../core/model/phase-serve.ts';
import type { LatLng } from '../../core/model/place.ts';
import { same } from '../../core/model/same.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { optimisePeriod, solvedDesign } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import { qvGeoCityOf } from '../../geo/ownership.ts';
import { isRetimed, openedAs } from '../../shell/unsaved.ts';
import { separatePeriods } from '../periods/period-edits.ts';
import { noteDesign, noteTyped, notingPlans, typedPeriod } from '../periods/typed-traffic.ts';
import {
  cycleOfResult,
  isOwnScheme,
  isTimed,
  outdatedNote,
  putOwnScheme,
  takeSchemes,
  whyUntimed,
} from '../schemes/period-schemes.ts';
import { archManualScheme, archSchemeKey } from '../schemes/running.ts';
import { lostPart, takeTiming } from '../schemes/scheme-design.ts';
import { qvPeriodWindow } from '../schemes/schemes.ts';
import { qvSchemeSameWindow, type SchemeWindow } from '../schemes/windows.ts';
import { catchUp, standingOf } from '../sync/catch-up.ts';
import { tiePlans, tieWaiting } from '../sync/filed-plans.ts';
import { isOpenJunction, passDesignTo } from '../sync/junction-change.ts';
import { usesLineTimes } from '../sync/line-timing.ts';
import { holdPeriods, takeLanes } from '../sync/period-write-back.ts';
import { followRoads, leaveLineTimes, linesRetimed, whyOutgrown } from '../sync/redrawn.ts';
import { entryOfJunction, isSameJunction, type NamedPlace } from '../sync/same-junction.ts';
import { waveQuestion } from '../sync/wave-question.ts';
import { designOf } from './entry-design.ts';
import { judgingPeriod, trafficOf } from './entry-figures.ts';
import { entriesOf } from './entry-lookup.ts';
import { renameJunctions, whyNameTaken } from './junction-name.ts';
import { placeJunctions } from './junction-place.ts';
import {
  asOwn,
  copyId,
  filedId,
  followEntry,
  idsOf,
  isForeign,
  newEntryId,
  noteSave,
} from './own-entries.ts';
import { type SavedPart, savePart } from './save-part.ts';

const ADOPTED = '沿用干线配时，未写入干线';
const UNCHANGED = '配时未改动，未写入干线';

/** What a save in the place of somebody else's entry takes over from it. */
const KEPT_FIELDS = ['schemes', 'periods', 'periodFlow', 'typedLast', 'linePhases', 'tplSeeded'] as const;

function copyFields<T extends object>(from: T, to: T, fields: readonly (keyof T)[]): void {
  for (const key of fields) if (from[key] !== undefined) to[key] = structuredClone(from[key]);
}

/** The scheme that an arterial runs in the same window. */
function arterialScheme(entry: ArchiveEntry | null, window: SchemeWindow): TimingScheme | undefined {
  if (entry?.standalone) return undefined;
  return entry?.schemes?.find(
    (s) => s.active !== false && s.source === 'arterial' && qvSchemeSameWindow(s, window),
  );
}

/** Asks before the design takes the place of another junction, or of what arterials run. */
function mayReplace(name: string, loss: string, waves: string, isGone = false): boolean {
  const questions = [
    isGone &&
      `路口「${name}」的档案已被删除，它的时段和各时段流量也已一并删除。\n保存会用当前设计重新建立档案，是否继续？`,
    loss && `路口台账中已有另一个「${name}」。\n保存会${loss}，是否继续？`,
    waves,
  ].filter(Boolean);
  return !questions.length || confirm(questions.join('\n\n'));
}

/** Where an arterial has the junction; for an entry, only where no other entry of its name stands for that. */
export function placeOnLine(junction: NamedPlace, entry?: ArchiveEntry | null): LatLng | null {
  const isIts = (it: Intersection): boolean => !entry || entryOfJunction(state.spotLedger, it) === entry;
  const placed = state.lines.flatMap((line) => line.intersections).filter(knownPlaceOf);
  return knownPlaceOf(placed.find((it) => isSameJunction(it, junction) && isIts(it)));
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
 * Colleagues, other machines and hidden entries know a junction by its id, so it stays: also of one that a workspace begins
 * with, which other accounts hold too.
 */
function idAfter(previous: ArchiveEntry | null, s: SpotDesign): string {
  if (previous && !isForeign(previous)) return previous.id;
  return previous ? copyId(previous) : filedId(s, idsOf(state.spotLedger));
}

/** The junction's own timing as it was last solved, as far as it could be. */
function figuresOf(res: SpotSolveResult): Pick<ArchiveEntry, 'C' | 'delay' | 'los'> {
  if (!isTimed(res)) return {};
  const { delay, los } = spotHcm(res);
  return { C: cycleOfResult(res), delay: delay ?? 0, los };
}

/** `whyUnplanned` tells why the design has no plan of its own that could run. */
function entryOf(
  s: SpotDesign,
  res: SpotSolveResult,
  previous: ArchiveEntry | null,
): { entry: ArchiveEntry; whyUnplanned: string } {
  const [lat, lng] = positionOf(s) ?? [null, null];
  const entry: ArchiveEntry = { id: '', name: '' };
  if (previous && isForeign(previous)) copyFields(asOwn(previous), entry, KEPT_FIELDS);
  else if (previous) Object.assign(entry, structuredClone({ ...previous, autoFromLine: undefined }));
  if (previous?.plan) {
    entry.plan = structuredClone(previous.plan);
    holdPeriods(entry);
    takeLanes(entry, s);
    // From now on the flows that it was filed with count as its own.
    if (!entry.typedLast && typedPeriod(previous)) noteTyped(entry, 'periods');
    noteDesign(entry, previous.plan, s);
  }
  Object.assign(entry, {
    id: idAfter(previous, s),
    name: s.name.trim(),
    sub: s.sub,
    lat,
    lng,
    ...figuresOf(res),
    plan: qv.spotLedgerSnapshot(),
    planSig: qv.qvSpotSigOf(s),
  });
  noteSave(entry);
  // Lists and trees go by the city; without one they would take the sub-area's name for it.
  entry.city ||= qv.qvCurCityName() || qvGeoCityOf(lat, lng)?.city;
  // Until now its schemes had no other place than the design.
  if (!previous && s.schemes.length) {
    entry.schemes = structuredClone(s.schemes);
    notingPlans(entry, () => tiePlans(entry));
  }
  qv.qvEnsureAllDayScheme(entry);
  if (!isTimed(res)) return { entry, whyUnplanned: whyUntimed(res) };
  const whyUnplanned = putOwnScheme(entry, res);
  entry.ctrlMode = '单点优化';
  if (!archManualScheme(entry)) delete entry.manualScheme;
  return { entry, whyUnplanned };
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

/** The entry that the open design belongs to. Templates share a name until they get their own. */
function openedEntry(s: SpotDesign): ArchiveEntry | null {
  const opened = openedAs(s);
  const own = state.spotLedger.find((entry) => entry.id === s.__entry && entry.name === opened.name);
  return own ?? qv.qvEntryOf(opened);
}

function tellPart({ entry, name, timing, notes, refused }: SavedPart): void {
  const text = [`已保存到路口台账：${entry.name} · ${name}${timing}`, ...notes, outdatedNote(entry)];
  qv.qvTellFollows(entry);
  qv.showToast(text.filter(Boolean).join('；'), refused ? 'error' : undefined);
}

interface SavedWhole {
  /** How many arterial junctions have taken the timing over. */
  synced: number;
  /** Nothing was to be written into arterials. */
  stays: boolean;
  notes: readonly string[];
  whyUnplanned: string;
}

function tellWhole(
  entry: ArchiveEntry,
  res: SpotSolveResult,
  { synced, stays, notes, whyUnplanned }: SavedWhole,
): void {
  const timed = isTimed(res);
  const adopted = timed && usesLineTimes(entry.plan!) && ADOPTED;
  const isLeft = timed && stays && !entry.standalone && linesRetimed(entry).length > 0;
  const kept = adopted || (isLeft && UNCHANGED);
  const alone = entry.standalone ? '单点独立运行，未写入干线' : '干线中暂无同名路口';
  const lines = synced > 0 ? `已同步到 ${synced} 个干线路口` : kept || alone;
  const untimed = `${whyUnplanned}，${entry.schemes?.length ? '仍按原方案运行' : '暂无可运行的方案'}`;
  const figures = `周期 ${entry.C}s、${res.phases.length} 相位、服务水平 ${entry.los} 级，${lines}`;
  const { by, scheme, name, C } = qv.qvRunsNow(entry);
  qv.qvAudit('台账', '保存单点配时', `路口「${entry.name}」：${timed ? figures : untimed}`);
  const text = [
    `已保存到路口台账：${entry.name}${timed ? `（周期 ${entry.C}s · 服务水平 ${entry.los} 级）` : ''}`,
    !timed && untimed,
    timed && whyUnplanned && `退出干线协调后：${untimed}`,
    kept,
    ...notes,
    synced > 0 && `已同步到干线 ${synced} 处`,
    timed && by === 'scheme' && !isOwnScheme(scheme!) && `路口现按时段方案「${name}」运行（周期 ${C}s）`,
    outdatedNote(entry),
    isRough(entry) && '尚未定位，暂标在当前地图中心',
  ];
  qv.qvTellFollows(entry);
  qv.showToast(text.filter(Boolean).join('；'));
}

/** What saving the design as its junction's own brings the arterials in which that stands. */
interface LineEffect {
  /** Why the times that it has from them don't fit it any more. */
  why: string;
  writes: boolean;
  /** What to ask first; empty where no wave is concerned. */
  question: string;
}

/** `isOwn` tells that the design takes no other junction's place. */
function effectOf(
  s: SpotDesign,
  previous: ArchiveEntry | null,
  isOwn: boolean,
  res: SpotSolveResult,
): LineEffect {
  const opened = openedAs(s);
  const junction = opened.name ? opened : s;
  const why = whyOutgrown(junction, previous, s);
  const mayWrite = isTimed(res) && !usesLineTimes(s) && !previous?.standalone;
  const writes = !!why || (mayWrite && (!isOwn || isRetimed(s)));
  const lines = writes ? linesRetimed(junction, why ? undefined : res.phases) : [];
  const scheme = writes ? arterialScheme(previous, qvPeriodWindow()) : undefined;
  return { why, writes, question: waveQuestion(s.name.trim(), lines, why, scheme) };
}

/** Saves the design as that of the junction as a whole; nothing when the user would rather keep what it replaces. */
function saveWhole(s: SpotDesign, own: ArchiveEntry | null, solved: SpotSolveResult): ArchiveEntry | null {
  const name = s.name.trim();
  const opened = openedAs(s);
  const nameTaken = whyNameTaken(opened, name, own);
  if (nameTaken) {
    qv.showToast(`${nameTaken}，未保存，请换一个名称`, 'error');
    return null;
  }
  const named = name === opened.name ? own : qv.qvEntryOf(s);
  const previous = own ?? named;
  const taken = named !== null && named !== own && !isForeign(named);
  const { why, writes, question } = effectOf(s, previous, !!own && (!named || named === own), solved);
  const loss = own ? '删除它，连同它的时段和方案' : '用当前设计覆盖它的配时';
  const isGone = !!s.__entry && !previous;
  if (!mayReplace(name, taken ? loss : '', question, isGone)) {
    const stays = question ? '干线协调方案保持不变' : `台账中的「${name}」保持不变`;
    qv.showToast(`已取消保存${isGone ? '' : `，${stays}`}`, 'error');
    return null;
  }
  if (!own && s.__period) {
    // Its entry was deleted meanwhile: the junction is filed anew, and this is its own design.
    optimisePeriod();
    delete s.__period;
  }
  const isFreed = !!why && usesLineTimes(s);
  if (isFreed) leaveLineTimes(s);
  const res = isFreed ? solveAsSet(s) : solved;
  settlePlace(s, previous);
  const { entry, whyUnplanned } = entryOf(s, res, previous);
  if (opened.name && opened.name !== name) renameJunctions(opened, name, own);
  store(entry, [previous, named]);
  s.__entry = entry.id;
  if (!same(positionOf(opened), positionOf(entry))) placeJunctions(opened, entry);
  // A junction that is filed anew goes on with what its arterials have issued.
  if (!previous) for (const place of standingOf(entry)) catchUp(entry, place);
  changed('archive');
  const { written, notes } = followRoads(entry, previous?.plan);
  const synced = written || (writes ? qv.qvSpotPhasesToLineByName(name, res.phases, s) : 0);
  takeSchemes(s, entry);
  if (isFreed) qv.spotShow();
  qv.qvSpotMarkSaved();
  tellWhole(entry, res, { synced, stays: !writes, notes, whyUnplanned });
  return entry;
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

  /** The phases of an arterial's junction, by name; those that it runs if no others are given. */
  qvNamedPhases(it: Intersection, phases: readonly Phase[] = itEffPhases(it)): KnownPhase<Phase>[] {
    return namedPhases(phases, entriesOf(it)[0]?.plan);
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
    if (!s.name.trim()) {
      qv.showToast('请先填写路口名称，再保存到路口台账', 'error');
      return undefined;
    }
    const res = solvedDesign(s);
    const own = openedEntry(s);
    const part = own && savePart(s, own, res);
    if (part === false) return null;
    if (part) {
      tellPart(part);
      return part.refused ? null : part.entry;
    }
    const opened = own?.schemes?.find((scheme) => archSchemeKey(scheme) === s.__scheme);
    // It tells what an arterial has issued: earlier versions opened that.
    if (opened?.source === 'arterial') {
      qv.spotSchemeSaveThis();
      return undefined;
    }
    const lost = own && lostPart(s, own);
    if (lost) {
      qv.showToast(`${lost}已不存在，未保存；可用「存为新时段方案」保存当前配时`, 'error');
      return undefined;
    }
    return saveWhole(s, own, res);
  },

  /** Who controls the open junction is no part of its timing, which waits to be saved: the entry follows at once. */
  spotLedgerTakeMode(mode: SpotDesign['ctrlMode']): void {
    const entry = openedEntry(qv.spotEnsure());
    if (!entry?.plan || isForeign(entry) || !qv.qvPermOk('spot', 'edit')) return;
    entry.plan.ctrlMode = mode;
    changed('archive');
  },

  /** Brings an entry, or one of its periods, into the open design. */
  spotLedgerApplyToSpot(entry: ArchiveEntry | null | undefined, asked?: ArchivePeriod | null): void {
    if (!entry?.plan) return;
    const s = qv.spotEnsure();
    // Whoever asks may hold an earlier record of the period.
    const period = asked && (entry.periods?.find(({ name }) => name === asked.name) ?? asked);
    const design = designOf(entry, period)!;
    const isOther = !!s.__entry && s.__entry !== entry.id;
    if (isOther || !isOpenJunction(s, entry)) passDesignTo(s, entry, entry);
    takeTiming(s, design);
    const { linePhases, roughLL } = design;
    Object.assign(s, { linePhases: structuredClone(linePhases), roughLL, __entry: entry.id });
    takeSchemes(s, entry);
    s.__period = period?.name;
    delete s.__scheme;
    s.name = entry.name;
    const position = positionOf(entry) ?? positionOf(entry.plan);
    if (position) [s.lat, s.lng] = position;
    s.sub = entry.sub?.trim() || s.sub;
    qv.renderSpot();
    qv.qvSpotMarkSaved();
  },

  /** Opens the design by which the entry is judged: its own, or that of the period whose traffic counts. */
  spotLedgerLoad(id: string): void {
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) {
      qv.showToast('未找到该路口台账', 'error');
      return;
    }
    const isOfPeriod = !!trafficOf(entry)?.period;
    if (isOfPeriod && !isForeign(entry)) {
      tieWaiting(entry);
      separatePeriods(entry);
    }
    const period = isOfPeriod ? judgingPeriod(entry) : undefined;
    if (period) optimisePeriod(period, id, entry.name);
    else optimisePeriod();
    qv.spotLedgerApplyToSpot(entry, period);
    qv.spotOpenCalc();
    const C = cycleOfResult(solvedDesign(qv.spotEnsure()));
    const ofPeriod = period ? `时段「${period.name}」` : '';
    qv.qvAudit(
      '台账',
      '载入单点配时',
      `路口「${entry.name}」${ofPeriod}台账方案载入到单点优化（周期 ${C}s）`,
    );
    qv.showToast(`已载入台账配时：${entry.name}${period ? ` · ${period.name}` : ''}`);
  },

  /** Gives an entry that other accounts hold too an id of its own, and the entry as it is then. */
  spotLedgerRenew(entry: ArchiveEntry): ArchiveEntry {
    const own = { ...entry, id: newEntryId(idsOf(state.spotLedger)) };
    store(own, [entry]);
    return own;
  },

  spotLedgerEdit(id: string): void {
    qv.spotGotoArchiveEdit(id);
  },
};
type LedgerOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LedgerOperations {}
}

export function install(): void {
  define(operations);
}
