/** 绿波带效果地图: each section of the arterial in the colour of its grade, and each junction's level of service. */

import { delayText, flowText } from '../../archive/entries/entry-figures.ts';
import { positionOf, positionsOf } from '../../core/junction/positions.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { LatLng } from '../../core/model/place.ts';
import {
  cityMap,
  createMap,
  divIcon,
  type LeafletMap,
  type Marker,
  mapToFit,
  marker,
  type Polyline,
  polyline,
} from '../../shell/maps.ts';
import { losBadge } from '../grades.ts';
import { segmentColour } from './segment-grades.ts';

/**
 * Two lines for each section drawn, the halo and the coloured one. renderEvaluationMap replaces
 * the array instead of emptying it, so an array fetched earlier goes stale.
 */
let evalMapRouteLines: Polyline[] = [];
/**
 * The junctions' tags. qvAddEvalItTags fills this, and placeLabels reads it for the places that
 * labels must leave free.
 */
let evalMapMarkers: Marker[] = [];
/** The labels of the band widths, each with the ends of its section. */
let labels: { label: Marker; from: LatLng; to: LatLng }[] = [];
/** What the map was fitted to last: the user's own view stays until that changes, or the city. */
let fitted = '';
/** Nobody has moved the map since. */
let isWhole = false;

/**
 * Pixels. The label's size is assumed, not measured; DISC is half the side of the square kept free
 * around a junction, 24 for a tag of 22.
 */
const LABEL = { width: 86, height: 20 };
const DISC = 12;

/**
 * x and y are the middle of the box, not its corner, in the map's layer pixels.
 */
interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}
const meet = (a: Box, b: Box): boolean =>
  Math.abs(a.x - b.x) < (a.w + b.w) / 2 && Math.abs(a.y - b.y) < (a.h + b.h) / 2;

/** Puts each label beside its section, off the road, the junctions and the other labels. */
function placeLabels(map: LeafletMap): void {
  const taken: Box[] = evalMapMarkers.map((m) => ({
    ...map.latLngToLayerPoint(m.getLatLng()),
    w: 2 * DISC,
    h: 2 * DISC,
  }));
  // Labels choose in the order of the sections, and each place taken counts for those that follow.
  for (const { label, from, to } of labels) {
    const [a, b] = [map.latLngToLayerPoint(from), map.latLngToLayerPoint(to)];
    const flat = Math.abs(a.x - b.x) >= Math.abs(a.y - b.y);
    // Distances from the middle of the section, in order of preference; positive is below or to
    // the right. Beside a steep road they are greater because a label is 86 wide but 20 high: 60 -
    // 43 leaves 17 pixels to the road, 24 - 10 leaves 14. The second pair clears the first, as 46
    // - 24 is more than 20.
    const aside = flat ? [24, -24, 46, -46] : [60, -60, 150, -150];
    const boxes = aside.map((d) => ({
      x: (a.x + b.x) / 2 + (flat ? 0 : d),
      y: (a.y + b.y) / 2 + (flat ? d : 0),
      w: LABEL.width,
      h: LABEL.height,
    }));
    const free = boxes.findIndex((box) => !taken.some((other) => meet(box, other)));
    // Without a free place findIndex gives -1; the first place then keeps the index valid, and the
    // label is hidden.
    const chosen = Math.max(0, free);
    taken.push(boxes[chosen]);
    const plate = label.getElement()?.firstElementChild as HTMLElement | null;
    if (!plate) continue;
    // Zoomed out so far that they would lie on each other, the grades' colours have to do.
    plate.hidden = free < 0;
    // The icon has no size, so -50% centres the plate on the middle of the section before it is
    // moved aside.
    plate.style.translate = flat
      ? `-50% calc(-50% + ${aside[chosen]}px)`
      : `calc(-50% + ${aside[chosen]}px) -50%`;
  }
}

function showWhole(map: LeafletMap): void {
  qv.qvMapFit(map, positionsOf(qv.qvCurLine().intersections), {
    maxZoom: 16,
    padding: 40,
    zoom: 13,
    animate: false,
  });
  // Set after the fit, because moving the map fires movestart, whose handler clears the flag.
  isWhole = true;
}

