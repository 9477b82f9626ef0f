/** Small records in local storage that the page can do without: what is damaged counts as missing. */
import { tolerate } from './registry.ts';

export function readKept(key: string): Record<string, unknown> {
  const stored: unknown = tolerate(key, () => JSON.parse(localStorage.getItem(key) ?? 'null'));
  return { ...(stored as object | null) };
}

export function writeKept(key: string, record: object): void {
  tolerate(key, () => localStorage.setItem(key, JSON.stringify(record)));
}
