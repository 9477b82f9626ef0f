/** Grades of junctions under the standard that the user has chosen. */

import {
  type EntryFigures,
  figuresOf,
  figuresSoFar,
  isOverloaded,
  trafficOf,
} from '../archive/entries/entry-figures.ts';
import { hcmLosColor } from '../core/junction/delay.ts';
import { on } from '../core/kit/events.ts';
import { byId, flag, html, type Markup, put } from '../core/kit/markup.ts';
import { define, expose, qv } from '../core/kit/registry.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import { state } from '../core/work/state.ts';
import { type LosStandard, losOf, qvLosBySat } from './standards.ts';

/**
 * Only qvSetLosStd writes this; the grades worked out here read it afresh on each call, so a
 * switch of standard needs no stored grade to be corrected.
 */
let __qvLosStd: LosStandard = 'delay';
export const standard = (): LosStandard => __qvLosStd;

/** What a figure of this grade is written in. */
export const losText = (los: string): string =>
  los === 'A' || los === 'B'
    ? 'ok'
    : los === 'C'
      ? 'warn'
      : los === 'D'
        ? 'todo'
        : los === '?'
          ? 'none'
          : 'bad';

/** The grade's letter on its colour. */
export function losBadge(los: string): Markup {
  // Only the letters A to F have a colour. A '?' or any other text gets the grey and is shown as
  // '?'.
  const known = /^[A-F]$/.test(los);
  return html`<i class="los${los === 'F' && ' deep'}" style="background:${known ? hcmLosColor(los) : '#b0b6bf'}">${known ? los : '?'}</i>`;
}

/**
 * The order of the tests decides. An entry without traffic has no grade, whatever else is known of
 * it; an overloaded one is F even when its figures are null. Figures marked invalid give way to
 * the grade stored with the entry.
 */
function gradeOf(entry: ArchiveEntry | null | undefined, figures: EntryFigures): string {
  if (!entry || !trafficOf(entry)) return '?';
  if (isOverloaded(entry)) return 'F';
  if (!figures) return '?';
  if (figures.invalid) return entry.los || '?';
  // `??` falls back to satMax only when satAvg is null or undefined: an average of 0 still counts
  // as 0.
  return losOf(__qvLosStd, figures.delay, figures.satAvg ?? figures.satMax);
}

/** For views of all entries: see `figuresSoFar`. */
export const gradeSoFar = (entry: ArchiveEntry): string => gradeOf(entry, figuresSoFar(entry));

const operations = {
  qvLosStdGet: standard,

  qvLosOf(delay?: number | null, saturation?: number | null): string {
    return losOf(__qvLosStd, delay, saturation);
  },

  qvItHcmOf(entry: ArchiveEntry | null | undefined): EntryFigures {
    return entry ? figuresOf(entry) : null;
  },

  qvLosOfEntry(entry: ArchiveEntry | null | undefined): string {
    return gradeOf(entry, qv.qvItHcmOf(entry));
  },

  qvSetLosStd(value: string): void {
    // Anything other than 'sat' means delay. The choice has to be set before the calls below,
    // since what they redraw is graded by it.
    __qvLosStd = value === 'sat' ? 'sat' : 'delay';
    qv.qvRenderLosStdBar();
    qv.evalSpotRefreshMarkers();
    qv.qvRenderSpotDash();
    qv.renderEvalLedger();
    // The open detail is drawn again only when the selected spot is still in the ledger.
    const selected = state.spotLedger.find(({ id }) => id === qv.__evalSpotSel);
    if (selected) qv.evalSpotShowDetail(selected);
  },

  qvLosStdBarHTML(): Markup {
    const choice = (value: LosStandard, label: string) =>
      html`<label class="check"><input type="radio" name="qvLosStd"${flag('checked', value === __qvLosStd)}${on('change', 'qvSetLosStd', value)}> ${label}</label>`;
    return html`<span>服务水平评价标准（CJJ/T 141-2010）：</span>${choice('delay', '延误时间（s/pcu）')}${choice('sat', '饱和度（v/c）')}`;
  },

  qvRenderLosStdBar(): void {
    put(byId('evalLosStdBar'), qv.qvLosStdBarHTML());
  },
};
type GradeOperations = typeof operations & { qvLosBySat: typeof qvLosBySat };
declare module '../core/kit/registry.ts' {
  interface Registry extends GradeOperations {
    readonly __qvLosStd: LosStandard;
  }
}

export function install(): void {
  define({ ...operations, qvLosBySat });
  // Hands over the getter and not the value: the variable is reassigned, and a copy taken at
  // install would stay 'delay'.
  expose('__qvLosStd', standard);
}
