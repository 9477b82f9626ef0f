/** The cards beside the lamps, one a junction: a chip that opens into its drawing and its phases. */
import './cards.css';
import { designOf } from '../../archive/entries/entry-design.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { attempt, define, expose, qv } from '../../core/kit/registry.ts';
import { after, everySecond, type Timer } from '../../core/kit/time.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection } from '../../core/model/line.ts';
import type { LiveContext, LivePhase, OffsetMap } from '../../core/model/live.ts';
import { sum } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import { drawnDesign } from '../../live/timing/anim-model.ts';
import { followRecord } from '../../shell/dialogs.ts';
import { BADGE_PART, LAMP_PARTS } from '../../shell/lamp-room.ts';
import { cityMap, divIcon, type LeafletMap, type Marker, marker } from '../../shell/maps.ts';
import type { MonitorPlan } from './data.ts';
import { type ChipForm, placeChips, type Room } from './labels.ts';
import { type PointLayer, showPoints } from './layers.ts';
import { lampsOf, type Place } from './places.ts';

const CLOSE_MS = 280;
/** Shorter than that, so that a card can be reached from its lamp. */
const PASSING_MS = 240;
const PANE = 'qvCardPane';
const DIALOG = 'qvMonOvStatusModal';

/** A junction that has a card. */
interface CardTarget {
  name: string;
  lat: number;
  lng: number;
  e: ArchiveEntry | null;
  /** Missing for a junction outside the lines, as are the next three. */
  it?: Intersection;
  l?: MonitorPlan;
  /** Offsets by junction names, and the line's cycle. */
  offMap?: OffsetMap;
  C?: number;
  free: boolean;
}

interface Card extends PointLayer {
  place: Place;
  form: ChipForm;
}
let cards: Card[] = [];
let __qvMonOvOpenIdx: number | null = null;
let closing: Timer | null = null;

/** Cards are made anew with the map: whether two are those of one junction. */
function isSame(a: Place, b: Place): boolean {
  if (a.spot || b.spot) return a.spot?.id === b.spot?.id;
  return a.plan?.lineId === b.plan?.lineId && a.name === b.name && same(a.at, b.at);
}

const entryOf = ({ spot, it }: Place): ArchiveEntry | null => spot?.entry ?? (it ? qv.qvEntryOf(it) : null);

/** Cards lie above the cars. */
function cardPane(): string {
  const map = cityMap('monitor')!;
  if (!map.getPane(PANE)) map.createPane(PANE).style.zIndex = '660';
  return PANE;
}

function chip({ place: { name }, form }: Card, i: number): Markup {
  return html`<div class="qv-ov-card" data-ovidx="${i}" data-form="${form}"${on('mouseenter', 'qvMonOvOpen', i)}${on('mouseleave', 'qvMonOvScheduleClose')}><div class="qv-ov-chip" title="${name || '路口'}"><i></i><b>${name || '未命名路口'}</b><span>相位图</span></div><div class="qv-ov-body" data-live="card"></div></div>`;
}

function makeCard(place: Place, i: number): Card {
  const card: Card = {
    place,
    at: place.at,
    marker: null,
    form: 'whole',
    make() {
      const icon = divIcon({
        className: 'qv-ov-icon',
        html: chip(card, i).text,
        iconSize: [124, 20],
        // Beside the lamp's foot, below its seconds.
        iconAnchor: [-12, 21],
      });
      return marker(place.at, { icon, pane: cardPane(), keyboard: false });
    },
  };
  return card;
}

function segment(phase: LivePhase, i: number, C: number): Markup {
  const green = Math.max(1, phase.green || phase.time || 1);
  const seconds = Math.round(phase.time);
  const slice = (kind: 'yellow' | 'red', word: string) => {
    const length = Math.round(phase[kind] || 0);
    return length > 0 && html`<i class="${kind}" title="${word} ${length}s"></i>`;
  };
  const weight = Math.max(6, Math.round((green / C) * 100));
  return html`<span class="${phase.coord && 'coord'}" style="flex-grow:${weight}" title="${phase.label || `P${i + 1}`} ${seconds}s">${qv.qvPhaseStdIconSVG(phase, 13)}<b>P${i + 1}</b><b>${seconds}s</b></span>${slice('yellow', '黄')}${slice('red', '全红')}`;
}

