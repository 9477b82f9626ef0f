/** How the tables and the codes answer: nothing rejects, a failure is the reply's `error`. */
import { type CloudError, CloudFailure, failureOf } from './failure.ts';

export type CloudReply<T> = { data: T; error: null } | { data: null; error: CloudError };

export async function replyOf<T>(work: () => Promise<T>): Promise<CloudReply<T>> {
  try {
    return { data: await work(), error: null };
  } catch (error) {
    return { data: null, error: failureOf(error) };
  }
}

/** For callers that have one place for all failures: what a reply brings, or its `CloudFailure`. */
export async function answered<T>(reply: PromiseLike<CloudReply<T>>): Promise<T> {
  const { data, error } = await reply;
  if (error) throw new CloudFailure(error);
  return data;
}