const operations = {
  initEvalMap(): void {
    const box = byId('evalMap');
    if (!box || cityMap('evaluation')) return;
    const map = createMap(box, { city: 'evaluation', zoom: 16, minZoom: 10, maxZoom: 19 });
    // Zooming changes the pixels between junctions, so the labels choose again; panning shifts
    // them all alike.
    map.on('zoomend', () => placeLabels(map));
    map.on('movestart', () => {
      isWhole = false;
    });
    map.on('resize', () => isWhole && showWhole(map));
  },

  renderEvaluationMap(): void {
    const line = qv.qvCurLine();
    // As text the points compare by value: a moved junction or another line asks for a new fit, a
    // new timing plan doesn't.
    const points = JSON.stringify(positionsOf(line.intersections));
    const isNew = points !== fitted;
    if (isNew) mapToFit('evaluation');
    qv.initEvalMap();
    const map = cityMap('evaluation');
    if (!map) return;
    // Old layers leave the map before the arrays are replaced; afterwards nothing here could reach
    // them.
    for (const layer of [...evalMapRouteLines, ...evalMapMarkers, ...labels.map(({ label }) => label)])
      layer.remove();
    evalMapRouteLines = [];
    evalMapMarkers = [];
    labels = [];

    const rows = qv.bandGradeRows();
    const colours = rows.map(segmentColour);
    const width = (seconds: number, isOver: boolean) => (isOver ? '中断' : `${Math.round(seconds)}s`);
    rows.forEach(({ upBw, dnBw, upEnded, dnEnded }, i) => {
      // Row i is the section from junction i to i + 1. Without both positions it gets neither line
      // nor label.
      const [from, to] = line.intersections.slice(i, i + 2).map(positionOf);
      if (!from || !to) return;
      const draw = (weight: number, look: { color?: string; className?: string }) =>
        polyline([from, to], { weight, interactive: false, ...look }).addTo(map);
      // The halo goes first to lie beneath: 11 against 6 leaves 2.5 pixels on either side.
      evalMapRouteLines.push(draw(11, { className: 'road-halo' }), draw(6, { color: colours[i] }));
      const text = html`<span class="band-label" style="border-color:${colours[i]}">↑${width(upBw, upEnded)} ↓${width(dnBw, dnEnded)}</span>`;
      const label = marker([(from[0] + to[0]) / 2, (from[1] + to[1]) / 2], {
        icon: divIcon({ html: text.text, className: '', iconSize: [0, 0] }),
        interactive: false,
        keyboard: false,
      }).addTo(map);
      labels.push({ label, from, to });
    });
    // Must come before placeLabels, which keeps the labels off these tags.
    tolerate('qvAddEvalItTags', () => qv.qvAddEvalItTags());

    if (isNew) showWhole(map);
    fitted = points;
    placeLabels(map);
  },

  /** The junctions' levels of service; a click opens what is known of a junction. */
  qvAddEvalItTags(): void {
    const map = cityMap('evaluation');
    if (!map) return;
    qv.qvCurLine().intersections.forEach((it, i) => {
      const at = positionOf(it);
      // A junction without a position gets no tag, yet i still counts it, so numbers and clicks
      // fit the line.
      if (!at) return;
      const entry = qv.qvEntryOf(it);
      const figures = qv.qvItHcmOf(entry);
      const flow = entry && flowText(entry);
      const facts = [`路口 ${i + 1}`, delayText(figures), flow && `流量 ${flow}`].filter(Boolean);
      const name = junctionName(it, i);
      const los = qv.qvLosOfEntry(entry);
      const tag = marker(at, {
        icon: divIcon({ html: losBadge(los).text, className: 'los-tag', iconSize: [22, 22] }),
        riseOnHover: true,
        riseOffset: 2000,
        alt: `${name} 服务水平 ${los}`,
      });
      tag.bindTooltip(html`<b>${name}</b><br>${facts.join(' · ')}`.text, {
        direction: 'top',
        offset: [0, -12],
      });
      tag.on('click', () => qv.qvOpenItEval(i)).addTo(map);
      evalMapMarkers.push(tag);
    });
  },
};
type LineMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineMapOperations {
    readonly evalMap: LeafletMap | null;
  }
}

export function install(): void {
  define(operations);
  // The pane is drawn after this, with the map or without one.
  shows(['city'], 'evalPaneLine', () => {
    // The next renderEvaluationMap then fits the map again, even for the same points.
    fitted = '';
  });
  expose('evalMap', () => cityMap('evaluation'));
  expose('evalMapRouteLines', () => evalMapRouteLines);
  expose('evalMapMarkers', () => evalMapMarkers);
}
