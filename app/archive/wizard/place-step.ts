/** The first step: where the junction lies. */

import { isRough, knownPlaceOf, placeRoughly, positionOf, qvHasLL } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import type { LatLng } from '../../core/model/place.ts';
import { same } from '../../core/model/same.ts';
import { sameCity } from '../../geo/cities.ts';
import { qvGeoCityOf } from '../../geo/ownership.ts';
import { placeRefusal } from '../../shell/city/region.ts';
import { createMap, type LeafletMap, type Marker, marker } from '../../shell/maps.ts';
import { placePin } from '../../shell/place-pin.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { placeOnLine } from '../entries/ledger.ts';
import { editWizard, openWizard } from './open-wizard.ts';
import type { ArchWizState } from './wizard-state.ts';

let __archWizMap: LeafletMap | null = null;
let __archWizMarker: Marker | null = null;

const field = (id: 'awLat' | 'awLng', label: string, value: number | null): Markup =>
  html`<input type="text" inputmode="decimal" id="${id}" aria-label="${label}" placeholder="${label}" value="${value?.toFixed(6)}"${on('change', 'archWizLocEdit')}>`;

export const hintLine = ({ hint }: ArchWizState, id: string): Markup =>
  html`<p id="${id}" class="hint aw-hint ${hint?.look}" role="status">${hint?.text}</p>`;

export function placeStep(w: ArchWizState): Markup {
  return html`<div id="archWizMap" data-live="archWizMap"></div>
    <div class="aw-place"><span>当前定位</span>${field('awLat', '纬度', w.lat)}${field('awLng', '经度', w.lng)}</div>
    ${hintLine(w, 'awGeoLine')}`;
}

/** What stands in the two fields. Empty or unreadable ones give no place. */
function typedPlace(): LatLng | null {
  const [lat, lng] = ['awLat', 'awLng'].map((id) => {
    const text = byId<HTMLInputElement>(id)?.value.trim();
    return text ? Number(text) : Number.NaN;
  });
  return qvHasLL(lat, lng) && !Number.isNaN(lat + lng) ? [lat, lng] : null;
}

/**
 * The junction where it lies, with `roughLL` where nobody has said so. A marker that has never been moved says nothing of that,
 * unless the name that was found there is kept: else the archive tells, or the arterial on which the junction stands.
 */
export function located(w: ArchWizState): ArchWizState {
  const { name, lat, lng, geoName, geoAt, editId } = w;
  if (!isRough(w)) return w;
  if (geoName && name.trim() === geoName && same(geoAt, [lat, lng])) return { ...w, roughLL: undefined };
  // While all cities are shown, a new junction will belong to the one where the marker stands.
  const junction = { ...w, city: w.city || (qvGeoCityOf(lat, lng)?.city ?? '') };
  const entry = editId ? entryById(editId) : qv.qvEntryOf(junction);
  const place = knownPlaceOf(entry) ?? placeOnLine(entry ?? junction, entry);
  const there = place && { ...junction, lat: place[0], lng: place[1], roughLL: undefined };
  // Beyond the user's region it would be out of his sight.
  return there && !placeRefusal(there) ? there : junction;
}

/** Why the junction can't lie where the wizard has it. */
export function refusalOf(w: ArchWizState): string {
  const place = knownPlaceOf(located(w));
  if (!place) return placeRefusal(w);
  return qv.qvMoveRefusal({ ...(w.before ?? w), city: w.city }, { lat: place[0], lng: place[1] });
}

/** Where the user looks for a junction: near the one that he works on, unless it is to lie in another city. */
function startOf({ city }: ArchWizState): LatLng {
  const here = qv.qvCurrentLL();
  // While all cities are shown, none is chosen.
  const chosen = qv.qvCurCityName() || (here && qvGeoCityOf(here.lat, here.lng)?.city) || '';
  const center = sameCity(city, chosen) ? null : qv.qvCityCenterLL(city);
  if (center) return center;
  return here ? [here.lat, here.lng] : qv.qvMapCenter();
}

const operations = {
  archWizMapInit(): void {
    const box = byId('archWizMap');
    const w = openWizard();
    if (!box || !w) return;
    qv.archWizMapCleanup();
    if (!positionOf(w)) placeRoughly(w, startOf(w));
    if (isRough(w)) placeRoughly(w, positionOf(located(w))!);
    const place = positionOf(w)!;
    tolerate('archWizMapInit', () => {
      const map = createMap(box, { center: place, zoom: 16, maxZoom: 18 });
      const options = { draggable: true, autoPan: true, icon: placePin, title: '路口位置' };
      const mark = marker(place, options).addTo(map);
      const sync = () => qv.archWizPickSync(mark.getLatLng().lat, mark.getLatLng().lng);
      mark.on('dragend', sync);
      map.on('click', ({ latlng }) => {
        mark.setLatLng(latlng);
        sync();
      });
      [__archWizMap, __archWizMarker] = [map, mark];
    });
    qv.archWizPickSync(...place);
  },

  archWizMapCleanup(): void {
    __archWizMap?.remove();
    __archWizMap = null;
    __archWizMarker = null;
  },

  archWizPickSync(lat: number, lng: number): void {
    editWizard((w) => {
      [w.lat, w.lng] = [Number(lat.toFixed(6)), Number(lng.toFixed(6))];
    });
    qv.archWizRegeo();
  },

  archWizLocEdit(): void {
    const place = typedPlace();
    const w = openWizard();
    if (!w) return;
    [w.lat, w.lng] = place ?? [null, null];
    delete w.roughLL;
    if (!place) {
      w.geoSeq++;
      w.hint = { look: 'warn', text: html`经纬度不完整或超出范围，该路口将没有定位` };
      // What was typed stays, so that it can be put right.
      const line = byId('awGeoLine');
      if (line) Object.assign(line, { textContent: w.hint.text.text, className: 'hint aw-hint warn' });
      return;
    }
    __archWizMarker?.setLatLng(place);
    __archWizMap?.panTo(place);
    qv.archWizRegeo();
  },

  archWizLocConfirm(): void {
    const w = openWizard();
    if (!w) return;
    [w.lat, w.lng] = typedPlace() ?? [null, null];
    const refusal = refusalOf(w);
    if (refusal) qv.showToast(refusal, 'error');
    else qv.archWizStep(2);
  },
};
type PlaceStepOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PlaceStepOperations {}
}

export function install(): void {
  define(operations);
}
