/**
 * The timing of one intersection: cycle, green split and phase times from lanes and flows. Each phase lasts its
 * effective green, the start-up lost time and the all-red; the greens share the rest of the cycle in proportion
 * to the phases' critical flow ratios.
 */

import type { Markup } from '../kit/markup.ts';
import { isCustomRef } from '../model/lone-approach.ts';
import { clamp, num, sum } from '../model/numbers.ts';
import { phaseType } from '../model/phase-types.ts';
import type { ArmRef, Axis, SpotDesign, SpotMove, SpotPhase, SpotSolveResult } from '../model/spot.ts';
import { spotPhaseKeyForLine } from '../phases/spot-phase-keys.ts';
import {
  armRefs,
  defaultSatFlow,
  SPOT_OV_MIN_DIFF,
  SPOT_OV_MIN_PHASE,
  spotArmRef,
  spotNearestDir,
  USUAL_TIMING,
} from './design.ts';
import {
  adoptLineTimes,
  fillLineCycle,
  type GreenSettings,
  lineTimeOf,
  manualGreensOf,
  onlyPermitted,
  protectPedestrians,
  seconds,
  serveFlows,
  setTimes,
  shareGreen,
  sidesAlone,
} from './greens.ts';
import {
  approachPhaseName,
  approachRatio,
  axisRatio,
  busyApproach,
  spotLeftNeeded,
  spotMove,
  spotOverlap,
  spotPhases,
  spotPhaseY,
} from './movements.ts';
import * as text from './solver-notes.ts';

export interface SolveOptions {
  /** Take the phases of the archive period that the design was loaded from, if it has any. */
  archPhases?: boolean;
  /** Do without overlap phases on both axes, or on those named. */
  noOverlap?: boolean;
  dropOverlap?: readonly Axis[];
  /** The junction follows its arterial, while this timing is its own. */
  follows?: boolean;
}

const AXES: readonly Axis[] = ['ew', 'ns'];

interface Settings extends GreenSettings {
  K: number;
  manualC: number;
  ctrlMode: SpotDesign['ctrlMode'];
  lineC: number;
  lineName: string;
  hasLineTimes: boolean;
  follows: boolean;
}

function settingsOf(s: SpotDesign, { follows = false }: SolveOptions): Settings {
  const lineTimes = s.lineTimeMap ?? {};
  return {
    lost: Math.max(0, num(s.lost, USUAL_TIMING.lost)),
    allRed: Math.max(0, num(s.allRed, USUAL_TIMING.allRed)),
    yellow: Math.max(1, num(s.yellow, USUAL_TIMING.yellow)),
    K: num(s.k),
    manualC: Math.max(0, Math.round(num(s.manualC))),
    ctrlMode: s.ctrlMode === 'arterial' ? 'arterial' : 'standalone',
    lineC: Math.round(num(s.linePhases?.C)),
    lineName: s.linePhases?.line || s.linePhases?.lineName || '',
    lineTimes,
    hasLineTimes: Object.keys(lineTimes).length > 0,
    follows,
  };
}

function movesOf(s: SpotDesign): Record<ArmRef, SpotMove> {
  const satFlow = defaultSatFlow(s);
  return Object.fromEntries(armRefs(s).map((ref) => [ref, spotMove(spotArmRef(s, ref), satFlow)]));
}

const ARM_KEY = /^([ewsn])_(str|left|thru|tl)$/;

type Movement = Pick<SpotPhase, 'name' | 'dir' | 'dkey' | 'mov' | 'y'> & { k?: string };

/** What a phase of an archive period releases: an approach of its own, or what its key says. */
function archiveMovement(
  s: SpotDesign,
  { dir }: { dir?: string },
  key: string,
  moves: Record<ArmRef, SpotMove>,
): Movement {
  const arm = s.type === 'custom' && isCustomRef(dir) && s.carms?.[Number(dir.slice(1))];
  if (arm) {
    const y = approachRatio(s, moves[dir], 'single');
    const dkey = spotNearestDir(arm.ang);
    // The approach may have been turned since.
    const k = spotPhaseKeyForLine({ key: '', dir, dkey });
    return { k, name: approachPhaseName(s, dir), dir, dkey, mov: 'single', y };
  }
  const type = phaseType(key);
  const y = archiveRatio(s, key, moves);
  return { name: type.n, dir: type.dir ?? '', mov: type.left ? 'L' : 'T', y };
}

