/** Reads the work state at the start, and keeps the copy of it in local storage; the parts are the keeper's. */
import { byId, setText } from '../kit/markup.ts';
import { attempt, define, qv, tolerate } from '../kit/registry.ts';
import { debounce, inSlices } from '../kit/time.ts';
import { arrived } from '../kit/views.ts';
import { type Found, readHistories, readParts, soundLog } from './database.ts';
import { isAhead, isReplaced, keepOnLeaving, startKeeping, storedAt, storedSize } from './keeper.ts';
import {
  CHOSEN,
  isPackageReplaced,
  markOpen,
  mustAskFirst,
  type PackageCopy,
  packageCounts,
  readPackage,
  removePackage,
  writePackage,
} from './package-copy.ts';
import { page, whenReady } from './page.ts';
import { joinHistories, joinParts, partsOf } from './parts.ts';
import { WORK } from './seed-rules.ts';
import { QV_SPOT_VER, state } from './state.ts';
import { readWork, takeIn, type WorkspacePayload, workReplaced } from './work-state.ts';

/** Holds a stored work state that could not be read, so that writing the new one costs nobody anything. */
const UNREADABLE = `${WORK}-unreadable`;
/** Local storage takes about 5.2 million characters in all. */
const ROOM = 5_000_000;
/** Writing more than this would be felt, and waits until the user pauses or leaves. */
const LARGE = 150_000;
const PAUSE_MS = 2000;
/** Writing that much takes a fifth of a second. */
const HUGE = 1_000_000;
const LONG_PAUSE_MS = 30_000;

/** The package as the page found it, and the parts in the database once they have been read. */
let copy: PackageCopy | null = null;
let begunWith: ReturnType<typeof ownParts> = [];
let found: Found | null = null;
let reading: Promise<void> | null = null;
/** The work state comes from the database's parts. */
let fromParts = false;
export const isFromParts = (): boolean => fromParts;
let unreadable: string | null = null;
let databaseWorks = true;

function keepUnreadable(): void {
  if (unreadable === null) return;
  try {
    localStorage.setItem(UNREADABLE, unreadable);
  } catch {
    // No room for both: the copy takes the place of the original, which is about to be replaced anyway.
    localStorage.removeItem(WORK);
    localStorage.setItem(UNREADABLE, unreadable);
  }
  unreadable = null;
}

const isInService = (): boolean => !!tolerate('qvDataSync', () => qv.qvDataSync.holdsAll());

/** Local storage takes everything in memory, whatever becomes of it: only the database tells whether work is on disk. */
const tellOutcome = (): void => qv.qvStorageNotice(databaseWorks, !databaseWorks && isInService());

function writeCopy(): void {
  if (isReplaced()) return;
  const at = storedAt();
  // Without the database, the last package is better than none.
  const dispensable = databaseWorks && at > 0;
  try {
    keepUnreadable();
    if (dispensable && storedSize() > ROOM) removePackage();
    else writePackage(JSON.stringify(qv.qvCloudPayload()), at, isAhead());
  } catch {
    if (dispensable) tolerate(WORK, removePackage);
  }
}

/** A large package waits for a quiet moment. */
const writeLater = debounce(PAUSE_MS, writeCopy);
const writeMuchLater = debounce(LONG_PAUSE_MS, writeCopy);

const qvPersistTimer = debounce(400, () => {
  if (isReplaced()) return;
  if (storedSize() < LARGE) writeCopy();
  else if (storedSize() < HUGE) writeLater();
  else writeMuchLater();
  // A guest's work stays on this machine.
  if (qv.qvCurrentUser()) qv.qvDataSync.sync();
});

function leave(): void {
  if (keepOnLeaving()) qv.qvPersist();
  if (tolerate(WORK, isPackageReplaced)) return;
  qv.qvPersistNow();
}

const workOf = ({ texts, at }: Found): unknown => ({ ...joinParts(texts), at });

/** Fills `state` from a freshly parsed package; false when it holds no work. */
function restore(source: unknown): boolean {
  const work = readWork(source);
  if (!work.lines && !work.spotLedger && !work.savedPlans) return false;
  const { city = '', at = 0 } = work;
  takeIn({ ...work, city: qv.qvCityResolve(city, at) || undefined });
  attempt('keepLoadedSettings', work);
  return true;
}

/** Two windows write one package, but each has a design and a line of its own. */
const ownParts = (): [key: string, text: string][] =>
  partsOf(qv.qvCloudPayload())
    .filter(({ key }) => ['settings', 'view', 'design'].includes(key))
    .map((part) => [part.key, part.text()]);

