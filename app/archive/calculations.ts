/** The pure part of this folder under the names by which the whole page knows it. */
import { USUAL_TIMING } from '../core/junction/design.ts';
import { localMs } from '../core/kit/local-time.ts';
import { define, qv } from '../core/kit/registry.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import type { Intersection, Line } from '../core/model/line.ts';
import type { SpotDesign } from '../core/model/spot.ts';
import { state } from '../core/work/state.ts';
import { cityOf, provinceOf } from '../geo/regions.ts';
import * as facts from './entries/entry-facts.ts';
import { newEntryId } from './entries/own-entries.ts';
import * as regions from './entries/regions.ts';
import * as approaches from './periods/approaches.ts';
import * as flows from './periods/flows.ts';
import * as leftTurns from './periods/left-turns.ts';
import * as edits from './periods/period-edits.ts';
import * as phases from './periods/period-phases.ts';
import * as plan from './periods/period-plan.ts';
import * as periods from './periods/periods.ts';
import * as periodSchemes from './schemes/period-schemes.ts';
import * as running from './schemes/running.ts';
import { SPOT_SCHEME_LOAD_KEYS } from './schemes/scheme-design.ts';
import * as schemes from './schemes/schemes.ts';
import * as windows from './schemes/windows.ts';
import { lineItToSpotPlan, qvLedgerEffective } from './sync/line-timing.ts';
import { qvOptFlowMapOf } from './sync/period-write-back.ts';
import { ARCH_EXCEL_COLS, archLaneFold, archLaneFrac, inOrder } from './workbook/columns.ts';
import { archCsvParse } from './workbook/csv.ts';
import { entryToRow, rowToEntry } from './workbook/entry-row.ts';
import { archParseSchemes, archSchemesToStr } from './workbook/scheme-cell.ts';
import { readWorkbook } from './workbook/workbook-read.ts';
import { buildWorkbook } from './workbook/workbook-write.ts';

/**
 * Each key is the name by which callers find the function through `qv`, and it may differ from the
 * name in its module: `archPeriodPlanCfg` is `designOfPeriod`. Most functions are passed on as
 * they are. The ones written out as arrows add what the pure function can't know by itself, such
 * as the city that is open, the arterial lines of the work state or an id for a new entry. A
 * function that comes to need such a thing gets it here, as an argument, so that its own module
 * stays free of the page's state.
 */
