/** The wizard that makes an archive entry in five steps, or leads through an existing one: opening, steps, cancelling. */
import './wizard.css';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, expose, type OpName, qv } from '../../core/kit/registry.ts';
import { isShown, follow as showChanges } from '../../core/kit/views.ts';
import { allowed } from '../../shell/rights.ts';
import { switchTabThen } from '../../shell/unsaved.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { archProvOfCity } from '../entries/regions.ts';
import { confirmStep } from './confirm-step.ts';
import { dropDraft, keepDraft, moveDraft, openOrGoOn } from './draft.ts';
import { infoStep } from './info-step.ts';
import { laneStep } from './lane-step.ts';
import { openWizard, setWizard, WIZARD } from './open-wizard.ts';
import { periodStep } from './period-step.ts';
import { placeStep } from './place-step.ts';
import { followEntry } from './present-entry.ts';
import { type ArchWizState, newWizard, wizardOf } from './wizard-state.ts';

/**
 * How one step of the wizard looks and moves on: `view` draws the middle of the window, and `next`
 * holds the label of the main button with the operation that a click on it runs.
 */
interface Step {
  title: string;
  tip: string;
  view: (w: ArchWizState) => Markup;
  next: [label: string, operation: OpName];
}

/**
 * The key type makes the compiler demand an entry for each step number, so a step added to
 * `ArchWizState` must get one here. The "/ 5" in `body` is fixed text and has to be changed by
 * hand.
 */
const STEPS: Readonly<Record<ArchWizState['step'], Step>> = {
  1: {
    title: '地图定位',
    tip: '在地图上拖动标记，选择路口位置；点击「确定」后录入路口信息。',
    view: placeStep,
    next: ['确定', 'archWizLocConfirm'],
  },
  2: {
    title: '基础信息',
    tip: '填写路口基础信息，选择路口类型后进入模板与车道录入。',
    view: infoStep,
    next: ['下一步 →', 'archWizInfoNext'],
  },
  3: {
    title: '车道与流量',
    tip: '点上方横向时段标签，分别录入各时段的车道流量；点左侧渠化图上的车道可设置车道类型 / 待行区 / 饱和流量，也可增删车道。渠化图标注为该时段流量（pcu/h）。',
    view: laneStep,
    next: ['下一步：生成流量图 →', 'archWizLaneNext'],
  },
  4: {
    title: '时段与流量',
    tip: '配置配时时段（时段名 / 适用日期 / 时间 / 平均小时流量）。点开任一时段，下方自动显示该时段的流量图与相位图；相位图默认按本时段流量用 Webster 算法自适应生成，点「自定义相位」可逐相位编辑导向与时长。',
    view: periodStep,
    next: ['下一步：确认生成 →', 'archWizFlowNext'],
  },
  5: {
    title: '确认生成',
    tip: '最后确认：核对以下时段配置。点击「确认生成」时系统会检查是否覆盖全天 24 小时与全部日期；如有未覆盖时间 / 日期，会先提醒并请你指定参考方案，同步补齐后需再次确认才会生成或修改档案。',
    view: confirmStep,
    next: ['确认生成 →', 'archWizSave'],
  },
};

export const editFlag = ({ editId }: ArchWizState): Markup => html`${editId && html`<b>编辑中</b>`}`;

function body(w: ArchWizState): Markup {
  const { step } = w;
  const { tip, view, next } = STEPS[step];
  // On step 1 this gives 0, which is no step; the cast holds only because the back button is drawn
  // from step 2 on.
  const back = (step - 1) as ArchWizState['step'];
  return html`<div data-key="step-${step}" class="aw-step"><p class="aw-tip"><span class="tag on">${step} / 5</span> ${editFlag(w)} ${tip}</p>${view(w)}</div>
    <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', WIZARD, true)}>取消</button>
      ${step > 1 && html`<button type="button" class="btn"${on('click', 'archWizStep', back)}>← 上一步</button>`}
      <button type="button" class="btn main"${on('click', next[1] as 'archWizSave')}>${next[0]}</button></div>`;
}

