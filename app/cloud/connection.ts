/** The page's one connection to the tables, for accounts and shared work alike. */
import { define } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { type CloudClient, NimbrelCloud } from './client.ts';
import { answered } from './reply.ts';
import type { TableClient } from './table-client.ts';
import type { CloudRows, TableName } from './tables.ts';
import type { CloudClientConfig } from './transport.ts';

let database: CloudClient['database'] | null = null;

/** A page opened from a file has no server to ask. */
const mode = (): 'cloud' | 'local' => (location.protocol === 'file:' ? 'local' : 'cloud');

export function clientConfig(): CloudClientConfig {
  return {
    endpoint: operations.qvCloudEndpoint(),
    publishableKey: settings.publishableKey,
    oauthRelayBaseUrl: '',
  };
}

const operations = {
  NimbrelCloud,
  qvCloudEndpoint(): string {
    return location.origin;
  },
  qvCloudData: {
    ready: (): boolean => database !== null,
    mode,
    /** Only while `ready`. */
    table<N extends TableName>(name: N): TableClient<N> {
      if (!database) throw new Error('the page has no data service');
      return database.from(name);
    },
  },
};
type CloudOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends CloudOperations {}
}

type Rows<N extends TableName> = readonly Partial<CloudRows[N]>[];

/** A batch may name a key once: of several rows the last one, the newest, goes out. */
export function latestRows<N extends TableName>(rows: Rows<N>, key: keyof CloudRows[N]): Rows<N> {
  const keyed = new Map(rows.filter((row) => row[key]).map((row) => [row[key], row]));
  return [...rows.filter((row) => !row[key]), ...keyed.values()];
}

/** Fails with a `CloudFailure`, like `removeIn`; without rows nothing is asked. */
export async function upsert<N extends TableName>(
  table: N,
  rows: Rows<N>,
  key: keyof CloudRows[N] & string,
): Promise<void> {
  const latest = latestRows(rows, key);
  if (!latest.length) return;
  await answered(operations.qvCloudData.table(table).upsert(latest, { onConflict: key }));
}

export async function removeIn<N extends TableName>(
  table: N,
  key: keyof CloudRows[N] & string,
  values: readonly string[],
): Promise<void> {
  if (!values.length) return;
  await answered(operations.qvCloudData.table(table).delete().in(key, values));
}

/** Makes the client; nothing is asked of the service before somebody reads or writes. */
export function install(): void {
  define(operations);
  if (mode() === 'cloud') database = NimbrelCloud.createNimbrelCloud(clientConfig()).database;
}
