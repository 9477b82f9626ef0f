/** Long lists draw their rows as they come into sight. */
import './long-list.css';
import { html, join, type Markup, put } from '../core/kit/markup.ts';
import { whenReady } from '../core/work/page.ts';

/** So many rows at a time. */
const CHUNK = 40;
/** What each list, known by its name, has not drawn yet. */
const undrawn = new Map<string, (() => Markup)[]>();

const isInSight = (chunk: Element): boolean =>
  !!chunk.firstElementChild?.checkVisibility({ contentVisibilityAuto: true });

/**
 * The rows of a list, for the caller to put into `container`. `draw` gives those from one index to another, the first
 * element with a box of its own (no `display: contents`), by which they are known to be in sight; `isNeeded` says of which
 * of them must be there although they are out of sight.
 */
export function longList(
  container: Element | null,
  name: string,
  count: number,
  draw: (from: number, to: number) => Markup,
  isNeeded: (from: number, to: number) => boolean = () => false,
): Markup {
  if (count <= 2 * CHUNK) return draw(0, count);
  const later: (() => Markup)[] = [];
  const before = container?.getElementsByClassName('chunk');
  const chunks: Markup[] = [];
  for (let from = 0; from < count; from += CHUNK) {
    const to = Math.min(from + CHUNK, count);
    const drawn = before?.[from / CHUNK];
    if (from === 0 || (drawn && isInSight(drawn)) || isNeeded(from, to)) {
      chunks.push(html`<div class="chunk" style="--rows:${to - from}">${draw(from, to)}</div>`);
    } else {
      chunks.push(
        html`<div class="chunk" style="--rows:${to - from}" data-list="${name}" data-chunk="${later.length}"></div>`,
      );
      later.push(() => draw(from, to));
    }
  }
  undrawn.set(name, later);
  return join(chunks);
}

function drawInSight(e: Event): void {
  const chunk = e.target instanceof HTMLElement ? e.target : null;
  const { list = '', chunk: number } = chunk?.dataset ?? {};
  const draw = undrawn.get(list)?.[Number(number)];
  if (!chunk || !draw || (e as ContentVisibilityAutoStateChangeEvent).skipped) return;
  // A list that is being hidden reports all that it has skipped.
  if (!chunk.checkVisibility()) return;
  delete chunk.dataset.list;
  put(chunk, draw());
}

export function install(): void {
  whenReady('long lists', () =>
    document.addEventListener('contentvisibilityautostatechange', drawInSight, true),
  );
}
