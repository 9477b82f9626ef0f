/** Asks the service about accounts, and takes in what it says. */
import { CloudFailure } from '../failure.ts';
import { adopt, adoptOne } from './adopt.ts';
import { isChangedByOthers } from './edits.ts';
import { exchange, outagesSoFar, status } from './exchange.ts';
import { known } from './known.ts';
import { noteLogs } from './logs.ts';
import { readAccount, readAccounts, type ServiceAccounts } from './read.ts';
import { isWelcome } from './standing.ts';

/** An answer counts for so long: a little longer than the pause between two refreshes. */
const FRESH_MS = 100_000;

interface Answer {
  at: number;
  outages: number;
}
const answers = new Map<string, Answer>();
const ALL = '';

/** Whether the service has told of an account a moment ago, and was not out of reach since. */
const isHeard = (id: string): boolean =>
  [id, ALL].some((of) => {
    const { at, outages } = answers.get(of) ?? { at: 0, outages: -1 };
    const age = Date.now() - at;
    // Clocks are set back, too.
    return outages === outagesSoFar() && age >= 0 && age < FRESH_MS;
  });

/** This page has read all accounts. Until then the service isn't in step, however well it answers. */
export const hasReadAll = (): boolean => answers.has(ALL);

export async function askForAll(): Promise<ServiceAccounts> {
  const read = await readAccounts();
  noteLogs(read.logs);
  adopt(read);
  answers.set(ALL, { at: Date.now(), outages: outagesSoFar() });
  status.pulled = true;
  return read;
}

/** False when the service knows nothing of the account. */
export async function askFor(id: string): Promise<boolean> {
  const { row, isDeleted } = await readAccount(id);
  if (!row && !isDeleted) return false;
  adoptOne(id, isDeleted ? null : (row ?? null));
  answers.set(id, { at: Date.now(), outages: outagesSoFar() });
  return true;
}

/**
 * Whether an account that was welcome a moment ago has been withdrawn since, or given another password or name: under the
 * former name its rows would stand there as another account's. So they would in another service, which doesn't know it.
 */
async function hasChanged(id: string): Promise<boolean> {
  const { row, isDeleted } = await readAccount(id);
  const held = known.read().users[id];
  if (!row) return isDeleted || !!held;
  return isDeleted || !row.active || row.pwd_hash !== held?.pwd_hash || row.username !== held?.username;
}

/**
 * Whether an account's work may go out. The service is asked each time: after a start, an interruption or a refusal for
 * all that it has of him, else only whether he is still welcome. Fails when it doesn't answer.
 */
export async function mayGoOut(id: string): Promise<boolean> {
  const ask = async () => {
    // Who has made or changed the account here, of which it knows nothing yet, and may he do that?
    if (!(await askFor(id)) || isChangedByOthers(id)) await askForAll();
  };
  const isNews = !isHeard(id) || (isWelcome(id) && (await hasChanged(id)));
  if (isNews && !(await exchange(ask)))
    throw new CloudFailure({ message: status.lastErr, detail: status.lastDetail });
  return isWelcome(id);
}

/** The same where there is no time to ask. */
export const mayGoAtOnce = (id: string): boolean => isHeard(id) && isWelcome(id);
