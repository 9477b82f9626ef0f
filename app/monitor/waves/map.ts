/** The map of 绿波监控: the current plans as bands; the picked one with its lamps and cars. */

import { planNow } from '../../archive/sync/looked-up.ts';
import { resultsBar } from '../../arterial/solve/summary-view.ts';
import { type BandGrade, type GradedPlan, lineSpeed, segTravel } from '../../core/engine/index.ts';
import { positionOf, positionsOf } from '../../core/junction/positions.ts';
import { inkOn } from '../../core/kit/colours.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, show } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { DIRECTIONS, type Intersection, type Line } from '../../core/model/line.ts';
import type { LiveContext, LiveState } from '../../core/model/live.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { LatLng } from '../../core/model/place.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { longestGreen } from '../../live/cars/trip.ts';
import { type WaveEnd, waveText } from '../../live/timing/wave.ts';
import { freePart } from '../../shell/free-part.ts';
import {
  circleMarker,
  cityMap,
  createMap,
  divIcon,
  type Layer,
  type LeafletMap,
  mapToFit,
  marker,
  polyline,
} from '../../shell/maps.ts';
import { type PlanGroup, runningPlan } from '../current-plans.ts';
import { widthText } from '../network/data.ts';
import { picked } from './selection.ts';

/**
 * The grade's own fields lie flat here for the legend and the bands, while `grade` keeps the whole
 * object; `bandText` takes the level from it.
 */
interface BandQuality extends Pick<BandGrade, 'color' | 'line' | 'text' | 'pct'> {
  grade: BandGrade;
}

/**
 * The picked band has this colour whatever its grade, and so do its junction badges, except the
 * last one, which takes `LAST`.
 */
const SOL_FOCUS_GREEN = '#0b6b35';
const LAST = '#e74c3c';
/**
 * `createMap` and `freePart` get the same selectors, so a panel added over the map belongs in this
 * one string.
 */
const PANELS = '.qv-legend, #qvSolSimHud';
const ROUND = { lineCap: 'round', lineJoin: 'round' } as const;

/**
 * What stands on the map since the last redraw. `solmonRedraw` removes just these, so a layer
 * added past `draw` would stay behind.
 */
let layers: Layer[] = [];
const draw = <L extends Layer>(map: LeafletMap, layer: L): L => {
  layers.push(layer.addTo(map));
  return layer;
};

/**
 * Serves the hover tooltip (`selected` false) and the popup after a click (true). The figures come
 * from the running plan, but the button opens the group's current saved plan.
 */
function bandText(group: PlanGroup, selected: boolean): Markup {
  const { line, lineName } = group;
  const plan = runningPlan(group);
  const { text, grade } = qv.bandQuality(plan);
  const go = selected
    ? html`<button type="button" class="text-btn"${on('click', 'solmonOpenTsdp', planNow(group.current.p))}>查看实时时距图 ›</button>`
    : html`<span class="hint">单击此带可高亮该干线</span>`;
  return html`<div class="mon-popup"><b>${lineName}</b><p>周期 ${plan.cycleTime}s · 上行带宽 ${widthText(plan.outBand)} · 下行带宽 ${widthText(plan.inBand)}</p>
    <p>带宽质量：<span class="tag grade-${grade.level}">${text}</span></p>
    ${line && waveText(line)}${go}</div>`;
}

/** Those that the arterial has now; the plan's where it is gone. */
const junctionsOf = ({ current: { p }, line }: PlanGroup): Intersection[] =>
  line && line.intersections.length > 1 ? line.intersections : p.intersections;
/**
 * `solmonRedraw` passes a group to `drawBand` only if this gives at least two points.
 */
const pointsOf = (group: PlanGroup): LatLng[] => positionsOf(junctionsOf(group));