/** Fills an open card, whose status then follows the clock. */
function fill(body: Element, place: Place, i: number): void {
  const lamps = lampsOf(place);
  const entry = entryOf(place);
  const result = entry && drawnDesign(designOf(entry));
  const status = (now = lampsOf(place)) =>
    now
      ? qv.qvLiveStatusHTML(now, qv.qvLiveState(now))
      : html`<p class="lv-none">该路口暂无可用配时（灰灯 · 不参与实时运行）</p>`;
  const drawing = result
    ? html`<svg id="qvMonOvDiag_${i}" viewBox="0 0 560 560"></svg>`
    : html`<p class="hint">暂无渠化档案</p>`;
  put(
    body,
    html`<header><b>${place.name || '未命名路口'}</b><button type="button" class="btn small secondary" title="打开完整「实时运行状态 · 路口状态图」"${on('click', 'qvMonOvStatus', i)}>状态图</button></header>
      ${drawing}<div class="qv-ov-status" id="qvMonOvStat_${i}">${status()}</div>
      <div id="qvMonOvBase_${i}">${qv.qvMonOvPhaseBarHTML(lamps)}</div>
      <p class="hint">配时相位表 · 鼠标悬停查看实时运行状态 · 点「状态图」看大图</p>`,
  );
  if (result) qv.qvLiveDiagramMount(`qvMonOvDiag_${i}`, lamps, result);
  if (lamps)
    everySecond(body, () => {
      const now = lampsOf(place);
      put(byId(`qvMonOvStat_${i}`), status(now));
      put(byId(`qvMonOvBase_${i}`), qv.qvMonOvPhaseBarHTML(now));
    });
}

/** The card tells more than the lamp's title, which would lie over it. */
function tellByCard({ place }: Card, isOpen: boolean): void {
  place.marker?.getElement()?.toggleAttribute('data-told', isOpen);
}

const cardElement = (card: Marker | null | undefined): HTMLElement | null =>
  (card?.getElement()?.firstElementChild as HTMLElement | null | undefined) ?? null;

/** Gives each chip the room that lamps and names have left on the map. */
export function arrangeCards(map: LeafletMap, room: Room): void {
  const chips = cards.map(({ at, place: { name } }) => ({ foot: map.latLngToContainerPoint(at), name }));
  const { bottom } = qv.qvLVOn('lamps') ? LAMP_PARTS.post : BADGE_PART;
  map.getContainer().style.setProperty('--lamp-bottom', `${bottom}px`);
  placeChips(chips, room, bottom).forEach((form, i) => {
    const card = cards[i];
    card.form = form;
    const element = cardElement(card.marker);
    if (element) element.dataset.form = form;
  });
}

/** How far an open card has to move up or down to stay within the map, and above its legend where both share a column. */
function liftOf({ left, right, top, bottom }: DOMRect, map: DOMRect): number {
  const legend = document.querySelector('.monitor-map-legend:not([hidden])')?.getBoundingClientRect();
  const foot = legend && right > legend.left && left < legend.right ? legend.top : map.bottom;
  return Math.max(map.top + 8 - top, Math.min(0, foot - 8 - bottom));
}

/** An open card stands beside its lamp: at the right, or at the left where there is more room. */
function placeCard(card: HTMLElement): void {
  const map = card.closest('.leaflet-container')?.getBoundingClientRect();
  const body = card.querySelector<HTMLElement>('.qv-ov-body');
  if (!map || !body) return;
  // As high as it becomes under the pointer.
  card.classList.add('whole');
  const box = body.getBoundingClientRect();
  let lift = liftOf(box, map);
  card.dataset.side = 'left';
  const other = body.getBoundingClientRect();
  const isRoomy = box.right <= map.right - 8 && lift > -box.height;
  if (!isRoomy && other.left >= map.left + 8) lift = liftOf(other, map);
  else delete card.dataset.side;
  card.classList.remove('whole');
  body.style.translate = `0 ${Math.round(lift)}px`;
}

