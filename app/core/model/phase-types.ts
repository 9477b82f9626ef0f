/** The vocabulary of phase-type keys. A key that names one direction names the approach that it releases. */
import type { Heading, Line } from './line.ts';

interface PhaseType {
  k: string;
  n: string;
  /** The road whose one or two approaches are released; none for phases that release an approach as a whole. */
  axis: 'ew' | 'ns' | null;
  /** The approach, where it is a single one. */
  dir: Heading | null;
  left: boolean;
  thru: boolean;
  /** Through and left turn of one approach together. */
  tl?: true;
  /** Left turns give way. */
  perm?: true;
}

const type = (
  k: string,
  n: string,
  axis: PhaseType['axis'],
  dir: PhaseType['dir'],
  kind?: 'left' | 'thru' | 'tl' | 'perm',
): PhaseType => ({
  k,
  n,
  axis,
  dir,
  left: kind === 'left',
  thru: kind === 'thru' || kind === 'tl',
  ...(kind === 'tl' && { tl: true }),
  ...(kind === 'perm' && { perm: true }),
});

/**
 * The first row stands for every unknown key. Tests name what a new one lacks: colour, icon, lamps, its line in the manual. One
 * without vehicles also needs its pattern in `phase-key.ts` (`core/phases`). If designs plan it by themselves, or take its time
 * from arterials, `spot-phase-keys.ts` there needs its two names: without them it becomes `n_thru` on arterials. It can be
 * chosen once `PHASE_GROUPS` (`arterial/editor/line-editor-view.ts`) and `ORDER` (`archive/timing/phase-choice.ts`) have it.
 */
export const PHASE_TYPES: readonly PhaseType[] = [
  type('ew_str', '东西直行', 'ew', null),
  type('ew_left', '东西左转', 'ew', null, 'left'),
  type('ns_str', '南北直行', 'ns', null),
  type('ns_left', '南北左转', 'ns', null, 'left'),
  type('e_thru', '东向通行', null, '东', 'thru'),
  type('w_thru', '西向通行', null, '西', 'thru'),
  type('s_thru', '南向通行', null, '南', 'thru'),
  type('n_thru', '北向通行', null, '北', 'thru'),
  type('e_str', '东向直行', 'ew', '东'),
  type('w_str', '西向直行', 'ew', '西'),
  type('s_str', '南向直行', 'ns', '南'),
  type('n_str', '北向直行', 'ns', '北'),
  type('e_left', '东向左转', 'ew', '东', 'left'),
  type('w_left', '西向左转', 'ew', '西', 'left'),
  type('s_left', '南向左转', 'ns', '南', 'left'),
  type('n_left', '北向左转', 'ns', '北', 'left'),
  type('e_tl', '东直左', null, '东', 'tl'),
  type('w_tl', '西直左', null, '西', 'tl'),
  type('s_tl', '南直左', null, '南', 'tl'),
  type('n_tl', '北直左', null, '北', 'tl'),
  type('ew_perm', '东西通行', 'ew', null, 'perm'),
  type('ns_perm', '南北通行', 'ns', null, 'perm'),
];

const BY_KEY = new Map(PHASE_TYPES.map((t) => [t.k, t]));

export function phaseType(k: string | null | undefined): PhaseType {
  return BY_KEY.get(k ?? '') ?? PHASE_TYPES[0];
}

export const DIR_OPPOSITE: Record<Heading, Heading> = { 东: '西', 西: '东', 南: '北', 北: '南' };

/**
 * The side from which the traffic of a line's direction enters: who travels east comes from the west. Directions of lines
 * are headings, phases and lamps belong to approaches; whoever asks which of them serve a direction asks here.
 */
export const entrySide = (towards: Heading): Heading => DIR_OPPOSITE[towards];

/** The road that a line runs along. */
export function lineAxis(line: Pick<Line, 'upDir'>): 'ew' | 'ns' {
  return line.upDir === '南' || line.upDir === '北' ? 'ns' : 'ew';
}
