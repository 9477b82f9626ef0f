/** The floating 配置向导, which leads through configuring an arterial in five steps. */
import { cycleRange, solvedFrom, soundCycle } from '../../core/engine/index.ts';
import { readKept, writeKept } from '../../core/kit/kept.ts';
import { byId, put, setField, setText, show } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { followCourse } from '../../core/model/course.ts';
import type { Heading, Line, PhaseScheme } from '../../core/model/line.ts';
import { clamp } from '../../core/model/numbers.ts';
import { state } from '../../core/work/state.ts';
import { keepPlaced } from '../../shell/point-popup.ts';
import { orderOnce } from '../editor/directions.ts';
import { mayEdit } from '../editor/junction-edit.ts';
import { showWhole } from '../map/show-line.ts';
import { optimise } from '../solve/optimise.ts';
import { setMinOverlap } from '../solve/parameters.ts';
import { type Preview, stepBody } from './wizard-steps.ts';
import './wizard.css';
import { changed, shows } from '../../core/kit/views.ts';

const POSITION = 'qvWizPos';
const MARGIN = 4;
/** What the tabs take at the foot of the window. */
const DOCK = 70;

const wizard = { step: 1, total: 5, open: false, dragTs: undefined as number | undefined };
/** The folded panel stands below what it has opened, until it is unfolded or dragged. */
let isAside = false;

const panel = (): HTMLElement | null => byId('qvWiz');

/**
 * Within the range of step 3, the longest cycle mostly has the widest band, and everybody waits for it all day: it is
 * searched only where it is asked for, or where the line's own cycle leaves a direction without a band.
 */
function tryOut(line: Line): void {
  const [least, most] = cycleRange(line);
  const own = clamp(soundCycle(line.commonCycle, line), least, most);
  if (line.adaptive || !optimise(line, own).fullBand) optimise(line, qv.searchAdaptiveCycle(line));
}

/** What a step needs to know of the line before it shows it. */
function enter(step: number): void {
  wizard.step = step;
  const line = qv.qvWizLine();
  if (step === 3 && !line.dirManuallySet) {
    followCourse(line);
    orderOnce(line);
    changed('line');
  }
  // All views show the trial of a line that was never optimised, but it is no plan before it is saved.
  if (step === 5 && !line.solutionAt && line.intersections.length >= 2) {
    tryOut(line);
    line.solutionAt = '';
    changed('line');
  }
}

/** Optimises the line and saves the plan that step 5 has shown. */
function savePlan(): void {
  if (!mayEdit('edit', '保存方案')) return;
  const line = take();
  qv.qvHistFormer(line);
  optimise(line);
  changed('line');
  qv.saveCurrentPlan();
}

/** Makes the wizard's line the current one, so that what the wizard edits is what it shows. */
function take(): Line {
  const line = qv.qvWizLine();
  if (state.currentLineId !== line.id) qv.selectLine(line.id);
  return line;
}

function store(): void {
  qv.updateAll();
  qv.qvWizRender();
}

function enoughJunctions(line: Line, message: string): boolean {
  if (line.intersections.length >= 2) return true;
  qv.showToast(message, 'error');
  return false;
}

function hide(): void {
  show(panel(), false);
  wizard.open = false;
}

function replace(keep = false): void {
  const box = panel()?.getBoundingClientRect();
  if (box) qv.qvWizPlace(box.left, box.top, keep);
}

/** Leaves of the panel its title alone. */
function fold(): void {
  if (!wizard.open) return;
  panel()?.classList.add('min');
  replace();
}

