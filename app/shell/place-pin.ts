/** The pin on the map that marks a place while it is being chosen. */
import { html } from '../core/kit/markup.ts';
import { divIcon } from './maps.ts';

const PIN = html`<svg width="30" height="40" viewBox="0 0 30 40" aria-hidden="true"><path d="M15 38C15 38 28 23 28 14.5A13 13 0 0 0 2 14.5C2 23 15 38 15 38z" stroke="#fff" stroke-width="2"/><circle cx="15" cy="14.5" r="5" fill="#fff"/></svg>`;

export const placePin = divIcon({
  className: 'pick-pin',
  html: PIN.text,
  iconSize: [30, 40],
  iconAnchor: [15, 38],
});
