/** Rows go by their account's name. When that changes, or the account is deleted, they follow. */
import { qv, survived } from '../../core/kit/registry.ts';
import { CloudFailure } from '../failure.ts';
import { answered } from '../reply.ts';
import { type DataTable, RowCache } from './row-cache.ts';
import { headOf, moveRows, type RowOwner } from './rows.ts';

const keyOf = (name: string): string => name.trim().toLowerCase();

/** A name may have gone to another account, whose rows are its own. */
const isFree = (key: string, owner: string): boolean =>
  !qv.state.__platform?.users.some(({ id, username }) => id !== owner && keyOf(username) === key);

const DELETED = '__deleted__';
export const isDeletedOwner = (key = ''): boolean => key.startsWith(DELETED);

/** Whose rows a deleted account's are: nobody can sign in with a name like this. */
export const afterDeletion = (id: string, name: string): RowOwner => ({
  key: `${DELETED}${id.toLowerCase()}`,
  name: `${name}（已删除）`,
});

/** Brings the rows of one account under another key; those after `until` are somebody else's by now. */
async function bring(table: DataTable, from: string, to: RowOwner, until = Number.POSITIVE_INFINITY) {
  const cache = new RowCache();
  await cache.readOwn(table, from);
  await cache.readOwn(table, to.key);
  const rows = cache.all().filter((row) => row.owner !== from || headOf(row).at <= until);
  const { write, remove } = moveRows(rows, from, to);
  if (write.length) await answered(table.upsert(write, { onConflict: 'pk' }));
  if (remove.length) await answered(table.delete().in('pk', remove));
}

/**
 * A later account may get the name of a deleted one, but not its work. `at`: the time of the deletion. It may be done
 * again.
 */
export async function putAway(
  table: DataTable,
  id: string,
  names: readonly string[],
  at: number,
): Promise<void> {
  const to = afterDeletion(id, names[0]);
  for (const from of new Set(names.map(keyOf)))
    await bring(table, from, to, isFree(from, id) ? undefined : at);
}

/** A name may have gone to an account that this machine has not heard of. */
async function hearOfNames(): Promise<void> {
  if (!(await qv.qvCloudPull())) throw new CloudFailure({ message: qv.qvCloudState().lastErr });
}

/** Rows under a name that nobody else has heard of would be lost with this machine: the service hears of it first. */
export async function tellRename(id: string): Promise<void> {
  const waits = () => qv.qvRenameQueue().includes(id);
  if (!waits()) return;
  if (!(await qv.qvCloudPush())) throw new CloudFailure({ message: qv.qvCloudState().lastErr || '推送失败' });
  if (waits()) throw new CloudFailure({ message: '账号改名尚未同步，请改名的管理员在本机重新登录' });
}

/** Brings the rows that stand under former names to the account. It may be done at any time, and again. */
export async function moveOwner(
  table: DataTable,
  owner: RowOwner & { id: string },
  ...former: (string | undefined)[]
): Promise<void> {
  await tellRename(owner.id);
  // The service may know better who may rename whom.
  if (keyOf(qv.qvUserById(owner.id)?.username ?? '') !== owner.key) return;
  const names = [...former, ...qv.qvFormerNames(owner.id)];
  const keys = new Set(names.map((name) => keyOf(name ?? '')));
  const free = [...keys].filter((key) => key && key !== owner.key && isFree(key, owner.id));
  if (!free.length) return;
  const left = await answered(table.select('owner').in('owner', free));
  if (!left.length) return;
  await hearOfNames();
  // A name that it had on this machine alone may have been another's in the service, whose rows have still to follow him.
  const own = new Set(qv.qvFormerNames(owner.id).map(keyOf));
  for (const from of new Set(left.map((row) => row.owner!)))
    if (own.has(from) && isFree(from, owner.id)) await bring(table, from, owner);
}

/** What a deleted account has sent before its machine heard of the deletion stands under a name that others may get. */
export async function clearName(
  table: DataTable,
  { id, key, name }: RowOwner & { id: string },
): Promise<void> {
  await hearOfNames();
  if (isFree(key, id)) await bring(table, key, afterDeletion(id, name));
}

/** An administrator has renamed an account. Without the service, its rows follow at its next sign-in. */
export function followRename(id: string, from: string, to: string): void {
  const { qvCloudData } = qv;
  if (!qvCloudData.ready()) return;
  const owner = {
    id,
    key: keyOf(to),
    // The dialog may bring another name to show as well.
    get name() {
      return qv.qvUserById(id)?.displayName || to;
    },
  };
  // Once the account is saved under that name.
  Promise.resolve()
    .then(() => moveOwner(qvCloudData.table('qv_data'), owner, from))
    .catch((error) => {
      if (!(error instanceof CloudFailure)) survived('followRename', error);
    });
}
