/**
 * Timers that end with what they serve. All go through the global clock at each call, so that a test's
 * clock drives them.
 */
import { survived } from './registry.ts';

export interface Timer {
  stop(): void;
}

/** An element on the page, the id of one, or a test: the timer stops when it is gone, hidden or false. */
type Life = Element | string | (() => boolean);

function alive(life: Life): boolean {
  if (typeof life === 'function') return life();
  const el = typeof life === 'string' ? document.getElementById(life) : life;
  return !!el?.isConnected && el.getClientRects().length > 0;
}

/** Failing work is noted, and its caller goes on. */
export function survive(work: () => void): void {
  try {
    work();
  } catch (error) {
    survived('timer', error);
  }
}

/** Runs `work` every `ms` milliseconds while `life` lasts. */
export function every(ms: number, life: Life, work: () => void): Timer {
  const id = setInterval(() => {
    if (!alive(life)) {
      clearInterval(id);
      return;
    }
    survive(work);
  }, ms);
  return { stop: () => clearInterval(id) };
}

const seconds = new Set<{ life: Life; work: () => void }>();
let awaited = false;

/** Runs with each second of the clock, all in one turn, so that everything on the page shows the same second. */
function awaitSecond(): void {
  if (awaited) return;
  awaited = true;
  after(1000 - (Date.now() % 1000) + 2, () => {
    awaited = false;
    for (const entry of seconds) {
      if (!alive(entry.life)) seconds.delete(entry);
      else survive(entry.work);
    }
    if (seconds.size) awaitSecond();
  });
}

/** Runs `work` as each second of the clock begins, while `life` lasts. */
export function everySecond(life: Life, work: () => void): Timer {
  const entry = { life, work };
  seconds.add(entry);
  awaitSecond();
  return { stop: () => void seconds.delete(entry) };
}

export function after(ms: number, work: () => void): Timer {
  const id = setTimeout(() => {
    survive(work);
  }, ms);
  return { stop: () => clearTimeout(id) };
}

interface Debounced {
  (): void;
  /** Runs what is pending at once. */
  flush(): void;
  cancel(): void;
}

/** `work` runs once, `ms` after the last request. */
export function debounce(ms: number, work: () => void): Debounced {
  let timer: Timer | null = null;
  const run = () => {
    timer = null;
    work();
  };
  const request = () => {
    timer?.stop();
    timer = after(ms, run);
  };
  return Object.assign(request, {
    flush() {
      if (!timer) return;
      timer.stop();
      run();
    },
    cancel() {
      timer?.stop();
      timer = null;
    },
  });
}

/** So long may long work hold the page at a time. */
export const SLICE_MS = 6;

/**
 * Does long work a few milliseconds at a time, so that the page can answer and draw in between; the first of them at
 * once. False when it ended early, because `isWanted` no longer held.
 */
export async function inSlices(work: Iterator<unknown>, isWanted = () => true): Promise<boolean> {
  let end = performance.now() + SLICE_MS;
  while (!work.next().done) {
    if (performance.now() < end) continue;
    await new Promise((done) => setTimeout(done));
    if (!isWanted()) return false;
    end = performance.now() + SLICE_MS;
  }
  return true;
}

/**
 * For work that waits for its pieces by itself: called after each, it gives way once the time is up. Pieces that are
 * there already follow each other without a gap in which the page could answer.
 */
export function breather(): () => Promise<void> {
  let end = performance.now() + SLICE_MS;
  return async () => {
    if (performance.now() < end) return;
    await new Promise((done) => setTimeout(done));
    end = performance.now() + SLICE_MS;
  };
}

/** Does work that has a result, as `inSlices` does. */
export async function resultInSlices<T>(work: Generator<unknown, T>): Promise<T> {
  let result: T;
  function* all(): Generator<unknown> {
    result = yield* work;
  }
  await inSlices(all());
  return result!;
}

/**
 * A list's items as work for `inSlices`, with a pause after so many at the earliest: more than one where the picture
 * that follows takes longer than they do. A failing item doesn't hold up the others.
 */
export function* each<T>(items: Iterable<T>, work: (item: T) => void, atOnce = 1): Generator<void> {
  let n = 0;
  for (const item of items) {
    survive(() => work(item));
    if (++n % atOnce === 0) yield;
  }
}

/** `work` runs at most once a display frame, however often it is asked for. */
export function oncePerFrame(work: () => void): () => void {
  let asked = false;
  return () => {
    if (asked) return;
    asked = true;
    requestAnimationFrame(() => {
      asked = false;
      work();
    });
  };
}

/** `work` runs once the present frame is on screen, however often it is asked for until then. */
export function afterFrame(work: () => void): () => void {
  return oncePerFrame(() => void after(0, work));
}

/** Resolves when the window shows what stands in the page so far; at once where nobody sees it. */
export function firstPicture(): Promise<void> {
  if (document.hidden) return Promise.resolve();
  return new Promise((resolve) => {
    new PerformanceObserver((pictures, observer) => {
      if (!pictures.getEntriesByName('first-contentful-paint').length) return;
      observer.disconnect();
      resolve();
    }).observe({ type: 'paint', buffered: true });
    after(300, resolve);
  });
}
