/**
 * Notices unsaved work by comparing a signature of its inputs with the one of the last save, and asks before the
 * work is left: the open single-intersection design, and the line in the detail editor.
 */

import { timedPart } from '../core/junction/design.ts';
import { on } from '../core/kit/events.ts';
import { byId, html, type Markup } from '../core/kit/markup.ts';
import { reasonOf } from '../core/kit/reasons.ts';
import { callByName, define, type OpName, qv, tolerate, wrap } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import type { TimingScheme } from '../core/model/archive.ts';
import type { Line, LineSchedule } from '../core/model/line.ts';
import { loneApproach } from '../core/model/lone-approach.ts';
import { same } from '../core/model/same.ts';
import type { SpotDesign } from '../core/model/spot.ts';
import { noteGivenUp, openingOf } from '../core/work/keeper.ts';
import { whenReady } from '../core/work/page.ts';
import { type Signed, SPOT_FIELDS, savedFields } from '../core/work/saved-design.ts';
import { keepAsSaved, type SavedLine, savedLines } from '../core/work/saved-lines.ts';
import { SEED_SKIP } from '../core/work/seed-rules.ts';
import { state } from '../core/work/state.ts';

/** Archive entries store it too, so its form is fixed. */
function qvSpotSigOf(design: SpotDesign | null | undefined): string {
  if (!design) return '';
  const fields: Record<string, unknown> & Signed = {};
  for (const name of SPOT_FIELDS) fields[name] = design[name];
  if (design.__manualGreen) fields.__mg = design.__manualGreen;
  if (design.lineTimeMap) fields.__ltm = design.lineTimeMap;
  return tolerate('qvSpotSigOf', () => JSON.stringify(fields)) ?? '';
}

/** A line's hours; those that were never set are the usual ones. */
function hoursSig({ mode, start, end, dates, autoLedger, allDay }: LineSchedule = {}): unknown[] {
  return [mode || 'daily', start ?? '00:00', end ?? '23:59', dates ?? [], autoLedger ?? true, !!allDay];
}

/** All that can be changed in 干线详情, and nothing that is worked out. */
function lineSig(line: SavedLine | null | undefined): string {
  if (!line) return '';
  const fields = () => ({
    n: line.name || '',
    u: line.upDir || '',
    d: line.downDir || '',
    c: line.commonCycle || 0,
    cm: line.cycleMin || 0,
    cx: line.cycleMax || 0,
    v: [line.upSpeed, line.downSpeed],
    h: hoursSig(line.schedule),
    its: line.intersections.map((it) => ({
      n: it.name || '',
      p: it.phases.map((ph) => [ph.k, ph.time, ph.coord ? 1 : 0, ...Object.values(loneApproach(ph))]),
      s: Object.values(it.schedule ?? {}).some(Boolean) ? it.schedule : null,
      ol: it.overlapArrangement?.key ?? '',
      dis: it.distance || 0,
      w: it.roadWidth ?? 30,
      v: [it.outSpeed, it.inSpeed],
      m: it.phaseMode || 'system',
    })),
  });
  return tolerate('lineSig', () => JSON.stringify(fields())) ?? '';
}

/** The junction that the design was opened as, whatever it is being renamed to. */
export function openedAs(s: SpotDesign): Pick<SpotDesign, 'name' | 'lat' | 'lng' | 'sub' | 'roughLL'> {
  const { name = '', lat, lng, sub } = savedFields(s);
  return { name: name.trim(), lat, lng, sub, roughLL: s.roughLL };
}

/** How the junction was drawn when the design was saved or opened. */
export function openedDrawing(s: SpotDesign): Partial<Pick<SpotDesign, 'type' | 'arms'>> {
  const { type, arms } = savedFields(s);
  return { type, arms };
}

/** Whether a save would bring the open design's junction other lanes, flows or settings of its timing. */
export function isRetimed(s: SpotDesign): boolean {
  const now = savedFields({ ...s, __savedSig: qvSpotSigOf(s) });
  return !same(timedPart(now), timedPart(savedFields(s)));
}

/** Changes the open design in a way that is no edit of the user's: `change` gives what counts as saved from then on. */
export function advanceDesign(
  change: (s: SpotDesign, saved: Partial<SpotDesign>) => Partial<SpotDesign>,
): void {
  const s = qv.spotEnsure();
  const saved = change(s, savedFields(s));
  if (s.__savedSig) s.__savedSig = qvSpotSigOf(saved as SpotDesign);
}

