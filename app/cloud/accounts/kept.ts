/** Records in local storage. Other windows write them too, so they are read at each use. */
import { isRecord } from '../../core/model/sound-records.ts';

export interface Kept<T extends object> {
  read(): T;
  write(value: T): void;
}

/** `none` is what an absent or unreadable record stands for. */
export function kept<T extends object>(key: string, none: () => T): Kept<T> {
  /** What storage has no room for counts until the page closes. */
  let unstored: T | null = null;
  return {
    read() {
      if (unstored) return unstored;
      try {
        const value: unknown = JSON.parse(localStorage.getItem(key) ?? 'null');
        return isRecord(value) ? (value as T) : none();
      } catch {
        return none();
      }
    },
    write(value) {
      try {
        localStorage.setItem(key, JSON.stringify(value));
        unstored = null;
      } catch {
        unstored = value;
      }
    },
  };
}