/** What the user has entered. The first step finds a place and a name by itself. */
function workIn(w: ArchWizState): string {
  // The result is a text, so a stored one stays as it was when `w` changes later. A name counts
  // only while `nameManual` is set; otherwise a found name could change without making the wizard
  // look edited.
  const { lat, lng, group, prov, city, ctrl, type, design, periods, periodFlows } = w;
  const info = [w.nameManual && w.name, lat, lng, group, prov, city, ctrl, type];
  return JSON.stringify([info, design.arms, design.carms, periods, periodFlows]);
}

/** The same as the wizard opened. */
let begun = '';

/**
 * Opens the wizard on `fresh`, or on the draft `w` that was left behind, which resumes at its own
 * step after taking in the present entry.
 */
function begin(fresh: ArchWizState): void {
  openOrGoOn(fresh, (w, left) => {
    begun = '';
    setWizard(w);
    const entry = left && w.editId && entryById(w.editId);
    if (entry) followEntry(w, entry, qv.archCtrlOf(entry));
    qv.archWizStep(left ? w.step : 1);
    // Measured on `fresh`, not on `w`, so that work resumed from a draft still counts as unsaved.
    // It has to follow `archWizStep`, whose render would otherwise compare and keep a draft too
    // early.
    begun = workIn(fresh);
    // The render above skipped this because `begun` was still empty.
    if (left) keepDraft(w);
  });
}

function closePopups(): void {
  qv.archWizLanePopClose();
  qv.archWizPeriodPhasePopClose();
}

/** The entry may have changed elsewhere. */
function follow(): void {
  const w = openWizard();
  const entry = w?.editId && entryById(w.editId);
  if (!w || !entry) return;
  // Must be asked before `followEntry` changes `w`; afterwards, changes from elsewhere would look
  // like the user's own.
  const isEdited = qv.archWizDirty();
  const { lat, lng } = w;
  if (!followEntry(w, entry, qv.archCtrlOf(entry))) return;
  // An untouched wizard takes the updated entry as its new starting point. An edited one keeps the
  // old one and so stays unsaved.
  if (!isEdited) begun = workIn(w);
  qv.archWizRender();
  if (w.step === 1 && (w.lat !== lat || w.lng !== lng)) qv.archWizMapInit();
}

