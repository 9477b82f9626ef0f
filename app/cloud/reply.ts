/** How the tables and the codes answer: nothing rejects, a failure is the reply's `error`. */
import { type CloudError, failureOf } from './failure.ts';

export type CloudReply<T> = { data: T; error: null } | { data: null; error: CloudError };

export async function replyOf<T>(work: () => Promise<T>): Promise<CloudReply<T>> {
  try {
    return { data: await work(), error: null };
  } catch (error) {
    return { data: null, error: failureOf(error) };
  }
}