/** The same for what changes alike in both. */
export function amendDesign(change: (design: Partial<SpotDesign>) => void): void {
  advanceDesign((s, saved) => {
    change(s);
    if (s.__savedSig) change(saved);
    return saved;
  });
}

/** The same for a line: what is unsaved there stays unsaved, and going back to what was saved keeps the change. */
export function amendLine(line: Line, change: (line: SavedLine) => void): void {
  change(line);
  const saved = savedLines.get(line.id);
  if (saved) change(saved);
}

/** Takes back what was changed since the design was saved or opened. A junction that never was is gone. */
function dropChanges(): void {
  const s = qv.spotEnsure();
  noteGivenUp(s);
  if (s.__savedSig) Object.assign(s, { carms: undefined }, savedFields(s));
  else delete state.spot;
}

/** What is to happen once the tab has been entered, while that is being tried. */
let arrival: (() => void) | undefined;

/** Enters a tab and goes on there, after the question about unsaved work if there is one; not when the user stays. */
export function switchTabThen(tab: string, next: () => void): void {
  arrival = next;
  try {
    if (qv.switchTab(tab)) next();
  } finally {
    arrival = undefined;
  }
}

/** Puts a line back as it was last saved. Its plan history goes on. */
function restoreLine(line: Line): void {
  const saved = savedLines.get(line.id);
  if (!saved) return;
  for (const key of Object.keys(line) as (keyof Line)[]) {
    if (key !== 'history' && !(key in saved)) delete line[key];
  }
  Object.assign(line, structuredClone(saved));
}

interface AskSave {
  title?: string;
  msg?: Markup;
  okText?: string;
  discardText?: string;
  onSave?: () => unknown;
  onDiscard?: () => unknown;
  onCancel?: () => unknown;
  /** Enter saves. */
  focus?: boolean;
}
type Answer = 'save' | 'discard' | 'cancel';

let __qvAsk: AskSave = {};
/** True while a switch runs that the user has already answered. */
let __qvTabAllow = false;

/** The scheme that the open design is being edited for. */
function editedScheme(): TimingScheme | undefined {
  const { __scheme, schemes } = qv.spotEnsure();
  return __scheme ? schemes.find(({ id }) => id === __scheme) : undefined;
}

/** False when the design was refused. It then comes into sight, so that what it lacks can be added. */
function saveDesign(): boolean {
  try {
    // A junction that is in no list yet has to get there, or its schemes are lost with it.
    const saved = !editedScheme() || callByName('spotSchemeSaveThis', []);
    if (saved && (!qv.qvSpotDirty() || callByName('spotLedgerSave', []))) return true;
  } catch (error) {
    qv.showToast(`保存失败：${reasonOf(error)}`, 'error');
  }
  if (!byId('spotCalc')?.checkVisibility() && qv.spotEnterDesign()) qv.spotOpenCalc();
  return false;
}

/** Asks about the open design's unsaved timing; `leave` runs once it is saved, `discard` when it is not to be. */
function askSpotSave(loss: string, leave: () => void, discard: () => void): void {
  const name = qv.spotEnsure().name.trim() || '未命名';
  const scheme = editedScheme();
  qv.qvAskSave({
    title: '单点配时未保存',
    msg: scheme
      ? html`时段方案「${scheme.name}」的配时改动还没保存，${loss}将不会留下记录。<br>是否先保存该时段方案？`
      : html`路口「${name}」的配时改动还没保存到路口台账，${loss}将不会留下记录。<br>是否先保存到路口台账？`,
    okText: '保存并离开',
    discardText: '不保存离开',
    onSave: () => {
      if (saveDesign()) leave();
    },
    onDiscard: discard,
    focus: true,
  });
}

/**
 * Runs what ends the work on the open design, or puts another in its place, once nothing of it can be lost. A junction
 * that `stays` open is kept even if it was never saved.
 */
export function leaveDesign(loss: string, next: () => void, stays = false): void {
  if (!qv.qvSpotDirty()) next();
  // What the last user has not saved is not a guest's to give up.
  else if (!qv.qvCurrentUser()) qv.qvNeedLogin('打开其他路口');
  else
    askSpotSave(loss, next, () => {
      if (!stays || qv.spotEnsure().__savedSig) dropChanges();
      next();
    });
}

/** The same for whatever puts another junction in the place of the open one. */
export const openAnother = (next: () => void): void => leaveDesign('打开其他路口或时段后', next);

/** Operations that do so, and take nothing by its place in a list: that may change while the user is asked. */
const REPLACING: readonly OpName[] = ['openSpotFromLedger', 'spotLedgerLoad', 'spotPickStart'];

