/** What the lamps of each approach show in a phase. */
import type { Direction } from '../../core/model/line.ts';
import type { LampMap } from '../../core/model/live.ts';
import { isCustomRef } from '../../core/model/lone-approach.ts';
import type { Headed } from '../../core/model/phase-serve.ts';
import { entrySide } from '../../core/model/phase-types.ts';
import type { Compass } from '../../core/model/spot.ts';

type Released = 'str' | 'left' | 'both';

const release = (approaches: string, what: Released): LampMap =>
  Object.fromEntries(
    [...approaches].map((approach) => [approach, { str: what !== 'left', left: what !== 'str' }]),
  );

/** The approaches that a phase key releases. */
export const QV_LK: Readonly<Record<string, LampMap>> = {
  ew_str: release('EW', 'str'),
  ew_T: release('EW', 'str'),
  ns_str: release('NS', 'str'),
  ns_T: release('NS', 'str'),
  ew_left: release('EW', 'left'),
  ew_L: release('EW', 'left'),
  ns_left: release('NS', 'left'),
  ns_L: release('NS', 'left'),
  ew_perm: release('EW', 'both'),
  ns_perm: release('NS', 'both'),
  ...Object.fromEntries(
    [...'EWSN'].flatMap((approach) => {
      const letter = approach.toLowerCase();
      return [
        [`${letter}_str`, release(approach, 'str')],
        [`${letter}_thru`, release(approach, 'str')],
        [`${letter}_left`, release(approach, 'left')],
        [`${letter}_tl`, release(approach, 'both')],
        [`one_${approach}`, release(approach, 'both')],
      ];
    }),
  ),
};

const isApproach = (value: unknown): value is Compass => typeof value === 'string' && /^[NESW]$/.test(value);

/** Overlap phases and those of custom approaches name what they release beside their key. */
export function qvLiveLamps(
  key: string | null | undefined,
  dir?: string | null,
  dkey?: string | null,
): LampMap {
  if (!key) return {};
  if (key === 'ew_ol' || key === 'ns_ol') return release(isApproach(dir) ? dir : 'E', 'both');
  if (key.startsWith('c_')) return release(isApproach(dkey) ? dkey : 'N', 'both');
  return Object.hasOwn(QV_LK, key) ? QV_LK[key] : {};
}

/** What views show of a phase: an approach that goes by itself (东向通行) turns left as well. */
export function shownLamps(phase: { key?: string; lamps: LampMap } | undefined): LampMap {
  if (!phase?.key?.endsWith('_thru')) return phase?.lamps ?? {};
  return release(Object.keys(phase.lamps).join(''), 'both');
}

type ShownPhase = NonNullable<Parameters<typeof shownLamps>[0]> & { dir?: string };

/** The movements of a phase that the next one releases too: they stay green between the two. */
export function stayingGreen(phases: readonly ShownPhase[], i: number): LampMap {
  const [phase, next] = [phases[i], phases[(i + 1) % phases.length]];
  const isOther = phase.dir !== next.dir && (isCustomRef(phase.dir) || isCustomRef(next.dir));
  if (phase === next || isOther) return {};
  const then = shownLamps(next);
  const both = Object.entries(shownLamps(phase)).map(([from, { str, left }]) => {
    const lamps = then[from as Compass];
    return [from, { str: str && !!lamps?.str, left: left && !!lamps?.left }] as const;
  });
  return Object.fromEntries(both.filter(([, { str, left }]) => str || left));
}

const WORDS: readonly [word: string, approach: Compass][] = [
  ['东', 'E'],
  ['西', 'W'],
  ['南', 'S'],
  ['北', 'N'],
];

/** The approach that a text names; empty for a text without one. */
export function qvLiveApproachOf(direction: string | null | undefined): Compass | '' {
  const text = direction ?? '';
  return WORDS.find(([word, letter]) => text.includes(word) || text.toUpperCase() === letter)?.[1] ?? '';
}

/** The approaches whose lamps the two directions of a line obey. */
export const approachesOf = ({ upDir, downDir }: Headed): Record<Direction, Compass | ''> => ({
  up: qvLiveApproachOf(entrySide(upDir)),
  down: qvLiveApproachOf(entrySide(downDir)),
});
