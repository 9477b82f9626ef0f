/** Adds junctions of the archive to the current arterial, from a list or from a map. */
import './pick.css';
import { knownPlaceOf, positionOf } from '../../core/junction/positions.ts';
import { tellGone } from '../../core/kit/events.ts';
import { byId, show } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { insertJunction } from '../../core/model/junction-list.ts';
import type { Intersection, Line, Phase } from '../../core/model/line.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import { savedLines } from '../../core/work/saved-lines.ts';
import { state } from '../../core/work/state.ts';
import { CITY_COORDS, sameCity } from '../../geo/cities.ts';
import { liesBeyond } from '../../geo/ownership.ts';
import { amongText, indexAmong, insertAmong, spacingBetween } from '../../geo/spacing.ts';
import { crowdOn } from '../../shell/crowd.ts';
import { createMap, divIcon, type LeafletMap, latLngBounds, type Marker, marker } from '../../shell/maps.ts';
import { allowed } from '../../shell/rights.ts';
import { archPhaseSet } from '../entries/entry-facts.ts';
import { namesLine } from '../sync/line-timing.ts';
import { isSameJunction, unplacedOn } from '../sync/same-junction.ts';
import { pickerOf, pickMark, pickPopup } from './pick-view.ts';

const DIALOG = 'archPickModal';
/** Marks of many entries keep this distance on the map. */
const APART_PX = 24;

let __archPickMap: LeafletMap | null = null;
const __archPickMarkers = new Map<string, Marker>();

const isOnLine = (line: Line, entry: ArchiveEntry): boolean =>
  line.intersections.some((it) => isSameJunction(it, entry));

const iconOf = (onLine: boolean) =>
  divIcon({ className: 'pick-icon', html: pickMark(onLine).text, iconSize: [28, 28], iconAnchor: [14, 14] });

function dropMap(): void {
  __archPickMap?.remove();
  __archPickMap = null;
  __archPickMarkers.clear();
}

/** What a line takes over of an entry. */
function junctionOf(entry: ArchiveEntry, line: Line): Intersection {
  const place = positionOf(entry) ?? CITY_COORDS.get(qv.qvEntityCity(entry));
  const it = qv.newIntersection(entry.name || '路口', ...(place ?? qv.qvMapCenter()));
  const before = line.intersections.at(-1);
  if (!knownPlaceOf(entry) || unplacedOn(state.lines)(entry)) it.unplaced = true;
  if (before) it.distance = spacingBetween(before, it);
  it.outSpeed = line.upSpeed;
  it.inSpeed = line.downSpeed;
  const { phases, typed } = timingOn(line, entry) ?? { phases: qv.archiveLinePhases(entry) };
  if (phases.length) it.phases = phases;
  if (typed) it.typed = typed;
  return it;
}

/**
 * The phases of a junction that has just been taken out of the line, and those that were typed for it. Its entry still has those
 * that it ran there: an overlap parts them, and what it has parted can't be arranged anew.
 */
function timingOn(line: Line, entry: ArchiveEntry): Pick<Intersection, 'phases' | 'typed'> | undefined {
  if (!entry.linePhases || !namesLine(entry.linePhases, line)) return undefined;
  const it = savedLines.get(line.id)?.intersections.find((other) => isSameJunction(other, entry));
  return structuredClone(it);
}

/** A junction as its line's city is judged by it: one that nobody has placed lies in its own city all the same. */
function inItsCity(it: Intersection, entry: ArchiveEntry, line: Line): Intersection {
  const city = qv.qvEntityCity(entry);
  const isElsewhere = CITY_COORDS.has(city) && !sameCity(city, line.city ?? '');
  return isElsewhere ? { ...it, unplaced: false } : it;
}

/** The first junction takes its line along into its city, and the page with it: lists show one city. */
function followFirst(line: Line): string {
  if (line.intersections.length > 1 || !qv.qvGeoRepairEntity(line)) return '';
  const city = line.city ?? '';
  if (!qv.qvEntityInCity(line)) qv.onCityChange(city);
  return `；「${line.name}」因此归入「${city}」`;
}

