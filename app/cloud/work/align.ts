/**
 * The heart of the synchronisation: what to take from the data service, and what to send to it. Every version of an
 * object carries the time of its edit, and the latest version counts, whichever machine it comes from. Where two machines
 * have edited an object since both had the same one, their versions are merged. Pure.
 *
 * Objects are told apart within an account by kind and key, as `line|L1`.
 */

/** A version that both sides had, and its time; 0 for what another account had left here. */
export interface Base {
  at: number;
  doc: object;
}

/** An edit that the service holds, and what it was made from. */
interface Held {
  at: number;
  base: Base;
  /** When this machine has seen it there. */
  since: number;
}

/** The latest version of an object that this machine knows. */
export interface Known {
  /** When it was edited; 0 for an object that another account left here and this one has not changed. */
  at: number;
  /** Tells its contents here; empty when the object is gone. */
  mark: string;
  /** The time of the version that the service is known to hold; 0 for none. */
  there: number;
  /** The account has begun with it, as everybody does, and has not edited it since, or has deleted it at once. */
  isFirst?: true;
  /**
   * What it was before it was edited here: the last that both sides had. It stays until the service has been seen to hold
   * the edit, because another machine may write over it that has not read it.
   */
  base?: Base;
  /** The edit that was last sent, until then. */
  sent?: Base;
  /** What it held when it became one with another object. Its row tells that until the service has it. */
  given?: Base;
  /** The service's version that stands here unedited. The disk has it a moment later, when somebody may have edited it. */
  came?: object;
  /**
   * The last edits that were made here and seen in the service: another machine that had not read them may still write over
   * them. Only this page knows them.
   */
  held?: readonly Held[];
}

/** What the service holds of an object, or what waits on this machine to be sent to it. */
export interface RowHead {
  at: number;
  deleted: boolean;
  /** Of one that was deleted: what it held when it became one with another object, else nothing. */
  doc?: object;
  /** For a version that still waits: the time of the one in the service, and that one itself. */
  there?: number;
  base?: Base;
  sent?: Base;
  given?: Base;
  /** The latest version of this machine from which it was made. */
  seen?: number;
  /** When the object was deleted before it was made anew. */
  madeAfter?: number;
  /** The service has told it, and this machine has not written it since. */
  isTold?: boolean;
}

/** An object as it was when this machine's disk was last written, and its mark. */
export interface Former {
  (key: string): { doc: object; mark: string } | undefined;
  /** What the program has just made, as it does on other machines: whatever differs there was edited. */
  made?: (key: string) => object | undefined;
}

interface Situation {
  /** The marks of the objects here. */
  here: ReadonlyMap<string, string>;
  known: ReadonlyMap<string, Known>;
  rows: ReadonlyMap<string, RowHead>;
  /** These are all rows as the service has just told them. Without it they are remembered, and conclude nothing. */
  fresh: boolean;
  now: number;
  /**
   * The account has come to a work state that was not its own. `claims`: that was nobody's, and becomes the account's
   * first data if the service holds none.
   */
  arrival?: { claims: boolean } | null;
  formerOf?: Former;
}

export interface Alignment {
  /** The documents of these rows take their place here; their marks follow with `withMarks`. */
  take: string[];
  /** These have been edited here and elsewhere: it is left to the caller to bring them together. */
  merge: string[];
  /** These go here. */
  remove: string[];
  /** The versions here go to the service: the object, or its deletion. */
  send: string[];
  known: Map<string, Known>;
}

/** A machine that is at work reads what is new more often than that. */
const HELD_MS = 120_000;

export const NOTHING: Known = { at: 0, mark: '', there: 0 };

/**
 * The time of an object that came or went here without an edit by its account. Every version in the service is later, so
 * it counts only where the service has none.
 */
export const UNKNOWN_TIME = 1;

/** The time of a change that the program makes by itself: hardly later than what it changes. */
export const NOBODY = 0;

/**
 * Gives the version of an object whose mark here is now `mark`: the known one (`was`) if the object is unchanged, else a
 * new one with the time of this edit. That is later than the time of what was edited, whatever the clock says.
 */
function versionHere(
  was: Known | undefined,
  mark: string,
  now: number,
  formerOf: () => ReturnType<Former>,
  made: () => object | undefined,
): Known {
  if (!was && mark) {
    const doc = made();
    return { at: now, mark, there: 0, ...(doc && { base: { at: UNKNOWN_TIME, doc } }) };
  }
  if (!was) return NOTHING;
  if (was.mark === mark) return was;
  // Another account's object is not this one's to delete: its own version of it may be on its way.
  if (!mark && !was.at) return { at: UNKNOWN_TIME, mark, there: 0 };
  if (now === NOBODY && !was.at) return { ...was, mark };
  const former = mark && was.mark && !was.base && !was.came ? formerOf() : undefined;
  // Earlier versions of the program have marked it otherwise.
  if (former?.mark === mark) return { ...was, mark };
  const { there, sent, held } = was;
  // What the disk holds may be an edit itself, of which the service has an earlier state.
  const isUnsent = there > 0 && was.at > there;
  const doc = was.came ?? (isUnsent ? undefined : former?.doc);
  const base = was.base ?? (doc && { at: there, doc });
  const version = { at: Math.max(now, was.at + 1, there + 1), mark, there };
  if (!mark) return was.isFirst ? { ...version, isFirst: true } : version;
  // What was deleted and has come back is made from nothing.
  return { ...version, ...(base && { base }), ...(was.mark && sent && { sent }), ...(held && { held }) };
}

