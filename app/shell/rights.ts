import { html, type Markup } from '../core/kit/markup.ts';
import { qv } from '../core/kit/registry.ts';

type Asked = readonly [page: 'archive' | 'spot' | 'config', right: 'btn' | 'edit', label: string];

/** Whether the signed-in user may do this; tells why not. */
export const allowed = (...asked: Asked): boolean => qv.qvGuardBtn(...asked);

/**
 * For the button that answers a question: it asks again for the right under which the question was opened, which may have
 * been taken away since.
 */
export const stillAllowed = (...asked: Asked): Markup => html` data-right="${JSON.stringify(asked)}"`;
