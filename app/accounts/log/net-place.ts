/** Where this computer's connection comes from, as an outside service sees it. Asked only when one is configured. */

import { readKept, writeKept } from '../../core/kit/kept.ts';
import { define, expose } from '../../core/kit/registry.ts';
import { settings } from '../../core/kit/settings.ts';
import type { NetPlace } from '../../core/model/accounts.ts';
import { refreshLog } from './refresh.ts';

const CACHE = 'qv-net-info';
/**
 * Six hours. The test in qvNetInit is strict, so a stored answer exactly this old is asked for
 * again.
 */
const FRESH_MS = 6 * 3600_000;

type Stamped = NetPlace & { ts?: number };
let __qvNet: Stamped | null = null;

/**
 * Numbers, null or objects in a reply become '', so a place holds trimmed texts only.
 */
const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** The five texts of a place; none when nothing is known of it. */
function placeOf(source: unknown): NetPlace | null {
  const given = (source ?? {}) as Record<string, unknown>;
  const [ip, prov, city, district, isp] = ['ip', 'prov', 'city', 'district', 'isp'].map((key) =>
    text(given[key]),
  );
  // A district or an operator alone does not count: { isp: 'X' } gives null, which lets the next
  // source be tried.
  return ip || prov || city ? { ip, prov, city, district, isp } : null;
}

function cached(): Stamped | null {
  const stored = readKept(CACHE);
  const place = placeOf(stored);
  // A stored place without a usable time gets 0. It then looks decades old to qvNetInit, which
  // asks again, while qvNetSnapshot can still show it.
  return place && { ...place, ts: Number(stored.ts) || 0 };
}

/** Answers with a list: country, province, city, district, operator. */
export function readPrimary(reply: unknown): NetPlace | null {
  const { ip, location } = (reply as { data?: { ip?: unknown; location?: unknown } } | null)?.data ?? {};
  if (!Array.isArray(location) || !location.length) return null;
  const [country, prov, city, district, isp] = location;
  // An empty province gives way to the country. The city falls back to the province only when it
  // is null or missing; an empty text stays empty.
  return placeOf({ ip, prov: text(prov) || country, city: city ?? prov, district, isp });
}

/** Answers in English, with the operator as "AS4134 Chinanet, …". */
export function readFallback(reply: unknown): NetPlace | null {
  const { ip, region, city, org } = (reply ?? {}) as Record<string, unknown>;
  const [isp] = text(org)
    .replace(/^AS\d+\s*/, '')
    .split(/[,，]/);
  return placeOf({ ip, prov: region, city, isp });
}

async function ask(address: string | undefined, read: (reply: unknown) => NetPlace | null) {
  if (!address) return null;
  try {
    const reply = await fetch(address, { cache: 'no-store', signal: AbortSignal.timeout(15_000) });
    // The await inside the try matters: a body that is no JSON ends in the catch as null, like a
    // timeout or a lost connection, so the second service gets its turn.
    return reply.ok ? read(await reply.json()) : null;
  } catch {
    return null;
  }
}

const operations = {
  /** Looks the place up unless it was done in the last hours. */
  async qvNetInit(): Promise<void> {
    const [primary, fallback] = settings.placeServices;
    const held = cached();
    const age = Date.now() - (held?.ts ?? 0);
    // A negative age means that the clock has been set back since the stamp; without that test the
    // copy would count as fresh until long after its six hours.
    if (held && age >= 0 && age < FRESH_MS) {
      __qvNet = held;
      return;
    }
    const place = (await ask(primary, readPrimary)) ?? (await ask(fallback, readFallback));
    // With no answer the old copy and its old stamp stay, so the next call tries again.
    if (!place) return;
    __qvNet = { ...place, ts: Date.now() };
    writeKept(CACHE, __qvNet);
    refreshLog();
  },

  qvNetSnapshot(): NetPlace | null {
    // Passing through placeOf takes the time stamp off.
    return placeOf(__qvNet ?? cached());
  },

  qvNetText(place: NetPlace | null | undefined, short = false): string {
    if (!place) return '';
    const { ip = '', prov = '', city = '', district = '', isp = '' } = place;
    if (short) {
      // '杭州市' is shown as '杭州', followed by the operator. With neither city nor province the
      // operator is left out too, and the bare ip is returned.
      const where = (city || prov).replace(/市$/, '');
      return [where, where && isp].filter(Boolean).join(' · ') || ip;
    }
    // Where province and city bear the same name, as with '北京市', it appears once.
    const where = [prov, city !== prov && city, district].filter(Boolean).join(' ');
    return [ip, where, isp].filter(Boolean).join(' · ');
  },
};
type NetPlaceOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends NetPlaceOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvNet', () => __qvNet);
}
