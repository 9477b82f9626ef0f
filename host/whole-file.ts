/** Small files that the next start depends on. */
import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';

/** All or nothing: a full disk, a kill or a power cut leaves the former file, or none. */
export function writeWhole(file: string, text: string, mode = 0o666): void {
  const aside = `${file}.${process.pid}`;
  try {
    const handle = openSync(aside, 'w', mode);
    try {
      writeFileSync(handle, text);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    renameSync(aside, file);
  } catch (error) {
    rmSync(aside, { force: true });
    throw error;
  }
}
