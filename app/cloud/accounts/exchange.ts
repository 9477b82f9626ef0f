/** How the accounts stand to the data service, and the order of what is asked of it. */
import { attempt, survived } from '../../core/kit/registry.ts';
import type { CloudSyncState } from '../../core/model/accounts.ts';
import { CloudFailure, statusOf } from '../failure.ts';

export const status: CloudSyncState = {
  mode: 'init',
  ready: false,
  online: false,
  pulled: false,
  lastErr: '',
  lastCode: '',
  lastDetail: '',
  lastSyncAt: 0,
};

/** How often the service was out of reach, or has refused something. What was heard of it before is old then. */
let outages = 0;
export const noteOutage = (): void => void outages++;
export const outagesSoFar = (): number => outages;

let turn: Promise<unknown> = Promise.resolve();

/**
 * Runs after all that was asked before: what one exchange decides rests on what the former has read or written. Never
 * fails; the bar tells how it ended, and so does the result.
 */
export function exchange(work: () => Promise<unknown>): Promise<boolean> {
  const result = turn.then(async () => {
    try {
      await work();
      Object.assign(status, {
        online: true,
        lastErr: '',
        lastCode: '',
        lastDetail: '',
        lastSyncAt: Date.now(),
      });
      return true;
    } catch (error) {
      if (!(error instanceof CloudFailure)) survived('exchange', error);
      Object.assign(status, { online: false }, statusOf(error));
      noteOutage();
      return false;
    } finally {
      attempt('qvCloudRenderBar');
    }
  });
  turn = result;
  return result;
}
