/** The end of the wizard: its junction goes into the archive, and what is open elsewhere follows. */

import { spotHcm } from '../../core/junction/delay.ts';
import { openPhases } from '../../core/junction/open-turns.ts';
import { knownPlaceOf } from '../../core/junction/positions.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { freeName } from '../../core/kit/texts.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { same } from '../../core/model/same.ts';
import type { SpotDesign, SpotPhase } from '../../core/model/spot.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { designOf } from '../entries/entry-design.ts';
import { renameJunctions, whyNameTaken } from '../entries/junction-name.ts';
import { placeJunctions } from '../entries/junction-place.ts';
import { noteEdit, noteSave } from '../entries/own-entries.ts';
import { lanesWithFlowsOf } from '../periods/lane-flows.ts';
import { phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { noteDesign, trafficIn } from '../periods/typed-traffic.ts';
import {
  cycleOfResult,
  isOwnScheme,
  isTimed,
  outdatedNote,
  putOwnScheme,
  qvSyncPeriodsToSchemes,
} from '../schemes/period-schemes.ts';
import { runsInstead } from '../schemes/running.ts';
import { issueTime } from '../schemes/schemes.ts';
import { windowLength } from '../schemes/windows.ts';
import { periodForLines } from '../sync/design-to-line.ts';
import { usesLineTimes } from '../sync/line-timing.ts';
import { followRoads, linesRetimed, questionBeside, whyOutgrown } from '../sync/redrawn.ts';
import { waveQuestion } from '../sync/wave-question.ts';
import { openWizard } from './open-wizard.ts';
import { located } from './place-step.ts';
import { followEntry, haveParted } from './present-entry.ts';
import { missingTraffic } from './shape.ts';
import {
  currentPeriod,
  designFor,
  designIn,
  periodTotal,
  proposedNote,
  solvePeriod,
} from './wizard-periods.ts';
import { designChanged, planOf, writeInfo, writePeriods } from './wizard-save.ts';
import type { ArchWizPeriod, ArchWizState } from './wizard-state.ts';

/** Lanes, periods, flows and plans of an entry, as the wizard has them. Tells which periods could not be timed. */
function writeDay(entry: ArchiveEntry, w: ArchWizState): string[] {
  const untimed = writePeriods(entry, w);
  qvSyncPeriodsToSchemes(entry, undefined, true);
  if (!entry.schemes?.length) qv.qvEnsureAllDayScheme(entry, true);
  return untimed;
}

/**
 * The design as a new entry keeps it, and by which the junction is judged: with the flows of its busiest period that can
 * be timed.
 */
function newDesign(w: ArchWizState): NonNullable<typeof state.spot> {
  const busiest = [currentPeriod(w), ...w.periods].toSorted(
    (a, b) => periodTotal(w, b.id) - periodTotal(w, a.id),
  );
  const timed = busiest.find((p) => {
    const res = solvePeriod(w, p);
    return res && !res.noCalc && res.phases.length;
  });
  const { name, lat, lng, roughLL, city } = located(w);
  const replaced = state.spotLedger.find((entry) => entry.id === w.replaces && entry.name === name);
  const { __greensProposed } = timed ? designFor(w, { ...timed, phaseMode: 'auto' }) : w.design;
  return {
    ...designIn(w, timed?.id ?? w.curPeriod),
    ...(__greensProposed && { __greensProposed }),
    name,
    lat,
    lng,
    roughLL,
    sub: city,
    schemes: [],
    // An entry that the user has agreed to replace counts as the one that was opened.
    __entry: replaced?.id,
    __savedSig: replaced ? JSON.stringify({ name, lat, lng }) : '',
  };
}

/** What arterials get of a junction in place of the phases of its design. */
function phasesByHand(w: ArchWizState, plan: SpotDesign): SpotPhase[] | undefined {
  const period = periodForLines(plan, w.periods);
  return period && solveAsSet(designFor(w, period)).phases;
}

/** An entry without a place could be any junction of its name: arterials where that has another entry are not its own. */
const isOnNoLine = (entry: ArchiveEntry): boolean =>
  !knownPlaceOf(entry) &&
  !state.lines.some(({ intersections }) => intersections.some((it) => qv.qvEntryOf(it) === entry));

/** A junction that stands alone follows its arterial again when that is chosen for it. */
function rejoinLine(entry: ArchiveEntry, { ctrl }: ArchWizState): void {
  if (!entry.standalone || ctrl !== '干线绿波' || !qv.spotLineLinks(entry).length) return;
  // Else its next recount would be written over the arterial's phases.
  if (entry.plan?.lineTimeMap) entry.plan.ctrlMode = 'arterial';
  qv.spotFollowLine(true, entry);
  // What the arterial issues anew notes the mode that the junction had.
  entry.ctrlMode = ctrl;
}

/**
 * Saves as the design page does. Work that is open there and not saved yet stays open. Tells which periods could not be
 * timed; nothing when the archive refused the entry.
 */
function makeEntry(w: ArchWizState): string[] | null {
  const unsaved = qv.qvSpotDirty();
  const { lat, lng, roughLL, city } = located(w);
  const former = state.spot;
  const { __qvOptFromPeriod: period, __qvOptFromLedgerId: id, __qvOptFromLedgerName: owner } = page;
  const restore = () => {
    state.spot = former;
    optimisePeriod(period, id, owner);
    qv.renderSpot();
  };
  let entry: ArchiveEntry | null | undefined;
  let untimed: string[] = [];
  try {
    optimisePeriod();
    state.spot = newDesign(w);
    qv.renderSpot();
    entry = qv.spotLedgerSave();
    if (entry) {
      Object.assign(entry, { lat, lng });
      Object.assign(entry.plan!, { lat, lng, roughLL });
      writeInfo(entry, { ...w, city });
      placeJunctions(entry, entry);
      // Its periods fill the whole day.
      entry.schemes = entry.schemes?.filter((plan) => !isOwnScheme(plan));
      untimed = writeDay(entry, w);
      rejoinLine(entry, w);
      if (!unsaved) qv.spotLedgerApplyToSpot(entry);
    }
  } finally {
    if (unsaved || !entry) restore();
  }
  return entry ? untimed : null;
}

/** Whether greens were typed for the whole day since the wizard opened. */
function isTypedDay({ design: { type } }: ArchWizState, p: ArchWizPeriod): boolean {
  const own = phasesOfPeriod(p);
  const isAllDay = windowLength(p) === 1440 && p.days === 'all';
  const former = (p.origin && phasesOfPeriod(p.origin.period)) ?? [];
  // Some may have gone with a road.
  return isAllDay && !!own && !same(own, type === 'custom' ? former : openPhases(type, former));
}

/** What `followRoads` asks: where lanes have changed, arterials get the phases of the drawing, which answers by itself. */
const questionIn = (w: ArchWizState, entry: ArchiveEntry, plan: SpotDesign, former?: SpotDesign) =>
  designChanged(w, plan)
    ? undefined
    : questionBeside(
        entry,
        plan,
        former,
        w.periods.map((period) => designFor(w, period)),
      );

/** Tells in how many places arterials have taken the change over, and what the user has to know beside it. */
function updateEntry(entry: ArchiveEntry, w: ArchWizState): { lines: number; notes: string[] } {
  const before = { name: entry.name, lat: entry.lat, lng: entry.lng, roughLL: entry.plan?.roughLL };
  const place = knownPlaceOf(located(w));
  const plan = planOf(w);
  const timed = designChanged(w, plan);
  const day = JSON.stringify([entry.periods, entry.periodFlow]);
  const { city, sub: area } = entry;
  let lines =
    before.name.trim() === w.name ? 0 : renameJunctions({ ...before, city, sub: area }, w.name, entry);
  writeInfo(entry, w);
  if (place) [entry.lat, entry.lng] = place;
  const former = entry.plan;
  const ownPlan = entry.schemes?.find(isOwnScheme);
  const givesWay = !!ownPlan && !!entry.schemes?.some((plan) => runsInstead(plan, ownPlan));
  const untimed = writeDay(entry, w);
  // Its plans take their time over from it.
  if (timed || day !== JSON.stringify([entry.periods, entry.periodFlow])) noteSave(entry);
  else if (!same(before, { ...before, name: entry.name, lat: entry.lat, lng: entry.lng })) noteEdit(entry);
  const { name, lat, lng, sub } = entry;
  const own = Object.assign(entry.plan!, { name, lat, lng, sub });
  if (place) delete own.roughLL;
  if (w.periods.length === 1) {
    if (former) noteDesign(entry, former, plan);
    Object.assign(own, lanesWithFlowsOf(own, plan));
  }
  lines += placeJunctions(before, entry);
  const staysAlone = isOnNoLine(entry);
  const { written, notes } = followRoads(
    entry,
    former,
    staysAlone ? () => '' : questionIn(w, entry, plan, former),
  );
  lines += written;
  const res = timed ? solveAsSet(designOf(entry)!) : null;
  if (isTimed(res)) {
    const { delay, los } = spotHcm(res);
    Object.assign(entry, { C: cycleOfResult(res), delay: delay ?? 0, los });
    if (ownPlan) putOwnScheme(entry, res);
    if (givesWay) entry.schemes!.find(isOwnScheme)!.issuedAt = ownPlan!.issuedAt;
    if (!written && !staysAlone) {
      const phases = phasesByHand(w, own) ?? res.phases;
      lines += qv.qvSpotPhasesToLineByName(name, phases, { ...own, city: entry.city });
    }
  }
  const typedDay = entry.periods?.find((_, i) => isTypedDay(w, w.periods[i]));
  const dayPlan = typedDay && planOfPeriod(entry, typedDay);
  // They run from now on, also in place of the junction's own design.
  if (ownPlan && dayPlan) dayPlan.issuedAt = issueTime([entry]);
  if (timed || entry.planSig) entry.planSig = qv.qvSpotSigOf(own);
  return { lines, notes: [...untimed, ...notes] };
}

function finish(w: ArchWizState, done: string, notes: readonly string[]): void {
  qv.archWizClose();
  changed('archive', 'design');
  qv.switchTab('archive');
  const count = w.periods.length;
  const what = `${done}：${w.name}${count > 1 ? `（含 ${count} 个时段，已同步时段方案）` : ''}`;
  // The list shows another city, and would leave the user without what he has made.
  const isElsewhere = w.city && !qv.qvEntityInCity({ city: w.city });
  const elsewhere = isElsewhere && `它在「${w.city}」，当前清单只列出「${state.city}」`;
  qv.showToast([what, elsewhere, missingTraffic(w), ...notes].filter(Boolean).join('；'));
}

/** What to ask before the junction's own phases replace those of arterials. A new entry's save asks by itself. */
function questionOf(w: ArchWizState): string {
  const entry = state.spotLedger.find((e) => e.id === w.editId);
  if (!entry) return '';
  const plan = planOf(w);
  const why = whyOutgrown(entry, entry, plan, questionIn(w, entry, plan, entry.plan));
  const isOwn = !entry.standalone && !usesLineTimes(entry.plan ?? {}) && designChanged(w, plan);
  const res = isOwn && !why ? solveAsSet(plan) : null;
  const phases = res ? (phasesByHand(w, plan) ?? res.phases) : undefined;
  const lines = why || isTimed(res) ? linesRetimed(entry, phases) : [];
  return waveQuestion(w.name, lines, why);
}

const operations = {
  /** The last button. */
  archWizFinalAsk(): void {
    const w = openWizard();
    const question = w && questionOf(w);
    if (!question || confirm(question)) qv.archWizFinalGo();
  },

  archWizSaveDo(): void {
    const w = openWizard();
    if (!w) return;
    if (!w.editId) {
      // The store itself says what it refuses.
      const untimed = makeEntry(w);
      if (untimed) finish(w, '已保存路口档案', [proposedNote(w), ...untimed]);
      return;
    }
    if (!allowed('spot', 'edit', '保存到路口台账')) return;
    const entry = state.spotLedger.find((e) => e.id === w.editId);
    if (!entry) {
      qv.showToast('路口档案已不存在，无法保存', 'error');
      return;
    }
    followEntry(w, entry, qv.archCtrlOf(entry));
    if (haveParted(w, entry)) {
      qv.showToast('该路口的进口已在其他窗口或设备上更改，未保存，请关闭后重新编辑', 'error');
      return;
    }
    w.name = w.name.trim();
    if (!w.name) {
      qv.showToast('请先填写「路口名称」（必填项）', 'error');
      return;
    }
    const nameTaken = whyNameTaken(entry, w.name, entry);
    if (nameTaken) {
      qv.showToast(`${nameTaken}，未保存，请换一个名称`, 'error');
      return;
    }
    const taken = new Set(state.spotLedger.filter((e) => e !== entry).map((e) => e.name.trim()));
    const renamed = w.name === w.before?.name ? w.name : freeName(w.name, taken);
    const numbered = renamed !== w.name;
    w.name = renamed;
    const followInDesign = qv.spotAwaitArrival();
    const before = trafficIn(entry);
    const { lines, notes } = updateEntry(entry, w);
    rejoinLine(entry, w);
    followInDesign();
    qv.qvAudit('台账', '编辑台账', `路口「${entry.name}」`);
    qv.qvTellFollows(
      entry,
      trafficIn(entry).some((flows) => !before.includes(flows)),
    );
    finish(w, '已更新路口档案', [
      lines ? `已同步干线 ${lines} 处` : '',
      numbered ? `已存在同名档案，本次保存自动改名为「${renamed}」` : '',
      ...notes,
      outdatedNote(entry),
    ]);
  },
};
type StoreWizardOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends StoreWizardOperations {}
}

export function install(): void {
  define(operations);
}
