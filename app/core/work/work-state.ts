/** The work state as one package: what is stored, exported and synchronised, and the way back into `state`. */

import { asReleased, judgedBy, solvedWithOffsets, soundCycle } from '../engine/index.ts';
import { qv } from '../kit/registry.ts';
import { changed } from '../kit/views.ts';
import { isWithin, LIMITS } from '../model/limits.ts';
import type { Line, Solution } from '../model/line.ts';
import { ensureLineShape } from '../model/line-model.ts';
import { soundDesign, soundEntries } from '../model/sound-archive.ts';
import { isRecord, soundLines, soundPlans } from '../model/sound-records.ts';
import { linkSolution } from '../model/sound-solution.ts';
import type { AppState } from '../model/state.ts';
import { makeCurrent, QV_SPOT_VER, state } from './state.ts';

type Stored =
  | 'lines'
  | 'currentLineId'
  | 'savedPlans'
  | 'city'
  | 'direction'
  | 'outWeight'
  | 'inWeight'
  | 'phaseScheme'
  | 'minOverlapTime'
  | 'spot'
  | 'spotLedger';

export type WorkspacePayload = Pick<AppState, Stored> & { spotVer: string; at: number };

/** What a package holds that can be taken in; what it lacks or holds in an unusable form is absent. */
export type Work = Partial<WorkspacePayload>;

/** The relative modes of old files mean the same today. */
const DIRECTIONS: Record<string, AppState['direction']> = {
  'two-way': 'two-way',
  outbound: 'outbound',
  inbound: 'inbound',
  'outbound-rel': 'outbound',
  'inbound-rel': 'inbound',
};
const SCHEMES: readonly unknown[] = ['auto', 'single-side', 'sync'] satisfies AppState['phaseScheme'][];

const text = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);
const fraction = (value: unknown): number | undefined =>
  typeof value === 'number' && value >= 0 && value <= 1 ? value : undefined;

/** What the junctions run stays as it was issued. */
function solveAgain(line: Line, { C, rows, mode, wUp: outWeight, wDn: inWeight }: Solution): void {
  const { phaseScheme, minOverlapTime, minBandWidth } = state;
  const direction = mode as AppState['direction'];
  const offsets = C === soundCycle(line.commonCycle, line) ? rows.map((row) => row.offsetRel) : undefined;
  line.solution = solvedWithOffsets(line, offsets, {
    direction,
    outWeight,
    inWeight,
    phaseScheme,
    minOverlapTime,
    minBandWidth,
  });
}

function soundLine(line: Line): Line {
  ensureLineShape(line);
  linkSolution(line);
  const { solution } = line;
  if (!solution?.ok) return line;
  // Solved by an older version.
  if (!solution.from) solveAgain(line, solution);
  // The least width of a band is not stored: the one in force tells which bands run through.
  else line.solution = judgedBy(asReleased(line, solution, state), state);
  return line;
}

/** Checks and normalises a freshly parsed package, which must not be used otherwise afterwards. */
export function readWork(source: unknown): Work {
  if (!isRecord(source)) return {};
  const outWeight = fraction(source.outWeight);
  const minOverlapTime = Number(source.minOverlapTime);
  return {
    lines: Array.isArray(source.lines) ? soundLines(source.lines).map(soundLine) : undefined,
    currentLineId: text(source.currentLineId),
    savedPlans: Array.isArray(source.savedPlans) ? soundPlans(source.savedPlans) : undefined,
    city: text(source.city),
    direction: DIRECTIONS[String(source.direction)],
    outWeight,
    inWeight: outWeight === undefined ? undefined : (fraction(source.inWeight) ?? 1 - outWeight),
    phaseScheme: SCHEMES.includes(source.phaseScheme)
      ? (source.phaseScheme as AppState['phaseScheme'])
      : undefined,
    minOverlapTime:
      minOverlapTime > 0 && isWithin(minOverlapTime, LIMITS.seconds) ? Math.round(minOverlapTime) : undefined,
    spot: soundDesign(source.spot),
    spotLedger: Array.isArray(source.spotLedger) ? soundEntries(source.spotLedger) : undefined,
    spotVer: text(source.spotVer),
    at: Number(source.at) || 0,
  };
}

/**
 * Puts a package into `state`, all together. An empty list of lines never replaces the lines held; empty plans
 * and archives do, unless `keepWhenEmpty` says that an empty list only means that nothing was delivered.
 */
export function takeIn(work: Work, { keepWhenEmpty = false } = {}): void {
  const { lines, savedPlans, spotLedger, spotVer, at: _, ...settings } = work;
  if (lines?.length) state.lines = lines;
  if (savedPlans && (savedPlans.length || !keepWhenEmpty)) state.savedPlans = savedPlans;
  if (spotLedger && (spotLedger.length || !keepWhenEmpty)) state.spotLedger = spotLedger;
  for (const [name, value] of Object.entries(settings))
    if (value !== undefined) Object.assign(state, { [name]: value });
  makeCurrent(state.lines.length ? (work.currentLineId ?? state.lines[0].id) : null);
  // The custom approaches of another format version can't be read.
  if (work.spot?.type === 'custom' && spotVer !== QV_SPOT_VER) work.spot.carms = [];
  qv.qvDedupeLineNames();
}

/** Shows the work state after all of it has been replaced: `arrived` when nobody has edited it. */
export function workReplaced(tell = changed): void {
  qv.fillParameters();
  qv.qvCityLabel();
  tell('line', 'lines', 'plans', 'archive', 'design', 'city');
}
