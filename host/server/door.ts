/**
 * Who may come in. Every site that the user visits can have the browser send requests here: under a name of its
 * own that leads to this machine, or from its own pages.
 */
import { X509Certificate } from 'node:crypto';
import { isIP } from 'node:net';
import type { Certificate, Exchange } from './exchange.ts';

const OWN_NAMES = ['127.0.0.1', 'localhost', '[::1]'];

/** Whether this server may be called so; on a network, its certificate says how it is called there. */
function ownName(host: string, certificate: Certificate | null): boolean {
  const name = host.replace(/:\d+$/, '').toLowerCase();
  if (OWN_NAMES.includes(name)) return true;
  if (!certificate) return false;
  const proof = new X509Certificate(certificate.cert);
  const plain = name.replace(/[[\]]/g, '');
  return Boolean(isIP(plain) ? proof.checkIP(plain) : proof.checkHost(plain));
}

/** Whether the browser names another site as the sender. Programs that are no browser name none. */
function fromElsewhere({ headers }: Exchange['request'], secure: boolean): boolean {
  const site = headers['sec-fetch-site'];
  if (site) return site !== 'same-origin' && site !== 'none';
  return headers.origin !== undefined && headers.origin !== `http${secure ? 's' : ''}://${headers.host}`;
}

/** Why a request is refused, or null. From elsewhere, links to the page may be followed, and nothing else. */
export function refusal({ request, path, options }: Exchange): string | null {
  const { headers, method } = request;
  if (!ownName(headers.host ?? '', options.certificate)) return 'host not allowed';
  if (!fromElsewhere(request, options.certificate !== null)) return null;
  const opensPage =
    method === 'GET' &&
    headers['sec-fetch-mode'] === 'navigate' &&
    headers['sec-fetch-dest'] === 'document' &&
    !/^\/(\.|__qv|tiles)/.test(path);
  return opensPage ? null : 'cross-site request refused';
}