function archiveRatio(s: SpotDesign, key: string, moves: Record<ArmRef, SpotMove>): number {
  const axis = /^(ew|ns)_(str|left|perm)$/.exec(key);
  if (axis) return axisRatio(s, axis[1] as Axis, axis[2] === 'left' ? 'L' : 'T', moves, axis[2] === 'perm');
  const arm = ARM_KEY.exec(key);
  if (!arm) return 0;
  const mov = arm[2] === 'left' ? 'L' : arm[2] === 'thru' ? 'single' : 'T';
  return approachRatio(s, moves[arm[1].toUpperCase()], mov);
}

/** The phases of an archive period as they stand there: names, order and lengths. */
function solveArchivePhases(s: SpotDesign, set: Settings): SpotSolveResult {
  const moves = movesOf(s);
  const phases = (s.__archCustomPhases ?? []).map((entry): SpotPhase => {
    const key = entry.k || (entry as { key?: string }).key || 'ew_str';
    const time = Math.max(5, Math.round(num(entry.time, 25)));
    const g = Math.max(1, seconds(time - set.lost - set.allRed));
    return {
      key,
      k: key,
      ...busyApproach(key, moves),
      ...archiveMovement(s, entry, key, moves),
      ped: false,
      overlap: false,
      archPhase: true,
      g,
      green: Math.max(1, Math.round(g + set.lost - set.yellow)),
      disp: Math.max(1, seconds(time - set.allRed)),
      time,
      gMin: 0,
    };
  });
  const C = sum(phases, 'time');
  const sumG = seconds(sum(phases, 'g'));
  const Y = sum(phases, 'y');
  return {
    s,
    moves,
    phases,
    L: seconds(C - sumG),
    Y,
    C0: C,
    formula: text.formulaText.archive(C),
    gTotal: sumG,
    sumG,
    Cext: C,
    Cact: C,
    notes: [text.archiveNote(phases.length, C)],
    K: set.K,
    overY: Y >= 1,
    noCalc: false,
    cycSrc: 'arch',
    manualC: 0,
    manualTiming: true,
    ctrlMode: 'standalone',
    lineC: 0,
    lineName: '',
    archPhases: true,
  };
}

const shownSettings = ({ K, manualC, ctrlMode, lineC, lineName }: Settings) => ({
  K,
  manualC,
  ctrlMode,
  lineC,
  lineName,
});

function emptyResult(s: SpotDesign, moves: Record<ArmRef, SpotMove>, set: Settings): SpotSolveResult {
  const missing = text.missingIn(s);
  return {
    s,
    moves,
    phases: [],
    L: 0,
    Y: 0,
    C0: 0,
    formula: text.EMPTY_FORMULAS[missing],
    gTotal: 0,
    sumG: 0,
    Cext: 0,
    Cact: 0,
    notes: missing === 'approaches' ? [text.emptyNote] : [],
    overY: false,
    noCalc: false,
    cycSrc: 'none',
    manualTiming: false,
    ...shownSettings(set),
  };
}

type Cycle = Pick<SpotSolveResult, 'C0' | 'cycSrc' | 'formula'>;

function cycleOf(s: SpotDesign, set: Settings, L: number, Y: number): Cycle {
  const { formulaText } = text;
  if (set.ctrlMode === 'arterial' && set.lineC > L) {
    const C0 = clamp(set.lineC, 30, 300);
    return { C0, cycSrc: 'arterial', formula: formulaText.arterial(C0, set.lineName || '干线') };
  }
  if (set.manualC > L) {
    const C0 = clamp(set.manualC, 30, 300);
    return { C0, cycSrc: 'manual', formula: formulaText.manual(C0, Y) };
  }
  if (Y >= 1) return { C0: 0, cycSrc: 'none', formula: formulaText.open(Y) };
  const found = (cycle: number, formula: string): Cycle => ({
    C0: clamp(Math.round(cycle), 30, MAX_FORMULA_CYCLE),
    cycSrc: 'formula',
    formula,
  });
  // The archive stores the shortest cycle as "min".
  if (s.algo === 'shortest' || s.algo === 'min') return found(L / (1 - Y), formulaText.shortest);
  if (s.algo === 'akcelik') return found(((1.4 + set.K) * L + 6) / (1 - Y), formulaText.akcelik(set.K));
  return found((1.5 * L + 5) / (1 - Y), formulaText.webster);
}

function overlapNote(
  s: SpotDesign,
  moves: Record<ArmRef, SpotMove>,
  left: Lefts,
  withdrawn: readonly Axis[],
): Markup | null {
  if (withdrawn.length) return text.withdrawnNote(withdrawn);
  const minDiff = Math.max(0, num(s.ovMinDiff, SPOT_OV_MIN_DIFF));
  const heavySides = AXES.flatMap((axis) => spotOverlap(s, axis, moves, left) ?? []);
  if (heavySides.length) return text.overlapNote(heavySides, moves, minDiff);
  return s.allowOverlap && s.mode === 'sym' ? text.noOverlapNote(minDiff) : null;
}