const operations = {
  qvSpotDirty(): boolean {
    const s = qv.spotEnsure();
    const now = qvSpotSigOf(s);
    s.__savedSig ??= now;
    return now !== '' && now !== s.__savedSig;
  },

  qvSpotMarkSaved(): void {
    const s = qv.spotEnsure();
    s.__savedSig = qvSpotSigOf(s) || s.__savedSig;
    openingOf(s);
  },

  qvLineDirty(line: Line | null = qv.qvCurLine()): boolean {
    if (!line) return false;
    const saved = savedLines.get(line.id);
    if (!saved) qv.qvLineMarkSaved(line);
    return !!saved && lineSig(saved) !== lineSig(line);
  },

  qvLineMarkSaved(line: Line | null = qv.qvCurLine()): void {
    if (line) keepAsSaved(line);
  },

  /** The question before unsaved work is left. "×" and "取消" leave everything as it is. */
  qvAskSave(options: AskSave): void {
    __qvAsk = options;
    const { title = '有未保存的改动', okText = '保存', discardText = '不保存' } = options;
    const msg = options.msg ?? '当前有未保存的改动，是否先保存？';
    qv.qvModal(
      'qvAskSaveModal',
      title,
      html`<p>${msg}</p>
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvAskDo', 'cancel')}>取消</button>
          <button type="button" class="btn"${on('click', 'qvAskDo', 'discard')}>${discardText}</button>
          <button type="button" class="btn main"${on('click', 'qvAskDo', 'save')}>${okText}</button>
        </div>`,
      { focus: options.focus },
    );
  },

  qvAskDo(answer: Answer): unknown {
    qv.qvCloseModal('qvAskSaveModal');
    const { onSave, onDiscard, onCancel } = __qvAsk;
    try {
      return { save: onSave, discard: onDiscard, cancel: onCancel }[answer]?.();
    } catch (error) {
      qv.showToast(`执行失败：${reasonOf(error)}`, 'error');
      return undefined;
    }
  },

  /** True when a switch of tabs has been stopped to ask about the design first. */
  qvTabGuard(tab: string): boolean {
    const current = document.querySelector<HTMLElement>('.tab-btn.active')?.dataset.tab;
    if (__qvTabAllow || current !== 'spot' || tab === 'spot' || !qv.qvSpotDirty()) return false;
    // Who may not save loses nothing either: the design stays open. Rights may have been withdrawn just now.
    if (!qv.qvPermOk('spot', 'edit')) return false;
    const next = arrival;
    const leave = (): void => {
      __qvTabAllow = true;
      try {
        if (qv.switchTab(tab)) next?.();
      } finally {
        __qvTabAllow = false;
      }
    };
    // Without saving, the design stays open with its changes.
    askSpotSave('离开这一页', leave, leave);
    return true;
  },

  /** Asks before the line editor closes. Closing without saving takes the changes back. */
  qvGuardLineClose(line: Line, save: () => unknown, close: () => unknown): void {
    qv.qvAskSave({
      title: '干线配置未保存',
      msg: html`干线「${line.name || '当前干线'}」（${line.intersections.length} 个路口）的配置已修改但还没保存。<br>直接关闭会丢掉这些改动（已改的名称除外），也不会把配时同步到路口台账。`,
      okText: '保存并关闭',
      discardText: '不保存关闭',
      onSave: save,
      onDiscard: () => {
        restoreLine(line);
        return close();
      },
    });
  },

  /** Whether leaving the page would lose work. */
  anyDirty(): boolean {
    const editing = byId('lineDetailModal')?.classList.contains('open');
    return !!(qv.qvSpotDirty() || (editing && qv.qvLineDirty()) || qv.archWizDirty());
  },
};
const table = { ...operations, qvSpotSigOf, lineSig };
type UnsavedOperations = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends UnsavedOperations {}
}

export function install(): void {
  define(table);
  addEventListener('beforeunload', (e) => {
    // A seed archive that has just been installed reloads the page itself.
    if (tolerate(SEED_SKIP, () => sessionStorage.getItem(SEED_SKIP)) || !qv.anyDirty()) return;
    e.preventDefault();
    e.returnValue = '有未保存的改动，确定离开吗？';
  });
  whenReady('unsaved', () => {
    for (const name of REPLACING)
      wrap(
        name,
        'unsaved',
        (next: (...args: never[]) => unknown) =>
          (...args: never[]) =>
            openAnother(() => void next(...args)),
      );
    // What is open now and was never asked about counts as saved.
    after(300, () => {
      qv.qvSpotDirty();
      qv.qvLineDirty();
    });
  });
}
