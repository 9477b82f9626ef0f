/** The e-mail addresses bound on this computer, by user name: the service's accounts carry none. */
import { readKept, writeKept } from '../core/kit/kept.ts';
import type { UserAccount } from '../core/model/accounts.ts';
import { sameName } from './names.ts';

const MAP = 'quilvane_v2_email_map';

interface EmailBinding {
  email: string;
  verified: boolean;
  /** In ms. */
  ts: number;
  /** The account; older bindings have only its name. */
  id?: string;
}

function qvEmailMap(): Map<string, EmailBinding> {
  const stored = readKept(MAP) as Record<string, EmailBinding | null>;
  return new Map(Object.entries(stored).flatMap(([name, binding]) => (binding ? [[name, binding]] : [])));
}

function store(bindings: ReadonlyMap<string, EmailBinding>): void {
  writeKept(MAP, Object.fromEntries(bindings));
}

/** Ids of accounts tell when they were made. */
const madeAt = ({ id }: UserAccount): number => Number(/^u_(\d{13})/.exec(id)?.[1] ?? 0);

/** Also after another computer has renamed the account, or given its name to a later one. */
export function bindingOf(user: UserAccount): EmailBinding | null {
  const found = [...qvEmailMap()].find(([name, { id, ts }]) =>
    id ? id === user.id : sameName(user.username, name) && madeAt(user) <= ts,
  );
  return found?.[1].email ? found[1] : null;
}

export function keepBinding({ id, username }: UserAccount, email: string): void {
  const others = [...qvEmailMap()].filter(
    ([name, binding]) => binding.id !== id && !sameName(name, username),
  );
  store(new Map([...others, [username, { email, verified: true, ts: Date.now(), id }]]));
}

/** A binding follows its account to another name and ends with it: a later account of the old name has none. */
export function moveBinding(from: string, to: string | null): void {
  const bindings = qvEmailMap();
  for (const [name, binding] of [...bindings]) {
    if (!sameName(name, from)) continue;
    bindings.delete(name);
    if (to) bindings.set(to, binding);
  }
  store(bindings);
}