const operations = {
  /** The line that the wizard shows: the one picked in the tree, else the current one. */
  qvWizLine(): Line {
    return (state.__cfgSelLine && qv.lineById(state.__cfgSelLine)) || qv.qvCurLine();
  },

  /**
   * Whether a plan of the line as it stands is saved. One from before the latest changes is none, nor is a calculated
   * solution: every page update makes one, and nothing would be saved at the end.
   */
  qvWizHasPlan(line: Line): boolean {
    const now = solvedFrom(line);
    return state.savedPlans.some(
      ({ lineId, upDir, intersections }) =>
        lineId === line.id && solvedFrom({ ...line, upDir, intersections }) === now,
    );
  },

  qvWizOpen(step: number): void {
    enter(step);
    wizard.open = true;
    panel()?.classList.remove('min');
    show(panel(), true);
    qv.qvWizRender();
    qv.qvWizRestorePos();
    keepPlaced(panel(), () => replace());
  },

  qvWizClose(): void {
    hide();
  },

  /** Adding junctions needs the map; the other steps make way for what is shown instead of it. */
  qvWizLeaveMap(): void {
    const box = panel();
    if (wizard.step === 2) hide();
    else if (wizard.open && box) {
      fold();
      isAside = true;
      qv.qvWizPlace(box.offsetLeft, innerHeight - DOCK - box.offsetHeight);
    }
  },

  /** A click that only ends a drag does not fold the panel. */
  qvWizTitleClick(): void {
    if (wizard.dragTs && Date.now() - wizard.dragTs < 400) return;
    qv.qvWizMin();
  },

  qvWizMin(): void {
    panel()?.classList.toggle('min');
    if (isAside) qv.qvWizRestorePos();
    else replace();
  },

  qvWizPrev(): void {
    enter(Math.max(1, wizard.step - 1));
    qv.qvWizRender();
  },

  qvWizNext(): void {
    if (
      wizard.step === 2 &&
      !enoughJunctions(qv.qvWizLine(), '至少要有 2 个路口才能算绿波：在地图上双击路口位置逐个添加')
    ) {
      return;
    }
    if (wizard.step >= wizard.total) {
      qv.qvWizFinish();
      return;
    }
    enter(wizard.step + 1);
    qv.qvWizRender();
  },

  qvWizFinish(): void {
    const line = qv.qvWizLine();
    if (!qv.qvWizHasPlan(line)) {
      if (!enoughJunctions(line, '至少要有 2 个路口才能保存方案')) return;
      savePlan();
    }
    hide();
    if (qv.switchTab('solution')) qv.solmonSelectLine(line.id);
  },

  qvWizCalc(): void {
    const line = qv.qvWizLine();
    if (!enoughJunctions(line, '至少要有 2 个路口才能计算绿波')) return;
    savePlan();
    qv.qvWizRender();
  },

  qvWizEditLine(): void {
    qv.openLineDetail(qv.qvWizLine().id);
  },

  qvWizAddPoint(): void {
    take();
    if (qv.configIsDetail()) qv.configBackToMap();
    // Pressed twice, or with the mode on already, the button that ends it must not be meant.
    after(160, () => state.mapMode === 'add' || qv.qvAddPtMode());
  },

  /** Shows the whole line on the map; a click on the folded panel's title goes on. */
  qvWizCheckMap(): void {
    take();
    if (qv.configIsDetail()) qv.configBackToMap();
    fold();
    showWhole();
    qv.drawRouteMap();
  },

  qvWizSetDir(dir: Heading): void {
    take();
    qv.ldSetUpDir(dir);
    qv.renderSchematic();
    store();
  },

  qvWizSetSpeed(which: 'up' | 'down', text: string): void {
    take();
    qv.ldSetSpeed(which, text);
    store();
  },

  qvWizSetCycle(which: 'min' | 'max', text: string): void {
    const seconds = Number.parseInt(text, 10);
    const line = take();
    if (Number.isFinite(seconds) && which === 'min') {
      line.cycleMin = clamp(seconds, 30, 180);
      line.cycleMax = Math.max(line.cycleMax, line.cycleMin + 10);
    } else if (Number.isFinite(seconds)) {
      line.cycleMax = clamp(seconds, 60, 300);
      if (line.cycleMax < line.cycleMin + 10) line.cycleMin = Math.max(30, line.cycleMax - 10);
    }
    store();
  },

  qvWizSetScheme(scheme: PhaseScheme): void {
    take();
    state.phaseScheme = scheme;
    setField('selPhaseScheme', scheme);
    store();
  },

  qvWizSetOverlap(text: string): void {
    take();
    setMinOverlap(text);
    store();
  },

  /** What optimising the line would give; nothing is stored. */
  qvWizPreview(line: Line): Preview | null {
    if (line.intersections.length < 2) return null;
    const copy: Line = { ...line, solution: null, intersections: structuredClone(line.intersections) };
    const trial = tolerate('qvWizPreview', () => optimise(copy));
    const found = trial?.ok && trial.bandUp ? trial : line.solution?.ok ? line.solution : null;
    return found && { C: found.C, up: found.bandUp?.width ?? 0, down: found.bandDown?.width ?? 0 };
  },

  qvWizRender(): void {
    const body = byId('qvWizBody');
    if (!body) return;
    const { step, total } = wizard;
    const line = qv.qvWizLine();
    setText('qvWizStep', `${step}/${total}`);
    byId('qvWizDots')
      ?.querySelectorAll('i')
      .forEach((dot, i) => {
        dot.className = i + 1 < step ? 'done' : i + 1 === step ? 'cur' : '';
      });
    const previous = byId<HTMLButtonElement>('qvWizPrev');
    if (previous) previous.disabled = step === 1;
    setText('qvWizNext', step === total ? '完成配置' : '下一步');
    put(body, stepBody(step, line, qv.qvWizHasPlan(line)));
  },

  /** Moves the panel, kept inside the window. */
  qvWizPlace(x: number, y: number, keep?: boolean): void {
    const box = panel();
    if (!box) return;
    const left = clamp(x, MARGIN, Math.max(MARGIN, innerWidth - box.offsetWidth - MARGIN));
    const top = clamp(y, MARGIN, Math.max(MARGIN, innerHeight - box.offsetHeight - MARGIN));
    Object.assign(box.style, { left: `${left}px`, top: `${top}px`, right: 'auto', bottom: 'auto' });
    if (keep) writeKept(POSITION, { x: left, y: top });
  },

  qvWizRestorePos(): void {
    isAside = false;
    const { x, y } = readKept(POSITION);
    if (typeof x === 'number' && typeof y === 'number') {
      qv.qvWizPlace(x, y);
      return;
    }
    // Beside the zoom buttons and below the hint and the tools of the map.
    const map = byId('mapContainer')?.getBoundingClientRect();
    qv.qvWizPlace((map?.width ? map.left : 360) + 54, Math.round(map?.width ? map.top : 100) + 12);
  },
};
type WizardOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends WizardOperations {
    qvWizState: typeof wizard;
  }
}

function startDrag(e: MouseEvent): void {
  const box = panel();
  const head = byId('qvWizHd');
  if (!box || !head?.contains(e.target as Node) || (e.target as Element).closest('[data-click="qvWizClose"]'))
    return;
  e.preventDefault();
  const { left, top } = box.getBoundingClientRect();
  let moved = false;
  document.body.classList.add('dragging');
  const move = (m: MouseEvent) => {
    moved ||= Math.abs(m.clientX - e.clientX) > 3 || Math.abs(m.clientY - e.clientY) > 3;
    qv.qvWizPlace(left + m.clientX - e.clientX, top + m.clientY - e.clientY);
  };
  const drop = () => {
    document.body.classList.remove('dragging');
    removeEventListener('mousemove', move);
    removeEventListener('mouseup', drop);
    if (moved) [wizard.dragTs, isAside] = [Date.now(), false];
    replace(!isAside);
  };
  addEventListener('mousemove', move);
  addEventListener('mouseup', drop);
}

export function install(): void {
  define(operations);
  define({ qvWizState: wizard });
  shows(['line', 'lines'], 'qvWizBody', 'qvWizRender');
  expose('qvWiz', () => wizard);
  document.addEventListener('mousedown', startDrag);
}
