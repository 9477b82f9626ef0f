import { html, type Markup } from './markup.ts';

/** A strip of choices that exclude each other. */
export function segmented<T extends string>(
  options: readonly (readonly [T, string])[],
  chosen: T,
  click: (key: T) => Markup,
): Markup {
  return html`<div class="segmented">${options.map(
    ([key, label]) =>
      html`<button type="button" aria-pressed="${String(key === chosen)}"${click(key)}>${label}</button>`,
  )}</div>`;
}
