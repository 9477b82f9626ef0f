/**
 * Keeps the signed-in account's work and the data service in step: at sign-in, after each save, and from time to time.
 * This machine's storage is always written first; a service that doesn't answer holds nothing up.
 */

import { readEntry, writeEntry } from '../../core/kit/local-storage.ts';
import { define, qv, survived, wrap } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import { after, debounce, every, inSlices, type Timer } from '../../core/kit/time.ts';
import { arrived, drawNow } from '../../core/kit/views.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { accompany } from '../../core/work/keeper.ts';
import { whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { inRegion } from '../../shell/city/region.ts';
import { mayGoAtOnce, mayGoOut } from '../accounts/ask.ts';
import { noteOutage } from '../accounts/exchange.ts';
import { kept } from '../accounts/kept.ts';
import { hasWorked } from '../accounts/standing.ts';
import { adminKeys } from '../admin-keys.ts';
import { CloudFailure, statusOf } from '../failure.ts';
import { answered } from '../reply.ts';
import { tellDataCentre } from '../sharing/data-centre.ts';
import { sharedRows } from '../sharing/shared-rows.ts';
import type { DataRow } from '../tables.ts';
import {
  offeredWith,
  prepareRows,
  recallBases,
  rowsOf,
  sendOut,
  sendWaiting,
  takeIn,
  uniteDoubles,
} from './exchange.ts';
import { type Account, othersWaiting, waitAgain } from './ledger.ts';
import {
  applyPrefs,
  cityIn,
  holdsPrefs,
  type PrefValues,
  prefsHere,
  prefsRow,
  prefsRowIn,
  prefValues,
  settlePrefs,
} from './prefs.ts';
import { afterDeletion, clearName, followRename, moveOwner, tellRename } from './rename.ts';
import { type DataTable, RowCache } from './row-cache.ts';
import { rowStore } from './row-store.ts';
import { contentOf, headOf, objectKey, type RowOwner, rowsThatFit } from './rows.ts';
import {
  begun,
  changeAccount,
  companion,
  follow,
  followJunctionNames,
  followLineNames,
  followNumbers,
  hasBegun,
  hasObjects,
  hasOwnWork,
  isLineInHand,
  isOutOfSight,
  isOwner,
  isSomebody,
  junctionNames,
  lineVersions,
  opened,
  unsentKeys,
  whenDisplaced,
  workHere,
} from './work-here.ts';

/** Names the account that the work on this machine belongs to. */
const OWNER = 'quilvane_data_owner';

const PUSH_MS = 800;
const RETRY_MS = 8000;
const REFRESH_MS = 90_000;
const PREFS_MS = 12_000;
/** By then, what has changed is on the disk. */
const STORED_MS = 5000;
const FIRST_ATTEMPT_MS = 1000;
const ATTEMPT_MS = 1200;
const ATTEMPTS = 26;
/** With more unsent objects, all of the account's rows are looked at. */
const FEW = 100;
/** Nobody works on two machines within that time. */
const JUST_MS = 3000;
/** A page that ends may send 64 KB, and accounts may have changed too. */
const MAX_LAST = 50_000;

interface DataOwner extends Account, RowOwner {
  role: 'admin' | 'user';
}

interface DataSyncStatus {
  online: boolean;
  lastErr: string;
  lastDetail: string;
  /** The last successful write; 0 before it. */
  lastAt: number;
  /** Rows of all accounts, deleted ones among them. */
  rows: number;
}

interface Session {
  owner: DataOwner;
  cache: RowCache;
  /** The service has given the account's rows: before that, nothing is sent. */
  isRead: boolean;
  /** The preferences as the service has them. */
  prefs: string;
  /** What they were here when the service was last asked for them, or told. */
  were: PrefValues;
  /** Whoever asks for all rows meanwhile waits for the same answer. */
  pulling: Promise<readonly DataRow[]> | null;
  /** Another account was the last to work on this machine, or none: the preferences here are not this one's. */
  isNewHere: boolean;
  /** The city that such an account has found here, until its rows have been asked for. */
  foundCity: string;
}

const NO_ROWS: readonly DataRow[] = [];
let session: Session | null = null;
/** When the account's rows were last asked for without an edit. */
let refreshedAt = 0;
const status = { online: false, lastErr: '', lastDetail: '', lastAt: 0 };

function ownerOf(user: UserAccount | null | undefined): DataOwner | null {
  const key = user?.username.trim().toLowerCase();
  if (!user || !key) return null;
  const role = user.role === 'admin' ? 'admin' : 'user';
  return { id: user.id, key, name: user.displayName || user.username, role };
}

const accountNamed = (key: string): string =>
  state.__platform?.users.find((user) => ownerOf(user)?.key === key)?.id ?? '';

const tableHere = (): DataTable | null => (qv.qvCloudData.ready() ? qv.qvCloudData.table('qv_data') : null);
const localTime = (): string => new Date().toLocaleTimeString('zh-CN', { hour12: false });

/** Requests follow each other: what one decides rests on what the former has read. */
let turn: Promise<unknown> = Promise.resolve();
function inTurn<T>(work: () => Promise<T>): Promise<T> {
  const result = turn.then(work);
  turn = result.catch(() => undefined);
  return result;
}

const FAILED = '云端同步失败';
/** What the status line says. */
let told = '';
function tip(text: string, detail?: string): void {
  told = text;
  qv.qvCloudTip(text, detail);
}
const tellFailure = (): void => tip(`${FAILED}：${status.lastErr}`, status.lastDetail);

/** Remembers how a request to the service ended; tells whether it succeeded. */
async function succeeds(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    // A password that waits for the service is wanted on the next machine: accounts ask for it more rarely.
    if (!status.online) qv.qvCloudTouch();
    Object.assign(status, { online: true, lastErr: '', lastDetail: '' });
  } catch (error) {
    if (!(error instanceof CloudFailure)) survived('qvDataSync', error);
    Object.assign(status, { online: false }, statusOf(error));
    noteOutage();
  }
  return status.online;
}

