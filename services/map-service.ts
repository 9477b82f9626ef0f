/**
 * Stands in for the map service on this machine: tiles, districts, addresses and traffic of a made-up town.
 * Tests switch it to errors, delays and empty answers.
 */
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { describePlace, findRegion } from './gazetteer.ts';
import { type Layer, paintTile } from './tile-painter.ts';
import { roadsWithin } from './traffic.ts';

/**
 * Tests push these into `switches`. For one request a single switch applies as a whole; its fields
 * are not merged with those of others.
 */
interface Switch {
  /** The beginning of the paths that it concerns; all when missing. */
  path?: string;
  delayMs?: number;
  /** "error": the service's own error reply. "empty": success without contents. "broken": the line drops midway. */
  answer?: 'error' | 'empty' | 'broken';
  /** Any other status than 200, with an empty body. */
  status?: number;
}

export interface MapService {
  url: string;
  /** The last one that concerns a request counts. */
  switches: Switch[];
  /** Every request so far, as path and query. */
  requests: string[];
  /** Points a desktop configuration at this service. */
  config: Record<
    'amapKey' | 'amapUpstream' | 'vectorTileUpstream' | 'satelliteTileUpstream' | 'trafficTileUpstream',
    string
  >;
  close(): Promise<void>;
}

type Contents = Record<string, unknown>;
/**
 * Its message becomes the `info` of a failure reply. Errors of other kinds are thrown on by
 * `reply`.
 */
class ServiceError extends Error {}

/** What each interface answers with beside its status, and what it answers with when it has found nothing. */
const INTERFACES: Record<string, { find(query: URLSearchParams): Contents; empty: Contents }> = {
  '/v3/config/district': {
    find(query) {
      // A missing `subdistrict` counts as 1. For a municipality that yields the group with no
      // districts in it, for another city its districts.
      const region = findRegion(query.get('keywords') ?? '', Number(query.get('subdistrict') ?? 1));
      return { districts: region ? [region] : [] };
    },
    empty: { districts: [] },
  },
  '/v3/geocode/regeo': {
    find(query) {
      const [lng, lat] = (query.get('location') ?? '').split(',').map(Number);
      // A missing location becomes the single number 0, which leaves `lat` undefined, so it is
      // refused here too.
      if (!Number.isFinite(lat) || !Number.isFinite(lng)) throw new ServiceError('INVALID_PARAMS');
      // The streets are split off so that they appear only when `extensions=all` asks for them.
      const { roads, roadinters, ...address } = describePlace(lat, lng) as Contents;
      return { regeocode: query.get('extensions') === 'all' ? { ...address, roads, roadinters } : address };
    },
    empty: { regeocode: { formatted_address: [], addressComponent: {}, roads: [], roadinters: [] } },
  },
  '/v3/geocode/geo': {
    find(query) {
      // Zero levels, since only the name and the centre are used.
      const region = findRegion(query.get('address') ?? '', 0);
      return { geocodes: region ? [{ formatted_address: region.name, location: region.center }] : [] };
    },
    empty: { geocodes: [] },
  },
  '/v3/traffic/status/rectangle': {
    find(query) {
      // "121.46,31.22;121.48,31.24" becomes four numbers: west, south, east, north. `roadsWithin`
      // takes them latitude first, hence the other order below.
      const corners = (query.get('rectangle') ?? '').split(/[,;]/).map(Number);
      if (corners.length !== 4 || !corners.every(Number.isFinite)) throw new ServiceError('INVALID_PARAMS');
      const [west, south, east, north] = corners;
      const roads = query.get('extensions') === 'all' ? roadsWithin(south, west, north, east) : [];
      return { trafficinfo: { description: '', evaluation: {}, roads } };
    },
    empty: { trafficinfo: { description: [], evaluation: {}, roads: [] } },
  },
};

/**
 * A failure is told in the body alone; the HTTP status stays 200. The switch for errors is looked
 * at before the key, so it works without one. `path` must be a key of `INTERFACES`, which
 * `answerWith` checks beforehand.
 */
