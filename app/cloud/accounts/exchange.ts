/** How the accounts stand to the data service, and the order of what is asked of it. */
import { attempt } from '../../core/kit/registry.ts';
import type { CloudSyncState } from '../../core/model/accounts.ts';

export const status: CloudSyncState = {
  mode: 'init',
  ready: false,
  online: false,
  pulled: false,
  lastErr: '',
  lastSyncAt: 0,
};

let turn: Promise<unknown> = Promise.resolve();

/**
 * Runs after all that was asked before: what one exchange decides rests on what the former has read or written. Never
 * fails; the bar tells how it ended, and so does the result.
 */
export function exchange(failure: string, work: () => Promise<unknown>): Promise<boolean> {
  const result = turn.then(async () => {
    try {
      await work();
      Object.assign(status, { online: true, lastErr: '', lastSyncAt: Date.now() });
      return true;
    } catch (error) {
      Object.assign(status, { online: false, lastErr: (error as Error).message || failure });
      return false;
    } finally {
      attempt('qvCloudRenderBar');
    }
  });
  turn = result;
  return result;
}
