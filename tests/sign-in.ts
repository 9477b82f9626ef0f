/** The way through the login gate, for browser tests and benchmarks. */
import type { Page } from 'playwright-core';
import { qvHashPwd } from '../app/accounts/password.ts';
import type { AccountRow } from '../app/cloud/tables.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';

declare const qv: Registry;

/** Who is signed in where a test doesn't say: an administrator. */
const TESTER = { username: '测试员', password: 'green-wave' };
export const accounts = (rights: Partial<UserAccount> = {}) => ({
  users: [
    {
      id: 'u_1',
      username: TESTER.username,
      role: 'admin',
      active: true,
      pages: ['all'],
      editPages: ['all'],
      btnPages: ['all'],
      canEdit: true,
      salt: 'test',
      pwdHash: qvHashPwd(TESTER.password, 'test'),
      ...rights,
    },
  ],
});

interface Session {
  /** The tester unless given. */
  username?: string;
  /** The page begins with the seed archive: it installs that and loads itself anew. */
  seeded?: boolean;
}

/** Passes the login gate, as every user does after each start. */
async function signIn(page: Page, { username = TESTER.username, seeded = false }: Session): Promise<void> {
  const signedIn = ({ username, password, seeded }: typeof given): boolean => {
    const isReplaced =
      sessionStorage.getItem('qv-seed-skip') || (seeded && !localStorage.getItem('qv-seed-ver'));
    if (isReplaced || document.documentElement.dataset.ready === undefined) return false;
    const cloud = qv.qvCloudState();
    if (cloud.mode === 'cloud' && !cloud.pulled) return false;
    if (!qv.qvLogin(username, password)) throw new Error('the test could not sign in');
    // Nothing is to remind the test of it.
    document.getElementById('toast')?.setAttribute('hidden', '');
    return true;
  };
  // By this side's clock: tests hold the page's.
  const given = { ...TESTER, username, seeded };
  // While a page is being replaced, it can't be asked.
  const tried = () =>
    page.evaluate(signedIn, given).catch((error: Error) => {
      if (!error.message.includes('context was destroyed')) throw error;
      return false;
    });
  while (!(await tried())) await new Promise((resolve) => setTimeout(resolve, 10));
}

/** Makes the page sign in again whenever a test loads it anew. */
export function staySignedIn(page: Page, session: Session = {}): void {
  const [load, reload] = [page.goto.bind(page), page.reload.bind(page)];
  page.goto = async (...args) => {
    const reply = await load(...args);
    await signIn(page, session);
    return reply;
  };
  page.reload = async (...args) => {
    const reply = await reload(...args);
    await signIn(page, session);
    return reply;
  };
}

/**
 * Changes the rights of who is signed in, as an administrator does it on another computer: what is changed in the page's
 * memory alone, the next answer of the service takes back.
 */
export async function giveRights(
  page: Page,
  rights: Partial<Pick<AccountRow, 'pages' | 'edit_pages'>>,
): Promise<void> {
  const give = async (given: typeof rights): Promise<boolean> => {
    const accounts = qv.qvCloudData.table('qv_accounts');
    const { data } = await accounts.select('*').in('id', [qv.qvCurrentUser()!.id]);
    // The page may still have to tell the service of its account.
    if (!data?.length) return false;
    await accounts.upsert([{ ...data[0], ...given }], { onConflict: 'id' });
    return qv.qvCloudPull();
  };
  while (!(await page.evaluate(give, rights))) await new Promise((resolve) => setTimeout(resolve, 10));
}
