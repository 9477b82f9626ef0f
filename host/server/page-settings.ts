/** The few settings that the page may know, as a script that runs before it. */
import type { PageSettings } from '../../app/core/kit/settings.ts';
import { upstreamSetting } from '../upstreams.ts';
import type { Exchange } from './index.ts';
import { SCRIPT, send } from './replies.ts';

export function settingsHandler({ reply, options }: Exchange): void {
  const config = options.getConfig();
  const settings: PageSettings = {
    publishableKey: config.publishableKey ?? '',
    // Whether another service has a model, only that service knows.
    modelConfigured: Boolean(upstreamSetting(config, 'cloudUpstream') || config.modelUpstream),
    modelFallback: [config.modelFallback ?? []].flat().map(String),
    factoryPassword: config.factoryPassword ?? '',
    initialPasswords: [config.initialPasswords ?? []].flat().map(String),
    placeServices: [config.placeServices ?? []].flat().map(String),
  };
  send(reply, 200, `globalThis.QV_SETTINGS = ${JSON.stringify(settings)};`, SCRIPT);
}
