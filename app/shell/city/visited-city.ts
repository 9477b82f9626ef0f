/**
 * The page in a city that nobody has chosen: a guest's, or the one that a region holds its user to. The user's own city
 * stays stored, and comes back.
 */
import { qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { cityCenter, QV_NATION_CITY } from '../../geo/cities.ts';

function showCity(city: string): void {
  qv.qvDistrictClear();
  state.city = city;
  if (city !== QV_NATION_CITY) page.congestionCity = page.__qvLastRealCity = city;
  const center = cityCenter(city);
  if (center) qv.qvApplyCityCenter(city, center);
  qv.qvCityLabel();
  qv.qvFollowCity();
  changed('city');
}

export function visitCity(city: string): void {
  page.__qvOwnCity ??= state.city;
  if (state.city !== city) showCity(city);
}

export function returnToOwnCity(): void {
  const own = page.__qvOwnCity;
  page.__qvOwnCity = null;
  if (own !== null && own !== state.city) showCity(own);
}
