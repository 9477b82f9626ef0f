import { qv } from '../core/kit/registry.ts';

/** Whether the signed-in user may do this; tells why not. */
export function allowed(page: 'archive' | 'spot' | 'config', right: 'btn' | 'edit', label: string): boolean {
  return qv.qvGuardBtn(page, right, label);
}
