/**
 * What a user does with junctions, arterials and plans, as the page's own operations do it, and what each act has
 * changed. `prepare` puts it into a page before that is loaded.
 */
import type { Page } from 'playwright-core';
import type { ArchWizState } from '../app/archive/wizard/wizard-state.ts';
import type { Registry } from '../app/core/kit/registry.ts';

declare const qv: Registry & { __archWiz: ArchWizState | null };

/** Objects by kind and id, as `line|L1`; one that is gone has no text. */
export type Texts = Record<string, string>;

export interface Did {
  /** The objects that the act has left otherwise than it found them. */
  changes: Texts;
  /** What they were before. */
  from: Texts;
  /** The account's own work was still on its way: what stood here in its place was another's. */
  isArriving: boolean;
}

export const ACTS = {
  newEntry: 10,
  editEntry: 12,
  timeEntry: 5,
  deleteEntry: 6,
  share: 7,
  adopt: 5,
  hide: 3,
  newLine: 5,
  editLine: 10,
  renameLine: 4,
  deleteLine: 3,
  savePlan: 7,
  loadPlan: 2,
  deletePlan: 3,
};
export type Act = keyof typeof ACTS;

interface Given {
  what: Act;
  /** Goes into what is written, so that no two versions are the same. */
  step: number;
  /** Chooses the object. */
  pick: number;
}

export function prepare(): void {
  /** What the program adds to a record by itself. */
  const ADDED = [
    ...['__k', '__creator', '__shareBy', '__nameTried'],
    ...['solution', 'solutionAt', 'greenTime', 'commonCycle', 'history'],
  ];
  const tidy = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.length ? value.map(tidy) : undefined;
    if (!value || typeof value !== 'object') return value;
    const names = Object.keys(value).filter((name) => !ADDED.includes(name));
    return Object.fromEntries(names.sort().map((name) => [name, tidy(value[name as never])]));
  };

  const objects = (): Texts => {
    const { lines, savedPlans, spotLedger } = qv.state;
    const named = (kind: string, records: readonly { id: string | number }[]) =>
      records.map((record) => [`${kind}|${record.id}`, JSON.stringify(tidy(record))]);
    const own = spotLedger.filter((entry) => !entry.__sharedRef);
    return Object.fromEntries([
      ...named('line', lines),
      ...named('plan', savedPlans),
      ...named('point', own),
    ]);
  };

  const act = ({ what, step, pick }: Given): Did => {
    const { state } = qv;
    const one = <T>(list: readonly T[]): T | undefined => list[pick % list.length];
    const entry = one(state.spotLedger);
    const own = one(state.spotLedger.filter((e) => !qv.qvArchReadOnly(e)));
    const others = one(state.spotLedger.filter((e) => qv.qvArchReadOnly(e)));
    const line = one(state.lines)!;
    const plan = pick % (state.savedPlans.length || 1);
    const saveWizard = (): void => {
      Object.assign(qv.__archWiz!, { name: `路口${step}`, group: `第${step}组` });
      qv.archWizSaveDo();
    };
    const acts: Record<Act, () => unknown> = {
      newEntry() {
        qv.archiveNew();
        saveWizard();
      },
      /** Also one of a colleague's, which becomes the user's own by that. */
      editEntry() {
        if (!entry) return;
        qv.archiveEditWizard(entry.id);
        saveWizard();
      },
      timeEntry() {
        if (!entry?.plan) return;
        qv.spotLedgerApplyToSpot(entry);
        qv.spotEnsure().leftTh = 50 + (step % 100);
        qv.spotLedgerSave();
      },
      deleteEntry: () => own && qv.archiveDeleteDo(own.id),
      share: () => own && qv.qvToggleShareUI(own.id),
      adopt: () => others && qv.qvAdoptSharedUI(others.id),
      hide: () => others && qv.archiveDelete(others.id),
      newLine() {
        qv.qvLineRenameApply(qv.qvBeginLine('上海市').id, `干线之${step}`);
        for (let i = 0; i < 3; i++) qv.ldAddIt();
      },
      editLine() {
        qv.selectLine(line.id);
        qv.ldSetIt(0, 'roadWidth', `${step}`);
      },
      renameLine: () => qv.qvLineRenameApply(line.id, `干线之${step}`),
      deleteLine: () => qv.deleteLine(line.id),
      savePlan() {
        qv.selectLine(line.id);
        qv.saveCurrentPlanExec(0, `${line.name} · 方案${step}`);
      },
      loadPlan: () => qv.qvPlanLoad(plan),
      deletePlan: () => qv.deletePlan(plan),
    };
    // Whoever loads a plan that the arterial runs already has changed nothing but this, and yet has edited it.
    const solved = () =>
      Object.fromEntries(state.lines.map(({ id, solutionAt }) => [`line|${id}`, solutionAt]));
    // Whatever drawing brings into order belongs to what was done before.
    qv.qvApplyAfterCloud();
    const [before, solvedBefore] = [objects(), solved()];
    const isArriving = qv.qvDataSync.isArriving();
    globalThis.confirm = () => true;
    acts[what]();
    qv.qvApplyAfterCloud();
    const [after, solvedAfter] = [objects(), solved()];
    const changed = Object.keys({ ...before, ...after }).filter(
      (key) => before[key] !== after[key] || solvedBefore[key] !== solvedAfter[key],
    );
    const texts = (all: Texts): Texts => Object.fromEntries(changed.map((key) => [key, all[key] ?? '']));
    return { changes: texts(after), from: texts(before), isArriving };
  };
  Object.assign(globalThis, { objects, act });
}

declare function objects(): Texts;
declare function act(given: Given): Did;

export const objectsIn = (page: Page): Promise<Texts> => page.evaluate(() => objects());
export const doIn = (page: Page, given: Given): Promise<Did> => page.evaluate((all) => act(all), given);