/** The service holds this row: what has been chosen here since is still to be sent. */
function comparePrefs(current: Session, row: DataRow): void {
  if (!holdsPrefs(row)) return;
  current.prefs = prefsHere();
  current.were = prefValues();
}

function takePrefs(current: Session): void {
  const { isNewHere } = current;
  current.isNewHere = false;
  const row = prefsRowIn(current.cache.of(current.owner.key));
  if (!row) return;
  const theme = document.documentElement.dataset.theme;
  const isTaken = applyPrefs(row.doc, current.were, inRegion, isNewHere);
  comparePrefs(current, row);
  const next = readEntry('qv-theme') || 'light';
  if (isTaken && next !== theme) qv.setTheme(next);
}

/** Brings in what the rows have of the account's own. `fresh`: they have just been read. */
async function takeOwn(current: Session, fresh: boolean): Promise<void> {
  await inSlices(prepareRows(workHere, current.cache, current.owner));
  if (!isOwner(current.owner)) return;
  const isFirst = fresh && !current.isRead;
  current.isRead ||= fresh;
  const lines = lineVersions();
  const junctions = junctionNames();
  takeIn(workHere, current.cache, current.owner, fresh);
  if (current !== session) return;
  if (fresh) {
    const versions = [lines, lineVersions()];
    followLineNames(versions);
    followJunctionNames(junctions);
    followNumbers(versions);
    uniteDoubles(workHere, current.cache, current.owner, junctions);
  }
  // Remembered ones have been taken over when they were read.
  if (fresh) takePrefs(current);
  if (!isFirst) return;
  showOwnCity(current);
  tellWork(current);
}

/** A new machine's city, or a former user's, is not the account's choice, and would hide its work that lies elsewhere. */
function showOwnCity({ owner, cache, foundCity }: Session): void {
  const city = cityIn(prefsRowIn(cache.of(owner.key)));
  if (!city || city === state.city || !qv.qvCityKnown(city) || !inRegion(city)) return;
  if (isOutOfSight() || (state.city === foundCity && !isLineInHand())) qv.onCityChange(city);
}

/** Whether the work here is a former account's, and this one has none. */
function isLent({ owner }: Session): boolean {
  const mark = readEntry(OWNER);
  return !!mark && mark !== owner.key && hasObjects() && !hasOwnWork();
}

