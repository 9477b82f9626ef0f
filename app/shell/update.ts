/** What the user sees after an edit and after a switch of tabs. */
import { byId, html } from '../core/kit/markup.ts';
import { attempt, define, has, qv } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';

/** A tab's sections are drawn when it is entered; the maps among them are measured once it is visible. */
const ENTER: Record<string, () => void> = {
  monitor() {
    attempt('renderMonitorTab');
    qv.qvRequestMapResize();
  },
  solution() {
    qv.initSolFold();
    qv.renderSolution(true);
    qv.renderQuilvaneList();
    attempt('renderSolutionTab');
  },
  archive() {
    attempt('renderArchiveTab');
  },
  spot() {
    qv.renderSpotHome();
    if (qv.spotOn()) qv.spotCtrlRender();
  },
  config() {
    qv.renderLineList();
    qv.renderSchematic();
    qv.renderSolution(false);
    if (qv.configIsDetail()) qv.renderSchematic();
    after(120, () => {
      qv.initConfigMap();
      qv.qvRequestMapResize();
      qv.drawRouteMap();
    });
  },
  evaluation() {
    qv.calculate();
    attempt('renderEvaluationTab');
    qv.qvRequestMapResize();
  },
  videoanalysis() {
    attempt('qvVideoAnalysisRender');
  },
  usermgmt() {
    if (has('qvUmRender')) attempt('qvUmNav', 'users');
  },
};

function foldable(title: HTMLElement): void {
  if (title.querySelector('.fold-arrow')) return;
  const card = title.closest('.table-card') ?? title.closest('.diagram-header')?.parentElement;
  title.classList.add('fold-title');
  title.insertAdjacentHTML('afterbegin', html`<span class="fold-arrow">▾</span>`.text);
  title.addEventListener('click', () => {
    const folded = card?.classList.toggle('folded');
    title.querySelector('.fold-arrow')!.textContent = folded ? '▸' : '▾';
  });
}

const operations = {
  /**
   * Runs after every edit: solves what is stale, redraws the arterial views and asks for storage. A valid
   * solution stays, also when parameters have changed; a new one comes from optimising.
   */
  updateAll(): void {
    qv.qvCurLine();
    qv.calculate();
    qv.renderLineList();
    qv.renderSchematic();
    const onMap = byId('tab-config')?.classList.contains('active') && !qv.configIsDetail();
    if (onMap) qv.drawRouteMap();
    qv.renderSolution(false);
    qv.renderSchemes();
    qv.qvPersist();
    if (byId('qvWiz')?.hidden === false) qv.qvWizRender();
  },

  /** True when the switch has happened; a question about unsaved work or a missing right may hold it back. */
  switchTab(tab: string): boolean {
    if (qv.qvTabGuard(tab)) return false;
    if (has('qvCanView') && !attempt('qvCanView', tab)) {
      attempt('qvGateTab', tab);
      return false;
    }
    for (const button of document.querySelectorAll<HTMLElement>('.tab-btn'))
      button.classList.toggle('active', button.dataset.tab === tab);
    for (const section of document.querySelectorAll('.tab-content'))
      section.classList.toggle('active', section.id === `tab-${tab}`);
    if (tab !== 'config') qv.qvWizClose();
    ENTER[tab]?.();
    after(260, () => qv.qvSyncMapsToCity());
    return true;
  },

  /** Lets the cards of 绿波监控 fold by a click on their titles. */
  initSolFold(): void {
    const titles = '.table-card-title, .diagram-header > :first-child';
    for (const title of byId('tab-solution')?.querySelectorAll<HTMLElement>(titles) ?? []) foldable(title);
  },
};
type UpdateOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends UpdateOperations {}
}

export function install(): void {
  define(operations);
}
