/** The e-mail addresses bound on this computer, by user name: the service's accounts carry none. */
import { sameName } from './names.ts';

const MAP = 'quilvane_v2_email_map';

export interface EmailBinding {
  email: string;
  verified: boolean;
  /** In ms. */
  ts: number;
}

export function emailBindings(): Map<string, EmailBinding> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(MAP) ?? '{}');
    return new Map(Object.entries(stored ?? {}));
  } catch {
    return new Map();
  }
}

export function storeBindings(bindings: ReadonlyMap<string, EmailBinding>): void {
  try {
    localStorage.setItem(MAP, JSON.stringify(Object.fromEntries(bindings)));
  } catch {
    // The account itself still has the address.
  }
}

/** A binding follows its account to another name and ends with it: a later account of the old name has none. */
export function moveBinding(from: string, to: string | null): void {
  const bindings = emailBindings();
  for (const [name, binding] of [...bindings]) {
    if (!sameName(name, from)) continue;
    bindings.delete(name);
    if (to) bindings.set(to, binding);
  }
  storeBindings(bindings);
}
