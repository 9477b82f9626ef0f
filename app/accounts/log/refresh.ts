import { byId } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';

let pending = false;

/** Shows new entries soon, if somebody looks at the log. */
export function refreshLog(): void {
  if (pending) return;
  pending = true;
  after(200, () => {
    pending = false;
    if (byId('umPaneAudit')?.checkVisibility()) qv.qvUmRenderAudit();
  });
}
