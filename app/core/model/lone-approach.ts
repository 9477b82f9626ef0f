/**
 * Phases of custom junctions. Each releases one approach alone, and several approaches may lie in the one compass
 * direction that the phase's key names: the phase names its own beside the key.
 */
import type { ArmRef } from './spot.ts';

interface MayNameApproach {
  dir?: string | null;
}

/** `c0`, `c1`, …: an approach of a custom junction. */
export const isCustomRef = (ref: unknown): ref is ArmRef => typeof ref === 'string' && /^c\d+$/.test(ref);

/** The name of its phase where nothing but its number is known. */
export const numberedPhaseName = (ref: ArmRef): string => `进口${Number(ref.slice(1)) + 1}通行`;

/** What a phase takes along with its key, wherever it is copied. */
export const loneApproach = ({ dir }: MayNameApproach): { dir?: ArmRef } => (isCustomRef(dir) ? { dir } : {});

/** Gives a phase a type that the user has chosen. That names a direction, and no approach. */
export function chooseType(phase: MayNameApproach & { k: string }, k: string): void {
  phase.k = k;
  delete phase.dir;
}

/**
 * Phases after a junction's approaches have got other numbers. `from` holds the former number of each; none where there are
 * no such approaches any more. A phase goes with its approach, as long as another one is left.
 */
export function renumberPhases<T extends MayNameApproach>(phases: T[], from: readonly number[] | null): T[] {
  if (!phases.some(({ dir }) => isCustomRef(dir))) return phases;
  const moved = phases.flatMap((phase) => {
    if (!isCustomRef(phase.dir)) return [phase];
    const i = from?.indexOf(Number(phase.dir.slice(1))) ?? -1;
    return i < 0 ? [] : [{ ...phase, dir: `c${i}` }];
  });
  return from && moved.length ? moved : phases.map(({ dir, ...phase }) => phase as T);
}

/** The same for what is kept by their references, like flows, or by the solver's phase keys. */
export function renumberKeys<T>(record: Record<string, T>, from: readonly number[]): Record<string, T> {
  const moved = Object.entries(record).flatMap(([key, value]) => {
    const [, kind, number, rest] = /^(c_?)(\d+)(.*)$/.exec(key) ?? [];
    if (!kind) return [[key, value] as const];
    const i = from.indexOf(Number(number));
    return i < 0 ? [] : [[`${kind}${i}${rest}`, value] as const];
  });
  return Object.fromEntries(moved);
}

/** Of phases for several approaches in one direction, the one that an arterial counts on: where none is marked, the first. */
export const coordinatedOf = <T extends { coord?: boolean }>(rivals: readonly T[]): T | undefined =>
  rivals.find(({ coord }) => coord) ?? rivals[0];