function tellWork(current: Session): void {
  const { owner, cache } = current;
  const rows = cache.of(owner.key).filter(({ kind, deleted }) => kind !== 'config' && !deleted);
  if (!rows.length && isLent(current)) {
    tip(`云端同步：本机数据属于账号「${readEntry(OWNER)}」，未上传；当前账号暂无数据`);
    return;
  }
  writeEntry(OWNER, owner.key);
  const lines = rows.filter(({ kind }) => kind === 'line').length;
  if (rows.length || told.startsWith(FAILED)) tip(`云端同步：已加载 ${lines} 条干线（${owner.name}）`);
}

/** Roles change while somebody is signed in. */
function mayShowTo({ key }: DataOwner): (row: DataRow) => boolean {
  let users: unknown;
  let admins = new Set<string>();
  return ({ owner, doc }) => {
    if (users !== state.__platform?.users) admins = adminKeys();
    users = state.__platform?.users;
    return !!(doc as { __shared?: unknown }).__shared || admins.has(key) || admins.has(owner);
  };
}

/**
 * Whether an account's name is its own in the service, too: one that it was given here may be somebody else's there.
 * Whoever reads or writes its rows asks first, once `mayGoOut` has heard of the account.
 */
async function bearsItsName({ id, key }: DataOwner): Promise<boolean> {
  await tellRename(id);
  return !isRenamed() && ownerOf(qv.qvUserById(id))?.key === key;
}

/**
 * The accounts' ids by the names that they had when the service was new to this machine, until the work that they have sent
 * to another one has been found and stored: the program may end before that.
 */
const joiners = kept<Record<string, string>>('quilvane_v2_joiners', () => ({}));
let joining: Promise<void> | null = null;

async function findWork(): Promise<void> {
  const ids = joiners.read();
  const rows = await rowStore.all().catch(() => []);
  if (!hasBegun()) await begun;
  const versions = rows.flatMap((row) => {
    const id = row.account || ids[row.owner];
    if (!id || row.slim || row.kind === 'config' || !hasWorked(id)) return [];
    const { at, deleted } = headOf(row);
    const doc = deleted ? null : contentOf(row.doc as object);
    return { of: { id, key: row.owner }, key: objectKey(row), at, there: 0, doc };
  });
  if (versions.length) workHere.ledger = waitAgain(workHere.ledger, versions);
  after(STORED_MS, () => joiners.write({}));
}

function bringWork(): void {
  joining = findWork().finally(() => {
    joining = null;
  });
}

async function beginSession(owner: DataOwner): Promise<void> {
  const idOf = (key: string) => (key === owner.key ? owner.id : accountNamed(key));
  const cache = new RowCache({ store: rowStore, mayShow: mayShowTo(owner), idOf });
  const current: Session = {
    owner,
    cache,
    isRead: false,
    prefs: '',
    were: prefValues(),
    pulling: null,
    isNewHere: false,
    foundCity: '',
  };
  session = current;
  refreshedAt = Date.now();
  tip(`云端同步：正在加载「${owner.name}」的云端数据…`);
  // At once where that is possible: the first edit is the new account's.
  if (!hasBegun()) await begun;
  if (joining) await joining;
  if (session !== current) return;
  if (!isOwner(owner)) Object.assign(current, { isNewHere: true, foundCity: state.city });
  const mark = readEntry(OWNER);
  const { former, lender } = changeAccount(owner, !mark || mark === owner.key);
  // An earlier account may have had the same name.
  if (lender && (!mark || mark === owner.key)) writeEntry(OWNER, lender);
  await cache.recall(owner.key, (id) => id === owner.id || !isSomebody(id));
  if (session !== current) return;
  workHere.ledger = recallBases(workHere.ledger, cache, owner);
  // What waits here for the account comes at once: the service may take long to answer, and meanwhile its user would edit
  // what another has left.
  if (workHere.ledger.arrival) await takeOwn(current, false);
  if (session !== current) return;
  const table = tableHere();
  await inTurn(async () => {
    if (!table) return;
    let isRead = false;
    const read = async () => {
      // Whoever has been withdrawn meanwhile moves nobody's rows.
      if (await mayGoOut(owner.id)) await moveOwner(table, owner, former);
      isRead = await readOwn(current, table);
    };
    const answered = await succeeds(read);
    if (session === current) await takeOwn(current, isRead);
    // Later on the user is at work in it.
    current.foundCity = '';
    if (!answered) tellFailure();
  });
  if (session !== current) return;
  operations.qvDataSync.sync();
  await operations.qvDataSync.pull();
}

