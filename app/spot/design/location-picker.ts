/** Picks the open design's place on a map: click, or drag the pin. */
import './location-picker.css';
import { positionOf } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, put, setText } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { createMap, type LeafletMap, type Marker, marker } from '../../shell/maps.ts';
import { placePin } from '../../shell/place-pin.ts';

const DIALOG = 'spotLocPickModal';
const ZOOM = 15;

interface LocationPick {
  map: LeafletMap;
  city: string;
  pin: Marker | null;
}
/**
 * The open dialog's map, city and pin, or null while it is closed. The pin stays null until a
 * place is known or chosen.
 */
let __spotLocPick: LocationPick | null = null;

/**
 * Sets the pin, creating it the first time and moving it afterwards. Map clicks, a known position
 * and a change of city all come through here, so there is at most one pin.
 */
function place(at: LatLng): void {
  const pick = __spotLocPick;
  if (!pick) return;
  if (!pick.pin) {
    pick.pin = marker(at, { draggable: true, icon: placePin, alt: '路口位置' }).addTo(pick.map);
    // Bound just once, when the pin is made. A drag moves the pin without calling place, so the
    // text needs this to follow.
    pick.pin.on('dragend', showPlace);
  }
  pick.pin.setLatLng(at);
  showPlace();
}

function showPlace(): void {
  // Read from the pin itself, so the text shows the place that confirming would take. Without a
  // pin it shows the instruction.
  const at = __spotLocPick?.pin?.getLatLng();
  setText('spotLocPickAt', at ? qv.qvFmtLL(at.lat, at.lng) : '在地图上点一下路口中心，标记可拖动');
}

const operations = {
  spotLocPick(): void {
    // Clears away an earlier map first, since just one pick is kept.
    qv.spotLocPickCancel();
    const s = qv.spotEnsure();
    const known = positionOf(s);
    // The dialog comes before the map because its markup contains the element the map is built in.
    qv.qvModal(
      DIALOG,
      `在地图上选点 · ${s.name || '未命名路口'}`,
      html`<div class="loc-pick-head"><button type="button" id="spotLocPickCity" class="btn small"${on('click', 'spotLocPickCities')}>${state.city} <i class="caret">▾</i></button><span id="spotLocPickAt" class="coords"></span></div>
        <div id="spotLocPickMap" data-live="map"></div>
        <div class="dialog-foot"><button type="button" class="btn"${on('click', 'spotLocPickCancel')}>取消</button><button type="button" class="btn main"${on('click', 'spotLocPickConfirm')}>确定</button></div>`,
      { width: 'mid', onClose: () => qv.spotLocPickCancel() },
    );
    const map = createMap('spotLocPickMap', {
      center: known ?? qv.qvCityCenterOf(),
      zoom: known ? 17 : ZOOM,
    });
    __spotLocPick = { map, city: state.city, pin: null };
    map.on('click', ({ latlng: { lat, lng } }) => place([lat, lng]));
    // A known place gets its pin at once. Otherwise no pin is set on the city centre, and
    // confirming is refused until there is one.
    if (known) place(known);
    else showPlace();
  },

  spotLocPickCities(): void {
    if (!__spotLocPick) return;
    qv.openCityPicker(byId('spotLocPickCity'), __spotLocPick.city, (city) => qv.spotLocCityChange(city));
  },

  /** Moves the map to a city; the pin goes along. */
  spotLocCityChange(city: string): void {
    qv.resolveCityCenter(city, (center) => {
      // Read when the answer arrives, not when the city is chosen: the dialog may have been closed
      // in between, and the answer is then dropped.
      const pick = __spotLocPick;
      if (!pick) return;
      if (!center) {
        qv.showToast(`未找到「${city}」的中心点，可直接拖动地图`, 'error');
        return;
      }
      pick.city = city;
      put(byId('spotLocPickCity'), html`${city} <i class="caret">▾</i>`);
      pick.map.setView(center, ZOOM);
      // The city centre becomes the picked place, so confirming straight away stores it.
      place(center);
    });
  },

  spotLocPickConfirm(): void {
    const at = __spotLocPick?.pin?.getLatLng();
    if (!at) {
      qv.showToast('还没有选到位置，请在地图上点一下', 'error');
      return;
    }
    // The position was read above because this call removes the map and forgets the pin. Six
    // decimals are about 0.1 m of latitude.
    qv.spotLocPickCancel();
    qv.spotSetGps(`${at.lat.toFixed(6)}, ${at.lng.toFixed(6)}`);
  },

  spotLocPickCancel(): void {
    __spotLocPick?.map.remove();
    // Cleared before the dialog is closed, whose onClose calls this method again. That second pass
    // finds no map and does not remove it twice.
    __spotLocPick = null;
    qv.qvCloseModal(DIALOG);
  },
};
type LocationPickerOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LocationPickerOperations {}
}

export function install(): void {
  define(operations);
  expose('__spotLocPick', () => __spotLocPick);
}
