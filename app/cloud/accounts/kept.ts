/** Records beside the accounts, which are stored with them. Other windows write them too, so they are read at each use. */
import { diskRecord } from '../../accounts/disk.ts';
import { isRecord } from '../../core/model/sound-records.ts';

interface Kept<T extends object> {
  read(): T;
  write(value: T): void;
}

/** `none` is what an absent or unreadable record stands for. */
export function kept<T extends object>(key: string, none: () => T): Kept<T> {
  const record = diskRecord(key);
  return {
    read() {
      try {
        const value: unknown = JSON.parse(record.read() ?? 'null');
        return isRecord(value) ? (value as T) : none();
      } catch {
        return none();
      }
    },
    write: (value) => record.write(JSON.stringify(value)),
  };
}