/** Reads the account's rows. False when they may be somebody else's. */
async function readOwn({ owner, cache }: Session, table: DataTable): Promise<boolean> {
  const isOwn = await bearsItsName(owner);
  if (isOwn) await cache.readOwn(table, owner.key);
  return isOwn;
}

/** Sends what the service has not got yet. Gives how many rows, and fails when that fails. */
async function send(current: Session, table: DataTable): Promise<number> {
  const { owner, cache } = current;
  const unsent = unsentKeys();
  // Those of a session that has ended may be another user's by now.
  const hasPrefs = () => current === session && current.prefs !== prefsHere();
  // After a failure the service is asked in any case: whoever says that it answers has to know.
  const isKnown = current.isRead && status.online;
  if (isKnown && !unsent.length && !hasPrefs()) return 0;
  if (!(await bearsItsName(owner))) return 0;
  // Another machine may have sent a later version meanwhile.
  let isNewer = true;
  if (isKnown && unsent.length <= FEW) {
    const keys = unsent.map((key) => `${owner.key}|${key}`);
    isNewer = await cache.readSome(table, owner.key, keys);
    // What has changed there along with these comes too: a renamed junction without its entry would get a second one.
    if (isNewer) await cache.readOwn(table, owner.key);
  } else await cache.readOwn(table, owner.key);
  if (!isOwner(owner)) return 0;
  if (isNewer) await takeOwn(current, true);
  const more = hasPrefs() ? [prefsRow(owner)] : [];
  const count = await sendOut(workHere, cache, owner, table, more);
  for (const row of more) {
    settlePrefs();
    comparePrefs(current, row);
  }
  return count;
}

/** What other accounts had not sent when they left this machine goes with whoever comes next. */
async function sendOthers(table: DataTable): Promise<void> {
  const welcome = new Set<string>();
  for (const id of othersWaiting(workHere.ledger).keys()) {
    if (!(await mayGoOut(id))) continue;
    await tellRename(id);
    welcome.add(id);
  }
  await sendWaiting(workHere, table, ({ id, key }) => {
    if (qv.__qvPurgedIds.has(id)) return { id, ...afterDeletion(id, key) };
    return welcome.has(id) ? ownerOf(qv.qvUserById(id)) : null;
  });
}

/** Whoever is signed in may have been renamed on another machine: then his work goes on under the new name. */
function isRenamed(): boolean {
  const owner = operations.qvDataSync.owner();
  if (!owner || owner.id !== session?.owner.id || owner.key === session.owner.key) return false;
  operations.qvDataSync.onLogin();
  return true;
}

/** The account has been deleted in the middle of its work: its name may be another's by now. */
async function sendAfterDeletion({ owner, cache }: Session, table: DataTable): Promise<void> {
  const gone = { ...owner, ...afterDeletion(owner.id, owner.name) };
  const rows = rowsOf(workHere, gone, unsentKeys(), cache);
  await succeeds(async () => {
    if (rows.length) await answered(table.upsert(rows, { onConflict: 'pk' }));
    await clearName(table, owner);
  });
}

let retry: Timer | null = null;
function tryAgain(): void {
  tellFailure();
  retry?.stop();
  retry = after(RETRY_MS, push);
}

async function flush(current: Session | null): Promise<void> {
  const table = tableHere();
  if (isRenamed() || !current || !table || !isOwner(current.owner)) return;
  let count = 0;
  let isWelcome = false;
  const wasOnline = status.online;
  retry?.stop();
  const isSent = await succeeds(async () => {
    isWelcome = (await mayGoOut(current.owner.id)) && !isRenamed();
    if (!isWelcome) return;
    count = await send(current, table);
    await sendOthers(table);
  });
  if (isSent && !isWelcome) {
    // The work of an account that is disabled, or has another password by now, waits for its next sign-in.
    if (qv.__qvPurgedIds.has(current.owner.id)) await sendAfterDeletion(current, table);
    return;
  }
  if (isSent && count) {
    status.lastAt = Date.now();
    if (current === session && hasOwnWork()) writeEntry(OWNER, current.owner.key);
  }
  // Preferences alone don't make the work here the account's.
  if (isSent && count && !isLent(current)) tip(`云端同步：已保存 ${count} 条 · ${localTime()}`);
  else if (isSent && (!wasOnline || told.startsWith(FAILED))) tellWork(current);
  if (!isSent) tryAgain();
  // Others have worked on while the service was out of reach.
  else if (!wasOnline && current === session) void operations.qvDataSync.pull();
}
const push = debounce(PUSH_MS, () => void inTurn(() => flush(session)));

