/**
 * Keeps the accounts and organisations of this page and those of the data service in step. Local storage is always
 * written first; a service that doesn't answer holds nothing up, and gets the edits later.
 */
import { accountsOnDisk } from '../../accounts/disk.ts';
import { sameName } from '../../accounts/names.ts';
import { qvFw2hw } from '../../accounts/password.ts';
import { attempt, define, qv, survived, wrap } from '../../core/kit/registry.ts';
import { serviceDate } from '../../core/kit/service-clock.ts';
import { after, every, type Timer } from '../../core/kit/time.ts';
import { shows } from '../../core/kit/views.ts';
import type { CloudSyncState, UserAccount } from '../../core/model/accounts.ts';
import { asker } from '../../core/work/asker.ts';
import { whenReady } from '../../core/work/page.ts';
import { removeIn, upsert } from '../connection.ts';
import { CloudFailure } from '../failure.ts';
import { qvRenameRow, qvTombRow } from './account-rows.ts';
import { droppedText, leftovers, nameMadeAs, renamedHere } from './adopt.ts';
import { askFor, askForAll, hasReadAll } from './ask.ts';
import { suppressBackup } from './backup.ts';
import { heldBack, noteEdits, noteNames, plan, recordsToSend } from './edits.ts';
import { exchange, noteOutage, status } from './exchange.ts';
import { known, storeHere } from './known.ts';
import { changedLogs, knowLogs, sendLogs, takeLogs } from './logs.ts';
import { clearNames, learnDeleted, purgedIds } from './pending.ts';
import { unreadRows } from './push-plan.ts';
import { noteSession } from './standing.ts';

const PUSH_MS = 900;
const LEFT_MS = 200;
const AGAIN_MS = 300;
const AT_ONCE_MS = 1500;
const AFTER_FAILURE_MS = 2000;
const RETRIES_MS = [4000, 12_000];
const REFRESH_MS = 90_000;
const BACKUP_REST_MS = 3000;
/** So long may a sign-in wait for the service. */
const SIGN_IN_MS = 3000;
/** So many rows may be on their way when the page ends. */
const FEW = 50;

let pushTimer: Timer | null = null;
function schedulePush(delay = PUSH_MS): void {
  if (!status.ready) return;
  pushTimer?.stop();
  pushTimer = after(delay, async () => {
    if (!(await operations.qvCloudPush())) tellUnsent();
  });
}

let toldUnsent = '[]';
/** Until it has arrived, a password or a withdrawn right counts on this machine only. Told once for each edit. */
function tellUnsent(): void {
  const unsent = JSON.stringify(plan().accounts);
  if (unsent !== '[]' && unsent !== toldUnsent)
    qv.showToast('账号修改暂存本机，其他设备尚未生效；云端连通后会自动同步', 'error');
  toldUnsent = unsent;
}

function hasAccountWork(): boolean {
  const held = heldBack();
  const { accounts, orgs, removedOrgs } = plan(held);
  const { deletions, renames } = recordsToSend(held);
  return [accounts, orgs, removedOrgs, deletions, renames, [...leftovers]].some((list) => list.length);
}

/** Log entries come behind the accounts, and nobody waits for them. They too may say that an account is deleted. */
async function followLogs(): Promise<void> {
  if (!(await takeLogs())) return;
  const deleted = qv.qvServerDeletedIds(storeHere().__auditRows);
  if ([...deleted].some((id) => !purgedIds().has(id) && !qv.qvExplicitDelHas(id))) await exchange(askForAll);
  if (qv.qvIsAdmin()) attempt('qvUmRender');
  if (hasAccountWork() || changedLogs().length) schedulePush(LEFT_MS);
}

function attendLogs(): void {
  followLogs().catch((error) => {
    if (!(error instanceof CloudFailure)) survived('followLogs', error);
  });
}

/** By then, whoever has sent the same name at that moment has done so. */
function lookAgain(): void {
  after(AT_ONCE_MS, async () => {
    if ((await exchange(askForAll)) && hasAccountWork()) schedulePush(LEFT_MS);
  });
}

