/** Reads the accounts' tables. What comes from the service is checked before anybody uses it. */
import { qv } from '../../core/kit/registry.ts';
import type { AuditCarrierRow, Org } from '../../core/model/accounts.ts';
import { answered } from '../reply.ts';
import { type AccountRow, CLOUD_TABLES } from '../tables.ts';
import {
  isLogRow,
  logRowOf,
  qvIsRenameRow,
  qvIsTombRow,
  soundOrg,
  soundRow,
  tombIdOf,
} from './account-rows.ts';

export interface ServiceAccounts {
  accounts: AccountRow[];
  tombs: AccountRow[];
  renames: AccountRow[];
  /** The log rows without their entries. */
  logs: AccountRow[];
  orgs: Org[];
}

const LIGHT = Object.keys(CLOUD_TABLES.qv_accounts.columns).filter((column) => column !== 'region');

const sound = <T>(rows: readonly unknown[], check: (row: unknown) => T | null): T[] =>
  rows.map(check).filter((row) => row !== null);

/** A unit's logs are megabytes, and stand in the same column as the regions: signing in must not wait for them. */
export async function readAccounts(): Promise<ServiceAccounts> {
  const table = qv.qvCloudData.table('qv_accounts');
  const [light, orgs] = await Promise.all([
    answered(table.select(LIGHT.join())),
    answered(qv.qvCloudData.table('qv_orgs').select('*')),
  ]);
  const rows = sound(light, soundRow);
  const wanted = rows.filter((row) => !isLogRow(row) && !qvIsTombRow(row)).map(({ id }) => id);
  const regions = await answered(table.select('id,region').in('id', wanted));
  const regionOf = new Map(sound(regions, soundRow).map(({ id, region }) => [id, region]));
  const whole = rows.map((row) => ({ ...row, region: regionOf.get(row.id) ?? null }));
  return {
    accounts: whole.filter(
      (row) => row.username && !row.id.startsWith('__') && !row.username.startsWith('__'),
    ),
    tombs: whole.filter(qvIsTombRow),
    renames: whole.filter(qvIsRenameRow),
    logs: whole.filter(isLogRow),
    orgs: sound(orgs, soundOrg),
  };
}

/** One account, and whether it is deleted. */
export async function readAccount(id: string): Promise<{ row: AccountRow | undefined; isDeleted: boolean }> {
  const rows = sound(
    await answered(
      qv.qvCloudData
        .table('qv_accounts')
        .select('*')
        .in('id', [id, tombIdOf(id)]),
    ),
    soundRow,
  );
  return { row: rows.find((row) => row.id === id), isDeleted: rows.some(qvIsTombRow) };
}

/** When each of these log rows was last written. */
export async function readLogHeads(ids: readonly string[]): Promise<AccountRow[]> {
  const table = qv.qvCloudData.table('qv_accounts');
  return sound(await answered(table.select('id,updated_at').in('id', ids)), soundRow);
}

export async function readLogs(ids: readonly string[]): Promise<AuditCarrierRow[]> {
  const rows = await answered(qv.qvCloudData.table('qv_accounts').select('*').in('id', ids));
  return sound(rows, soundRow).map(logRowOf);
}