/** Whether the page has begun with what the parts hold, whatever the user has done since. */
const isSame = ({ at, texts }: Found): boolean =>
  copy?.at === at && begunWith.every(([key, text]) => text === texts.get(key));

/**
 * Parts that are newer than what the page began with, as after a crash, take its place. Then the keeper starts, once the
 * lines have their histories and the browser's log is sound: before that, nothing may be written.
 */
async function begin(): Promise<void> {
  const parts = found ?? { texts: new Map<string, string>(), at: 0 };
  const counts = packageCounts(copy, parts);
  const isNewer = !counts && !fromParts && !isSame(parts);
  if (isNewer && tolerate('qvRestore', () => restore(workOf(parts)))) {
    fromParts = true;
    workReplaced(arrived);
  }
  // Another window may have begun with the same, and have written by now what it has made of it.
  if (found && !parts.texts.has('order'))
    for (const part of partsOf(qv.qvCloudPayload())) parts.texts.set(part.key, part.text());
  const [histories] = await Promise.all([
    found && readHistories().catch(() => null),
    soundLog().catch((error) => console.warn("The database's log can't be renewed:", error)),
  ]);
  if (histories && fromParts) await inSlices(joinHistories(state.lines, histories.texts));
  for (const [key, text] of histories?.texts ?? []) parts.texts.set(key, text);
  const sign = counts && !copy?.own ? (copy?.sign ?? '') : '';
  const replacement = sign.startsWith(CHOSEN) ? 'chosen' : 'elsewhere';
  const origin = !counts ? 'parts' : copy?.own ? 'user' : replacement;
  const at = (copy?.own && copy.at) || Date.now();
  startKeeping(parts, { origin, at, sign }, (works) => {
    const isNews = databaseWorks !== works;
    databaseWorks = works;
    tellOutcome();
    if (isNews && !works) writeCopy();
  });
  markOpen(true);
  // They may be large.
  found = null;
  copy = null;
}

const operations = {
  /** Refers to the live records: serialise it at once. */
  qvCloudPayload(): WorkspacePayload {
    return {
      lines: state.lines,
      currentLineId: state.currentLineId,
      savedPlans: state.savedPlans,
      city: page.__qvOwnCity ?? state.city,
      direction: state.direction,
      outWeight: state.outWeight,
      inWeight: state.inWeight,
      phaseScheme: state.phaseScheme,
      minOverlapTime: state.minOverlapTime,
      spot: state.spot,
      spotLedger: state.spotLedger.filter((entry) => !entry.__sharedRef),
      spotVer: QV_SPOT_VER,
      at: Date.now(),
    };
  },

  /**
   * Asks for the package to be written and the cloud to be told; a burst of requests does so once. Nobody needs to ask
   * for what has changed: the keeper does.
   */
  qvPersist(): void {
    qvPersistTimer();
  },

  /** Writes at once what has been asked for. */
  qvPersistNow(): void {
    qvPersistTimer.flush();
    writeLater.flush();
    writeMuchLater.flush();
  },

  /** Fills `state` from storage; false when there is nothing usable. */
  qvRestore(): boolean {
    copy = tolerate('qvRestore', readPackage) ?? null;
    // The database has been asked already, and knows better.
    if (copy && found && !packageCounts(copy, found)) copy = null;
    if (copy) {
      try {
        if (restore(JSON.parse(copy.text))) {
          begunWith = ownParts();
          return true;
        }
      } catch {
        unreadable = copy.text;
        qv.qvUnreadable(copy.text);
      }
      copy = null;
    }
    fromParts = !!found && restore(workOf(found));
    return fromParts;
  },

  /** The line in which the cloud synchronisation reports; `detail` is its tooltip. */
  qvCloudTip(text: string, detail = ''): void {
    setText('cloudSyncTip', text);
    byId('cloudSyncTip')?.setAttribute('title', detail);
  },
};
type PersistenceOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends PersistenceOperations {}
}

/** Waits for the database when local storage may not have the latest work state. */
export async function workAtHand(): Promise<void> {
  if (tolerate(WORK, mustAskFirst)) await reading;
}

export function install(): void {
  define({ ...operations, QV_SPOT_VER });
  reading = readParts().then(
    (parts) => {
      found = parts;
    },
    (error) => console.warn("The database can't be read:", error),
  );
  whenReady('persistence', () => void reading?.then(begin));
  addEventListener('pagehide', () => {
    leave();
    markOpen(false);
  });
  document.addEventListener('visibilitychange', () => document.hidden && leave());
  addEventListener('beforeunload', (e) => {
    if (databaseWorks || isReplaced()) return;
    e.preventDefault();
  });
}
