/** The coordination settings and their controls on the card 优化参数. */
import { soundCycle } from '../../core/engine/scaling.ts';
import { byId, setField, setText, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed, prepares } from '../../core/kit/views.ts';
import { withoutEdit } from '../../core/model/limits.ts';
import type { CoordMode, Line, PhaseScheme } from '../../core/model/line.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import { state } from '../../core/work/state.ts';
import type { Work } from '../../core/work/work-state.ts';
import { answerField, keepChoice, shownSettings } from './optimise.ts';

const fieldValue = (id: string): string => byId<HTMLInputElement | HTMLSelectElement>(id)?.value ?? '';

/** The up direction's share as it counts: one direction alone has all of it. */
function upShare(): number {
  return { 'two-way': Math.round(state.outWeight * 100), outbound: 100, inbound: 0 }[state.direction];
}

function settingsChanged(): void {
  keepChoice(qv.qvCurLine());
  changed('line');
}

/** Both weights at once, from two shares of any size. Shares that can't be weighed change nothing. */
export function setWeights(up: number, down: number): void {
  const sum = up + down;
  if (!(up >= 0 && down >= 0 && sum > 0 && sum < Infinity)) return;
  state.outWeight = up / sum;
  state.inWeight = down / sum;
}

/** Takes 5 to 60 s. What can't be read leaves the setting as it was; the field shows what counts. */
export function setMinOverlap(text: string): void {
  state.minOverlapTime = clamp(Math.round(num(text, state.minOverlapTime)), 5, 60);
  answerField('minOverlapTime', state.minOverlapTime);
}

/** Shows the common cycle and, where the line looks for its own, the range. */
export function showCycles(line: Line, cycle: number): void {
  setField('cycleSingle', cycle);
  setField('cycleMin', line.cycleMin || 60);
  setField('cycleMax', line.cycleMax || 180);
  show(byId('cycleGroup'), line.adaptive);
}

/** A line comes with what was chosen for it, else with the settings that it was last solved with, here or elsewhere. */
function followLine(): void {
  const { direction, outWeight, inWeight } = shownSettings(qv.qvCurLine());
  state.direction = direction;
  if (direction === 'two-way') setWeights(outWeight, inWeight);
  qv.fillParameters();
}

const operations = {
  /**
   * Stored work, or a file, has just come in: what it shows was chosen for its arterial, optimised or not. One that tells
   * nothing of it leaves the arterial as it was solved.
   */
  keepLoadedSettings({ direction, outWeight }: Work): void {
    if (state.lines.length && (direction || outWeight !== undefined)) keepChoice(qv.qvCurLine());
  },

  /** Up and down share in percent, as "50:50". */
  weightText(): string {
    return `${upShare()}:${100 - upShare()}`;
  },

  /** Shows the settings in their controls, wherever they were changed. */
  fillParameters(): void {
    setField('selDirection', state.direction);
    setField('selPhaseScheme', state.phaseScheme);
    setField('minOverlapTime', state.minOverlapTime);
    qv.updateWeightSliderVisibility();
  },

  /** One direction alone leaves nothing to weigh; the weights of both stay for later. */
  updateWeightSliderVisibility(): void {
    setField('weightSlider', upShare());
    setText('weightLabel', qv.weightText());
    const both = state.direction === 'two-way';
    const slider = byId<HTMLInputElement>('weightSlider');
    if (!slider) return;
    slider.disabled = !both;
    slider.closest<HTMLElement>('.param-group')?.style.setProperty('opacity', both ? '1' : '0.4');
  },

  /** Fills the cycle controls from the current line, and the line's common cycle where it has none yet. */
  updateCycleInputVisibility(): void {
    const line = qv.qvCurLine();
    const cycle = soundCycle(line.commonCycle, line);
    withoutEdit(() => {
      line.commonCycle = cycle;
    });
    showCycles(line, cycle);
    setText('cycleLabel', '公共周期范围（自适应）');
  },

  onDirectionChange(): void {
    state.direction = fieldValue('selDirection') as CoordMode;
    qv.updateWeightSliderVisibility();
    qv.updateCycleInputVisibility();
    settingsChanged();
  },

  onWeightChange(): void {
    if (state.direction !== 'two-way') return;
    const up = Number.parseInt(fieldValue('weightSlider'), 10);
    setWeights(up, 100 - up);
    setText('weightLabel', qv.weightText());
    settingsChanged();
  },

  onPhaseSchemeChange(): void {
    state.phaseScheme = fieldValue('selPhaseScheme') as PhaseScheme;
    changed('line');
  },

  onMinOverlapChange(): void {
    setMinOverlap(fieldValue('minOverlapTime'));
    changed('line');
  },
};
type ParameterOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ParameterOperations {}
}

export function install(): void {
  define(operations);
  prepares(['line', 'lines'], followLine);
}