function drawBand(map: LeafletMap, group: PlanGroup): void {
  const { key, current } = group;
  const points = pointsOf(group);
  const plan = runningPlan(group);
  const mean = (plan.outBand.bandwidth + plan.inBand.bandwidth) / 2;
  // The mean of both directions sets the line width: bands of 30 and 18 average 24, which gives 5
  // + 4 = 9. No band at all gives 5, and from a mean of 54 on it stays at 14.
  const w = clamp(5 + mean / 6, 5, 14);
  // The picked band gets a pale, broad underlay and a solid line on it, then returns early: it
  // needs no tooltip, hover effect or end dots, because `solmonRedraw` adds its lamps.
  if (key === picked.lineId) {
    draw(
      map,
      polyline(points, {
        ...ROUND,
        color: SOL_FOCUS_GREEN,
        weight: w + 12,
        opacity: 0.2,
        interactive: false,
      }),
    );
    const band = polyline(points, {
      ...ROUND,
      color: SOL_FOCUS_GREEN,
      weight: Math.max(w, 8),
      opacity: 0.96,
    });
    // The band is picked already, so a click goes on to its diagram instead of selecting it again.
    draw(map, band).on('click', () => qv.solmonOpenTsdp(current.idx));
    return;
  }
  // While an arterial is picked the other bands fade and lose tooltip, hover effect and end dots.
  // Their click stays, so the user can still change over to them.
  const dimmed = !!picked.lineId;
  const { line: color } = qv.bandQuality(plan);
  const look = { weight: Math.max(4, w - 1), opacity: dimmed ? 0.22 : 0.86 };
  // A wider line under the coloured one: at `w` = 9 the casing is 13 wide and the band 8. It must
  // be drawn first, since later paths lie on top.
  const casing = { ...ROUND, className: 'mon-halo', weight: Math.max(7, w + 4), interactive: false };
  draw(map, polyline(points, { ...casing, opacity: dimmed ? 0.25 : 0.6 }));
  const band = draw(map, polyline(points, { ...ROUND, color, ...look }));
  band.on('click', () => {
    // Selecting redraws the whole map, which closes popups and removes this very band. So the
    // popup opens afterwards, and finds its group anew by key.
    qv.solmonSelectLine(key);
    showBandPopup(key);
  });
  if (dimmed) return;
  band.bindTooltip(bandText(group, false).text, { sticky: true });
  band.on('mouseover', () => band.setStyle({ weight: look.weight + 4, opacity: 1 }));
  // `look` is one object so that leaving the band restores exactly the width and opacity it was
  // drawn with.
  band.on('mouseout', () => band.setStyle(look));
  for (const end of [points[0], points[points.length - 1]])
    draw(
      map,
      circleMarker(end, {
        radius: 5,
        color: '#fff',
        weight: 2,
        fillColor: color,
        fillOpacity: 1,
        interactive: false,
      }),
    );
}

/** What the picked band is, with the way to its diagram. */
function showBandPopup(key: string): void {
  // Opens at the middle junction, index 2 of five or of four, and lifted by 78 pixels. Without a
  // map, a group or a point nothing opens.
  const map = cityMap('solution');
  const group = qv.solmonGroupPlans().get(key);
  const points = group ? pointsOf(group) : [];
  if (map && group && points.length)
    map.openPopup(bandText(group, true).text, points[Math.floor(points.length / 2)], { offset: [0, -78] });
}

/** What the map looks at while no arterial is picked: the city's bands, else where its arterials lie. */
function cityPoints(bands: PlanGroup[]): LatLng[] {
  // The arterial is asked for its city only if it names one; otherwise the saved plan decides.
  const here = bands.filter(({ line, current: { p } }) => qv.qvEntityInCity(line?.city ? line : p));
  if (here.length) return here.flatMap(pointsOf);
  return qv.qvCityLines().flatMap(({ intersections }) => positionsOf(intersections));
}

/**
 * For a picked arterial without a plan: a grey dashed line. A single point draws nothing but is
 * still returned, so the view can go there; an empty result makes the caller fall back to the
 * city.
 */
function drawShape(map: LeafletMap, line: Line): LatLng[] {
  const points = positionsOf(line.intersections);
  if (points.length < 2) return points;
  draw(
    map,
    polyline(points, { ...ROUND, className: 'mon-halo', weight: 11, opacity: 0.92, interactive: false }),
  );
  draw(
    map,
    polyline(points, { ...ROUND, color: '#6b7785', weight: 6, opacity: 0.95, dashArray: '12 8' }),
  ).bindPopup(
    html`<div class="mon-popup"><b>${line.name || '干线'}</b><p>还没有绿波方案，去「干线优化」生成</p></div>`
      .text,
  );
  return points;
}

/**
 * One for each junction of the picked band, in the same order, also where no marker could be
 * drawn. `ctx` is null if no live context could be had.
 */
interface Lamp {
  name: string;
  ctx: LiveContext | null;
}

