/**
 * The addresses that accounts have bound on this computer: what comes from the service carries none. A binding belongs to
 * the account, whatever that is called by now, and to no later one of the same name.
 */
import type { UserAccount } from '../../core/model/accounts.ts';
import { platform, sameName } from '../store.ts';

const PLACE = 'quilvane_v2_email_map';

export interface EmailBinding {
  email: string;
  verified: boolean;
  /** When it was bound, in ms. */
  ts: number;
  /** The account; older bindings have only the name that it had. */
  id?: string;
}

function qvEmailMap(): Record<string, EmailBinding> {
  try {
    return JSON.parse(localStorage.getItem(PLACE) ?? '{}') ?? {};
  } catch {
    return {};
  }
}

/** Ids of accounts tell when they were made. */
const madeAt = ({ id }: UserAccount): number => Number(/^u_(\d{13})/.exec(id)?.[1] ?? 0);

function belongs(user: UserAccount, name: string, { id, ts }: EmailBinding): boolean {
  return id ? id === user.id : sameName(user.username, name) && madeAt(user) <= ts;
}

export function bindingOf(user: UserAccount): EmailBinding | null {
  const found = Object.entries(qvEmailMap()).find(
    ([name, binding]) => binding && belongs(user, name, binding),
  );
  return found?.[1].email ? found[1] : null;
}

/** Also brings the names up to date, and drops what belongs to nobody any more. */
export function keepBinding(user: UserAccount, email: string): void {
  const { users } = platform();
  const map: Record<string, EmailBinding> = {};
  for (const [name, binding] of Object.entries(qvEmailMap())) {
    const owner = binding && users.find((other) => belongs(other, name, binding));
    if (owner) map[owner.username] = { ...binding, id: owner.id };
  }
  map[user.username] = { email, verified: true, ts: Date.now(), id: user.id };
  try {
    localStorage.setItem(PLACE, JSON.stringify(map));
  } catch {
    // The account itself has the address until a newer copy of it comes from the service.
  }
}
