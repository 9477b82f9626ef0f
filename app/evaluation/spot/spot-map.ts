/** 单点服务水平总览: every junction with its grade; and the two pages of the tab. */

import { lineJunctions } from '../../archive/entries/entry-facts.ts';
import { evaluating, flowText, trafficOf } from '../../archive/entries/entry-figures.ts';
import { entryById } from '../../archive/entries/entry-lookup.ts';
import { JunctionSet } from '../../archive/sync/same-junction.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { afterFrame } from '../../core/kit/time.ts';
import { shows } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { crowdOn } from '../../shell/crowd.ts';
import {
  cityMap,
  createMap,
  divIcon,
  type LeafletMap,
  layerGroup,
  type Marker,
  mapToFit,
  marker,
} from '../../shell/maps.ts';
import { nameCity, SPOT_CITY_ZOOM } from '../eval-city.ts';
import { gradeSoFar, losBadge, standard } from '../grades.ts';
import { STANDARD_SHORT } from '../standards.ts';

/** The city that the map was put on last: within it, the user's own view stays. */
let shownCity = '';
/** The map stands as it has opened: nobody has moved it since. */
let isAsOpened = false;

interface Spot {
  /** Its line and place in it, or its entry. */
  key: string;
  name: string;
  at: LatLng;
  entry: ArchiveEntry | undefined;
}

/** Those of the evaluated city's arterials. A junction of two lines is marked for each. */
function onArterials(): Spot[] {
  const entries = new JunctionSet(qv.qvVisibleLedger());
  const city = qv.qvEvalCityGet();
  return state.lines.flatMap((line) =>
    line.intersections.flatMap((it, i): Spot[] => {
      const at = positionOf(it);
      const entry = entries.find(it);
      if (!at || !qv.qvEntityInCity(entry ?? { ...line, city: line.city || state.city }, city)) return [];
      return [{ key: `${line.id} ${i}`, name: it.name ?? '', at, entry }];
    }),
  );
}

/** The city's others: they lie on no arterial. */
function standingAlone(): Spot[] {
  const onLines = lineJunctions(state.lines);
  return qv.qvCityLedger(qv.qvEvalCityGet()).flatMap((entry): Spot[] => {
    const at = positionOf(entry) ?? positionOf(entry.plan);
    return at && !onLines.find(entry) ? [{ key: entry.id, name: entry.name, at, entry }] : [];
  });
}

/** Where the map opens. One that stands alone far off would pile up the discs of an arterial. */
function opening(): LatLng[] {
  const arterials = onArterials();
  return (arterials.length ? arterials : standingAlone()).map(({ at }) => at);
}

function told({ name, entry }: Spot, los: string): string {
  if (entry && !trafficOf(entry)) return `${name}　未录入流量`;
  const flow = entry && flowText(entry);
  return `${name}　${flow ? `${flow} · ` : ''}${entry ? `服务水平 ${los}（${STANDARD_SHORT[standard()]}）` : '无台账配时'}`;
}

/** The discs on the map, with what they show: only those that differ are drawn anew. */
const discs = new Map<string, { disc: Marker; face: string }>();

function discOf(spot: Spot): Marker {
  const {
    key,
    name,
    at,
    at: [lat, lng],
  } = spot;
  const los = gradeOf(spot);
  const text = told(spot, los);
  const face = `${at} ${los} ${text}`;
  const former = discs.get(key);
  if (former?.face === face) return former.disc;
  former?.disc.remove();
  const disc = marker(at, {
    icon: divIcon({ html: losBadge(los).text, className: 'los-tag large', iconSize: [26, 26] }),
    riseOnHover: true,
    alt: text,
  });
  disc.bindTooltip(html`${text}`.text, { direction: 'top', offset: [0, -12] });
  disc.on('click', () => {
    // Two that stand alone may bear one name.
    const current = entryById(key) ?? qv.qvEntryOf({ name, lat, lng });
    if (current) qv.evalSpotShowDetail(current);
    else qv.showToast(`「${name}」还没有台账配时：在单点优化页配置后点「💾 保存到路口台账」`, 'error');
  });
  discs.set(key, { disc, face });
  return disc;
}

