/**
 * The sign-in that this computer remembers. The password is encrypted under a key that the page can use but not read;
 * where there is none, the name alone is kept.
 */
import { openDB } from 'idb';
import { sameName } from '../names.ts';

const PLACE = 'qv.gate.rem';
const KEYS = 'quilvane-keys';
const NAME = 'gate';

interface Remembered {
  name: string;
  password: string;
}

interface Stored {
  u: string;
  /** Base64: twelve random bytes, then the encrypted password. */
  c?: string;
}

async function keyOf(make: boolean): Promise<CryptoKey | null> {
  const database = await openDB(KEYS, 1, { upgrade: (fresh) => void fresh.createObjectStore(NAME) });
  try {
    const known = (await database.get(NAME, NAME)) as CryptoKey | undefined;
    if (known || !make) return known ?? null;
    const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
      'encrypt',
      'decrypt',
    ]);
    await database.put(NAME, key, NAME);
    return key;
  } finally {
    database.close();
  }
}

const toText = (bytes: Uint8Array): string => btoa(String.fromCharCode(...bytes));
const toBytes = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (char) => char.charCodeAt(0));

async function encrypt(password: string): Promise<string | undefined> {
  try {
    const key = await keyOf(true);
    if (!key) return undefined;
    const iv = crypto.getRandomValues(new Uint8Array(12));
    const data = await crypto.subtle.encrypt(
      { name: 'AES-GCM', iv },
      key,
      new TextEncoder().encode(password),
    );
    return toText(new Uint8Array([...iv, ...new Uint8Array(data)]));
  } catch {
    // A page that is served over the network without a certificate has no such keys.
    return undefined;
  }
}

async function decrypt(text: string): Promise<string> {
  try {
    const key = await keyOf(false);
    if (!key) return '';
    const bytes = toBytes(text);
    const iv = bytes.slice(0, 12);
    return new TextDecoder().decode(
      await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, bytes.slice(12)),
    );
  } catch {
    return '';
  }
}

/** Up to now the password lay there readable. */
function readOldForm(text: string): Remembered | null {
  try {
    const { u, p } = JSON.parse(new TextDecoder().decode(toBytes(text))) as { u?: unknown; p?: unknown };
    return typeof u === 'string' && u ? { name: u, password: typeof p === 'string' ? p : '' } : null;
  } catch {
    return null;
  }
}

function readStored(text: string): Stored | null {
  try {
    const stored = JSON.parse(text) as Stored | null;
    return typeof stored?.u === 'string' && stored.u ? stored : null;
  } catch {
    return null;
  }
}

const write = (stored: Stored): void => {
  try {
    localStorage.setItem(PLACE, JSON.stringify(stored));
  } catch {
    // The user types it again.
  }
};

export function forget(): void {
  latest++;
  localStorage.removeItem(PLACE);
}

/** Of two that overlap, the later one counts. */
let latest = 0;

export async function remember({ name, password }: Remembered): Promise<void> {
  const mine = ++latest;
  const c = await encrypt(password);
  if (mine === latest) write({ u: name, c });
}

/** The signed-in user has another password now. It is remembered where the former one was. */
export function follow(changed: Remembered): void {
  if (sameName(recall()?.name ?? '', changed.name)) void remember(changed);
}

/** The name at once; the password, empty where it can't be had, follows. */
export function recall(): { name: string; password: Promise<string> } | null {
  const text = localStorage.getItem(PLACE);
  if (!text) return null;
  const stored = readStored(text);
  if (stored) return { name: stored.u, password: stored.c ? decrypt(stored.c) : Promise.resolve('') };
  const old = readOldForm(text);
  if (!old) return null;
  void remember(old);
  return { name: old.name, password: Promise.resolve(old.password) };
}
