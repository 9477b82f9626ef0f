/** Keeps the lamps of every map, and the status in an open popup, at the present second. */
import { put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { after, each, everySecond, inSlices, oncePerFrame } from '../../core/kit/time.ts';
import { isShown } from '../../core/kit/views.ts';
import type { LampSegment, LiveContext, LiveMarkerOptions, LiveState } from '../../core/model/live.ts';
import type { ClockSec } from '../../core/model/moments.ts';
import { qvPhaseStdKeyOf } from '../../core/phases/phase-key.ts';
import { coveredSeconds, coveringMarks, crowdedLamps } from '../../shell/lamp-room.ts';
import type { LatLngBounds, LatLngExpression, LeafletMap, Marker } from '../../shell/maps.ts';
import { qvClockSec } from '../signal/clock.ts';
import { qvLiveState } from '../signal/signal.ts';
import { glideMark, relight, type ZoomMode } from './lamp-icon.ts';

interface LiveRegistration {
  marker: Marker;
  ctx: LiveContext;
  opt: LiveMarkerOptions;
  /** The map that shows the marker, or showed it last. */
  map: LeafletMap | null;
  /** What is drawn, and where; the seconds are written by themselves. */
  element: HTMLElement | null;
  face: string;
  seg?: LampSegment;
  remain?: number;
  status: string;
}

const registrations = new Map<Marker, LiveRegistration>();
let running = false;

const mapOf = (marker: Marker): LeafletMap | null =>
  (marker as unknown as { _map?: LeafletMap | null })._map ?? null;

type Crowd = Record<'noPhase' | 'noSeconds' | 'noMark', Set<Marker>>;

/** What all lamps of one refresh share. */
interface Moment {
  second: ClockSec;
  mode: ZoomMode;
  /** The part of each map that is in sight; null for hidden maps. */
  views: Map<LeafletMap, LatLngBounds | null>;
  /** The lamps of each map without room for their phase, their seconds, or the mark of a running shift. */
  crowds: Map<LeafletMap, Crowd>;
}

const momentNow = (): Moment => ({
  second: qvClockSec(),
  mode: qv.qvIconZoomMode(),
  views: new Map(),
  crowds: new Map(),
});

function isInSight({ views }: Moment, map: LeafletMap, marker: Marker): boolean {
  let view = views.get(map);
  if (view === undefined) {
    view = isShown(map.getContainer()) ? map.getBounds().pad(0.15) : null;
    views.set(map, view);
  }
  return !!view?.contains(marker.getLatLng());
}

function crowdOf({ crowds }: Moment, map: LeafletMap): Crowd {
  let crowd = crowds.get(map);
  if (!crowd) {
    const markers = [...registrations.keys()].filter((other) => mapOf(other) === map);
    const feet = markers.map((other) => map.latLngToLayerPoint(other.getLatLng()));
    const those = (found: boolean[]) => new Set(markers.filter((_, i) => found[i]));
    crowd = {
      noPhase: those(crowdedLamps(feet)),
      noSeconds: those(coveredSeconds(feet)),
      noMark: those(coveringMarks(feet)),
    };
    crowds.set(map, crowd);
  }
  return crowd;
}

/** What the icon shows beside its colour and seconds. */
function faceOf(
  { ctx, opt }: LiveRegistration,
  state: LiveState | null,
  { arrow, remain }: ZoomMode,
  { noPhase, noSeconds, noMark }: LiveMarkerOptions,
): string {
  const phase = arrow && !noPhase && state && qvPhaseStdKeyOf(state.phase);
  const mark = !noMark && glideMark(ctx, state);
  return [!!state, phase, remain && !noSeconds, mark, opt.badge, opt.badgeColor].join();
}

function paint(entry: LiveRegistration, moment: Moment): void {
  const { marker, ctx, opt } = entry;
  const element = marker.getElement() ?? null;
  const map = mapOf(marker);
  if (map && map !== entry.map) {
    entry.map = map;
    follow(map);
  }
  if (!element || !map) return;
  const open = marker.isPopupOpen();
  if (!open && !isInSight(moment, map, marker)) return;
  const state = qvLiveState(ctx, moment.second);
  const crowd = moment.mode.remain && !opt.noLamp ? crowdOf(moment, map) : null;
  const room = {
    noPhase: crowd?.noPhase.has(marker),
    noSeconds: crowd?.noSeconds.has(marker),
    // Where this one has a number, its neighbours have theirs.
    noMark: !!opt.badge && crowd?.noMark.has(marker),
  };
  const face = faceOf(entry, state, moment.mode, room);
  if (face !== entry.face || element !== entry.element) {
    // Nearly all of it differs: comparing old and new would take longer.
    element.replaceChildren();
    put(element, qv.qvLiveIconHTML(ctx, state, { ...opt, ...room }));
    Object.assign(entry, { face, element, seg: state?.seg, remain: state?.remain });
  } else if (state && !opt.noLamp && (state.remain !== entry.remain || state.seg !== entry.seg)) {
    relight(element.firstElementChild as HTMLElement, ctx, state);
    Object.assign(entry, { seg: state.seg, remain: state.remain });
  }
  if (open) refreshPopup(entry, state);
}

/** Only the part that changes is written, so that a press on one of the popup's buttons ends on the same button. */
function refreshPopup(entry: LiveRegistration, state: LiveState | null): void {
  const { popup, statusSel, statusFn } = entry.opt;
  const shown = entry.marker.getPopup();
  const markup = statusSel && statusFn ? statusFn(state) : popup?.(state);
  if (!shown || !markup || markup.text === entry.status) return;
  entry.status = markup.text;
  if (statusSel && statusFn) put(shown.getElement()?.querySelector(statusSel) ?? null, markup);
  else shown.setContent(markup.text);
}

/** New markers together: asking what is in sight after each would lay out the page as often. */
const tickSoon = oncePerFrame(() => qv.qvLiveTick());

/** On a map, with no lamp drawn yet: these come first. */
function isBlank({ marker, element }: LiveRegistration): boolean {
  const own = marker.getElement();
  return !!own && own !== element;
}

/** The lamps still to be painted; more than a few milliseconds' worth of them lets the page draw in between. */
const PER_TURN = 100;
let painting = false;
let again = false;

async function paintAll(): Promise<void> {
  painting = true;
  do {
    again = false;
    const moment = momentNow();
    const all = [...registrations.values()];
    const order = [...all.filter(isBlank), ...all.filter((entry) => !isBlank(entry))];
    const work = each(order, (entry) => paint(entry, moment), PER_TURN);
    // What has come into sight in the meantime doesn't wait for the rest.
    await inSlices(work, () => !again);
  } while (again);
  painting = false;
}

const isNeeded = (): boolean => {
  running = registrations.size > 0;
  return running;
};

/** What comes into sight between two seconds is brought up to date at once. */
const sight = typeof IntersectionObserver === 'undefined' ? null : new IntersectionObserver(tickSoon);
const followed = new WeakSet<LeafletMap>();

function follow(map: LeafletMap): void {
  if (followed.has(map)) return;
  followed.add(map);
  const container = map.getContainer();
  map.on('moveend', tickSoon);
  map.on('unload', () => sight?.unobserve(container));
  sight?.observe(container);
}

/** The lamp that can be dragged now. */
let armed: { marker: Marker; end: () => void } | null = null;

function armMarker(marker: Marker, onEscape: () => void): void {
  const map = mapOf(marker);
  // Off its map it has nothing to drag, and would come back without its mark.
  const end = (): void => {
    armed = null;
    marker.off('remove', end);
    map?.off('escape', onEscape);
    marker.dragging?.disable();
    marker.options.draggable = false;
    marker.getElement()?.classList.remove('qv-sig-movable');
  };
  armed = { marker, end };
  marker.on('remove', end);
  map?.on('escape', onEscape);
  marker.dragging?.enable();
  marker.getElement()?.classList.add('qv-sig-movable');
}

const operations = {
  /**
   * Keeps a marker's lamps, and the status in its open popup, current until it is cleared or registered anew; without
   * a context it is let go.
   */
  qvLiveRegister(
    marker: Marker | null | undefined,
    context: LiveContext | null | undefined,
    options: LiveMarkerOptions = {},
  ): LiveRegistration | null {
    if (!marker) return null;
    const former = registrations.get(marker);
    if (!context) {
      registrations.delete(marker);
      return null;
    }
    // What is drawn already stays.
    const drawn = former ?? { map: null, element: null, face: '', status: '' };
    const entry: LiveRegistration = { ...drawn, marker, ctx: context, opt: options };
    registrations.set(marker, entry);
    tickSoon();
    if (!running) everySecond(isNeeded, () => qv.qvLiveTick());
    running = true;
    return entry;
  },

  /** Lets go of a map's markers, wherever they are shown now, or of all. */
  qvLiveClear(map?: LeafletMap | null): void {
    for (const { marker, map: own } of registrations.values())
      if (!map || (own ?? mapOf(marker)) === map) registrations.delete(marker);
  },

  qvLiveTick(): void {
    if (document.hidden) return;
    if (painting) again = true;
    else void paintAll();
  },

  /**
   * Lets a marker be dragged after a click, if `mayMove` allows it then, until the next click, Escape, or a click on
   * another one. Returns what arms and disarms it.
   */
  qvLiveMovable(
    marker: Marker,
    options: { label?: string; mayMove?: () => boolean; onDrop?: (lat: number, lng: number) => unknown } = {},
  ): (on: boolean) => void {
    const isArmed = (): boolean => armed?.marker === marker;
    /** Where the running drag has begun. */
    let from: LatLngExpression | null = null;
    const giveUp = (): void => {
      if (from) marker.setLatLng(from);
      from = null;
      arm(false);
    };
    const arm = (on: boolean, isSaid = true): void => {
      if (on === isArmed() || (on && options.mayMove?.() === false)) return;
      armed?.end();
      if (on) armMarker(marker, giveUp);
      if (isSaid)
        qv.showToast(on ? `已进入移动模式：拖动「${options.label || '红绿灯'}」到新位置` : '已退出移动模式');
    };
    marker.on('click', () => arm(!isArmed()));
    marker.on('dragstart', () => {
      from = marker.getLatLng();
    });
    marker.on('dragend', () => {
      from = null;
      const { lat, lng } = marker.getLatLng();
      options.onDrop?.(lat, lng);
      // The browser reports a click when the mouse is let go. It is no click on the marker while that can be dragged.
      after(0, () => arm(false, false));
    });
    return arm;
  },
};
type RegistryOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RegistryOperations {}
}

export function install(): void {
  define(operations);
}
