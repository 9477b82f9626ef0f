/*
 * Draws the chosen recordings as numbered buttons, each passing its index to qvVaSelect, with the
 * selected one marked as pressed.
 */
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { VideoTabState } from '../state.ts';

const MB = 1024 * 1024;

function sizeText(bytes: number): string {
  // Exactly 1 MB still reads 1024KB. A file of 300 bytes would round to 0, so it is lifted to 1KB.
  return bytes > MB ? `${(bytes / MB).toFixed(1)}MB` : `${Math.max(1, Math.round(bytes / 1024))}KB`;
}

/** The recordings in driving order. */
export function fileList({ files, sel }: Pick<VideoTabState, 'files' | 'sel'>): Markup {
  if (!files.length) return html`<p class="hint">尚未选择录像。请按行驶顺序一次选择多段，或分多次添加。</p>`;
  return html`${files.map(
    ({ name, size }, i) =>
      html`<button type="button" class="${i === sel && 'on'}" title="${name}" aria-pressed="${String(i === sel)}"${on('click', 'qvVaSelect', i)}><i>${i + 1}</i><b>${name}</b><span>${sizeText(size)}</span></button>`,
  )}`;
}
