/** The accounts of this page: read from this machine's storage, kept in the work state's record, written back. */
import { attempt, define, qv } from '../core/kit/registry.ts';
import { serviceTime } from '../core/kit/service-clock.ts';
import type { AuditCarrierRow, Org, PlatformStore, UserAccount } from '../core/model/accounts.ts';
import { state } from '../core/work/state.ts';
import { diskRecord } from './disk.ts';
import { ringEntries } from './log/ring.ts';
import { entriesOf, qvAuditIsRow, uniteRows } from './log-rows.ts';
import { mergeRecords } from './merge.ts';
import { QV_WEAK_PWDS, qvHashPwd, qvNewSalt, qvSha256 } from './password.ts';

const PLATFORM = 'quilvane_v2_platform';
const stored = diskRecord(PLATFORM);

type Account = UserAccount & { __fallback?: unknown };
/** Who is signed in belongs to a window, and is not written. */
type Stored = Omit<PlatformStore, 'session'>;

/** What stood in storage when this window last read or wrote it. */
let known: string | null = null;

/**
 * The log rows that are stored: those of accounts that wrote on this computer. The others come with each pull, and a
 * unit's logs would fill local storage.
 */
const written = new Set<string>();
export const keepOnThisComputer = (rowId: string): void => void written.add(rowId);

/** Older versions have stored everybody's rows. */
function recogniseRows(rows: readonly AuditCarrierRow[]): void {
  const here = new Set(ringEntries().map(({ id }) => id));
  for (const row of rows) if (entriesOf(row).some(({ id }) => here.has(id))) written.add(row.id);
}

function read(text: string | null): Stored {
  let source: Partial<Stored> = {};
  try {
    source = JSON.parse(text ?? '{}') ?? {};
  } catch {
    // Unreadable accounts are none; those of the service come back.
  }
  if (!Array.isArray(source.users)) source = {};
  const { users = [], orgs, __auditRows, ...rest } = source;
  const accounts = (users as Account[]).filter((user) => user && !user.__fallback);
  const rights = (given: unknown, canEdit: boolean) =>
    Array.isArray(given) ? given : canEdit ? ['all'] : [];
  return {
    ...rest,
    users: accounts
      .filter((user) => !qvAuditIsRow(user))
      .map((user) => ({
        ...user,
        pages: Array.isArray(user.pages) ? user.pages : [],
        editPages: rights(user.editPages, user.canEdit),
        btnPages: rights(user.btnPages, user.canEdit),
      })),
    orgs: Array.isArray(orgs) ? orgs.filter((org: Org | null) => org) : [],
    __auditRows: uniteRows([
      ...(Array.isArray(__auditRows) ? __auditRows : []),
      ...(accounts.filter(qvAuditIsRow) as AuditCarrierRow[]),
    ]),
  };
}

const write = (store: Stored & { session?: unknown }): void => {
  const { session: _, ...rest } = store;
  const __auditRows = store.__auditRows.filter(({ id }) => written.has(id));
  known = JSON.stringify({ ...rest, __auditRows });
  stored.write(known);
};

/** Another window may have changed accounts since. */
function takeOver(store: PlatformStore): boolean {
  const text = stored.read();
  if (text === known || text === null) return false;
  const [base, theirs] = [read(known), read(text)];
  store.users = mergeRecords(base.users, theirs.users, store.users);
  store.orgs = mergeRecords(base.orgs, theirs.orgs, store.orgs);
  recogniseRows(theirs.__auditRows);
  store.__auditRows = uniteRows([...theirs.__auditRows, ...store.__auditRows]);
  if (JSON.stringify(store.initPwd) === JSON.stringify(base.initPwd)) store.initPwd = theirs.initPwd;
  known = text;
  return true;
}

/** The accounts, loaded when nobody has asked for them yet. */
export const platform = (): PlatformStore => state.__platform ?? operations.loadPlatform();

const operations = {
  loadPlatform(): PlatformStore {
    known = stored.read();
    const store: PlatformStore = { ...read(known), session: state.__platform?.session ?? null };
    recogniseRows(store.__auditRows);
    const clear = store.users.filter(({ pwd, pwdHash }) => pwd && !pwdHash);
    for (const user of clear) operations.qvSetPwd(user, user.pwd ?? '');
    state.__platform = store;
    if (clear.length) {
      write(store);
      qv.qvCloudTouch();
    }
    return store;
  },

  /**
   * Stores the accounts; the service gets what has changed by itself. To be called while the author of an edit is signed in:
   * else it is noted as nobody's. `quiet`: nothing that concerns other computers has changed.
   */
  savePlatform(quiet = false): void {
    const store = platform();
    takeOver(store);
    write(store);
    if (quiet) return;
    attempt('qvCloudEdited');
    attempt('qvCloudSnapshotLocal');
    qv.qvCloudTouch();
  },

  /** An account keeps its salt when its password changes. */
  qvSetPwd(user: UserAccount, password: string): UserAccount {
    user.salt ||= qvNewSalt();
    user.pwdHash = qvHashPwd(password, user.salt);
    delete user.pwd;
    user.updated_at = passwordTime(user.updated_at);
    return user;
  },

  qvCheckPwd(user: UserAccount | null | undefined, password: string): boolean {
    const given = password.trim();
    // Blanks alone are no password, even where older versions have stored them.
    if (!user || !given) return false;
    if (user.pwdHash && user.salt) return qvHashPwd(given, user.salt) === user.pwdHash;
    return !!user.pwd && user.pwd.trim() === given;
  },
};

/** Now, but later than the password that is replaced, whatever the clocks say: of two the later one counts. */
export function passwordTime(former = ''): string {
  const now = serviceTime();
  return new Date(Math.max(now, (Date.parse(former) || 0) + 1)).toISOString();
}

const table = { ...operations, qvNewSalt, qvHashPwd, qvSha256, QV_WEAK_PWDS };
type StoreOperations = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends StoreOperations {}
}

export function install(): void {
  define(table);
  addEventListener('storage', ({ key }) => {
    if (key !== PLATFORM || !state.__platform || !takeOver(state.__platform)) return;
    qv.qvApplyPageAccess();
    qv.qvUmRender();
  });
}
