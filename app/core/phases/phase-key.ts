/**
 * Phases reach the screen in many shapes: arterial phases, solver phases of single intersections with keys and
 * movements of their own, archive phases, phases known only by a Chinese name, live phases with nothing but
 * their lamps. Here each becomes one of the standard phase-type keys, or the list of movements that it lets go.
 */
import { COMPASS, type Compass } from '../model/spot.ts';

export type Movement = 'T' | 'L' | 'R';

/** The approach on whose road a movement leaves. */
export const LEADS_TO: Record<Compass, Record<Movement, Compass>> = {
  N: { L: 'E', T: 'S', R: 'W' },
  E: { L: 'S', T: 'W', R: 'N' },
  S: { L: 'W', T: 'N', R: 'E' },
  W: { L: 'N', T: 'E', R: 'S' },
};

/** One arrow of a junction thumbnail: a movement and the approach that it comes from. */
export interface PhaseFlow {
  mov: Movement;
  from: Compass;
}

/** Whatever a phase of any origin may carry of what it releases. */
export interface AnyPhase {
  key?: string | null;
  k?: string | null;
  /** T through, L left; any other movement is a single approach or an overlap. */
  mov?: string | null;
  dir?: string | null;
  dkey?: string | null;
  perm?: unknown;
  name?: string | null;
  label?: string | null;
  /** The roads of a junction that lacks one. */
  arms?: readonly string[];
  lamps?: Partial<Record<Compass, { str?: unknown; left?: unknown; right?: unknown } | null>> | null;
}

const STANDARD = /^(?:(ew|ns)_(str|left|perm)|([ewsn])_(thru|str|left|tl))$/;
const LETTERS: Record<string, string> = { 东: 'e', 西: 'w', 南: 's', 北: 'n' };
/** The keys of single-intersection designs. */
export const SOLVER_KEYS: ReadonlyMap<string, string> = new Map([
  ['ew_T', 'ew_str'],
  ['ns_T', 'ns_str'],
  ['ew_L', 'ew_left'],
  ['ns_L', 'ns_left'],
  ['ew_ol', 'e_thru'],
  ['ns_ol', 'n_thru'],
  ...[...'EWSN'].map((approach) => [`one_${approach}`, `${approach.toLowerCase()}_thru`] as const),
]);

function letterOf(value: unknown): string {
  const text = String(value ?? '');
  return LETTERS[text] ?? /^[EWSN]/i.exec(text)?.[0].toLowerCase() ?? '';
}

function axisOf(value: unknown): 'ew' | 'ns' | null {
  if (value === 'ew' || value === '东西') return 'ew';
  return value === 'ns' || value === '南北' ? 'ns' : null;
}

function keyOfMovement(phase: AnyPhase, k: string): string {
  const { mov, dir, dkey, perm } = phase;
  if (mov !== 'T' && mov !== 'L') return `${letterOf(dkey) || letterOf(dir) || letterOf(k) || 'e'}_thru`;
  const axis = axisOf(dir || dkey);
  if (axis && mov === 'T' && perm) return `${axis}_perm`;
  return `${axis || letterOf(dir) || letterOf(dkey) || 'ew'}_${mov === 'T' ? 'str' : 'left'}`;
}

function keyOfForeignKey(k: string): string | null {
  const known = SOLVER_KEYS.get(k);
  if (known) return known;
  const custom = /^c_(\d+)$/.exec(k);
  if (custom) return `${'wsen'[Number(custom[1]) % 4]}_thru`;
  const single = /^([EWSN])_(tl|thru|str|left|right)$/i.exec(k);
  if (!single) return null;
  const kind = single[2].toLowerCase();
  return `${single[1].toLowerCase()}_${kind === 'right' ? 'str' : kind}`;
}

function keyOfName(name: string): string | null {
  const axis = name.includes('东西') ? 'ew' : name.includes('南北') ? 'ns' : null;
  if (axis) return `${axis}_${name.includes('左转') ? 'left' : /通行|全放/.test(name) ? 'perm' : 'str'}`;
  const heading = /^([东西南北])向/.exec(name);
  return heading && `${LETTERS[heading[1]]}_thru`;
}

function keyOfLamps(lamps: AnyPhase['lamps']): string | null {
  const released = (['E', 'W', 'S', 'N'] as const).filter((arm) => {
    const lamp = lamps?.[arm];
    return lamp && (lamp.str || lamp.left || lamp.right);
  });
  if (released.length === 1) return `${released[0].toLowerCase()}_thru`;
  const alongEw = released.filter((arm) => arm === 'E' || arm === 'W').length;
  if (alongEw >= 2) return 'ew_perm';
  return released.length - alongEw >= 2 ? 'ns_perm' : null;
}

/** A key as the phase-type table reads it: what it does not know is through traffic east and west. */
export function standardKey(key: string): string {
  return STANDARD.test(key) ? key : 'ew_str';
}

/** The standard phase-type key of any phase; `ew_str` when nothing tells. */
export function qvPhaseStdKeyOf(phase: AnyPhase | null | undefined): string {
  const p = phase ?? {};
  const k = String(p.key || p.k || '');
  if (STANDARD.test(k)) return k;
  if (p.mov) return keyOfMovement(p, k);
  return keyOfForeignKey(k) ?? keyOfName(String(p.name || p.label || k)) ?? keyOfLamps(p.lamps) ?? 'ew_str';
}

const ARMS_OF_AXIS: Record<string, readonly Compass[]> = { ew: ['W', 'E'], ns: ['N', 'S'] };
const MOVEMENTS_OF_AXIS_KEY: Record<string, readonly Movement[]> = {
  T: ['T'],
  ol: ['T'],
  str: ['T'],
  L: ['L'],
  left: ['L'],
  perm: ['T', 'L'],
};
const MOVEMENTS_OF_ARM_KEY: Record<string, readonly Movement[]> = {
  thru: ['T', 'L', 'R'],
  str: ['T'],
  left: ['L'],
  right: ['R'],
  tl: ['T', 'L'],
};

/** The arrows of a phase that names no movement. */
export function phaseFlowList(phase: AnyPhase | null | undefined): PhaseFlow[] {
  const k = String(phase?.key || phase?.k || '');
  const axis = /^(ew|ns)_(T|ol|L|perm|left|str)$/.exec(k);
  if (axis) {
    const [, side, kind] = axis;
    return MOVEMENTS_OF_AXIS_KEY[kind].flatMap((mov) => ARMS_OF_AXIS[side].map((from) => ({ mov, from })));
  }
  const custom = /^c_(\d+)$/.exec(k);
  if (custom) return [{ mov: 'T', from: 'WSEN'[Number(custom[1]) % 4] as Compass }];
  const approach = /^one_([EWSN])$/i.exec(k);
  const single = /^([EWSN])_(thru|str|left|right|tl)$/i.exec(k);
  if (!approach && !single) return phaseFlowList({ key: 'ew_str' });
  const arm = (approach ?? single)![1].toUpperCase() as Compass;
  const kind = single?.[2].toLowerCase() ?? 'str';
  return MOVEMENTS_OF_ARM_KEY[kind].map((mov) => ({ mov, from: arm }));
}

/** The movements among some for which the junction has the roads. */
export const possible = (flows: PhaseFlow[], roads: readonly string[] = COMPASS): PhaseFlow[] =>
  flows.filter(({ mov, from }) => roads.includes(from) && roads.includes(LEADS_TO[from][mov]));

/** The movements that a standard key releases; unknown keys count as through traffic east and west. */
export const releasedBy = (key: string): PhaseFlow[] => phaseFlowList({ key: standardKey(key) });
