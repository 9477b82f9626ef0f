/** Registers this folder's operations, in the order in which they build on each other. */
import * as beforeAfter from './compare/before-after.ts';
import * as evalCity from './eval-city.ts';
import * as grades from './grades.ts';
import * as historyDialog from './history/history-dialog.ts';
import * as history from './history/hooks.ts';
import * as snapshotCompare from './history/snapshot-compare.ts';
import * as lineDash from './line/line-dash.ts';
import * as lineMap from './line/line-map.ts';
import * as wordReport from './report/word-report.ts';
import * as detail from './spot/detail.ts';
import * as junctionDialog from './spot/junction-dialog.ts';
import * as spotDash from './spot/spot-dash.ts';
import * as spotMap from './spot/spot-map.ts';
import * as viewSwitch from './view-switch.ts';

/**
 * Installs fourteen modules one after another in three groups: grades, city and the arterial's
 * views, then the views of single junctions and the view switch, then history, comparisons and the
 * report. The calls are synchronous and unguarded, so an exception in one keeps those after it
 * from being installed.
 */
export function install(): void {
  for (const part of [grades, evalCity, lineMap, lineDash]) part.install();
  for (const part of [detail, spotDash, spotMap, junctionDialog, viewSwitch]) part.install();
  for (const part of [history, historyDialog, snapshotCompare, beforeAfter, wordReport]) part.install();
}

export { wrapOperations } from './history/hooks.ts';