type Lefts = Partial<Record<Axis, boolean>>;

/** The phases to be timed: those that have traffic. */
function phasesOf(
  s: SpotDesign,
  set: Settings,
  moves: Record<ArmRef, SpotMove>,
  left: Lefts,
  withdrawn: readonly Axis[],
): SpotPhase[] {
  const planned = spotPhases(s, moves, left)
    .filter((p) => !(p.ovAxis && withdrawn.includes(p.ovAxis)))
    .map((p): SpotPhase => {
      const k = p.k || spotPhaseKeyForLine(p);
      const y = spotPhaseY(s, p, moves, left, withdrawn);
      return { ...p, k, ...busyApproach(k, moves), y, g: 0, green: 0, disp: 0, time: 0, gMin: 0 };
    });
  const busy = planned.filter((p) => p.y > 1e-9);
  // A cycle that somebody has fixed runs also where nothing flows: all phases share it alike.
  const fixed = set.ctrlMode === 'standalone' && set.manualC > planned.length * (set.lost + set.allRed);
  return busy.length || !fixed ? busy : planned;
}

interface Timing extends Cycle {
  /** What the phases need, s: longer than the cycle where pedestrians take more than their share. */
  Cext: number;
  /** There is no cycle, and the phases have no times. */
  noCalc: boolean;
  manualTiming: boolean;
  /** The overlap phases whose share of the cycle is too short for one. */
  weak: SpotPhase[];
}

/** The longest cycle that a formula may give, s. */
const MAX_FORMULA_CYCLE = 200;

const minOverlap = (s: SpotDesign): number => Math.max(0, num(s.ovMinPhase, SPOT_OV_MIN_PHASE));

/** Gives the phases their times: from the cycle or, where none can be found, from greens typed by hand. */
function timePhases(s: SpotDesign, set: Settings, phases: SpotPhase[], cycle: Cycle, L: number): Timing {
  const none = { noCalc: false, manualTiming: false, weak: [] };
  if (cycle.cycSrc !== 'none') {
    delete s.__manualGreen;
    shareGreen(s, phases, seconds(cycle.C0 - L));
    for (const p of phases) setTimes(p, set);
    const weak = phases.filter((p) => p.ovAxis && p.time < minOverlap(s)).map((p) => ({ ...p }));
    serveFlows(phases, L, cycle.cycSrc === 'formula' ? MAX_FORMULA_CYCLE : 0);
    for (const p of phases) setTimes(p, set);
    return { ...none, ...cycle, Cext: Math.max(cycle.C0, seconds(sum(phases, 'g') + L)), weak };
  }
  const typed = manualGreensOf(s, phases);
  if (!typed) return { ...none, ...cycle, Cext: cycle.C0, noCalc: true };
  phases.forEach((p, i) => {
    p.g = Math.max(0, Math.round(typed[i]));
  });
  protectPedestrians(s, phases);
  for (const p of phases) setTimes(p, set);
  const C0 = seconds(sum(phases, 'g') + L);
  const formula = text.formulaText.manualGreens(sum(phases, 'y'));
  return { ...none, C0, Cext: C0, cycSrc: 'manual', formula, manualTiming: true };
}

const followsLine = (set: Settings): boolean => set.ctrlMode === 'arterial' && set.hasLineTimes;

/** Without a cycle the arterial's times are of use only when no phase is left open. */
const lineTimesAll = (phases: readonly SpotPhase[], set: Settings): boolean =>
  followsLine(set) && phases.every((p) => lineTimeOf(set.lineTimes, p) > 0);

/** Puts the arterial's phase times in the place of the junction's own, as far as there are any. */
function followLine(phases: SpotPhase[], set: Settings, own: Timing): { timing: Timing; notes: Note[] } {
  const mayFollow = own.noCalc ? lineTimesAll(phases, set) : followsLine(set);
  const adopted = mayFollow ? adoptLineTimes(phases, set) : 0;
  if (!adopted) return { timing: own, notes: [] };
  const fills = own.cycSrc === 'arterial';
  const adjusted = fills && fillLineCycle(phases, set, own.C0);
  const Cact = seconds(sum(phases, 'time'));
  const C0 = own.noCalc ? Cact : own.C0;
  const formula = text.formulaText.line(set.lineName || '干线', adopted);
  return {
    timing: { ...own, C0, Cext: Cact, noCalc: false, cycSrc: 'line', formula },
    notes: [
      text.adoptedNote(adopted, {
        othersShare: fills && adopted < phases.length,
        adjusted,
        permitted: onlyPermitted(phases, set.lineTimes),
      }),
      Math.abs(Cact - C0) > 1 && text.cycleCheckNote(Cact, C0),
    ],
  };
}

