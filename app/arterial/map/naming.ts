/** Junctions placed on the map get the real name of their crossing. A name typed by the user is never replaced. */

import { recordsNaming } from '../../archive/entries/junction-name.ts';
import { isAt, isPlaceholderName } from '../../archive/sync/same-junction.ts';
import { define, expose, qv, tolerate, wrap } from '../../core/kit/registry.ts';
import { prepares } from '../../core/kit/views.ts';
import type { Intersection } from '../../core/model/line.ts';
import { asker } from '../../core/work/asker.ts';
import { state } from '../../core/work/state.ts';
import { mayEdit } from '../editor/junction-edit.ts';
import { cleanText, qvAmapCrossName, type Regeocode } from './crossing-name.ts';

interface RegeoReply {
  status?: string | number;
  info?: unknown;
  regeocode?: Regeocode;
}

/** Above 0 while the views are redrawn after a naming: that update must not start another one. */
let busy = 0;

const isPosition = (degrees: unknown): boolean =>
  Number.isFinite(degrees) && Math.abs(degrees as number) > 0.5;
/** Where nobody has placed a junction, the map would name it after a stranger. */
const isOnMap = ({ lat, unplaced }: Intersection): boolean => !unplaced && isPosition(lat);

type Place = Pick<Intersection, 'lat' | 'lng'>;

/**
 * A junction that the service was asked about, as it is now; nothing when it has gone. One that lies elsewhere by now is
 * asked about anew.
 */
function stillThere(it: Intersection, { lat, lng }: Place): Intersection | undefined {
  const all = state.lines.flatMap(({ intersections }) => intersections);
  // Its record may have come anew from another window.
  const own = all.includes(it) ? it : all.find((other) => other.name === it.name && isAt(other, it));
  if (!own || (own.lat === lat && own.lng === lng)) return own;
  delete own.__nameTried;
  return undefined;
}

/** The last request for a fresh name of each junction. Typing one ends it. */
const fresh = new WeakMap<Intersection, symbol>();

const operations = {
  qvAmapCrossName,

  /** Asks the map service for the name of a place; calls back once, with the service's error text if it had one. */
  qvAmapRegeoName(lat: number, lng: number, done?: (name: string, error?: string) => void): void {
    if (!done) return;
    if (!isPosition(lat) || !isPosition(lng)) {
      done('');
      return;
    }
    const location = `${lng.toFixed(6)},${lat.toFixed(6)}`;
    const url = qv.amapApiUrl('/v3/geocode/regeo', { location, extensions: 'all', roadlevel: 0 });
    qv.amapJsonp(url, (answer: unknown) => {
      const reply = answer as RegeoReply | null;
      if (reply?.status !== undefined && String(reply.status) !== '1') {
        done('', cleanText(reply.info) || 'AMAP_ERROR');
        return;
      }
      const name = cleanText(tolerate('qvAmapCrossName', () => qv.qvAmapCrossName(reply?.regeocode)));
      done(qv.qvCrossingName({ lat, lng }, name));
    });
  },

  /** Names one junction from its position; calls back with the new name or the empty text. */
  qvAutoNameIt(it: Intersection | undefined, done: (name: string) => void = () => {}): void {
    if (!it || it.nameAuto === false || it.unplaced) {
      done('');
      return;
    }
    const { lat, lng } = it;
    qv.qvAmapRegeoName(lat, lng, (found) => {
      const own = stillThere(it, { lat, lng });
      const name = found && own && own.nameAuto !== false ? qv.qvJunctionFreeName(own, found) : '';
      // Somebody may have typed one elsewhere, or another account have come to this work meanwhile.
      if (own && name)
        qv.qvDataSync.follow(recordsNaming([own.name]), () => {
          qv.qvJunctionRename(own, name);
          own.nameAuto = true;
        });
      done(name);
    });
  },

  /** Whoever types a junction's name wants no other. */
  qvNameTyping(index: number): void {
    const it = qv.qvCurLine().intersections[index];
    if (!it || !qv.qvPermOk('config', 'edit')) return;
    fresh.delete(it);
    it.nameAuto = false;
  },

  qvNameRefreshUI(): void {
    busy++;
    qv.updateAll();
    busy--;
  },

  /** Asks for the names of the current line's placeholders, once each; returns how many. */
  qvAutoNamePending(): number {
    const pending = qv
      .qvCurLine()
      .intersections.filter(
        (it) => !it.__nameTried && it.nameAuto !== false && isPlaceholderName(it.name) && isOnMap(it),
      );
    for (const it of pending) it.__nameTried = true;
    let open = pending.length;
    let named = 0;
    for (const it of pending) {
      qv.qvAutoNameIt(it, (name) => {
        if (name) named++;
        if (--open || !named) return;
        qv.qvNameRefreshUI();
      });
    }
    return pending.length;
  },

  /** The button ↻ of the line editor: a fresh name, also where one was typed. */
  qvItRename(index: number): void {
    const it = qv.qvCurLine().intersections[index];
    if (!it || !mayEdit('edit', '修改路口名称')) return;
    if (!isOnMap(it)) {
      qv.showToast('该路口还没有地图坐标，请先在地图上选点', 'error');
      return;
    }
    qv.showToast('正在按地图位置取名…');
    const { name: former, lat, lng } = it;
    const request = Symbol();
    fresh.set(it, request);
    const isStillHere = asker();
    qv.qvAmapRegeoName(lat, lng, (found) => {
      // Nobody waits for it any more who has typed a name, asked again, or closed the editor without saving: that puts
      // other records in the place of these.
      const isWanted = fresh.get(it) === request && it.name === former && isStillHere();
      if (!isWanted || stillThere(it, { lat, lng }) !== it) return;
      if (!found) {
        qv.showToast('该位置未取到道路名，请手工填写', 'error');
        return;
      }
      const name = qv.qvJunctionFreeName(it, found);
      qv.qvJunctionRename(it, name);
      it.nameAuto = true;
      qv.qvNameRefreshUI();
      qv.showToast(`已取名为「${name}」（可直接修改）`);
    });
  },
};
type NamingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends NamingOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvNameBusy', () => busy);
}

/** Every page update names the junctions that are new. Runs after all operations are registered. */
export function nameAfterUpdates(): void {
  const name = (): void => {
    if (!busy) qv.qvAutoNamePending();
  };
  prepares(['line', 'lines'], name);
  wrap('updateAll', 'naming', (next) => () => {
    next();
    name();
  });
}
