/**
 * Who may come in. The server listens on this machine only, but every site that the user visits can have the
 * browser send requests here: under a name of its own that leads to this machine, or from its own pages.
 */
import type { Exchange } from './index.ts';

const OWN_NAMES = ['127.0.0.1', 'localhost', '[::1]'];

const hostName = (host: string) => host.replace(/:\d+$/, '').toLowerCase();

/** Whether the browser names another site as the sender. Programs that are no browser name none. */
function fromElsewhere(headers: Exchange['request']['headers']): boolean {
  const site = headers['sec-fetch-site'];
  if (site) return site !== 'same-origin' && site !== 'none';
  return headers.origin !== undefined && headers.origin !== `http://${headers.host}`;
}

/** Why a request is refused, or null. From elsewhere, links to the page may be followed, and nothing else. */
export function refusal({ request, path }: Exchange): string | null {
  const { headers, method } = request;
  if (!OWN_NAMES.includes(hostName(headers.host ?? ''))) return 'host not allowed';
  if (!fromElsewhere(headers)) return null;
  const opensPage =
    method === 'GET' &&
    headers['sec-fetch-mode'] === 'navigate' &&
    headers['sec-fetch-dest'] === 'document' &&
    !/^\/(\.|__qv|tiles)/.test(path);
  return opensPage ? null : 'cross-site request refused';
}
