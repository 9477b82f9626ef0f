/** The few settings that the page may know, as a script that runs before it. */
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import type { Contact, PageSettings } from '../../app/core/kit/settings.ts';
import { upstreamSetting } from '../upstreams.ts';
import type { Exchange } from './exchange.ts';
import { SCRIPT, send } from './replies.ts';

const PICTURES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
};

/** The picture as an address that holds it; empty without one. */
function pictureIn(file: unknown): string {
  const type = typeof file === 'string' && PICTURES[extname(file).toLowerCase()];
  if (!type) return '';
  try {
    return `data:${type};base64,${readFileSync(file as string, 'base64')}`;
  } catch {
    return '';
  }
}

const text = (setting: unknown): string => (typeof setting === 'string' ? setting.trim() : '');
const address = (setting: unknown): URL | null => {
  const url = URL.canParse(text(setting)) ? new URL(text(setting)) : null;
  return url && /^https?:$/.test(url.protocol) ? url : null;
};
const contact = (id: unknown, file: unknown): Contact => ({ id: text(id), code: pictureIn(file) });

export function settingsHandler({ reply, options }: Exchange): void {
  const config = options.getConfig();
  const elsewhere = upstreamSetting(config, 'cloudUpstream');
  // A unit's service gives its page to whoever asks; desktops are asked by nobody but their own user.
  const { factoryPassword = '', initialPasswords = [] } = options.accessKey ? {} : config;
  const settings: PageSettings = {
    version: options.version,
    ownService: !elsewhere && !options.accessKey,
    publishableKey: config.publishableKey ?? '',
    modelFallback: [config.modelFallback ?? []].flat().map(String),
    factoryPassword,
    initialPasswords: [initialPasswords].flat().map(String),
    placeServices: [config.placeServices ?? []].flat().map(String),
    // Whether another service has a model, only that service knows.
    modelConfigured: Boolean(elsewhere || config.modelUpstream),
    hostedEdition: address(config.hostedEdition)?.origin ?? '',
    clientDownload: address(config.clientDownload)?.href ?? '',
    adminContact: contact(config.adminContact, config.adminContactCode),
    newsChannel: contact(config.newsChannel, config.newsChannelCode),
    trafficTiles: address(config.trafficTileUpstream)?.origin ?? '',
    directTiles: config.onlineTileFallback !== false && !config.vectorTileUpstream,
  };
  send(reply, 200, `globalThis.QV_SETTINGS = ${JSON.stringify(settings)};`, SCRIPT);
}
