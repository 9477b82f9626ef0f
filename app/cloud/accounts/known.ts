/** What the data service is known to hold of the accounts, beside those of this page. */
import { qv } from '../../core/kit/registry.ts';
import type { PlatformStore } from '../../core/model/accounts.ts';
import { contentOf } from './account-rows.ts';
import { kept } from './kept.ts';
import type { Known } from './merge.ts';

export const storeHere = (): PlatformStore => qv.state.__platform ?? qv.loadPlatform();

/** Before the first exchange ever, whatever is stored here counts as known: only later edits are this machine's own. */
function asStored(): Known {
  const { users, orgs } = storeHere();
  const contents = users.map((user) => [user.id, { ...contentOf(user), pwd_hash: undefined }]);
  return { users: Object.fromEntries(contents), orgs: Object.fromEntries(orgs.map((org) => [org.id, org])) };
}

/** Stored, so that edits made without a network outlive a restart, and windows agree. */
export const known = kept<Known>('quilvane_v2_cloud_known', () => {
  const found = asStored();
  known.write(found);
  return found;
});
