/** Entries of local storage that are dispensable: where they can't be read or written, the page goes on without. */

export function readEntry(key: string): string {
  try {
    return localStorage.getItem(key) ?? '';
  } catch {
    return '';
  }
}

/** Nothing removes the entry. */
export function writeEntry(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  } catch {
    // No room.
  }
}
