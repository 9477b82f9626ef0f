/** What has been changed on this machine and the service has not got: whose it is, and what of it may go out. */
import { sameName } from '../../accounts/names.ts';
import { qv } from '../../core/kit/registry.ts';
import { serviceDate } from '../../core/kit/service-clock.ts';
import type { PlatformStore } from '../../core/model/accounts.ts';
import type { AccountRow } from '../tables.ts';
import {
  type Authors,
  changesIn,
  hasChanged,
  idsIn,
  isChief,
  isNobodys,
  noteChanges,
  refusedOf,
  type Standing,
  takenNames,
  wasChangedByOthers,
  without,
} from './authors.ts';
import { changeBackup } from './backup.ts';
import { kept } from './kept.ts';
import { known, storeHere } from './known.ts';
import { forgetNames, purgedIds, takeBackDeletion } from './pending.ts';
import { type PushPlan, planPush } from './push-plan.ts';
import { hasWorked, passwordProblem } from './standing.ts';

const authors = kept<Authors>('quilvane_v2_authors', () => ({}));

function planOf({ users, orgs }: Pick<PlatformStore, 'users' | 'orgs'>): PushPlan {
  return planPush(qv.qvExplicitDelFilter(users, purgedIds()), orgs, known.read(), serviceDate());
}

/** Whatever has changed since the last time, `by` has changed: the signed-in account unless given. */
export function noteEdits(by = storeHere().session?.userId ?? ''): void {
  const before = authors.read();
  const changes = changesIn(planOf(storeHere()), qv.qvExplicitDelQueue(), qv.qvRenameAll());
  const next = noteChanges(before, changes, by);
  if (JSON.stringify(next) !== JSON.stringify(before)) authors.write(next);
}

/** The accounts that count, as the service has them, and those that only this machine has without anybody's doing. */
function peopleOf(
  there: Readonly<Record<string, Standing>>,
  deleted: ReadonlySet<string>,
): Map<string, Standing> {
  const noted = authors.read();
  const lost = storeHere().users.filter(({ id }) => !there[id] && isNobodys(noted, id));
  const all = [
    ...lost.map(({ id, role, active }) => [id, { role, active: !!active }] as const),
    ...Object.entries(there),
  ];
  return new Map(all.filter(([id]) => !deleted.has(id)));
}

function undo(changes: ReadonlySet<string>): void {
  const former = (held: Pick<PlatformStore, 'users' | 'orgs'>) => without(held, changes, known.read());
  Object.assign(storeHere(), former(storeHere()));
  changeBackup(former);
  for (const id of idsIn(changes, 'rename')) qv.qvRenameConsume(id);
  const deletions = idsIn(changes, 'deletion');
  for (const id of deletions) takeBackDeletion(id);
  if (deletions.length) qv.qvAuditTakeBack(deletions);
  const noted = Object.entries(authors.read());
  authors.write(Object.fromEntries(noted.filter(([key]) => !changes.has(key))));
}

/**
 * Undoes what accounts have changed here that have been withdrawn since, or have lost the right to it, and what was
 * changed under passwords that they had set. `there` are the accounts as the service has them. Gives the names of whoever
 * that was.
 */
export function takeBack(there: Readonly<Record<string, Standing>>, deleted: ReadonlySet<string>): string[] {
  noteEdits();
  const noted = authors.read();
  const people = peopleOf(there, deleted);
  const refused = refusedOf(noted, people);
  if (!refused.size) return [];
  const ids = [...refused].flatMap((key) => {
    const { by, through = [] } = noted[key];
    const culprits = through.filter((id) => !isChief(people.get(id)));
    return culprits.length ? culprits : [by];
  });
  const names = [...new Set(ids)].map((id) => qv.qvUserById(id)?.username ?? id);
  undo(refused);
  return names;
}

/** The service is new to this machine: there all accounts of here are new, whoever has made or changed them. */
export function join(): void {
  qv.qvDataSync.join();
  known.write({ users: {}, orgs: {} });
  authors.write({});
  forgetNames();
  noteEdits('');
}

/** Whether an account comes to the service with this machine, and nobody has made it for that. */
const isJoining = (id: string): boolean => !(id in known.read().users) && isNobodys(authors.read(), id);

/**
 * Accounts of which this machine has sent a new name, and whether they were joining. Stored: whoever has sent the same at that
 * moment may be heard of only after the next start.
 */
const namesSent = kept<Record<string, boolean>>('quilvane_v2_names_sent', () => ({}));

