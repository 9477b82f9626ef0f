/** A simulated car on a map, seen from above, with the time that it waits at red. */
import './cars.css';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Direction } from '../../core/model/line.ts';
import type { LatLng } from '../../core/model/place.ts';
import { divIcon, type LeafletMap, type Marker, marker } from '../../shell/maps.ts';
import { qvLiveShortestDelta } from '../signal/glide.ts';

export const CAR_COLOUR: Readonly<Record<Direction, string>> = { up: '#1a9d47', down: '#2563eb' };
const PANE = 'qvCarPane';
/** Cars keep this far from the middle of their band. */
const ASIDE = 11;

/** Its nose points up. */
export function carDrawing(colour: string, size = 28): Markup {
  return html`<svg class="qv-car" width="${size}" height="${size}" viewBox="0 0 28 28" aria-hidden="true"><rect x="8" y="2.5" width="12" height="23" rx="4.5" fill="${colour}" stroke="#fff" stroke-width="1.4"/><path d="M10 9.6q4-2.2 8 0l-.9 3.2h-6.2z" fill="#dff3ff"/><path d="M10.6 20.2h6.8l.5 2.4q-3.9 1.2-7.8 0z" fill="#22313c"/><path d="M10.4 16.5h7.2" stroke="#fff" stroke-opacity=".45"/><path d="M9.6 4.7h2.4M16 4.7h2.4" stroke="#fff4b8" stroke-width="1.6"/><path d="M9.8 24h2M16.2 24h2" stroke="#ffb4ab" stroke-width="1.4"/><path d="M7 10.2h1.2M19.8 10.2H21" stroke="#22313c" stroke-width="1.6"/></svg>`;
}

/** Milliseconds from one movement to the next; where the system asks for less motion, a second. */
export const carTick = (): number => (matchMedia('(prefers-reduced-motion: reduce)').matches ? 1000 : 120);

/** Cars lie above bands and lamps, and let every click through. */
function carPane(map: LeafletMap): string {
  if (!map.getPane(PANE)) {
    const pane = map.createPane(PANE);
    pane.style.zIndex = '650';
    pane.style.pointerEvents = 'none';
  }
  return PANE;
}

export function carMarker(map: LeafletMap, dir: Direction, at: LatLng): Marker {
  const icon = divIcon({
    className: 'qv-car-ic',
    iconSize: [34, 34],
    iconAnchor: [17, 17],
    html: html`<div class="qv-car-box">${carDrawing(CAR_COLOUR[dir])}<b class="qv-car-wait" hidden></b></div>`
      .text,
  });
  return marker(at, { icon, pane: carPane(map), interactive: false, keyboard: false });
}

/** What a wait of which `left` seconds remain is called; never 0. */
export function waitSeconds(whole: number, left: number): [whole: number, left: number] {
  const shown = (seconds: number) => Math.max(1, Math.ceil(seconds - 1e-6));
  return [shown(whole || left), shown(left)];
}

/** How far each car has turned: from north-north-west to north it doesn't turn round by the south. */
const turned = new WeakMap<Marker, number>();

function turn(car: Marker, heading: number): number {
  const before = turned.get(car) ?? heading;
  const now = before + qvLiveShortestDelta(before, heading, 360);
  turned.set(car, now);
  return now;
}

export function paintCar(
  car: Marker,
  at: LatLng,
  heading: number,
  { waiting, waitTotal, remain }: { waiting: boolean; waitTotal: number; remain: number },
): void {
  car.setLatLng(at);
  const box = car.getElement()?.firstElementChild as HTMLElement | null | undefined;
  if (!box) return;
  const [drawing, label] = box.children as unknown as [SVGElement, HTMLElement];
  const angle = (heading * Math.PI) / 180;
  drawing.style.transform = `rotate(${turn(car, heading).toFixed(1)}deg)`;
  box.style.transform = `translate(${(ASIDE * Math.cos(angle)).toFixed(1)}px, ${(ASIDE * Math.sin(angle)).toFixed(1)}px)`;
  box.classList.toggle('is-wait', waiting);
  box.classList.toggle('below', Math.sin(angle) > 0);
  label.hidden = !waiting;
  if (!waiting) return;
  const [whole, left] = waitSeconds(waitTotal, remain);
  const text = `共 ${whole}s · 剩 ${left}s`;
  if (label.textContent !== text) label.textContent = text;
}
