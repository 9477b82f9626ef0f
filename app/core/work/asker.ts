/** Who asks for what takes a while: whoever has signed in since then neither gets the answer nor hears of it. */
import { qv } from '../kit/registry.ts';

export const account = (): string => qv.qvCurrentUser()?.id ?? '';

/** Tells later whether whoever is signed in now still is. */
export function asker(): () => boolean {
  const by = account();
  return () => account() === by;
}
