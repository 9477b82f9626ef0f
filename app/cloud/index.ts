/** Registers the way to the data service, and what goes there. */
import * as connection from './connection.ts';
import * as dataSync from './work/data-sync.ts';

export function install(): void {
  for (const part of [connection, dataSync]) part.install();
}