/** A design with the arterial's times overlaps only where the arterial does: after both directions, for one of them. */
function axesWithoutOverlap({ lineTimes }: Settings): Axis[] {
  return AXES.filter((axis) => {
    const [heavy, light] = sidesAlone(lineTimes, axis);
    return !heavy || light;
  });
}

/** Who controls the junction, and what that means for its timing. */
function controlNote(set: Settings, own: Timing, timing: Timing, L: number): Markup | null {
  const how = timing.manualTiming ? 'greens' : timing.cycSrc;
  if (set.ctrlMode === 'standalone')
    return set.lineC > 0 || set.hasLineTimes ? text.disabledNote(set.lineC, how, set.follows) : null;
  if (own.cycSrc !== 'arterial') return text.waitingNote(how);
  const idleManualC = set.manualC > L && set.manualC !== own.C0 ? set.manualC : 0;
  return text.lockedNote(own.C0, set.lineName || '干线', idleManualC, timing.cycSrc === 'line');
}

type Note = Markup | null | false;

interface Solved {
  result: SpotSolveResult;
  weak: readonly SpotPhase[];
}

function solve(s: SpotDesign, set: Settings, withdrawn: readonly Axis[]): Solved {
  const moves = movesOf(s);
  // Who takes the arterial's times takes its left-turn phases, too, unless all left turns give way.
  const needsLeft = (axis: Axis): boolean =>
    spotLeftNeeded(s, axis) ||
    (followsLine(set) && num(set.lineTimes[`${axis}_L`]) > 0 && axisRatio(s, axis, 'L', moves) > 0);
  const left = { ew: needsLeft('ew'), ns: needsLeft('ns') };
  const phases = phasesOf(s, set, moves, left, withdrawn);
  if (!phases.length) return { result: emptyResult(s, moves, set), weak: [] };

  const L = seconds(phases.length * (set.lost + set.allRed));
  const Y = sum(phases, 'y');
  const cycle = cycleOf(s, set, L, Y);
  const own = timePhases(s, set, phases, cycle, L);
  const { timing, notes: lineNotes } = followLine(phases, set, own);
  const { C0, Cext, weak, ...found } = timing;

  const uncalculated = lineTimesAll(phases, set) ? 'adopted' : 'open';
  const sumG = seconds(sum(phases, 'g'));
  const raised = phases.flatMap((p) => p.forcedPed ?? []);
  const notes: Note[] = [
    controlNote(set, own, timing, L),
    Y >= 1 && text.oversaturatedNote(Y, cycle.cycSrc === 'none' ? uncalculated : cycle.C0),
    s.type === 'custom' && text.customNote,
    Y < 1 && Y >= 0.95 && text.nearSaturationNote(Y),
    Y < 0.95 && Y >= 0.9 && s.algo === 'webster' && text.websterNote(Y),
    ...lineNotes,
    Cext > C0 && text.extensionNote(sumG, seconds(C0 - L), C0, Cext),
    raised.length > 0 && text.pedestrianNote(raised),
    overlapNote(s, moves, left, withdrawn),
  ];
  const result = {
    s,
    moves,
    phases,
    L,
    Y,
    C0,
    ...found,
    gTotal: Math.max(0, seconds(C0 - L)),
    sumG,
    Cext,
    Cact: seconds(sum(phases, 'time')),
    notes: notes.filter((n): n is Markup => !!n),
    overY: Y >= 1,
    ...shownSettings(set),
  };
  return { result, weak };
}

/**
 * Times a design. Its only trace in the design: manual greens are dropped once a cycle can be fixed without them.
 * A standard junction without its approaches can't be timed and throws.
 */
export function spotSolveOf(s: SpotDesign, options: SolveOptions = {}): SpotSolveResult {
  if (s.type !== 'custom' && !s.arms) throw new Error('a junction without approaches has no timing');
  const set = settingsOf(s, options);
  if (options.archPhases && s.__archCustomPhases?.length) return solveArchivePhases(s, set);
  const own = followsLine(set) && s.allowOverlap && s.mode === 'sym' ? axesWithoutOverlap(set) : [];
  const withdrawn = options.noOverlap ? AXES : (options.dropOverlap ?? own);
  const { result, weak } = solve(s, set, withdrawn);
  if (withdrawn.length || result.cycSrc === 'line' || !weak.length) return result;
  const axes = weak.map((p) => p.ovAxis!);
  const { result: plain } = solve(s, set, axes);
  plain.notes.push(text.weakOverlapNote(weak, axes, minOverlap(s)));
  return plain;
}
