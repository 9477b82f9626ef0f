/**
 * Districts of a city, asked of the map service once a city and held in memory only. A chosen district moves the
 * maps; the city scope, rights and stored data stay with the city.
 */

import { qvHasLL } from '../../core/junction/positions.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import type { LatLng } from '../../core/model/place.ts';
import { page } from '../../core/work/page.ts';
import { cityCenter, setCityCenter } from '../../geo/cities.ts';
import {
  type DistrictItem,
  qvDistrictFlatten,
  qvDistrictIsAggregate,
  qvDistrictParse,
  replyCenter,
} from '../../geo/districts.ts';
import { moveMap } from '../maps.ts';
import { mapsShowing } from './city-view.ts';

/** The district that the maps are centred on. */
interface DistrictView extends DistrictItem {
  /** The city scope at the time of the choice. */
  city: string;
}

const DISTRICT_ZOOM = 14;
const PATH = '/v3/config/district';

let __qvDistrict: DistrictView | null = null;
/** What the one request for a city has brought, possibly nothing. */
const __qvDistrictCache = new Map<string, DistrictItem[]>();
const __qvDistrictWaiters = new Map<string, ((items: DistrictItem[]) => void)[]>();

export const knownDistricts = (city: string): readonly DistrictItem[] | undefined =>
  __qvDistrictCache.get(city);

/** Takes the first answer only; without one, `fallback` after `ms`. */
function firstAnswer<T>(ms: number, fallback: T, settle: (value: T) => void) {
  let settled = false;
  const answer = (value: T): void => {
    if (settled) return;
    settled = true;
    timer.stop();
    settle(value);
  };
  let timer = after(ms, () => answer(fallback));
  return {
    answer,
    again(): void {
      timer.stop();
      timer = after(ms, () => answer(fallback));
    },
  };
}

function ask(city: string, subdistrict: 0 | 1 | 2, done: (reply?: unknown) => void): void {
  qv.amapJsonp(qv.amapApiUrl(PATH, { keywords: city, subdistrict }), done);
}

const operations = {
  qvDistrictState(): DistrictView | null {
    return __qvDistrict;
  },

  /** Calls back once with the city's districts, which may be none. */
  qvDistrictLoad(city: string, done: (items: DistrictItem[]) => void): void {
    const known = __qvDistrictCache.get(city);
    if (known) {
      done(known);
      return;
    }
    const waiting = __qvDistrictWaiters.get(city);
    if (waiting) {
      waiting.push(done);
      return;
    }
    __qvDistrictWaiters.set(city, [done]);
    const load = firstAnswer<DistrictItem[]>(6000, [], (items) => {
      __qvDistrictCache.set(city, items);
      const waiters = __qvDistrictWaiters.get(city) ?? [];
      __qvDistrictWaiters.delete(city);
      for (const waiter of waiters) tolerate('qvDistrictLoad', () => waiter(items));
    });
    ask(city, 1, (reply) => {
      if (!qvDistrictIsAggregate(reply)) {
        load.answer(qvDistrictParse(reply));
        return;
      }
      load.again();
      qv.qvDistrictDrill(reply, city, load.answer);
    });
  },

  /** Looks below the groups of a municipality; shows the groups themselves when that brings nothing. */
  qvDistrictDrill(firstReply: unknown, city: string, done: (items: DistrictItem[]) => void): void {
    const drill = firstAnswer<DistrictItem[]>(5000, [], (items) =>
      done(items.length ? items : qvDistrictParse(firstReply)),
    );
    ask(city, 2, (reply) => drill.answer(qvDistrictFlatten(reply)));
  },

  qvApplyDistrictCenter(city: string, item: DistrictItem): number {
    if (!qvHasLL(item?.center?.[0], item?.center?.[1])) return 0;
    __qvDistrict = { ...item, city };
    page.__qvCityCenter = item.center;
    page.__qvCityCenterCity = city;
    const maps = mapsShowing(city);
    for (const { map } of maps) tolerate('district', () => moveMap(map, item.center, DISTRICT_ZOOM));
    qv.qvCityLabel();
    return maps.length;
  },

  /** Ends the view of a district. The maps stay where they are until something moves them. */
  qvDistrictClear(): void {
    const center = __qvDistrict && cityCenter(__qvDistrict.city);
    if (__qvDistrict && center) {
      page.__qvCityCenter = center;
      page.__qvCityCenterCity = __qvDistrict.city;
    }
    __qvDistrict = null;
    qv.qvCityLabel();
  },

  /** A city's centre: from the table, else from the map service, which the table then remembers. */
  resolveCityCenter(city: string, done: (center?: LatLng) => void): void {
    const known = cityCenter(city);
    if (known) {
      done(known);
      return;
    }
    ask(city, 0, (reply) => {
      const center = replyCenter(reply) ?? undefined;
      if (center) setCityCenter(city, center);
      done(center);
    });
  },

  qvDistrictPick(city: string, name: string): boolean {
    const item = knownDistricts(city)?.find((d) => d.name === name);
    if (!item) {
      qv.showToast(`未获取到「${name}」的中心坐标，已保持当前视野`, 'error');
      return false;
    }
    qv.qvApplyDistrictCenter(city, item);
    qv.closeCityPicker();
    qv.showToast(`已定位到 ${city} · ${name} 中心（档案范围仍为 ${city}）`);
    return true;
  },

  /** Keeps the city's own view. */
  qvDistrictKeepCity(city: string): boolean {
    qv.qvDistrictClear();
    const center = cityCenter(city);
    if (center) qv.qvApplyCityCenter(city, center);
    qv.closeCityPicker();
    qv.showToast(`已保持「${city}」市区视野`);
    return true;
  },
};
type DistrictOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DistrictOperations {}
}

export function install(): void {
  define(operations);
}