function reply(path: string, query: URLSearchParams, answer: Switch['answer']): Contents {
  const failure = (info: string, infocode: string) => ({ status: '0', info, infocode });
  if (answer === 'error') return failure('DAILY_QUERY_OVER_LIMIT', '10003');
  if (!query.get('key')) return failure('INVALID_USER_KEY', '10001');
  const { find, empty } = INTERFACES[path];
  try {
    // With "empty", `find` is not called, so unfit parameters raise no error then.
    return { status: '1', info: 'OK', infocode: '10000', ...(answer === 'empty' ? empty : find(query)) };
  } catch (error) {
    if (error instanceof ServiceError) return failure(error.message, '20000');
    throw error;
  }
}

/**
 * Painted tiles, shared by all map services started in this process.
 */
const tiles = new Map<string, Buffer>();

function tile(layer: Layer, query: URLSearchParams): Buffer {
  const [z, x, y] = ['z', 'x', 'y'].map((name) => Number(query.get(name)));
  const key = [layer, z, x, y].join();
  let picture = tiles.get(key);
  if (!picture) {
    picture = paintTile(layer, z, x, y);
    // Everything is dropped at once when a new tile meets more than 3000 kept ones, so the map
    // never holds more than 3001.
    if (tiles.size > 3000) tiles.clear();
    tiles.set(key, picture);
  }
  return picture;
}

/**
 * Gives the content type and body, or null for an unknown path, which the server turns into a 404.
 * Tiles are painted without a look at the key, and "error" does not change them.
 */
function answerWith(
  path: string,
  query: URLSearchParams,
  answer: Switch['answer'],
): [string, string | Buffer] | null {
  if (path === '/appmaptile')
    return [
      'image/png',
      answer === 'empty' ? '' : tile(query.get('style') === '6' ? 'aerial' : 'map', query),
    ];
  if (path === '/trafficengine/mapabc/traffictile') return ['image/png', tile('traffic', query)];
  if (!(path in INTERFACES)) return null;
  const json = JSON.stringify(reply(path, query, answer));
  // With a callback the JSON is wrapped in a call of that function, so that a page can load it as
  // a script.
  const callback = query.get('callback');
  return callback
    ? ['application/javascript;charset=UTF-8', `${callback}(${json})`]
    : ['application/json;charset=UTF-8', json];
}

function write(response: ServerResponse, type: string, body: string | Buffer, broken: boolean): void {
  // Counted in bytes, as a Chinese character takes three in UTF-8. The full length is announced
  // even when half is sent, which lets the client notice the break.
  response.writeHead(200, { 'Content-Type': type, 'Content-Length': Buffer.byteLength(body) });
  // The connection is cut only once the first half has been handed over; cutting it at once could
  // lose that half as well.
  if (broken) response.write(body.slice(0, body.length / 2), () => response.destroy());
  else response.end(body);
}

/** Starts the service on a free port of the loopback interface. */
export async function startMapService(): Promise<MapService> {
  const requests: string[] = [];
  // The server reads this very array, so switches must be added or removed in place; a new array
  // assigned to the service's field would have no effect.
  const switches: Switch[] = [];
  const server = createServer(async (request, response) => {
    const { pathname, searchParams, search } = new URL(request.url ?? '/', 'http://map');
    // Noted before any delay, so a test can see a request that is still waiting for its answer.
    requests.push(pathname + search);
    // After a delay for all paths and then an error for `/v3`, a `/v3` request fails without
    // delay, while a tile still waits.
    const on = switches.findLast(({ path }) => !path || pathname.startsWith(path)) ?? {};
    if (on.delayMs) await new Promise((resolve) => setTimeout(resolve, on.delayMs));
    const found = on.status ? null : answerWith(pathname, searchParams, on.answer);
    if (found) write(response, ...found, on.answer === 'broken');
    else response.writeHead(on.status ?? 404).end();
  });
  // Port 0 lets the system choose, so the address can be read only after listening has begun.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    url,
    switches,
    requests,
    config: {
      amapKey: 'demo-key',
      amapUpstream: url,
      vectorTileUpstream: url,
      satelliteTileUpstream: url,
      trafficTileUpstream: url,
    },
    close: () =>
      new Promise((closed) => {
        // `close` waits for open connections, and kept-alive ones could hold it up for long; the
        // next call ends them.
        server.close(() => closed());
        server.closeAllConnections();
      }),
  };
}
