/** Long lists, a few milliseconds at a time, so that the page can draw in between. */
import { after } from '../core/kit/time.ts';

const SLICE_MS = 6;

/** `pause` runs between two slices, `done` once at the end. Ends early when `current` no longer holds. */
export function inSlices<T>(
  items: readonly T[],
  work: (item: T) => void,
  { current = () => true, done }: { current?: () => boolean; done?: () => void } = {},
): void {
  let i = 0;
  const run = (): void => {
    if (!current()) return;
    const end = performance.now() + SLICE_MS;
    while (i < items.length && performance.now() < end) work(items[i++]);
    if (i < items.length) after(0, run);
    else done?.();
  };
  run();
}
