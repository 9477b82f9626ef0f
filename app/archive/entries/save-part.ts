/** Saves a design that was opened for a period or a scheme: into that alone, with the junction's name and place. */
import { spotHcm } from '../../core/junction/delay.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { same } from '../../core/model/same.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { optimisePeriod, page } from '../../core/work/page.ts';
import { amendDesign, openedAs } from '../../shell/unsaved.ts';
import { noteDesign } from '../periods/typed-traffic.ts';
import { cycleOfResult, isOwnScheme, takeSchemes } from '../schemes/period-schemes.ts';
import { openedAlone, openedFor, takeTiming } from '../schemes/scheme-design.ts';
import { tiePlans } from '../sync/filed-plans.ts';
import { writePeriod, writeScheme } from '../sync/period-write-back.ts';
import { followRoads, mayRedraw, questionBeside } from '../sync/redrawn.ts';
import { renameJunctions, whyNameTaken } from './junction-name.ts';
import { placeJunctions } from './junction-place.ts';
import { isForeign, noteSave, ownEntry } from './own-entries.ts';

/**
 * Saves the open design's name, position and sub-area without its timing. Tells why a new name can't be taken; nothing
 * is saved then.
 */
function saveIdentity(s: SpotDesign, entry: ArchiveEntry): string {
  const opened = openedAs(s);
  const name = s.name.trim();
  if (!name) return '路口名称为空';
  const bearer = name !== entry.name && qv.spotLedgerFind(name);
  if (bearer && !isForeign(bearer)) return `已有名为「${name}」的路口档案`;
  const taken = whyNameTaken(opened, name, entry);
  if (taken) return taken;
  if (opened.name && opened.name !== name) renameJunctions(opened, name, entry);
  const identity = { name, lat: s.lat, lng: s.lng, sub: s.sub };
  Object.assign(entry, identity);
  if (entry.plan) Object.assign(entry.plan, identity, { roughLL: s.roughLL });
  if (!same(positionOf(opened), positionOf(entry))) placeJunctions(opened, entry);
  if (page.__qvOptFromLedgerId === entry.id) page.__qvOptFromLedgerName = name;
  return '';
}

const OUTGROWN = '自定义相位不适合现在的路口，已改为自动配时';

export interface SavedPart {
  entry: ArchiveEntry;
  /** The period or the scheme. */
  name: string;
  /** The cycle and how it serves the traffic, where there is nothing else to say; in words. */
  timing: string;
  /** What the user has to know beside the success. */
  notes: string[];
  /** The junction's name is another's: that one and its place are not saved. */
  refused: boolean;
}

/** The scheme of the junction's own design and that design are one thing, but for what the design has of its arterial. */
function takeOwnTiming(design: SpotDesign, s: SpotDesign): void {
  const { ctrlMode, lineTimeMap } = design;
  takeTiming(design, s);
  Object.assign(design, { ctrlMode, ...(lineTimeMap && { lineTimeMap }) });
}

/** Nothing when the design was opened for the junction as a whole, and false when the user has called it off. */
export function savePart(
  s: SpotDesign,
  found: ArchiveEntry,
  solved: SpotSolveResult,
): SavedPart | null | false {
  if (!openedFor(s, found)) return null;
  if (!mayRedraw(s, found)) return false;
  const entry = ownEntry(found);
  // What is typed for a plan counts by its period.
  if (openedFor(s, entry)!.scheme) tiePlans(entry);
  const { name, period, scheme } = openedFor(s, entry)!;
  // Earlier versions opened periods and schemes in the arterial's cycle.
  const isLocked = s.ctrlMode === 'arterial' && !!openedAlone(s, entry);
  if (isLocked)
    amendDesign((design) => Object.assign(design, { ctrlMode: 'standalone', lineTimeMap: undefined }));
  const res = isLocked ? solveAsSet(s) : solved;
  const former = entry.plan;
  const own = s.__archCustomPhases;
  const why = period ? writePeriod(entry, period, s, res) : writeScheme(entry, scheme!, s, res);
  if (scheme && isOwnScheme(scheme)) {
    if (former) noteDesign(entry, former, s);
    takeOwnTiming(entry.plan!, s);
  }
  noteSave(entry);
  const refusal = saveIdentity(s, entry);
  const followed = followRoads(entry, former, questionBeside(entry, entry.plan!, former, [s]));
  if (entry.planSig) entry.planSig = qv.qvSpotSigOf(entry.plan);
  if (period && page.__qvOptFromPeriod) optimisePeriod(period, entry.id, entry.name);
  takeSchemes(s, entry);
  s.__entry = entry.id;
  amendDesign((design) => takeTiming(design, s));
  if (!refusal) qv.qvSpotMarkSaved();
  changed('archive', 'design');
  const runs = (period && entry.schemes?.some((own) => own.name?.trim() === name.trim())) || scheme;
  const untimed = why && `${why}，${runs ? '仍按原方案运行' : '暂无可运行的方案'}`;
  const notes = [
    untimed,
    own?.length && !s.__archCustomPhases ? OUTGROWN : '',
    ...followed.notes,
    refusal && `${refusal}，路口名称和位置未保存`,
  ].filter(Boolean);
  const figures = `（周期 ${cycleOfResult(res)}s · 服务水平 ${spotHcm(res).los} 级）`;
  qv.qvAudit(
    '台账',
    '保存单点配时',
    `路口「${entry.name}」时段「${name}」${untimed ? `：${untimed}` : figures}`,
  );
  return { entry, name, timing: notes.length ? '' : figures, notes, refused: !!refusal };
}