/** To be called before they go out: another machine may send the same names at that moment. True when there are any. */
export function noteNames(accounts: readonly Partial<AccountRow>[]): boolean {
  const named = accounts.filter((row) => 'username' in row);
  const sent = Object.fromEntries(named.map(({ id = '' }) => [id, isJoining(id)]));
  if (named.length) namesSent.write({ ...namesSent.read(), ...sent });
  return named.length > 0;
}

type Named = Pick<AccountRow, 'id' | 'username' | 'active'>;

/**
 * A new account goes on under the next free name. That is no renaming for the service, which would bring it the work of the
 * one that has its name now.
 */
function renumber(id: string, accounts: readonly Named[]): string {
  const user = qv.qvUserById(id)!;
  const madeAs = user.madeAs ?? user.username;
  const taken = [...accounts, ...storeHere().users].map(({ username }) => username);
  let n = 2;
  while (taken.some((name) => sameName(name, `${madeAs}${n}`))) n++;
  const namesake = accounts.find(({ username }) => sameName(username, user.username));
  const named = {
    username: `${madeAs}${n}`,
    madeAs,
    // He may be known there, and have lost his rights.
    ...((isJoining(id) || namesSent.read()[id]) && {
      role: 'user' as const,
      active: !!user.active && namesake?.active !== false,
    }),
  };
  Object.assign(user, named);
  // Nor has it had a name there before.
  qv.qvRenameConsume(id);
  changeBackup(({ users }) => ({
    users: users.map((held) => (held.id === id ? { ...held, ...named } : held)),
  }));
  return named.username;
}

/** Takes back new names that other accounts have got in the service meanwhile. Tells which. */
export function giveWay(accounts: readonly Named[]): string[] {
  const names = new Map(accounts.map(({ id, username }) => [id, username]));
  const noted = authors.read();
  const taken = takenNames(noted, names);
  const wanted = new Map(storeHere().users.map(({ id, username }) => [id, username]));
  const sent = namesSent.read();
  // Both machines see it: the account that was made first keeps its name.
  const isSecond = ({ id, username }: Named): boolean =>
    id in sent &&
    wanted.get(id) === username &&
    accounts.some((other) => other.id < id && sameName(other.username, username));
  const second = new Set(accounts.filter(isSecond).map(({ id }) => id));
  const ids = [...new Set([...taken.keys(), ...second])];
  if (!ids.length) return [];
  const isKept = (id: string): boolean =>
    wanted.has(id) && (second.has(id) || (!names.has(id) && (hasWorked(id) || isNobodys(noted, id))));
  undo(new Set([...taken].flatMap(([id, changes]) => (isKept(id) ? [] : changes))));
  return ids.map((id) => {
    const lost = names.has(id) ? `「${names.get(id)}」的改名未生效` : '本机新建的同名账号未保留';
    const outcome = isKept(id) ? `本机的同名账号已改名为「${renumber(id, accounts)}」` : lost;
    return `用户名「${wanted.get(id)}」已属于其他账号，${outcome}`;
  });
}

export const hasUnsent = (id: string): boolean => hasChanged(authors.read(), id);

/** Whether somebody else has changed this account here, of which the service has still to hear. */
export const isChangedByOthers = (id: string): boolean => wasChangedByOthers(authors.read(), id);

/** What must wait until its author has signed in by his new password. */
export function heldBack(): ReadonlySet<string> {
  const noted = authors.read();
  const ids = [...new Set(Object.values(noted).flatMap(({ by, through = [] }) => [by, ...through]))];
  const toSignIn = ids.filter((id) => passwordProblem(id));
  return refusedOf(noted, peopleOf(known.read().users, new Set([...purgedIds(), ...toSignIn])));
}

/** The accounts and organisations of here without what is held back. */
export const toSend = (held = heldBack()): Pick<PlatformStore, 'users' | 'orgs'> =>
  without(storeHere(), held, known.read());

/** What goes out of them. */
export const plan = (held = heldBack()): PushPlan => planOf(toSend(held));

/** The deletions, and the new names, that go out. */
export function recordsToSend(held = heldBack()): { deletions: string[]; renames: string[] } {
  const [noDeletion, noRename] = [idsIn(held, 'deletion'), idsIn(held, 'rename')];
  return {
    deletions: qv.qvExplicitDelQueue().filter((id) => !noDeletion.includes(id)),
    renames: qv.qvRenameQueue().filter((id) => !noRename.includes(id)),
  };
}