/** In this order: whoever reads between two steps never finds a deleted account gone without its tombstone. */
async function sendAccounts(): Promise<void> {
  const waiting = heldBack();
  const { accounts, orgs, removedOrgs, known: held } = plan(waiting);
  const { deletions: deleted, renames: renamed } = recordsToSend(waiting);
  const renames = Object.entries(qv.qvRenameAll()).filter(([id]) => renamed.includes(id));
  const removed = [...new Set([...deleted, ...leftovers])];
  await upsert(
    'qv_accounts',
    renames.map(([id, { from, to }]) => qvRenameRow(id, from, to, qv.qvFormerNames(id))),
    'id',
  );
  const hasNames = noteNames(accounts);
  await upsert('qv_accounts', accounts, 'id');
  if (hasNames) lookAgain();
  // What has arrived is known, also when a later step fails: what is edited meanwhile is told from it.
  known.write({ ...known.read(), users: held.users });
  await upsert('qv_orgs', orgs, 'id');
  await upsert('qv_accounts', removed.map(qvTombRow), 'id');
  await removeIn('qv_accounts', 'id', removed);
  await clearNames(deleted);
  await removeIn('qv_orgs', 'id', removedOrgs);

  const users = Object.entries(held.users).filter(([id]) => !removed.includes(id));
  known.write({ ...held, users: Object.fromEntries(users) });
  learnDeleted(removed);
  leftovers.clear();
  for (const id of deleted) qv.qvExplicitDelConsume(id);
  // Renamed once more meanwhile, it goes out again.
  for (const [id, { ts }] of renames) if (qv.qvRenameAll()[id]?.ts === ts) qv.qvRenameConsume(id);
  if (!deleted.length) return;
  qv.qvAudit('账号', '同步删除云端账号', `管理员主动删除 ${deleted.length} 个账号，已同步删除云端行`);
  qv.showToast(`已同步删除 ${deleted.length} 个云端账号`);
}

async function push(): Promise<void> {
  if (hasAccountWork() || !hasReadAll()) {
    // Another machine may have changed the same accounts since the last time, or withdrawn whoever has changed them here.
    await askForAll();
    // After a crash, what has gone out must not pass for an edit that the service has still to get.
    await accountsOnDisk();
    await sendAccounts();
  }
  await sendLogs(serviceDate()).catch(() => undefined);
}

const namesakes = (name: string): UserAccount[] =>
  storeHere().users.filter(({ username }) => sameName(username, name));

/** Reads as little as a sign-in needs. Whom this machine doesn't know, or not by this password, may be new to it. */
async function readForSignIn(name: string, password: string): Promise<void> {
  const asked = namesakes(name);
  // Without a question nobody has answered.
  const isAnswered =
    !asked.length ||
    (await exchange(async () => {
      for (const { id } of asked) await askFor(id);
    }));
  const isKnown = namesakes(name).some((user) => qv.qvCheckPwd(user, qvFw2hw(password)));
  if (isAnswered && !(hasReadAll() && isKnown)) await operations.qvCloudPull();
}

/** How often accounts were changed here, and up to which of these changes the service has confirmed their author. */
let edits = 0;
let confirmed = 0;
let isConfirming = false;

/** Whether somebody has got a name here that another machine may have given as well. */
const hasNewName = (): boolean => plan().accounts.some((row) => 'username' in row);

/** Whoever closes the window a moment after a change leaves no time to ask whether he may still make it. */
async function confirmAuthor(): Promise<void> {
  if (isConfirming) return;
  isConfirming = true;
  while (confirmed !== edits && hasReadAll() && status.online) {
    const count = edits;
    const id = storeHere().session?.userId;
    if (id && !(await exchange(() => (hasNewName() ? askForAll() : askFor(id))))) break;
    confirmed = count;
  }
  isConfirming = false;
}

let retries = 0;
let pushing: Promise<boolean> | null = null;
let nextPush: Promise<boolean> | null = null;

