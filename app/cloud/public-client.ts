/** The client of the hosted online edition, for its one-time codes: it sends them by mail to pages of its own only. */
import { define } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { type CloudClient, NimbrelCloud } from './client.ts';
import type { CloudClientConfig } from './transport.ts';

interface PublicClient {
  __QV_CLOUD_PUBLIC__?: CloudClientConfig;
  __qvCloud?: CloudClient;
  /** This page is one of the hosted edition's. */
  __qvOtpReady?: boolean;
}
declare module '../core/kit/registry.ts' {
  interface Registry extends PublicClient {}
}

export function install(): void {
  const { hostedEdition: endpoint, publishableKey } = settings;
  if (!endpoint) return;
  const config = { endpoint, publishableKey, oauthRelayBaseUrl: '' };
  define({
    __QV_CLOUD_PUBLIC__: config,
    __qvCloud: NimbrelCloud.createNimbrelCloud(config),
    __qvOtpReady: location.hostname === new URL(endpoint).hostname,
  } satisfies PublicClient);
}
