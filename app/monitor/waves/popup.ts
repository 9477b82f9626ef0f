/** The time-space diagram of an arterial, over the map of 绿波监控, running with the clock. */
import { planNow } from '../../archive/sync/looked-up.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, setText, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed, shows } from '../../core/kit/views.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { isSamePlan } from './same-plan.ts';
import { picked } from './selection.ts';

/**
 * Names the dialog both when it is opened and when it is closed.
 */
const QUESTION = 'solmonLoadModal';

const showTitle = (): void => setText('solmonTsdpTitle', `实时时距图 · ${qv.qvCurLine().name || '绿波带'}`);

/** Shows the picked arterial as it stands. */
function open(lineId: string): void {
  // The order counts: the line becomes current first, because title and diagram read the current
  // line. The popup is shown before scrolling, as a hidden element cannot be scrolled, and before
  // the list is drawn, which marks the diagram's arterial as picked.
  if (qv.qvCurLine().id !== lineId) qv.selectLine(lineId);
  show(byId('solmonTsdp'), true);
  document.querySelector('#solmonTsdp .sol-body')!.scrollTop = 0;
  showTitle();
  qv.renderSolution(false);
  qv.solmonLiveStart();
  qv.renderSolmonList();
}

/**
 * The main button is the harmless choice: with an arterial still there it shows that one as it
 * stands, and loading is the plain button. Only without one does loading become the main button.
 */
function ask(plan: SavedPlan, line: Line | null): void {
  const exists = !!line;
  const what = exists
    ? html`<p>方案「${plan.name}」保存以后，干线的路口、方向或周期已有改动。载入方案会<b>用它覆盖干线现在的配置</b>。</p>`
    : html`<p>方案「${plan.name}」的干线已不存在。载入方案会<b>新建一条干线</b>。</p>`;
  qv.qvModal(
    QUESTION,
    '载入方案？',
    html`${what}<div class="dialog-foot">
      <button type="button" class="btn"${on('click', 'qvCloseModal', QUESTION)}>取消</button>
      <button type="button" class="btn${!exists && ' main'}"${on('click', 'solmonLoadPlan', planNow(plan))}>载入方案</button>
      ${exists && html`<button type="button" class="btn main"${on('click', 'solmonShowLine', plan.lineId ?? '')}>查看干线现状</button>`}</div>`,
    line ? { line } : {},
  );
}

const operations = {
  /** Looking at a plan changes nothing: where its arterial differs by now, the user is asked. */
  solmonOpenTsdp(index: number = picked.plan): void {
    // Index -1, or one that no longer exists, opens the picked arterial, else the current one,
    // without any question.
    const plan = state.savedPlans[index];
    if (!plan) {
      open(picked.lineId ?? qv.qvCurLine().id);
      return;
    }
    picked.plan = index;
    const line = qv.lineById(plan.lineId ?? '');
    if (line) picked.lineId = line.id;
    if (!line || !isSamePlan(plan, line, qv.qvLineLiveC(line))) ask(plan, line);
    else open(line.id);
  },

  solmonShowLine(lineId: string): void {
    qv.qvCloseModal(QUESTION);
    open(lineId);
  },

  solmonLoadPlan(index: number): void {
    // Rights are checked before anything else, so a refusal leaves the question open and the
    // arterial untouched.
    if (!allowed('config', 'edit', '载入方案')) return;
    qv.qvCloseModal(QUESTION);
    const plan = state.savedPlans[index];
    if (!plan) return;
    qv.applyPlan(index);
    // Read after `applyPlan`, since loading may have made a new arterial; a differing id is then
    // noted in the plan.
    const { id } = qv.qvCurLine();
    if (plan.lineId !== id) {
      // The next look at it finds the arterial that was made now.
      plan.lineId = id;
      changed('plans');
    }
    Object.assign(picked, { lineId: id, plan: index });
    open(id);
  },

  solmonCloseTsdp(): void {
    const popup = byId('solmonTsdp');
    if (!popup || popup.hidden) return;
    // While the diagram is open, its arterial counts as picked even if nobody picked it. The id is
    // therefore read before hiding and written back after, so the pick outlasts the diagram.
    const { lineId } = picked;
    popup.hidden = true;
    picked.lineId = lineId;
    qv.qvRunStop();
    qv.solmonLiveStop();
    // Must precede the list's redraw, or the plan would still be marked there.
    picked.plan = -1;
    qv.renderSolmonList();
  },
};
type PopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PopupOperations {}
}

export function install(): void {
  define(operations);
  shows(['entry', 'line', 'lines'], 'solmonTsdp', showTitle);
}