/** The service holds what was known of it, or sent to it: both sides have that. */
function compared(version: Known, { at, doc, isTold, seen }: RowHead, now: number): Known {
  const { base, sent, ...rest } = version;
  // Sent for this account while another was here: the disk may not have it yet when somebody edits it.
  if (isTold && !base && !sent && version.at === at && version.there !== at && doc)
    return { ...version, there: at, came: doc };
  if (!isTold || !(base || sent) || (base?.doc === doc && !sent && rest.there === at)) return version;
  const last = doc && (rest.at > at ? { base: { at, doc } } : { came: doc });
  const held = base && base.at < at && seen === at && [...(rest.held ?? []), { at, base, since: now }];
  return { ...rest, there: at, ...last, ...(held && { held }) };
}

/** Whoever may have written over older edits has done so: the service has just told what has become of them. */
function withoutOld(version: Known, now: number): Known {
  const { held = [], ...rest } = version;
  const recent = held.filter(({ since }) => now - since < HELD_MS);
  if (recent.length === held.length) return version;
  return recent.length ? { ...rest, held: recent } : rest;
}

/**
 * The last that both sides had, where somebody has edited the object elsewhere without having seen the edits that were
 * made here; else nothing.
 */
export function partedAt(
  { at, there, base, sent, held }: Omit<Known, 'mark'>,
  row: RowHead | undefined,
): Base | undefined {
  const seen = row?.seen ?? 0;
  // What has gone with a deletion doesn't come back with what was made after it.
  const madeAfter = row?.madeAfter ?? 0;
  if (at === there && at < madeAfter) return undefined;
  const known = Math.max(seen, madeAfter);
  const last = held?.find((edit) => edit.at > known)?.base ?? (sent && seen >= sent.at ? sent : base);
  if (!last || !row?.doc || row.at === there || seen >= at) return undefined;
  const isNews = row.at > (row.isTold ? last.at : there);
  return isNews && Object.keys(row.doc).length ? last : undefined;
}

const kindOf = (key: string): string => key.slice(0, key.indexOf('|'));

export function align({ here, known, rows, fresh, now, arrival, formerOf }: Situation): Alignment {
  const result: Alignment = { take: [], merge: [], remove: [], send: [], known: new Map() };
  const held = new Set<string>();
  if (arrival) for (const [key, row] of rows) if (!row.deleted) held.add(kindOf(key));
  // With rows of the very same objects, the account has begun with this work, and not all of it has been sent: what is
  // missing was never deleted, because that is said.
  const claims = !!arrival?.claims && (!held.size || [...rows.keys()].some((key) => here.has(key)));

  const decide = (key: string): void => {
    const mark = here.get(key) ?? '';
    const [former, made] = [() => formerOf?.(key), () => formerOf?.made?.(key)];
    let version = versionHere(known.get(key), mark, now, former, made);
    const row = rows.get(key);
    if (!row && arrival && mark && !version.at) {
      if (claims && fresh) version = { at: now, mark, there: 0, isFirst: true };
      else if (!claims && held.has(kindOf(key))) {
        result.remove.push(key);
        return;
      }
    }
    // What is in the service may be an edit from here, whose answer was lost.
    if (row && (row.at === version.there || row.at === row.seen)) version = compared(version, row, now);
    const isParted = mark && partedAt(version, row);
    if (isParted) result.merge.push(key);
    else if (row && row.at > version.at) {
      if (!row.deleted) result.take.push(key);
      else if (mark) result.remove.push(key);
      const { at, there = at, base, sent, given, doc } = row;
      const last = { ...(base && { base }), ...(sent && { sent }), ...(given && { given }) };
      const own = version.given && { given: version.given };
      const more = {
        ...own,
        ...(there === at && doc && { came: doc }),
        ...(version.held && { held: version.held }),
      };
      version = { at, mark: '', there, ...last, ...more };
    } else if (fresh) {
      const there = row ? (row.there ?? row.at) : 0;
      // Also over an earlier deletion: a machine may still bring a version from between the two. And every workspace
      // begins with the same objects: what is gone of an account's first data has to be said.
      if (claims && !row && !mark && version.at) version = { ...version, isFirst: true };
      if (version.at > there && (mark || row || version.isFirst)) result.send.push(key);
      if (version.there !== there) version = { ...version, there };
    }
    if (row?.isTold && !isParted) version = withoutOld(version, now);
    if (version.at || version.mark) result.known.set(key, version);
  };

  for (const key of here.keys()) decide(key);
  for (const key of known.keys()) if (!here.has(key)) decide(key);
  for (const key of rows.keys()) if (!here.has(key) && !known.has(key)) decide(key);
  return result;
}

/** The same versions with other contents: documents just taken, or records that were only brought into a newer form. */
export function withMarks(
  known: ReadonlyMap<string, Known>,
  marks: Iterable<readonly [key: string, mark: string]>,
): Map<string, Known> {
  const next = new Map(known);
  for (const [key, mark] of marks) next.set(key, { ...(next.get(key) ?? NOTHING), mark });
  return next;
}
