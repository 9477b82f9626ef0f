/*
 * Reads a whole IndexedDB store inside the browser and rebuilds it in the test as key to decoded
 * text.
 */
import type { Page } from 'playwright-core';

/** The work state's parts as they are in the page's database. */
export async function storedParts(page: Page): Promise<Map<string, string>> {
  const parts = await page.evaluate(async () => {
    const answer = <T>(request: IDBRequest<T>) =>
      new Promise<T>((done, failed) => {
        request.onsuccess = () => done(request.result);
        request.onerror = () => failed(request.error);
      });
    // Without a version this opens the current one; a missing database would be created empty, and
    // the transaction would throw.
    const db = await answer(indexedDB.open('quilvane'));
    const rows: { key: string; bytes: Uint8Array }[] = await answer(
      db.transaction('parts').objectStore('parts').getAll(),
    );
    db.close();
    // Pairs, because a Map would not survive the way out of `evaluate`.
    return rows.map(({ key, bytes }): [string, string] => [key, new TextDecoder().decode(bytes)]);
  });
  return new Map(parts);
}