const drawAgain = (): void => qv.evalSpotRefreshMarkers();

const gradeOf = ({ entry }: Spot): string => (entry ? gradeSoFar(entry) : '?');

/** Where a whole city's discs would cover each other, the worst grade is the one to see. */
const WORST_FIRST = 'FEDCBA?';
const APART_PX = 20;

/** The map, which goes nowhere else before it is put on another city. */
const mapHere = (): LeafletMap | null =>
  qv.qvEvalCityGet() === shownCity ? cityMap('evalSpot') : mapToFit('evalSpot');

function drawMap(): void {
  const city = qv.qvEvalCityGet();
  const isNew = city !== shownCity;
  qv.evalEnsureSpotMap();
  const view = cityMap('evalSpot')?.getBounds();
  // A town's first junctions fill the map: the next one may lie beyond.
  const isOutgrown = isAsOpened && opening().some((at) => !view?.contains(at));
  if (isNew || isOutgrown) qv.evalSpotFitCity(city);
  qv.evalSpotRefreshMarkers();
}
const drawMapSoon = afterFrame(drawMap);

const operations = {
  evalEnsureSpotMap(): void {
    const box = byId('evalSpotMap');
    if (!box || cityMap('evalSpot')) return;
    const map = createMap(box, { city: 'evalSpot', zoom: SPOT_CITY_ZOOM });
    map.on('movestart', () => {
      isAsOpened = false;
    });
    map.on('resize', () => isAsOpened && qv.evalSpotFitCity(qv.qvEvalCityGet()));
  },

  /** Shows the junctions of the evaluated city, so that their discs can be told apart; a city without any as a whole. */
  evalSpotFitCity(city: string): void {
    const view = { city, maxZoom: 15, zoom: SPOT_CITY_ZOOM, animate: false };
    qv.qvMapFit(mapToFit('evalSpot'), opening(), view);
    shownCity = city;
    isAsOpened = true;
  },

  evalSpotRefreshMarkers(): void {
    const map = cityMap('evalSpot');
    if (!map || evaluating(qv.qvVisibleLedger(), drawAgain)) return;
    const wanted = [...onArterials(), ...standingAlone()];
    const rank = new Map(wanted.map((spot) => [spot, WORST_FIRST.indexOf(gradeOf(spot))]));
    wanted.sort((a, b) => rank.get(a)! - rank.get(b)!);
    const keys = new Set(wanted.map(({ key }) => key));
    for (const [key, { disc }] of discs) {
      if (keys.has(key)) continue;
      disc.remove();
      discs.delete(key);
    }
    const members = wanted.map((spot) => ({
      name: spot.name,
      at: spot.at,
      marker: discs.get(spot.key)?.disc,
      place: () => discOf(spot),
    }));
    crowdOn(map).show(members, { apart: [APART_PX, APART_PX] });
  },

  renderEvalSpotPane(): void {
    qv.renderEvalLedger();
    // The first picture of the page doesn't wait for a map to be made.
    if (mapHere()) drawMap();
    else drawMapSoon();
    const selected = state.spotLedger.find(({ id }) => id === qv.__evalSpotSel);
    if (selected) qv.evalSpotDrawDetail(selected);
    qv.qvRenderSpotDash();
    nameCity(qv.qvEvalCityGet(), true);
  },
};
type SpotMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SpotMapOperations {}
}

export function install(): void {
  define(operations);
  shows(['city'], 'evalPaneSpot', () => {
    shownCity = '';
  });
  shows(['entry', 'line', 'lines', 'archive', 'city'], 'evalPaneSpot', 'renderEvalSpotPane');
  expose('__evalSpotMap', () => cityMap('evalSpot'));
  expose('__evalSpotMarks', () => layerGroup([...discs.values()].map(({ disc }) => disc)));
}
