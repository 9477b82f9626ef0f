/** The ledger as parts that are stored with the work, so that an edit writes little of it. */
import { groupBy } from '../../core/kit/groups.ts';
import { type Part, readPart, type Texts } from '../../core/work/parts.ts';
import { seedHash } from '../../core/work/seed-rules.ts';
import type { Known } from './align.ts';
import { type Ledger, NEW_LEDGER, type Waiting } from './ledger.ts';

const HEAD = 'cloud';
const KNOWN = 'cloud/known/';
const WAITING = 'cloud/waiting/';
const GROUPS = 64;

type Stored = [key: string, at: number, mark: string, there: number, isFirst?: 1];

const groups = new Map<string, string>();
function groupOf(key: string): string {
  let group = groups.get(key);
  if (!group) {
    group = KNOWN + (Number(seedHash(key)) % GROUPS);
    groups.set(key, group);
  }
  return group;
}

export function ledgerParts({ owner, arrival, known, waiting }: Ledger): Part[] {
  if (!owner && !waiting.length) return [];
  const versions = groupBy(known, ([key]) => groupOf(key));
  return [
    { key: HEAD, marks: [owner, arrival], text: () => JSON.stringify({ owner, arrival }) },
    ...[...versions].map(([key, list]) => ({
      key,
      marks: list.map(([, version]) => version),
      text: () =>
        JSON.stringify(
          list.map(([of, { at, mark, there, isFirst }]) => [of, at, mark, there, ...(isFirst ? [1] : [])]),
        ),
    })),
    ...waiting.map((version) => ({
      key: `${WAITING}${version.of.id}|${version.key}`,
      marks: [version],
      text: () => JSON.stringify(version),
    })),
  ];
}

export function readLedger(texts: Texts): Ledger {
  const head = readPart(texts.get(HEAD)) as Pick<Ledger, 'owner' | 'arrival'> | undefined;
  const known = new Map<string, Known>();
  const waiting: Waiting[] = [];
  for (const [key, text] of texts) {
    if (key.startsWith(KNOWN))
      for (const [of, at, mark, there, isFirst] of (readPart(text) ?? []) as Stored[])
        known.set(of, { at, mark, there, ...(isFirst && { isFirst: true }) });
    const version = key.startsWith(WAITING) && readPart(text);
    if (version) waiting.push(version as Waiting);
  }
  return { ...NEW_LEDGER, owner: head?.owner ?? null, arrival: head?.arrival ?? null, known, waiting };
}
