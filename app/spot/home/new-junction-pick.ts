/** Placing a new junction on the home map, before the wizard asks for its shape. */
import { isSamePlace, NAMED_ALIKE } from '../../archive/sync/same-junction.ts';
import { knownPlaceOf } from '../../core/junction/positions.ts';
import { byId, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import type { LatLng } from '../../core/model/place.ts';
import { asker } from '../../core/work/asker.ts';
import { state } from '../../core/work/state.ts';
import { placeRefusal } from '../../shell/city/region.ts';
import { cityMap, type Marker, marker } from '../../shell/maps.ts';
import { placePin } from '../../shell/place-pin.ts';
import { leaveDesign } from '../../shell/unsaved.ts';

/**
 * The pin of the pick under way, null when there is none. `spotPickCleanup` clears it together
 * with the name.
 */
let __spotPickMarker: Marker | null = null;
let __spotPickName = '';
/** Counts the picks: an answer to an earlier one comes too late. */
let picks = 0;
/** How long the naming service may think, ms. */
const PATIENCE = 4000;

/** Asks for the name of a place. Answers once, with the empty text when there is none in time. */
function nameOf([lat, lng]: LatLng): Promise<string> {
  // A promise settles once, so whichever comes first counts, the service or the timer. The later
  // call to `resolve` does nothing.
  return new Promise((resolve) => {
    after(PATIENCE, () => resolve(''));
    qv.qvAmapRegeoName(lat, lng, (name) => resolve(name));
  });
}

const operations = {
  // Without a map there is nothing to place, so the wizard starts at once with the name alone.
  spotPickStart(name = '', lat?: number, lng?: number): void {
    const map = cityMap('spotHome');
    if (!map) {
      qv.spotWizStart(name);
      return;
    }
    // Must come before the name is stored, as it empties it. It also raises `picks`, which drops a
    // name still being asked for.
    qv.spotPickCleanup();
    __spotPickName = name;
    // One coordinate alone is not used: both must be finite, or the pin starts at the centre of
    // the map.
    const place = Number.isFinite(lat) && Number.isFinite(lng) ? ([lat, lng] as LatLng) : map.getCenter();
    map.closePopup();
    __spotPickMarker = marker(place, {
      draggable: true,
      autoPan: true,
      zIndexOffset: 1000,
      icon: placePin,
      alt: '新路口的位置',
    }).addTo(map);
    // Zooms in to 14 at least, but never out: 11 becomes 14, and 16 stays.
    map.setView(place, Math.max(map.getZoom() ?? 12, 14));
    show(byId('spotPickBar'), true);
  },

  spotPickCleanup(): void {
    picks++;
    __spotPickMarker?.remove();
    __spotPickMarker = null;
    __spotPickName = '';
    show(byId('spotPickBar'), false);
  },

  spotPickCancel(): void {
    qv.spotPickCleanup();
    qv.showToast('已取消新建路口');
  },

  async spotPickConfirm(): Promise<void> {
    if (!__spotPickMarker) {
      qv.showToast('请先在地图上放置选点标记', 'error');
      return;
    }
    const { lat, lng } = __spotPickMarker.getLatLng();
    // A refusal returns before the cleanup, so the pin stays and can be dragged elsewhere.
    const refusal = placeRefusal({ city: state.city, lat, lng });
    if (refusal) {
      qv.showToast(refusal, 'error');
      return;
    }
    // Read before the cleanup empties it. A name of blanks counts as none.
    const given = __spotPickName.trim();
    qv.spotPickCleanup();
    // The wizard writes into the open design, so it starts only from within `leaveDesign`.
    const start = (name: string, message = '') =>
      leaveDesign('新建路口后', () => {
        qv.spotWizStart(name, lat, lng);
        if (message) qv.showToast(message);
      });
    if (given) {
      start(given);
      return;
    }
    // Taken after the cleanup, which raises the count itself; taken before, it would never match
    // again. If it is 4 here, a new pick or a cancel makes it 5 and the answer is dropped.
    const pick = picks;
    const { city } = state;
    const isStillHere = asker();
    qv.showToast('正在按地图位置取名…');
    const name = await nameOf([lat, lng]);
    // Who has gone on meanwhile wants no new one.
    if (pick !== picks || city !== state.city || !isStillHere() || !byId('spotHome')?.checkVisibility())
      return;
    // Where a junction stands already, the new one is another.
    const free = name && qv.qvJunctionFreeName({ lat, lng }, name);
    const other = name && (qv.qvEntryOf({ name, lat, lng }) ?? qv.qvEntryOf({ name: free, lat, lng }));
    if (other) {
      const where = isSamePlace(other, { lat, lng }, NAMED_ALIKE) ? '此处' : '附近';
      const known = knownPlaceOf(other)
        ? `${where}已有路口「${other.name}」`
        : `台账中的「${other.name}」尚未定位`;
      start('', `${known}，请为新路口填写名称`);
    } else start(free, free && `已自动取名为「${free}」（可修改）`);
  },

  spotHomeNew(): void {
    qv.spotPickStart();
  },

  spotHomeNewCommit(): Promise<void> {
    return qv.spotPickConfirm();
  },
};
type PickOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PickOperations {}
}

export function install(): void {
  define(operations);
  // Handed out as functions, since both variables are reassigned: a reader gets the present value.
  expose('__spotPickMarker', () => __spotPickMarker);
  expose('__spotPickName', () => __spotPickName);
}