/** How long a junction releases the line's directions, yellow and all-red included as in all tables. */
function greenText(line: Line | null, i: number, end?: WaveEnd | null): string {
  const row = line && qvLineSolution(line)?.rows[i];
  const [up, down] = DIRECTIONS.map((dir) => {
    // At a wave end the second number of each pair is the green's length: lengths 28 and 35 give
    // 35. The leading 0 covers a direction without greens, for which `Math.max` would give
    // -Infinity.
    const longest = end
      ? Math.max(0, ...end.greens[dir].map(([, length]) => length))
      : longestGreen(row, dir);
    // Rounded before they are compared, so 34.6 and 35.2 both become 35 and show as a single
    // "35s".
    return Math.round(longest);
  });
  if (!up && !down) return '—';
  return up === down ? `${up}s` : `上行 ${up}s / 下行 ${down}s`;
}

/**
 * Draws one junction with its popup and hands back what the car simulation needs of it.
 */
function drawLamp(map: LeafletMap, it: Intersection, i: number, last: number, line: Line | null): Lamp {
  const name = junctionName(it, i);
  // Where the wave ends, the lamps are those that end it.
  const end = line && qv.qvWaveNow(line).ends.find((e) => e.i === i);
  // A failure here costs only the live lamp: `ctx` becomes null and the junction gets a plain
  // numbered badge instead.
  const ctx =
    tolerate('lamps', () => (end ? qv.qvLiveCtxNow(it, line) : qv.qvLiveCtxOfJunction(it, line))) ?? null;
  // Junctions between the ends count from 1, so index 2 shows 3.
  const badge = i === 0 ? '起' : i === last ? '终' : i + 1;
  const options = { badge, badgeColor: i === last ? LAST : SOL_FOCUS_GREEN };
  const at = positionOf(it);
  // Without a position there is no marker, but the lamp is still returned, so that the list keeps
  // step with the junctions.
  if (!at) return { name, ctx };
  const plain = () =>
    divIcon({
      className: 'mon-badge',
      html: html`<span class="map-badge qv-lamp-off" style="background:${options.badgeColor};color:${inkOn(options.badgeColor)}">${badge}</span>`
        .text,
      iconSize: [22, 22],
      iconAnchor: [11, 11],
      popupAnchor: [0, -12],
    });
  const status = (now: LiveState | null) => html`${ctx && qv.qvLiveStatusHTML(ctx, now)}`;
  // The order matters: a break of the wave is told first, then a plan that the junction runs
  // instead, and only then the offset, where 41.6 shows as 42s.
  const signal = (): string => {
    if (end) return `真实信号运行 · 绿波在此中断：${end.runs}`;
    const instead = line && qv.qvRunsInstead(it, line);
    if (!instead) return `真实信号运行 · 绝对相位差 ${Math.round(ctx?.offset ?? 0)}s`;
    return `按方案显示 · 路口现运行「${instead.name || '路口自身配时'}」${instead.C}s`;
  };
  // The id `qvSolPopStatus` is also the `statusSel` given to `qvLiveRegister` below; the two must
  // stay the same.
  const popup = (now: LiveState | null) =>
    html`<div class="mon-popup"><b>${name}</b><p>绿灯: ${greenText(line, i, end)} | 间距: ${Math.round(num(it.distance))}m</p>
      <p>${signal()}</p><div class="mon-status" id="qvSolPopStatus">${status(now)}</div></div>`;
  const m = draw(map, marker(at, { icon: ctx ? qv.qvLiveIcon(ctx, options) : plain(), alt: name }));
  // Given as a function, so Leaflet asks for the content at each opening and the popup starts with
  // the state of that moment.
  m.bindPopup(() => popup(qv.qvLiveState(ctx)).text, { minWidth: 230, maxWidth: 330 });
  if (ctx) qv.qvLiveRegister(m, ctx, { ...options, popup, statusSel: '#qvSolPopStatus', statusFn: status });
  return { name, ctx };
}

/**
 * Puts the simulated cars on the picked band. It works from the solution the arterial has now, not
 * from the saved plan, and does nothing where either arterial or solution is absent.
 */
function drive(map: LeafletMap, group: PlanGroup, lamps: Lamp[]): void {
  const { line } = group;
  const solution = qvLineSolution(line);
  if (!line || !solution) return;
  qv.qvSimMount({
    map,
    pts: pointsOf(group),
    lineRef: line,
    rows: solution.rows,
    C: solution.C,
    vUp: lineSpeed(line, 'up') / 3.6,
    vDn: lineSpeed(line, 'down') / 3.6,
    bandUp: solution.bandUp,
    bandDown: solution.bandDown,
    offMap: qv.qvLineOffsetMap(line),
    base: qv.qvCoordBase(line),
    lamps,
    // A segment goes by the higher of its two indexes, so 2 to 3 and 3 to 2 both ask for 3. If
    // that gives 0, distance over speed stands in: 500 m at 45 km/h, which is 12.5 m/s, take 40 s.
    segT: (from, to, dir, metres, v) => segTravel(line, Math.max(from, to), dir) || metres / v,
  });
}

