/** The first administrator: accounts are made by administrators, so the service itself has to make one. */
import { reservedName } from '../../app/accounts/names.ts';
import { newPasswordProblem, qvFw2hw, qvHashPwd, qvNewSalt } from '../../app/accounts/password.ts';
import type { AccountRow } from '../../app/cloud/tables.ts';
import type { CloudDatabase } from './database.ts';

export interface NewAdministrator {
  name: string;
  password: string;
  again: string;
}

export type Accounts = readonly Partial<AccountRow>[];

export function accountsIn(database: CloudDatabase): Accounts {
  const columns = ['username', 'pwd_hash', 'role', 'active'];
  const { rows } = database.read('qv_accounts', { columns, order: [], offset: 0, limit: null, filters: [] });
  return JSON.parse(rows);
}

/** Whether nobody can sign in and administer. */
export function lacksAdministrator(accounts: Accounts): boolean {
  return !accounts.some(({ role, active, pwd_hash }) => role === 'admin' && active && pwd_hash);
}

/** Signing in reads the name in the same way. */
const tidy = (name: string) => qvFw2hw(name).trim();

/** Why the service takes no such name; null when it does. */
export function nameProblem(accounts: Accounts, typed: string): string | null {
  const name = tidy(typed);
  if (!name) return '请填写用户名';
  const reserved = reservedName(name);
  if (reserved) return reserved;
  const taken = accounts.some(({ username }) => username?.toLowerCase() === name.toLowerCase());
  return taken ? `已存在同名用户「${name}」，请换一个用户名` : null;
}

export const passwordProblem = ({ password, again }: Omit<NewAdministrator, 'name'>) =>
  newPasswordProblem(qvFw2hw(password), qvFw2hw(again));

export function administratorRow(
  { name, password }: Omit<NewAdministrator, 'again'>,
  id = `u_${Date.now()}`,
): AccountRow {
  const salt = qvNewSalt();
  return {
    id,
    username: tidy(name),
    pwd_hash: qvHashPwd(qvFw2hw(password), salt),
    salt,
    role: 'admin',
    display_name: null,
    org_id: null,
    pages: ['all'],
    edit_pages: ['all'],
    btn_pages: ['all'],
    can_edit: true,
    active: true,
    region: null,
    updated_at: new Date().toISOString(),
  };
}

/** Gives the name as it was stored. */
export function createAdministrator(
  database: CloudDatabase,
  given: Omit<NewAdministrator, 'again'>,
  id?: string,
): string {
  const row = administratorRow(given, id);
  database.upsert('qv_accounts', [{ ...row }]);
  return row.username;
}
