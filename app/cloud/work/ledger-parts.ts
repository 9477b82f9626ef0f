/** The ledger as parts that are stored with the work, so that an edit writes little of it. */
import { groupBy } from '../../core/kit/groups.ts';
import { LEFT, OWNER, type Part, readPart, recordText, type Texts } from '../../core/work/parts.ts';
import { seedHash } from '../../core/work/seed-rules.ts';
import type { Known } from './align.ts';
import { type Ledger, NEW_LEDGER, type Waiting } from './ledger.ts';

const KNOWN = 'cloud/known/';
const BASE = 'cloud/base/';
const WAITING = 'cloud/waiting/';
const GROUPS = 64;

/**
 * The position in the row tells what a value is. `isFirst` is appended as 1 only where it is set;
 * `came` and `held` have no place here, so a ledger that is read back comes without them.
 */
type Stored = [key: string, at: number, mark: string, there: number, isFirst?: 1];
const BASES = ['base', 'sent', 'given'] as const;
type StoredBase = [[key: string, name: (typeof BASES)[number], at: number], doc: object];

const groups = new Map<string, number>();
/**
 * The group decides only into which part a version is written. Reading goes through all parts with
 * the prefix and takes the keys from their contents.
 */
function groupOf(key: string): number {
  let group = groups.get(key);
  if (group === undefined) {
    group = Number(seedHash(key)) % GROUPS;
    groups.set(key, group);
  }
  return group;
}

/** Few objects have them: only those that were edited since the service and this machine agreed on them. */
function baseParts(known: Ledger['known']): Part[] {
  const bases = [...known].flatMap(([key, version]) =>
    BASES.flatMap((name) => (version[name] ? [{ key, name, ...version[name] }] : [])),
  );
  return [...groupBy(bases, ({ key }) => groupOf(key))].map(([group, list]) => ({
    key: BASE + group,
    marks: list.flatMap(({ key, name, doc }) => [key, name, doc]),
    // Joined by hand because `recordText` gives the document as text already. The result has to
    // parse as `StoredBase[]`, such as [[["line|A","base",5],{"name":"a"}]].
    text: () =>
      `[${list.map(({ key, name, at, doc }) => `[${JSON.stringify([key, name, at])},${recordText(doc)}]`).join()}]`,
  }));
}

export function ledgerParts({ machine, owner, arrival, known, waiting }: Ledger): Part[] {
  // With neither an owner nor waiting versions nothing is stored, not even the machine's name.
  if (!owner && !waiting.length) return [];
  const versions = groupBy(known, ([key]) => groupOf(key));
  return [
    {
      key: OWNER,
      marks: [owner, arrival, machine],
      text: () => JSON.stringify({ owner, arrival, machine }),
    },
    ...baseParts(known),
    ...[...versions].map(([group, list]) => ({
      key: KNOWN + group,
      marks: list.map(([, version]) => version),
      text: () =>
        JSON.stringify(
          list.map(([of, { at, mark, there, isFirst }]) => [of, at, mark, there, ...(isFirst ? [1] : [])]),
        ),
    })),
    ...waiting.map((version) => ({
      key: `${WAITING}${version.of.id}|${version.key}`,
      marks: [version],
      // `latest` keeps one version for each pair of account and object, so no two of them claim
      // the same part.
      text: () => JSON.stringify(version),
    })),
  ];
}

/** For whom another window has written these parts on leaving. */
export const readLeft = (texts: Texts): Ledger['owner'] =>
  (readPart(texts.get(LEFT)) as Ledger['owner'] | undefined) ?? null;

/** Whose work these parts tell it to be. */
export const readOwner = (texts: Texts): Ledger['owner'] =>
  (readPart(texts.get(OWNER)) as Partial<Ledger> | undefined)?.owner ?? null;

/**
 * Where the texts hold a known version but not the part with its bases, the version comes out
 * without them; `mergeLedgers` can then fill them in from the ledger of this window.
 */
export function readLedger(texts: Texts): Ledger {
  const head = readPart(texts.get(OWNER)) as Partial<Ledger> | undefined;
  // Gathered before the known versions, which take their bases from here, so that the order of the
  // texts doesn't matter. Bases of a key without a known version are dropped.
  const bases = new Map<string, Pick<Known, (typeof BASES)[number]>>();
  for (const [part, text] of texts)
    if (part.startsWith(BASE))
      for (const [[key, name, at], doc] of (readPart(text) ?? []) as StoredBase[])
        bases.set(key, { ...bases.get(key), [name]: { at, doc } });
  const known = new Map<string, Known>();
  const waiting: Waiting[] = [];
  for (const [key, text] of texts) {
    if (key.startsWith(KNOWN))
      for (const [of, at, mark, there, isFirst] of (readPart(text) ?? []) as Stored[])
        known.set(of, { at, mark, there, ...(isFirst && { isFirst: true }), ...bases.get(of) });
    const version = key.startsWith(WAITING) && readPart(text);
    if (version) waiting.push(version as Waiting);
  }
  // Without the owner's part the machine's name is empty, and `enter` makes one at the next
  // sign-in.
  const { machine = '', owner = null, arrival = null } = head ?? {};
  return { ...NEW_LEDGER, machine, owner, arrival, known, waiting };
}