const operations = {
  /** How good a plan's bands are, as the map and its legend show it. */
  bandQuality(plan: GradedPlan): BandQuality {
    const grade = qv.qvBandGrade(plan);
    const { color, line, text, pct } = grade;
    return { color, line, text, pct, grade };
  },

  // Can be called at every redraw: an existing map is returned, and one is created only when the
  // page has the box but no map yet.
  initSolutionMap(): LeafletMap | null {
    const box = byId('solutionMap');
    if (!box) return null;
    return (
      cityMap('solution') ?? createMap(box, { city: 'solution', panels: PANELS, minZoom: 10, maxZoom: 19 })
    );
  },
  solmonMap(): LeafletMap | null {
    return cityMap('solution');
  },

  /** Draws all bands where the map stands. Gives the points that belong in view. */
  solmonRedraw(): LatLng[] {
    const map = qv.initSolutionMap();
    if (!map) return [];
    // The cars and the live lamps go first, because the lamps were registered with markers that
    // the loop below takes off the map.
    qv.qvSimClear();
    qv.qvLiveClear(map);
    for (const layer of layers) layer.remove();
    layers = [];
    const groups = qv.solmonGroupPlans();
    const line = picked.lineId ? qv.lineById(picked.lineId) : null;
    const own = groups.get(picked.lineId ?? '');
    // A pick with neither plan nor arterial is dropped here, before the legend and `drawBand` read
    // it; otherwise every band would be dimmed for nothing.
    if (!own && !line) picked.lineId = null;
    show(byId('solLegendFocus'), !!picked.lineId);
    const bands = [...groups.values()].filter((group) => pointsOf(group).length > 1);
    // The picked band is left out here and drawn last, so it lies above the others.
    for (const group of bands) if (group !== own) drawBand(map, group);
    if (!own) {
      const shape = line ? drawShape(map, line) : [];
      return shape.length ? shape : cityPoints(bands);
    }
    // The picked plan has fewer than two placed junctions: there is no band to draw, and the view
    // goes to the city.
    if (!bands.includes(own)) return cityPoints(bands);
    drawBand(map, own);
    const junctions = junctionsOf(own);
    const lamps = junctions.map((it, i) => drawLamp(map, it, i, junctions.length - 1, own.line));
    drive(map, own, lamps);
    return positionsOf(junctions);
  },

  renderSolutionTab(): void {
    const line = picked.lineId ? qv.lineById(picked.lineId) : qv.qvLineHere();
    if (!line || (line.city && !qv.qvEntityInCity(line))) {
      // Closing comes before clearing, since `solmonCloseTsdp` writes the picked arterial back. An
      // arterial that names no city is kept in any city.
      qv.solmonCloseTsdp();
      Object.assign(picked, { lineId: null, plan: -1 });
    }
    // They stand under the map and take their room from it, which must be known before it is fitted.
    qv.solmonResults();
    const map = mapToFit('solution') ?? qv.initSolutionMap();
    map?.closePopup();
    const points = qv.solmonRedraw();
    // Built after the redraw, which may have dropped the pick that `rise` depends on.
    const fit = { maxZoom: 16, padding: 34, zoom: 13, limitKm: 80, rise: picked.lineId ? 90 : 34 };
    if (map) qv.qvMapFit(map, points, { ...fit, free: freePart(map, PANELS) });
  },

  /** The figures of the picked arterial, else of the current one. */
  solmonResults(): void {
    // Without a solution the bar is left with no figures, and no score is asked for.
    const line = (picked.lineId && qv.lineById(picked.lineId)) || qv.qvLineHere();
    const solution = line && qvLineSolution(line);
    put(
      byId('resultsBar'),
      html`${solution && html`<b class="rb-name">${line.name}</b>${resultsBar(line, solution)}`}`,
    );
    if (solution) qv.qvAiScoreRefresh(line, solution);
  },
};
type WaveMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends WaveMapOperations {}
}

/**
 * Entering the tab or changing the city also fits the view. Other changes only redraw, so the
 * user's zoom and position stay.
 */
export function install(): void {
  define(operations);
  expose('solMap', () => cityMap('solution'));
  shows(['entry', 'city'], 'solutionMap', 'renderSolutionTab');
  shows(['line', 'lines', 'plans', 'archive', 'moment'], 'solutionMap', 'solmonRedraw');
  shows(['line', 'lines', 'archive', 'moment'], 'resultsBar', 'solmonResults');
}
