/** The phases of a junction of the current line. Every edit drops the overlap arrangement built from them. */

import {
  beginTyping,
  countAsShown,
  editTable,
  enteredPhases,
  itCycle,
  MAX_CYCLE,
  MIN_CYCLE,
  soundCycle,
} from '../../core/engine/index.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed, drawNow } from '../../core/kit/views.ts';
import type { Intersection, Line, Phase } from '../../core/model/line.ts';
import { chooseType } from '../../core/model/lone-approach.ts';
import { clamp } from '../../core/model/numbers.ts';
import { solveAsStored } from '../solve/optimise.ts';

const FALLBACK_TIME = 25;

/** Runs an edit on a junction's phases; when it did something, the editor is drawn anew. */
function editPhases(index: number, edit: (phases: Phase[]) => boolean): void {
  const it = qv.qvCurLine().intersections[index];
  if (!it || !editTable(it, () => edit(it.phases))) return;
  qv.ldTouchBase(it);
  changed('line');
}

const editPhase = (index: number, phase: number, edit: (p: Phase) => void): void =>
  editPhases(index, (phases) => {
    if (!phases[phase]) return false;
    edit(phases[phase]);
    return true;
  });

/** The cycle that all junctions have been given is the common one: else a former one would scale what was typed. */
function followCycles(line: Line): void {
  const [C, ...others] = line.intersections.map(itCycle);
  if (!others.length || others.some((cycle) => cycle !== C)) return;
  if (C < MIN_CYCLE || C > MAX_CYCLE || C === soundCycle(line.commonCycle, line)) return;
  line.commonCycle = C;
  qv.toastAlso(`各路口周期都是 ${C}s，公共周期随之改为 ${C}s`);
}

const operations = {
  /** The junction's own phases are in force again until the next optimisation. */
  ldTouchBase(it: Intersection): void {
    delete it.overlapArrangement;
  },

  ldPhaseAdd(index: number): void {
    const k = qv.lineAxis(qv.qvCurLine()) === 'ns' ? 's_thru' : 'e_thru';
    editPhases(index, (phases) => phases.push({ k, coord: false, time: FALLBACK_TIME }) > 0);
  },

  ldPhaseDel(index: number, phase: number): void {
    editPhases(index, (phases) => {
      if (phases.length <= 1) {
        qv.showToast('至少保留 1 个相位', 'error');
        return false;
      }
      return phases.splice(phase, 1).length > 0;
    });
  },

  ldPhaseMove(index: number, phase: number, step: -1 | 1): void {
    editPhases(index, (phases) => {
      const other = phase + step;
      if (!phases[phase] || !phases[other]) return false;
      [phases[phase], phases[other]] = [phases[other], phases[phase]];
      return true;
    });
  },

  ldPhaseType(index: number, phase: number, key: string): void {
    editPhase(index, phase, (p) => {
      chooseType(p, key);
      p.coord = qv.phaseServe(key, qv.qvCurLine()).kind !== 'none';
    });
    // The phase's controls know it by its type: the next key of an arrow that is held must find the new one.
    drawNow();
  },

  ldPhaseCoord(index: number, phase: number, on: boolean): void {
    editPhase(index, phase, (p) => {
      p.coord = on;
    });
  },

  ldPhaseTime(index: number, phase: number, text: string): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    editPhase(index, phase, (p) => {
      beginTyping(it);
      p.time = clamp(Number.parseFloat(text) || FALLBACK_TIME, 5, 180);
      countAsShown([p]);
      it.typed = enteredPhases(it);
      followCycles(line);
    });
  },

  clearArrangements(): void {
    const line = qv.qvCurLine();
    for (const it of line.intersections) delete it.overlapArrangement;
    solveAsStored(line);
    changed('line');
    qv.showToast('已清除所有路口已应用的搭接组合');
  },
};
type PhaseEditOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PhaseEditOperations {}
}

export function install(): void {
  define(operations);
}