const operations = {
  /** The phases that an arterial takes over of an entry. */
  archiveLinePhases(entry: ArchiveEntry): Phase[] {
    const stored = entry.plan?.phases;
    const phases = stored?.length ? stored : archPhaseSet(entry).list;
    return phases.map((p) => ({
      k: p.k || p.key || 'ew_str',
      ...loneApproach(p),
      time: Math.round(num(p.time)) || 25,
      coord: !!p.coord,
    }));
  },

  archivePickForLine(): void {
    dropMap();
    const offered = qv.qvVisibleLedger();
    const line = qv.qvCurLine();
    qv.qvModal(
      DIALOG,
      '从路口档案选取路口',
      pickerOf(
        offered,
        offered.filter((entry) => positionOf(entry)),
        line.city || state.city,
      ),
      { width: 'wide', line },
    );
  },

  archivePickTab(tab: 'list' | 'map'): void {
    show(byId('archPickList'), tab === 'list');
    show(byId('archPickMapPane'), tab !== 'list');
    for (const button of document.querySelectorAll<HTMLElement>('[data-pick-tab]'))
      button.ariaPressed = String(button.dataset.pickTab === tab);
    if (tab !== 'list') qv.archivePickMapInit();
  },

  /** Once for each opening of the dialog. */
  archivePickMapInit(): void {
    const box = byId('archPickMap');
    if (!box || __archPickMap) return;
    const line = qv.qvCurLine();
    const entries = qv.qvVisibleLedger().filter((entry) => positionOf(entry));
    // Between two cities there would be nothing to see.
    const here = qv.qvCityLedger().filter((entry) => positionOf(entry));
    const shown = (here.length ? here : entries).map((entry) => positionOf(entry)!);
    tolerate('archivePickMapInit', () => {
      const map = createMap(box, {
        minZoom: 10,
        maxZoom: 19,
        doubleClickZoom: false,
        center: shown[0],
        zoom: shown.length > 1 ? 13 : 15,
      });
      __archPickMap = map;
      if (shown.length > 1) map.fitBounds(latLngBounds(shown).pad(0.25), { animate: false });
      const place = (entry: ArchiveEntry): Marker => {
        const mark = qv.archivePickMakeMarker(entry, isOnLine(line, entry));
        __archPickMarkers.set(entry.id, mark);
        return mark;
      };
      crowdOn(map).show(
        entries.map((entry) => ({
          name: entry.name,
          at: positionOf(entry)!,
          place: () => place(entry),
        })),
        { apart: [APART_PX, APART_PX] },
      );
    });
  },

  archivePickMakeMarker(entry: ArchiveEntry, onLine: boolean): Marker {
    return marker(positionOf(entry)!, { icon: iconOf(onLine), title: entry.name || '未命名路口' }).bindPopup(
      pickPopup(entry, onLine).text,
    );
  },

  /**
   * Adds an entry at the end of the current line, or with `mayJoin` where it lies among the others; `stay` leaves
   * the dialog open for the next one.
   */
  archivePickApply(id: string, stay: boolean, mayJoin = false): void {
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) tellGone('该路口档案');
    if (!entry || !allowed('config', 'edit', '从路口档案选取')) return;
    const line = qv.qvCurLine();
    if (isOnLine(line, entry)) {
      qv.showToast(`「${entry.name}」已在当前干线中`, 'error');
      return;
    }
    const it = junctionOf(entry, line);
    const judged = inItsCity(it, entry, line);
    if (liesBeyond(line, judged)) {
      const intersections = [...line.intersections, judged];
      qv.showToast(qv.qvLineCrossCityTip({ ...line, intersections }), 'error');
      return;
    }
    const index = mayJoin ? indexAmong(line, it) : null;
    const where = index === null ? '' : amongText(line, index);
    if (index === null) insertJunction(line, line.intersections.length, it);
    else insertAmong(line, index, it);
    const moved = followFirst(line);
    qv.autoCoordFlags(it, line);
    qv.autoOrderPhases(it, line);
    const mark = stay && __archPickMarkers.get(id);
    if (mark) mark.setIcon(iconOf(true)).setPopupContent(pickPopup(entry, true).text);
    else qv.qvCloseModal(DIALOG);
    changed('line', 'lines');
    qv.showToast(`已把档案路口「${entry.name || '路口'}」加入干线${where}${moved}`);
  },
};
type PickOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PickOperations {}
}

export function install(): void {
  define(operations);
  expose('__archPickMap', () => __archPickMap);
  expose('__archPickMarkers', () => __archPickMarkers);
}
