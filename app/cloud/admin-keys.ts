import { state } from '../core/work/state.ts';

/** The keys of the accounts whose work everybody sees. */
export const adminKeys = (): Set<string> =>
  new Set(
    (state.__platform?.users ?? [])
      .filter(({ role }) => role === 'admin')
      .map(({ username }) => username.trim().toLowerCase()),
  );