const operations = {
  qvCloudState(): CloudSyncState {
    return { ...status };
  },

  async qvCloudBoot(): Promise<boolean> {
    status.mode = qv.qvCloudData.mode();
    status.ready = qv.qvCloudData.ready();
    qv.qvCloudRenderBar();
    if (!status.ready) return false;
    known.read();
    knowLogs();
    await operations.qvCloudPull();
    return true;
  },

  /** Takes in what the service has. */
  async qvCloudPull(): Promise<boolean> {
    if (!status.ready) return false;
    const isDone = await exchange(() =>
      askForAll().finally(() => {
        status.pulled = true;
      }),
    );
    if (isDone) {
      retries = 0;
      suppressBackup(BACKUP_REST_MS);
      if (hasAccountWork()) schedulePush(LEFT_MS);
      attendLogs();
    } else if (retries < RETRIES_MS.length) after(RETRIES_MS[retries++], () => void operations.qvCloudPull());
    return isDone;
  },

  /** Takes in what the service has of whoever signs in. When it doesn't answer in time, what is known here counts. */
  async qvCloudAsk(name: string, password: string): Promise<void> {
    if (!status.ready) return;
    const isKnown = namesakes(name).length > 0;
    const enough = new Promise<void>((done) => void after(SIGN_IN_MS, done));
    await Promise.race([readForSignIn(name, password), enough]);
    status.pulled ||= isKnown;
  },

  qvCloudDropped: droppedText,

  /** Sends what has changed here. Whoever asks while a push is under way hears how the one after it ended. */
  async qvCloudPush(): Promise<boolean> {
    if (!status.ready) return false;
    if (pushing) {
      nextPush ??= pushing.then(async (isSent) => {
        await new Promise<void>((done) => void after(isSent ? AGAIN_MS : AFTER_FAILURE_MS, done));
        nextPush = null;
        return operations.qvCloudPush();
      });
      return nextPush;
    }
    if (!hasAccountWork() && !changedLogs().length) return true;
    pushing = exchange(push).finally(() => {
      pushing = null;
    });
    return pushing;
  },

  /** The signed-in account has changed accounts or organisations. */
  qvCloudEdited(): void {
    noteEdits();
    edits++;
    void confirmAuthor();
  },

  /** Something has been saved here. */
  qvCloudTouch(): void {
    schedulePush();
  },

  async qvCloudSync(): Promise<void> {
    if (!status.ready) {
      qv.showToast('当前未连接云端，无法同步', 'error');
      return;
    }
    qv.showToast('正在同步账号库…');
    const isStillHere = asker();
    const isDone = (await operations.qvCloudPush()) && (await operations.qvCloudPull());
    if (!isStillHere()) return;
    if (isDone) qv.showToast('账号库已同步');
    else qv.showToast(`同步失败：${status.lastErr || '数据服务没有应答'}`, 'error');
  },
};
type SyncOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SyncOperations {}
}

/**
 * Rights withdrawn and accounts disabled elsewhere count soon, and edits made without a network go out. All accounts
 * are read for administrators, who would work on old ones, and for whoever signs in next.
 */
async function refresh(): Promise<void> {
  if (!status.online && (hasAccountWork() || changedLogs().length)) {
    await operations.qvCloudPush();
    return;
  }
  if (!hasReadAll()) return;
  const isDone = await exchange(async () => {
    const id = storeHere().session?.userId;
    if (!id || qv.qvIsAdmin()) return askForAll();
    await askFor(id);
  });
  // Only administrators see the log.
  if (isDone && qv.qvIsAdmin()) attendLogs();
  if (isDone && (hasAccountWork() || changedLogs().length)) schedulePush(LEFT_MS);
}

/**
 * The last edits go along when the window is closed: a new password is to count where its user goes next. There is no
 * time to ask what others have changed; what depends on it waits for the next start.
 */
function sendOnLeaving(): void {
  if (!hasReadAll() || !status.online || confirmed !== edits) return;
  const changes = unreadRows(plan().accounts, known.read());
  const rows = [...changes, ...recordsToSend().deletions.map(qvTombRow)];
  if (rows.length > FEW) return;
  const table = qv.qvCloudData.table('qv_accounts');
  for (const row of rows) void table.upsert([row], { onConflict: 'id', keepalive: true });
}

export function install(): void {
  define(operations);
  shows(['entry'], 'qvCloudBar', () => void refresh());
  addEventListener('pagehide', sendOnLeaving);
  addEventListener('offline', noteOutage);
  addEventListener('online', () => void (hasReadAll() ? refresh() : operations.qvCloudPull()));
  whenReady('qvCloudBoot', () => {
    wrap('qvLogin', 'edits', (next) => (name, password) => {
      // What has been changed up to now is the former account's.
      noteEdits();
      const isIn = next(name, password);
      if (!isIn) return false;
      noteSession();
      // Both may have the unit's initial password.
      const other = renamedHere(name, password, nameMadeAs);
      if (other && other.id !== qv.qvCurrentUser()?.id)
        qv.toastAlso(
          `本机的「${other.madeAs}」已改名为「${other.username}」，那是你的账号时请用新用户名登录`,
        );
      return true;
    });
    attempt('qvNetInit');
    attempt('qvCloudBoot');
  });
  every(
    REFRESH_MS,
    () => true,
    () => void refresh(),
  );
}