async function readAll(current: Session): Promise<readonly DataRow[]> {
  const { cache, owner } = current;
  const table = tableHere();
  if (!table) return cache.all();
  await inTurn(async () => {
    let isOwn = false;
    const isRead = await succeeds(async () => {
      await mayGoOut(owner.id);
      isOwn = await readOwn(current, table);
    });
    if (isOwn && session === current) await takeOwn(current, true);
    // What could not be sent goes out, and the status line hears that all is well.
    if (isRead && told.startsWith(FAILED)) push();
  });
  // Others' rows may take long the first time; what is saved meanwhile goes out. What came before a failure counts.
  if (joining) await joining;
  if (status.online) {
    await succeeds(() => cache.readOthers(table, owner.key));
    if (session === current) await sharedRows.prepareShared();
    if (session === current) sharedRows.applyShared();
  }
  if (!status.online && session === current) tryAgain();
  tellDataCentre();
  return cache.all();
}

async function refresh(): Promise<void> {
  if (isRenamed() || !session || !tableHere()) return;
  refreshedAt = Date.now();
  await operations.qvDataSync.pull();
}

const operations = {
  qvDataSync: {
    /** The signed-in account. */
    owner(): DataOwner | null {
      return ownerOf(qv.qvCurrentUser());
    },
    isAdmin(): boolean {
      return operations.qvDataSync.owner()?.role === 'admin';
    },

    /** Reads what has changed of all accounts' rows. */
    pull(): Promise<readonly DataRow[]> {
      const current = session;
      if (!current) return Promise.resolve([]);
      current.pulling ??= readAll(current).finally(() => {
        current.pulling = null;
      });
      return current.pulling;
    },

    /** Sends what has been edited since the last time. */
    sync(): void {
      if (!session) return;
      if (!tableHere()) {
        tip('云端同步：未连接云端（数据暂存本机）');
        return;
      }
      if (!hasObjects() && !unsentKeys().length) tip('云端同步：本机业务数据为空，仅同步界面配置');
      push();
    },
    syncPrefs(): void {
      if (!session || !tableHere()) return;
      session.prefs = 'changed';
      push();
    },

    onLogin(): void {
      const owner = operations.qvDataSync.owner();
      if (!owner) return;
      operations.qvDataSync.__bootDone = true;
      beginSession(owner).catch((error) => survived('onLogin', error));
    },
    onLogout(): void {
      const current = session;
      session = null;
      changeAccount(null);
      sharedRows.applyShared(true);
      if (readEntry(OWNER) === current?.owner.key) writeEntry(OWNER, null);
      // What was saved a moment ago is wanted on the next machine.
      push.cancel();
      void inTurn(() => flush(current));
    },

    /** The service is new to this machine. The work of everybody who has worked here goes there, too. */
    join(): void {
      const users = state.__platform?.users ?? [];
      joiners.write(Object.fromEntries(users.map((user) => [ownerOf(user)?.key, user.id])));
      bringWork();
    },

    /** All accounts' rows as last read, deleted ones among them; another list whenever one has changed. */
    rows(): readonly DataRow[] {
      return session?.cache.all() ?? NO_ROWS;
    },
    ...sharedRows,
    online: (): boolean => status.online,
    /** Whether the service has the newest version of the account's lines, plans and archive entries. */
    holdsAll: (): boolean => !!session?.isRead && status.online && !unsentKeys().length && hasOwnWork(),
    /** Lets the program change these records by itself: the signed-in account has edited nothing by that. */
    follow,
    /** The same where they follow an edit of the account's: what its predecessor had left here of them is its own by that. */
    followEdit: (records: Iterable<object>, work: () => void): void => follow(records, work, true),
    /** What the signed-in account opens from a file is its own, also where its predecessor here had the same. */
    opened,
    /** Whether the account's own work is still on its way: what stands here in its place gives way to it. */
    isArriving: (): boolean => !!workHere.ledger.arrival,
    status: (): DataSyncStatus => ({ ...status, rows: session?.cache.size ?? 0 }),

    /** Takes these for the rows of the service, until it is read again. */
    __inject(rows: readonly DataRow[] = []): void {
      session?.cache.replace(rows);
      sharedRows.applyShared(true);
    },
    canEditLine(id: string): boolean {
      const owner = operations.qvDataSync.owner();
      if (!owner || owner.role === 'admin') return !!owner;
      const line = qv.lineById(id) as { __shared?: unknown } | null;
      return !!line && !line.__shared;
    },
    /** The start has come to an account: from here on its rows are read from time to time. */
    __bootDone: false,
  },

  /** All accounts' rows of an archive entry: another list only when one of them has changed. */
  qvEntryRows(id: string): readonly DataRow[] {
    return session?.cache.holdersOf(id) ?? NO_ROWS;
  },
  /** All accounts' rows that are marked as shared, likewise. */
  qvMarkedRows(): readonly DataRow[] {
    return session?.cache.shared() ?? NO_ROWS;
  },

  /** Shows what has come from the service. */
  qvApplyAfterCloud(): void {
    arrived('line', 'lines', 'plans', 'archive');
    drawNow();
  },

  /** Whoever may have changed an interface preference calls it. */
  qvPrefSync(): void {
    if (session?.isRead && session.prefs !== prefsHere()) push();
  },

  /** Whether another account holds an archive entry of this id, as all do with those that a workspace begins with. */
  qvHeldElsewhere(id: string): boolean {
    return operations.qvEntryRows(id).some(({ owner }) => owner !== session?.owner.key);
  },
};
type DataSyncOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DataSyncOperations {}
}

