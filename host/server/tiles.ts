/**
 * Map tiles: from the pack shipped with the program, else from the user's cache, else from the map service and
 * then kept. A tile that can't be had is answered with a filler, so that the map shows no broken picture.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { DesktopConfig } from '../config.ts';
import { upstreamOrigin, upstreamSetting } from '../upstreams.ts';
import type { Exchange } from './exchange.ts';
import { reachOf } from './reach.ts';
import { safeFile, send } from './replies.ts';
import { openUpstream } from './upstream.ts';

interface Tile {
  layer: 'vec' | 'sat';
  z: number;
  x: number;
  y: number;
}

const IDLE_MS = 20_000;
const TRANSPARENT_PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4AWNgYGBgAAAABQABV4bGsgAAAABJRU5ErkJggg==',
  'base64',
);

function tilePath(root: string, { layer, z, x, y }: Tile): string {
  return join(root, 'tiles', layer, String(z), String(x), `${y}.png`);
}

const UPSTREAMS = { vec: 'vectorTileUpstream', sat: 'satelliteTileUpstream' } as const;
const QUERIES = { vec: 'lang=zh_cn&size=1&scale=1&style=8', sat: 'style=6' };

/** The tile's address at the map service; neighbours spread over its four hosts. */
function onlineTile(config: Partial<DesktopConfig>, { layer, z, x, y }: Tile): string {
  const host = ((x + y) % 4) + 1;
  return `${upstreamOrigin(config, UPSTREAMS[layer], host)}/appmaptile?${QUERIES[layer]}&x=${x}&y=${y}&z=${z}`;
}

/** Proxies answer for the map service with pages; content types don't tell, since relays send pictures as text. */
const isPage = (body: Buffer): boolean => /^\s*</.test(body.toString());

/** The whole picture, or null when there is none or it arrived in part only. */
async function fetchTile(config: Partial<DesktopConfig>, tile: Tile): Promise<Buffer | null> {
  const url = onlineTile(config, tile);
  const upstream = await reachOf(upstreamSetting(config, UPSTREAMS[tile.layer])).open(() =>
    openUpstream(url, { headers: { 'User-Agent': 'quilvane-desktop/1.0' }, idleMs: IDLE_MS }),
  );
  return new Promise((done) => {
    upstream.on('error', () => done(null));
    upstream.on('response', (answer) => {
      if (answer.statusCode !== 200) {
        answer.resume();
        done(null);
        return;
      }
      const pieces: Buffer[] = [];
      answer.on('error', () => done(null));
      answer.on('data', (piece: Buffer) => pieces.push(piece));
      answer.on('end', () => {
        const body = Buffer.concat(pieces);
        done(body.length && !isPage(body) ? body : null);
      });
    });
    upstream.end();
  });
}

/** Written aside and then moved, so that a crash or a second request never leaves half a picture. */
async function keep(file: string, picture: Buffer): Promise<void> {
  const aside = `${file}.${randomUUID()}`;
  try {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(aside, picture);
    await rename(aside, file);
  } catch (error) {
    await rm(aside, { force: true }).catch(() => {});
    throw error;
  }
}

export async function tileHandler({ reply, path, options }: Exchange): Promise<void> {
  const address = /^\/tiles(-sat)?\/(\d{1,2})\/(\d{1,7})\/(\d{1,7})\.png$/.exec(path);
  if (!address) return send(reply, 404, 'bad tile');
  const [z, x, y] = address.slice(2).map(Number);
  if (z > 20 || x >= 2 ** z || y >= 2 ** z) return send(reply, 404, 'tile out of range');
  const tile: Tile = { layer: address[1] ? 'sat' : 'vec', z, x, y };
  const from = (source: string) => ({ 'X-QV-Tile': source });

  const preset = tilePath(options.appDir, tile);
  if (existsSync(preset)) return safeFile(reply, preset, from('preset'));
  const cached = tilePath(options.userDataDir, tile);
  if (existsSync(cached)) return safeFile(reply, cached, from('cache'));

  const config = options.getConfig();
  const picture =
    config.onlineTileFallback === false ? null : await fetchTile(config, tile).catch(() => null);
  if (!picture) return send(reply, 200, TRANSPARENT_PNG, 'image/png', from('offline'));
  await keep(cached, picture).catch((error: Error) => options.log('tile-cache', error.message));
  send(reply, 200, picture, 'image/png', from('online-cached'));
}
