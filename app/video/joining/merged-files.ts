/**
 * Merged videos lie in the browser's private file system: an hour of them doesn't fit into memory. Whoever uses one
 * holds it by a lock, which ends with the window at the latest; what nobody holds is deleted.
 */
const FOLDER = 'merged-videos';
/** While a file is being written, another one of the same name with a further ending lies beside it. */
const lockOf = (name: string): string => `${FOLDER}/${name.split('.')[0]}`;

export async function mergedFolder(): Promise<FileSystemDirectoryHandle> {
  return (await navigator.storage.getDirectory()).getDirectoryHandle(FOLDER, { create: true });
}

/** Keeps a merged video until the function that it gives is called. */
export function holdMerged(name: string): Promise<() => void> {
  return new Promise((resolve, reject) => {
    const held = () => new Promise<void>((release) => resolve(release));
    navigator.locks.request(lockOf(name), { mode: 'shared' }, held).catch(reject);
  });
}

async function sweep(): Promise<void> {
  const folder = await mergedFolder();
  for await (const name of folder.keys())
    await navigator.locks.request(lockOf(name), { ifAvailable: true }, async (lock) => {
      if (lock) await folder.removeEntry(name);
    });
}

/** Deletes what no window holds, also what earlier sessions left. What can't go now goes the next time. */
export function sweepMerged(): void {
  sweep().catch(() => {});
}
