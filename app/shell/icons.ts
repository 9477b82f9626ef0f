/** The line drawings of the frame: round ends, no fill, in the colour of the text beside them. */
import { html, type Markup, trusted } from '../core/kit/markup.ts';

/**
 * Coordinates lie in the 20 by 20 box that `icon` sets up. One string may hold several strokes,
 * each begun by an M. A full circle takes two half arcs, since an arc that ends where it starts
 * draws nothing: in `usermgmt` the head runs from x 5.2 to 10.6 and back, with radius 2.7. Dots
 * are strokes 0.1 long, which show only through their round ends.
 */
const DRAWINGS = {
  monitor: 'M3 5.6 7.6 3.5l4.8 2 4.6-2v10.9l-4.6 2.1-4.8-2L3 16.5zM7.6 3.5v11M12.4 5.5v11',
  solution: 'M3.2 3v13.8H17M6 13.6 9.2 4M10 13.6 13.2 4M14 13.6l2-6',
  archive:
    'M2.8 6a1.7 1.7 0 0 1 1.7-1.7h3.2l1.8 2h6a1.7 1.7 0 0 1 1.7 1.7v6a1.7 1.7 0 0 1-1.7 1.7h-11A1.7 1.7 0 0 1 2.8 14zM6.4 10h7.2M6.4 12.8h4',
  spot: 'M7.6 3v4.6H3M12.4 3v4.6H17M7.6 17v-4.6H3M12.4 17v-4.6H17',
  config:
    'M6 13.5c1.5-.3 1.6-3.2 3-3.4M11.4 8.9c1.4-.4 1.2-2.5 2.5-2.9M2.6 14.5a1.7 1.7 0 1 0 3.4 0 1.7 1.7 0 1 0-3.4 0M8.6 9.8a1.5 1.5 0 1 0 3 0 1.5 1.5 0 1 0-3 0M13.9 5.4a1.7 1.7 0 1 0 3.4 0 1.7 1.7 0 1 0-3.4 0',
  evaluation: 'M3 16.8h14M5 16.5v-4M10 16.5V10M15 16.5v-5.4M3.6 8.2 7.4 5l4.2 2L16.4 3.2',
  videoanalysis:
    'M4.5 5.2h6.6a1.7 1.7 0 0 1 1.7 1.7v6.2a1.7 1.7 0 0 1-1.7 1.7H4.5a1.7 1.7 0 0 1-1.7-1.7V6.9a1.7 1.7 0 0 1 1.7-1.7zM12.8 9.2l4.4-2.6v6.8l-4.4-2.6',
  help: 'M7 7.2c0-1.9 1.3-3.2 3.1-3.2 1.9 0 3.1 1.2 3.1 2.8 0 2.4-3.1 2.6-3.1 5M10.1 15.6v.1',
  download: 'M10 3.5v9M6.4 9.2 10 12.8l3.6-3.6M4 16.4h12',
  usermgmt:
    'M5.2 7.2a2.7 2.7 0 1 0 5.4 0 2.7 2.7 0 1 0-5.4 0M2.8 16c.3-2.9 2.2-4.5 5.1-4.5s4.8 1.6 5.1 4.5M12.8 4.7a2.7 2.7 0 0 1 0 5M14.6 11.9c1.6.6 2.5 2 2.7 4.1',
  chat: 'M5 4h10a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2h-4.2L7 17v-3H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM7 9h.1M10 9h.1M13 9h.1',
  place:
    'M10 17.2S4.8 12.6 4.8 8.5a5.2 5.2 0 0 1 10.4 0c0 4.1-5.2 8.7-5.2 8.7zM8.3 8.4a1.7 1.7 0 1 0 3.4 0 1.7 1.7 0 1 0-3.4 0',
  done: 'm6.2 10.3 2.6 2.6 5-5.4',
  alarm: 'M10 5.8v5M10 13.9v.1',
};
/**
 * Taken from the keys, so a new drawing is a valid name at once and a misspelt one doesn't
 * compile.
 */
export type IconName = keyof typeof DRAWINGS;

/**
 * `size` scales the whole box: at 18, one unit of a drawing is 0.9 pixels.
 */
export function icon(name: IconName, size = 18): Markup {
  // The path goes in as markup, so it may come only from the constants above. Screen readers skip
  // the drawing; a button that shows nothing else needs a label of its own.
  return html`<svg class="icon" width="${size}" height="${size}" viewBox="0 0 20 20" aria-hidden="true">${trusted(`<path d="${DRAWINGS[name]}"/>`)}</svg>`;
}
