/** Which files of the program have come to harm: security software takes some away, and copies break off. */
import { readFileSync, statSync } from 'node:fs';
import { join, normalize } from 'node:path';

/** Written by the packager: the size of each file, by its path. */
const LIST = 'files.json';

function sizeOf(file: string): number | undefined {
  try {
    return statSync(file).size;
  } catch {
    return undefined;
  }
}

/** Those that are missing or have another size; null when even their list is missing. */
export function damagedFiles(folder: string): string[] | null {
  try {
    const sizes: Record<string, number> = JSON.parse(readFileSync(join(folder, LIST), 'utf8'));
    return Object.keys(sizes)
      .filter((name) => sizeOf(join(folder, name)) !== sizes[name])
      .map(normalize);
  } catch {
    return null;
  }
}
