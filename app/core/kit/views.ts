/**
 * Which view shows what. Each view says so once; whoever changes something names it with `changed`. The views that
 * show it are drawn at most once a frame, and only in sight: the others follow when they come into sight.
 */
import { withoutEdit } from '../model/limits.ts';
import { byId } from './markup.ts';
import { callByName, type OpName, tolerate, wrap } from './registry.ts';
import { oncePerFrame } from './time.ts';

/**
 * `line`: the current line and the settings that it is solved with. `lines`: which lines there are, their names and
 * cities. `design`: the open single-intersection design. `archive`: the archive's entries. `entry`: a tab has been
 * entered; for what is drawn anew each time. `moment`: a minute has brought another plan to some junction.
 */
export type Topic = 'line' | 'lines' | 'plans' | 'archive' | 'design' | 'city' | 'theme' | 'entry' | 'moment';

interface View {
  topics: readonly Topic[];
  place: string;
  draw: (arrived: boolean) => void;
  stale: boolean;
  /** Some of what it lacks has come from another window or machine. */
  arrived?: boolean;
}

type Work = (...args: unknown[]) => unknown;
const wrapAny = wrap as unknown as (name: OpName, mark: string, make: (next: Work) => Work) => boolean;

const views: View[] = [];
const pending = new Set<Topic>();
type Listener = (topics: readonly Topic[], arrived: boolean) => unknown;
const listeners: Listener[] = [];
const preparations: { topics: readonly Topic[]; work: () => void }[] = [];

/**
 * `draw` fills the element with the id `place`, or shows there what has changed. Named as an operation, it also counts
 * as drawn whenever somebody calls that by name.
 */
export function shows(topics: readonly Topic[], place: string, draw: OpName | (() => void)): void {
  const view: View = { topics, place, stale: true, draw: () => undefined };
  if (typeof draw === 'string') {
    view.draw = () => callByName(draw, []);
    wrapAny(draw, `drawn in ${place}`, (next) => (...args) => {
      view.stale = false;
      return next(...args);
    });
  } else view.draw = draw;
  views.push(view);
}

const followers = new Map<string, View>();

/**
 * Lets something that has just been drawn go along when one of these changes: a dialog, or a map whose section the user
 * has chosen. `renew` brings in what is new, and leaves all else as the user has it; it is told whether that only arrived
 * here.
 */
export function follow(topics: readonly Topic[], place: string, renew: (arrived: boolean) => void): void {
  const view = followers.get(place) ?? { topics, place, stale: false, draw: renew };
  if (!followers.has(place)) views.push(view);
  followers.set(place, Object.assign(view, { topics, stale: false, draw: renew }));
}

/** The same for what only shows what runs: a minute may bring another plan to some junction. */
export const followMoment = (place: string, renew: () => void): void => follow(['moment'], place, renew);

/** Work that a change of these topics asks for before anything is drawn. */
export function prepares(topics: readonly Topic[], work: () => void): void {
  preparations.push({ topics, work });
}

/** What lies in a closed tab or a hidden part needs no closer look, which could lay out the page. */
export const isShown = (element: Element | null): boolean =>
  !!element && !element.closest('.tab-content:not(.active), [hidden]') && element.checkVisibility();

/** What takes no room while it is empty comes into sight by being drawn. */
const inSight = (element: HTMLElement | null): boolean =>
  isShown(element) || (!!element && !element.firstChild && !element.hidden && isShown(element.parentElement));

const dueViews = (): View[] => views.filter((view) => view.stale && inSight(byId(view.place)));

function draw(): void {
  const topics = [...pending];
  pending.clear();
  for (const { topics: own, work } of preparations)
    if (own.some((topic) => topics.includes(topic))) tolerate('prepares', work);
  // Looking after each drawing would lay out the page as often. What a drawing brings into sight comes next.
  for (let due = dueViews(); due.length; due = dueViews())
    for (const view of due) {
      if (!view.stale) continue;
      view.stale = false;
      tolerate(view.place, () => view.draw(!!view.arrived));
    }
}

/** Draws at once what has changed and is in sight. One view's failure doesn't hold up the others. */
export const drawNow = (): void => withoutEdit(draw);
const drawSoon = oncePerFrame(drawNow);
const isStale = (view: View): boolean => view.stale;

/** Whether the next action of the user may draw at once: true again with each frame. */
let mayDrawNow = true;
const release = oncePerFrame(() => {
  mayDrawNow = true;
});

/**
 * Ends a user's action: shows at once what it changed or brought into sight. A burst of actions within one frame, as
 * a slider sends them, is drawn together.
 */
export function settle(): void {
  if (!views.some(isStale)) return;
  if (!mayDrawNow) {
    drawSoon();
    return;
  }
  mayDrawNow = false;
  release();
  drawNow();
}

function outdate(topics: readonly Topic[], hasArrived: boolean): void {
  for (const view of views) {
    if (!view.topics.some((topic) => topics.includes(topic))) continue;
    // What follows from an arrival, like a line that is solved anew, doesn't make it an edit.
    view.arrived = hasArrived || (view.stale && view.arrived);
    view.stale = true;
  }
}

/** Every view that shows one of these is out of date. */
export const outdated = (...topics: Topic[]): void => outdate(topics, false);

/** Hears of every change at once, whatever is in sight, and whether it only arrived here. */
export function heed(work: Listener): void {
  listeners.push(work);
}

const RECORDS: ReadonlySet<Topic> = new Set(['line', 'lines', 'plans', 'archive', 'design']);

const workedOut: (() => void)[] = [];

/** Hears of every change of records, for whoever keeps what it has worked out from them. */
export function heedRecords(work: () => void): void {
  workedOut.push(work);
}

/** Lets everybody work out anew what was kept, when records may have changed without a word. */
export function forgetWorkedOut(): void {
  for (const forget of workedOut) forget();
}

function tell(topics: readonly Topic[], hasArrived: boolean): void {
  for (const topic of topics) pending.add(topic);
  if (topics.some((topic) => RECORDS.has(topic))) forgetWorkedOut();
  for (const work of listeners) work(topics, hasArrived);
  outdate(topics, hasArrived);
  if (views.some(isStale)) drawSoon();
}

export const changed = (...topics: Topic[]): void => tell(topics, false);

/** The same for what another window or machine has changed: nobody has edited it here. */
export const arrived = (...topics: Topic[]): void => tell(topics, true);
