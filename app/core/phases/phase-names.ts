/** Names and colours of phases, for every kind of phase record. */

import { isCustomRef, numberedPhaseName } from '../model/lone-approach.ts';
import { PHASE_TYPES, phaseType } from '../model/phase-types.ts';
import { qvPhaseStdKeyOf, SOLVER_KEYS } from './phase-key.ts';

/** What users are told where a phase names one direction. */
export const SIDES_NOTE =
  '相位名称里的方向指进口：东向通行放行东进口，车流由东向西。干线的上行、下行方向仍指车流去向。';

export const PHASE_COLORS: Record<string, string> = {
  ew_str: '#409eff',
  ew_left: '#909399',
  ns_str: '#67c23a',
  ns_left: '#b0b3b8',
  e_thru: '#17a2b8',
  w_thru: '#20c997',
  s_thru: '#7b61ff',
  n_thru: '#e6a23c',
  e_str: '#5aa9e6',
  w_str: '#48c9b0',
  s_str: '#8e7bff',
  n_str: '#f0a020',
  e_left: '#a0a4ab',
  w_left: '#a0a4ab',
  s_left: '#b8bbc0',
  n_left: '#b8bbc0',
  e_tl: '#0ea5e9',
  w_tl: '#14b8a6',
  s_tl: '#8b5cf6',
  n_tl: '#f59e0b',
  ew_perm: '#2f7fd6',
  ns_perm: '#43a047',
};

/** Phases of single-intersection designs. */
export const PHASE_COLORS_SPOT: Record<string, string> = {
  ew_T: '#409eff',
  ns_T: '#67c23a',
  ew_L: '#909399',
  ns_L: '#b0b3b8',
  ew_ol: '#17a2b8',
  ns_ol: '#20c997',
  one_E: '#5aa9e6',
  one_W: '#48c9b0',
  one_S: '#8e7bff',
  one_N: '#f0a020',
};

/** The one colour of merged phase bars. */
export const SPOT_BAR_COLOR = '#34c759';

const own = (table: Record<string, string>, key: string): string | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined;

export function phaseColor(k: string): string {
  return own(PHASE_COLORS, k) ?? own(PHASE_COLORS_SPOT, k) ?? (/^c_\d+$/.test(k) ? '#7b61ff' : '#909399');
}

export function phaseLabel(k: string | null | undefined): string {
  return phaseType(k).n;
}

const SHORT: Record<string, string> = {
  ew_str: '东西直',
  ns_str: '南北直',
  ew_left: '东西左',
  ns_left: '南北左',
  ew_perm: '东西通',
  ns_perm: '南北通',
};

export function phaseShort(k: string): string {
  const type = phaseType(k);
  return SHORT[type.k] ?? type.n.replace('通行', '通').replace('直行', '直').replace('左转', '左');
}

/** A phase of any origin: of a line, a design or an archive entry. */
export interface NamedPhase {
  name?: string;
  label?: string;
  k?: string;
  key?: string;
  mov?: unknown;
  dir?: string;
}

const numberOf = ({ dir }: NamedPhase): string => (isCustomRef(dir) ? numberedPhaseName(dir) : '');

export function spotPhaseLabel(p: NamedPhase | null | undefined): string {
  return p ? p.name || numberOf(p) || phaseLabel(p.k || p.key) : '';
}

const NAMES = new Map(PHASE_TYPES.map((t) => [t.k, t.n]));

/** The Chinese name of a phase; unlike `phaseLabel` it never takes an unknown key for 东西直行. */
export function qvPhaseCnName(phase: NamedPhase | null | undefined): string {
  const p = phase ?? {};
  const chinese = p.name || p.label || '';
  if (/[\u4e00-\u9fff]/.test(chinese)) return chinese;
  if (numberOf(p)) return numberOf(p);
  const key = [p.k, p.key, p.label, p.name].find(Boolean) || (p.mov ? qvPhaseStdKeyOf(p as never) : '') || '';
  const approach = /^([EWSN])_(tl|thru|str|left|right)$/i.exec(key);
  const standard =
    SOLVER_KEYS.get(key) ??
    (approach && `${approach[1]}_${approach[2]}`.toLowerCase().replace('_right', '_str')) ??
    '';
  const custom = /^c_(\d+)$/.exec(key);
  return (
    NAMES.get(key) ?? NAMES.get(standard) ?? (custom ? `自定义进口${custom[1]}` : chinese || key || '相位')
  );
}