const table = {
  qvTsMs: localMs,
  archProvOf: provinceOf,
  archCityOf: cityOf,
  ARCH_TYPE_LABEL: regions.ARCH_TYPE_LABEL,
  ARCH_PROVS: regions.ARCH_PROVS,
  ARCH_PROV_CITY_MAP: regions.ARCH_PROV_CITY_MAP,
  archTypeLabel: regions.archTypeLabel,
  archProvCore: regions.archProvCore,
  archProvOfCity: regions.archProvOfCity,

  qvTimeMin: windows.qvTimeMin,
  qvWinOverlap: windows.qvWinOverlap,
  qvDateOverlap: windows.qvDateOverlap,
  qvSchemeSameWindow: windows.qvSchemeSameWindow,
  qvSchemeWinKey: windows.qvSchemeWinKey,
  spotSchemeCovers: windows.spotSchemeCovers,
  spotSchemeDaysOk: windows.spotSchemeDaysOk,
  spotSchemeDayLabel: windows.spotSchemeDayLabel,
  // The arrow takes no arguments, so whatever a caller passes doesn't reach `clockText`, which is
  // always asked for its default.
  spotSchemeNowStr: () => windows.clockText(),
  // The same text as `spotSchemeNowStr`, under a second name; a change to one of the two has to be
  // made to the other.
  archNowStr: () => windows.clockText(),
  qvSchemeNormalize: schemes.qvSchemeNormalize,
  archiveSchemePush: schemes.archiveSchemePush,
  archiveLatestScheme: schemes.archiveLatestScheme,
  selfSchemesActiveInWindow: schemes.selfSchemesActiveInWindow,
  qvPeriodWindow: schemes.qvPeriodWindow,
  archSchemeKey: running.archSchemeKey,
  archSchemeCoversAllDay: running.archSchemeCoversAllDay,
  archManualScheme: running.archManualScheme,

  ARCH_TIM_DEF: USUAL_TIMING,
  archivePeriodsDefault: periods.archivePeriodsDefault,
  archiveEntryPeriods: periods.archiveEntryPeriods,
  archTimingBase: periods.archTimingBase,
  archTimingOf: periods.archTimingOf,
  archTimingSeed: periods.archTimingSeed,
  archPeriodHasBaseTiming: periods.archPeriodHasBaseTiming,
  archArmOfPlan: approaches.archArmOfPlan,
  archiveArmRefs: approaches.archiveArmRefs,
  archPeriodArmList: approaches.archPeriodArmList,
  archPeriodFlowMap: flows.archPeriodFlowMap,
  archPeriodHasFlow: flows.archPeriodHasFlow,
  archiveAnyPeriodFlow: flows.archiveAnyPeriodFlow,
  archPeriodArmMoves: flows.archPeriodArmMoves,
  archPeriodArmFlow: flows.archPeriodArmFlow,
  archPeriodSum: flows.archPeriodSum,
  archArmMoveOf: flows.archArmMoveOf,
  archViewAlloc: flows.archViewAlloc,
  archViewSeedFlow: flows.archViewSeedFlow,
  archPeriodPlanOf: plan.archPeriodPlanOf,
  archPeriodPlanCfg: plan.designOfPeriod,
  archPeriodTotalQ: plan.archPeriodTotalQ,
  qvFlowResOf: plan.qvFlowResOf,
  archPeriodAutoPhases: phases.archPeriodAutoPhases,
  archPhaseListOf: phases.archPhaseListOf,
  archCustomPhaseList: phases.archCustomPhaseList,
  archNormPhaseList: phases.archNormPhaseList,
  archPhaseToCustom: edits.archPhaseToCustom,
  archLaneMv: edits.archLaneMv,
  archLaneFlowVal: edits.archLaneFlowVal,
  archAxisOfRef: leftTurns.archAxisOfRef,
  archLeftKeyForAxis: leftTurns.archLeftKeyForAxis,
  archLeftPhaseKeys: leftTurns.archLeftPhaseKeys,
  archSyncLaneProToPhases: leftTurns.archSyncLaneProToPhases,

  qvSyncPeriodsToSchemes: periodSchemes.qvSyncPeriodsToSchemes,
  qvSchemePhasesOfPlan: periodSchemes.qvSchemePhasesOfPlan,
  qvPlanFlowTotal: periodSchemes.qvPlanFlowTotal,
  qvOptFlowMapOf,
  qvLedgerEffective,
  // The city is asked for at each call, not when the table is built: after a change of city the
  // next design is made for the new one. Callers pass only the junction and its line.
  lineItToSpotPlan: (it: Intersection, line: Line): SpotDesign =>
    lineItToSpotPlan(it, line, qv.qvCurCityName()),

  QvXlsx: { build: buildWorkbook, read: readWorkbook },
  ARCH_EXCEL_COLS,
  archLaneFrac,
  archLaneFold,
  archCsvParse,
  archSchemesToStr,
  SPOT_SCHEME_LOAD_KEYS,
  archParseSchemes,
  // `entryToRow` doesn't work out how the junction is controlled but is told, because the answer
  // may depend on the lines. It is asked through `qv`, which leads to `archCtrlOf` of this same
  // table. `inOrder` then makes the plain array of cells. The way back doesn't count on that
  // order: it reads by key through `places`, and a column that isn't there reads as an empty text.
  archEntryToRow: (entry: ArchiveEntry): (string | number)[] =>
    inOrder(entryToRow(entry, qv.archCtrlOf(entry))),
  /** `places` tells in which place of the row each column stands. */
  archRowToEntry: (row: readonly string[], places: Readonly<Record<string, number>>): ArchiveEntry =>
    rowToEntry((key) => row[places[key]] ?? '', newEntryId(new Set())),

  // An entry with a `ctrlMode` of its own is given no lines, which spares the walk through all of
  // them; for the others the lines are read from the work state at each call, so an edited line
  // counts at once.
  archCtrlOf: (entry: ArchiveEntry): string =>
    facts.controlOf(entry, facts.lineJunctions(entry.ctrlMode ? [] : state.lines)),
  archCtrlCls: facts.archCtrlCls,
  archCtrlLabel: facts.archCtrlLabel,
  archPhaseSet: facts.archPhaseSet,
  archCycleOf: facts.archCycleOf,
};
/**
 * Taken from the table itself: a key added above is known to the registry's type without a second
 * list to keep in step.
 */
type ArchiveCalculations = typeof table;
/**
 * Merges the table's keys into the registry's interface, so that `qv.archCycleOf` and the rest are
 * checked in every file. It has no effect at run time: until `install` has run, the types promise
 * functions that aren't registered yet.
 */
declare module '../core/kit/registry.ts' {
  interface Registry extends ArchiveCalculations {}
}

/**
 * Importing this module registers nothing; the names are there from this call on. The arrows above
 * use `qv` and `state` only when they are called themselves, so the table may be defined before
 * the operations they rely on.
 */
export function install(): void {
  define(table);
}