const operations = {
  qvMonOvCancelClose(): void {
    closing?.stop();
    closing = null;
  },
  /** The pointer may be on its way from a lamp to its card. */
  qvMonOvScheduleClose(): void {
    qv.qvMonOvCancelClose();
    closing = after(CLOSE_MS, () => qv.qvMonOvCloseAll());
  },

  /** Opens a card and closes any other. False when the map doesn't show it. */
  qvMonOvOpen(i: number): boolean {
    qv.qvMonOvCancelClose();
    const card = cards[i];
    const element = cardElement(card?.marker);
    const body = element?.querySelector('.qv-ov-body');
    if (!card || !element || !body) return false;
    if (__qvMonOvOpenIdx === i) return true;
    qv.qvMonOvCloseAll();
    __qvMonOvOpenIdx = i;
    element.dataset.ovopen = '1';
    card.marker!.setZIndexOffset(10_000);
    tellByCard(card, true);
    fill(body, card.place, i);
    placeCard(element);
    return true;
  },
  /** The pointer is on a junction's lamp, perhaps on its way to the next one, which the card mustn't take from it. */
  qvMonOvOpenAt(place: Place): boolean {
    const i = cards.findIndex((card) => card.place === place);
    const isNew = i !== __qvMonOvOpenIdx;
    const isOpen = qv.qvMonOvOpen(i);
    const element = isNew && isOpen && cardElement(cards[i].marker);
    if (element) {
      element.classList.add('passing');
      after(PASSING_MS, () => element.classList.remove('passing'));
    }
    return isOpen;
  },

  qvMonOvCloseAll(): void {
    qv.qvMonOvCancelClose();
    const card = cards[__qvMonOvOpenIdx ?? -1];
    __qvMonOvOpenIdx = null;
    if (card) tellByCard(card, false);
    const element = cardElement(card?.marker);
    if (!card || !element) return;
    const body = element.querySelector<HTMLElement>('.qv-ov-body')!;
    delete element.dataset.ovopen;
    delete element.dataset.side;
    body.style.translate = '';
    card.marker!.setZIndexOffset(0);
    put(body, nothing);
  },

  /** In the order of the cards' numbers. */
  qvMonitorOverlayTargets(): CardTarget[] {
    return cards.map(({ place }) => {
      const { name, it, plan: l, spot } = place;
      const [lat, lng] = place.at;
      const line = l && { l, offMap: qv.qvLineOffsetMap(qv.lineById(l.lineId)), C: l.cycleTime };
      return { name, lat, lng, e: entryOf(place), it, ...line, free: !!spot };
    });
  },

  /** Makes the cards of these places; the map shows them from its closest zoom level on. */
  qvMonitorOverlayBuild(places: readonly Place[]): void {
    qv.qvMonOvCloseAll();
    for (const { marker: m } of cards) m?.remove();
    cards = places.map(makeCard);
  },

  /** Fills an open card anew. */
  qvMonOvRenew(): void {
    const i = __qvMonOvOpenIdx;
    if (i === null) return;
    const body = cardElement(cards[i].marker)?.querySelector('.qv-ov-body');
    if (body) fill(body, cards[i].place, i);
  },

  /** Puts up the cards in view, or takes all away. */
  qvMonitorOverlayZoom(): void {
    const map = cityMap('monitor');
    if (!map) return;
    const on = qv.qvMonLODLevel() === 3;
    if (!on) qv.qvMonOvCloseAll();
    showPoints(map, cards, on);
  },

  qvMonOvPhaseBarHTML(context: LiveContext | null): Markup {
    if (!context?.phases.length) return html`<p class="hint">暂无配时相位表</p>`;
    const total = sum(context.phases, 'time');
    const C = context.C || total;
    return html`<p class="qv-ov-head">配时相位表 · 相位差 ${qv.qvLiveShownOffset(context)} s<b>${Math.round(total)}/${Math.round(C)}</b></p>
      <div class="qv-ov-bar${context.phases.length < 6 && ' few'}">${context.phases.map((phase, i) => segment(phase, i, C))}</div>`;
  },

  /** The whole status view of a card's junction, in a dialog. */
  qvMonOvStatus(i: number): void {
    const place = cards[i]?.place;
    if (!place) return;
    const { name, plan, spot } = place;
    const record = entryOf(place) ?? { id: '', name, C: plan?.cycleTime ?? 0, los: '' };
    const typeLabel = spot ? '单点路口 · 非绿波带' : '干线协调路口';
    const options = { prefix: 'qvMonOvSt', typeLabel, context: lampsOf(place) };
    const view = attempt('qvSpotStatusBlocks', record, options);
    qv.qvModal(
      DIALOG,
      `查看状态 · ${name || '未命名'}`,
      html`${view ?? html`<p class="empty">该路口暂无可用于状态图的配时档案</p>`}<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>关闭</button></div>`,
      { width: 'mid' },
    );
    if (view) qv.qvSpotStatusBind(record, options);
    const at = (): number => cards.findIndex((card) => isSame(card.place, place));
    followRecord(
      DIALOG,
      `路口「${name}」`,
      () => at() >= 0,
      () => qv.qvMonOvStatus(at()),
    );
  },
};
type CardOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CardOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvMonOvTargets', () => cards.map(({ place }) => place));
  expose('__qvMonOvOpenIdx', () => __qvMonOvOpenIdx);
}