/**
 * The last edits go along when the window is closed. Older ones wait for the next sign-in, and so do these if they don't
 * arrive: there is no time to ask whether another machine has sent a later version.
 */
function sendOnLeaving(): void {
  const table = tableHere();
  const unsent = unsentKeys(serviceTime(Date.now() - JUST_MS));
  if (!session?.isRead || !mayGoAtOnce(session.owner.id)) return;
  if (!table || !unsent.length || unsent.length > FEW) return;
  const rows = rowsThatFit(rowsOf(workHere, session.owner, unsent, session.cache), MAX_LAST);
  if (!rows.length) return;
  workHere.ledger = offeredWith(workHere.ledger, rows);
  void table.upsert(rows, { onConflict: 'pk', keepalive: true });
}

/** Another window has gone on with another account: there is one work state on a machine. */
function leaveToOther(): void {
  session = null;
  // The gate would cover a message.
  qv.qvEndSession('本机已在另一窗口登录其他账号，本窗口已退出登录');
}

/** A page may come to an account without the operation for it. */
function awaitAccount(attempts: number): void {
  const { qvDataSync } = operations;
  if (qvDataSync.__bootDone) return;
  if (qvDataSync.owner() && tableHere()) qvDataSync.onLogin();
  else if (attempts > 1) after(ATTEMPT_MS, () => awaitAccount(attempts - 1));
}

export function install(): void {
  define(operations);
  accompany(companion);
  whenDisplaced(leaveToOther);
  after(FIRST_ATTEMPT_MS, () => awaitAccount(ATTEMPTS));
  const always = () => true;
  every(REFRESH_MS, always, () => void refresh());
  addEventListener('pagehide', sendOnLeaving);
  // Others have worked on while this machine slept or had no network.
  addEventListener('online', () => void refresh());
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && Date.now() - refreshedAt > PREFS_MS) void refresh();
  });
  // The timers of a machine that has slept are late: it asks before its user edits what others have changed.
  for (const type of ['pointermove', 'keydown'])
    addEventListener(type, () => {
      if (session && Date.now() - refreshedAt > REFRESH_MS + PREFS_MS) void refresh();
    });
  every(PREFS_MS, always, () => qv.qvPrefSync());
  whenReady('qvDataSync', () => {
    wrap('qvRenameMark', 'rows', (next) => (id, from, to) => {
      next(id, from, to);
      followRename(id, from, to);
    });
    if (Object.keys(joiners.read()).length) bringWork();
  });
}
