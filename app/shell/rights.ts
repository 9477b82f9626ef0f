import { attempt, has } from '../core/kit/registry.ts';

/** Whether the signed-in user may do this; tells why not. Without accounts everybody may. */
export function allowed(page: 'archive' | 'spot' | 'config', right: 'btn' | 'edit', label: string): boolean {
  return !has('qvGuardBtn') || attempt('qvGuardBtn', page, right, label) === true;
}
