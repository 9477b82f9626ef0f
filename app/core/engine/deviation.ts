/** What a head car meets at a junction, in words. */
import { html, type Markup } from '../kit/markup.ts';
import type { GreenWindow } from '../model/line.ts';

/** Without coordinated green there is no wait to tell. */
export const waitAt = (window: GreenWindow, seconds: number): number =>
  window.len > 0 ? seconds : Number.NaN;

/**
 * Rounds the size and leaves the sign to the wording, so halves go away from zero both ways: 0.5
 * is a wait of 1 s, −12.6 an early release of 13 s. NaN and infinities count as missing.
 */
function words(seconds: number): { text: string; kind: 'none' | 'wait' | 'early' | 'missing' } {
  if (!Number.isFinite(seconds)) return { text: '—', kind: 'missing' };
  const whole = Math.floor(Math.abs(seconds) + 0.5);
  if (Math.abs(seconds) < 0.5) return { text: '无需等待', kind: 'none' };
  return seconds > 0
    ? { text: `等红灯 ${whole}s`, kind: 'wait' }
    : { text: `提前放行 ${whole}s`, kind: 'early' };
}

export function delayText(seconds: number): Markup {
  const { text, kind } = words(seconds);
  return kind === 'wait' || kind === 'early' ? html`<b class="delay-${kind}">${text}</b>` : html`${text}`;
}

/**
 * Differs from delayText, apart from the markup, just where nothing is to wait for; a missing
 * value keeps its dash.
 */
export function delayPlain(seconds: number): string {
  const { text, kind } = words(seconds);
  return kind === 'none' ? '0s' : text;
}