const operations = {
  /** In the city in which the user works, or in another one that he looks at. */
  archiveNew(named = ''): void {
    // An empty name and the nationwide view both fall back to the current city.
    const city = named && !qv.qvIsNationwide(named) ? named : qv.qvCurCityName();
    begin(newWizard(archProvOfCity(city), city));
  },

  archiveGotoNew(city?: string): void {
    switchTabThen('archive', () => qv.archiveNew(city));
  },

  archiveEditWizard(id: string): void {
    // What others share becomes the user's own first.
    const entry = entryById(qv.qvDataSync.adoptShared(id));
    if (entry) begin(wizardOf(entry, qv.archCtrlOf(entry)));
    else qv.showToast('路口档案不存在', 'error');
  },

  /** The entry has become one with another. */
  archWizGoOn(from: string, to: string): void {
    // Drafts go by entry id, so the draft and the open wizard must change ids together; otherwise
    // `archWizClose` would drop the draft under the wrong id.
    moveDraft(from, to);
    const w = openWizard();
    if (w?.editId === from) w.editId = to;
  },

  /** From the design page to its entry. */
  spotGotoArchiveEdit(id: string): void {
    if (!entryById(id)) qv.showToast('路口记录不存在', 'error');
    else if (allowed('spot', 'edit', '编辑单点路口'))
      switchTabThen('archive', () => {
        qv.archiveEditWizard(id);
        qv.showToast('路口名称 / 区域 / 渠化 / 时段统一在「路口档案」按 5 步向导维护');
      });
  },

  spotGotoArchiveEditCur(): void {
    const entry = qv.spotOpenEntry();
    if (entry) {
      qv.spotGotoArchiveEdit(entry.id);
      return;
    }
    qv.switchTab('archive');
    qv.showToast('该路口尚未建立档案，请先在「路口档案」中新建或「保存到台账」归档', 'error');
  },

  // Popups and map are put away while the old step is still on screen. `step` is set before the
  // render, which reads it, while scrolling, map and focus come after it because they work on what
  // it has drawn.
  archWizStep(step: ArchWizState['step']): void {
    const w = openWizard();
    if (!w) return;
    closePopups();
    qv.archWizMapCleanup();
    w.step = step;
    if (step === 4) w.openPeriod = w.curPeriod;
    qv.archWizRender();
    byId(WIZARD)?.querySelector('.qv-modal-b')?.scrollTo(0, 0);
    if (step === 1) qv.archWizMapInit();
    if (step === 2) qv.archWizRegeo();
    // Step 2 selects the name for typing over; the other steps focus the main button, without
    // undoing the scroll to the top.
    if (step === 2) byId<HTMLInputElement>('awName')?.select();
    else byId(WIZARD)?.querySelector<HTMLElement>('.dialog-foot .main')?.focus({ preventScroll: true });
  },

  /** Shows the wizard as it stands. */
  archWizRender(): void {
    const w = openWizard();
    if (!w) return;
    const title = `${w.editId ? '编辑' : '新建'}路口 · 第 ${w.step} 步 · ${STEPS[w.step].title}`;
    // `archWizLeave` answers whether the window may close.
    qv.qvModal(WIZARD, title, body(w), { width: 'wide', onClose: () => qv.archWizLeave() });
    showChanges(['archive'], WIZARD, follow);
    if (w.step === 3) {
      qv.archWizDrawDiag();
      qv.archWizTabSync();
      qv.archWizLanePopRender();
    }
    if (w.step === 4) {
      qv.archWizDrawFlow();
      qv.archWizPeriodPhasePopRender();
    }
    // Each render thus saves a draft once something differs from the start, for example after a
    // move from step 2 to step 3.
    if (begun && qv.archWizDirty()) keepDraft(w);
  },

  /** Closes the wizard, whatever it holds. */
  archWizClose(): void {
    closePopups();
    qv.archWizMapCleanup();
    const w = openWizard();
    // Needs `editId`, so it comes before the state is cleared. With the state gone, `archWizDirty`
    // is false by the time the windows close.
    if (w) dropDraft(w.editId);
    setWizard(null);
    begun = '';
    for (const id of ['awCoverModal', 'awFinalModal', 'awTakenModal', WIZARD]) qv.qvCloseModal(id);
  },

  /** Whether the wizard holds anything that the user has entered. It is out of sight once somebody else has signed in. */
  archWizDirty(): boolean {
    const w = openWizard();
    return !!w && isShown(byId(WIZARD)) && workIn(w) !== begun;
  },

  /** Before "×", Escape or 取消 closes the wizard; false keeps it open. */
  archWizLeave(): boolean {
    const question = `路口「${openWizard()?.name || '未命名'}」的内容还没保存，关闭后将丢失。确定关闭吗？`;
    // The question appears only for unsaved work; an untouched wizard closes at once.
    if (qv.archWizDirty() && !confirm(question)) return false;
    qv.archWizCancel();
    return true;
  },

  archWizCancel(): void {
    // Read first, because `archWizClose` clears the state that tells an edit from a new entry.
    const editing = openWizard()?.editId;
    qv.archWizClose();
    qv.showToast(editing ? '已取消编辑，路口档案未改动' : '已取消新建路口');
  },
};
type WizardOperations = typeof operations;
/**
 * Adds the operations' types to the registry, so that calls through `qv` and names given to `on`
 * are checked against the functions above.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends WizardOperations {}
}

export function install(): void {
  define(operations);
  // Hands over the function rather than a state, so each call gives the wizard open at that
  // moment.
  expose('__archWiz', openWizard);
}
