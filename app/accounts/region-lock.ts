/** Holds the page to the region of the signed-in user. Administrators have none. */
import { define, qv } from '../core/kit/registry.ts';
import { changed } from '../core/kit/views.ts';
import { page } from '../core/work/page.ts';
import { state } from '../core/work/state.ts';
import { DEFAULT_CITY } from '../geo/cities.ts';
import { inRegion, regionCity } from '../shell/city/region.ts';
import { returnToOwnCity, visitCity } from '../shell/city/visited-city.ts';

const told = (place: string): string => `当前账号限定区域：${place}（地图已定位）`;

/** For the message that greets a user; empty without a region. */
export const regionNote = (): string => (regionCity() ? `。${told(regionCity())}` : '');

const operations = {
  qvUmApplyRegion(): void {
    const user = qv.qvCurrentUser();
    // Administrators, guests and accounts without a region all end with two empty texts, and so
    // with no lock. A province alone is enough for one.
    const { province = '', city = '' } = (user?.role !== 'admin' && user?.region) || {};
    page.__qvRegionLock = province || city ? { province, city } : null;
    if (!user) {
      // A guest goes to the default city only if an own city is noted, and the return skips
      // qvBootCityView.
      if (page.__qvOwnCity !== null) visitCity(DEFAULT_CITY);
      return;
    }
    const place = regionCity();
    if (!place) returnToOwnCity();
    else if (!inRegion(state.city)) {
      // Reached only when the present city lies outside the region; a city inside it stays,
      // without a message.
      visitCity(place);
      changed('line');
      qv.showToast(told(place));
    }
    // Runs for every signed-in user, whether or not the city has changed.
    qv.qvBootCityView('region');
  },
};
type RegionLockOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends RegionLockOperations {}
}

export function install(): void {
  define(operations);
}
