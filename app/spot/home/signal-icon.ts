/** A signal head that stands still: the marker of junctions whose lamps nobody simulates. */
import { html, type Markup } from '../../core/kit/markup.ts';
import { define } from '../../core/kit/registry.ts';

type Lamp = 'red' | 'yellow' | 'green';

// Lamp colours mean the same in both themes, and the head is dark like a real one.
const LAMPS: readonly [lamp: Lamp, colour: string, y: number][] = [
  ['red', '#e74c3c', 9.4],
  ['yellow', '#f1c40f', 17.4],
  ['green', '#2ecc71', 25.4],
];

function signalHead(lit: Lamp | 'all' | 'none', width: number, height: number): Markup {
  const lamps = LAMPS.map(([lamp, colour, y]) => {
    const on = lit === 'all' || lit === lamp;
    return html`${on && html`<circle cx="10" cy="${y}" r="6.9" fill="${colour}" opacity=".3"/>`}<circle cx="10" cy="${y}" r="5.4" fill="#1c232b"/><circle cx="10" cy="${y}" r="4.3" fill="${colour}"${!on && html` opacity=".22"`}/>`;
  });
  return html`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 20 46" aria-hidden="true"><rect x="9" y="31" width="2" height="13" fill="#5b6873"/><rect x="5.6" y="43.2" width="8.8" height="2.2" rx="1.1" fill="#5b6873"/><rect x="2" y="2" width="16" height="30" rx="3.6" fill="#3a4550" stroke="#1c232b"/><rect x="1" y=".5" width="18" height="3.6" rx="1.8" fill="#4a5661" stroke="#1c232b" stroke-width=".8"/>${lamps}</svg>`;
}

function qvSignalIconHTML(lit: Lamp | 'all' | 'none' = 'all', width = 20, height = 46): Markup {
  return html`<span class="qv-sig-icon">${signalHead(lit, width, height)}</span>`;
}

/** The same as the address of a picture: thousands of markers share it. */
export function signalIconUrl(lit: Lamp): string {
  return `data:image/svg+xml,${encodeURIComponent(signalHead(lit, 20, 46).text)}`;
}

const operations = { qvSignalIconHTML };
type SignalIconOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SignalIconOperations {}
}

export function install(): void {
  define(operations);
}
