/** Names a junction after the roads at its place, and never over a name that the user has typed. */
import { knownPlaceOf } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import { isForeign } from '../entries/own-entries.ts';
import { isSamePlace, NAMED_ALIKE } from '../sync/same-junction.ts';
import { editWizard, openWizard } from './open-wizard.ts';
import type { ArchWizState } from './wizard-state.ts';

const ERRORS: Readonly<Record<string, string>> = {
  INVALID_USER_KEY: 'Key 无效',
  USERKEY_PLAT_NOMATCH: 'Key 与「Web服务」类型不匹配',
  DAILY_QUERY_OVER_LIMIT: '当日配额已用尽',
  INSUFFICIENT_PRIVILEGES: 'Key 权限不足',
  SERVICE_NOT_AVAILABLE: '该服务未开通',
  INVALID_PARAMS: '请求参数有误',
};

function say(w: ArchWizState, text: Markup, look: '' | 'ok' | 'warn' = ''): void {
  w.hint = { look, text };
}
const found = (name: string): Markup => html`已按位置识别：<b>${name}</b>（可直接修改）`;
const useFound = html`<button type="button" class="text-btn"${on('click', 'archWizUseGeo')}>改用识别名</button>`;
const askKey = html`<button type="button" class="text-btn"${on('click', 'archWizAskKey')}>检查或更换 Key</button>`;

function take(w: ArchWizState, name: string): void {
  w.name = name;
  w.lastAutoName = name;
  w.nameManual = false;
  const field = byId<HTMLInputElement>('awName');
  if (field) field.value = name;
  // Who is about to type a name replaces this one.
  if (field === document.activeElement) field?.select();
  say(w, found(name), 'ok');
}

/** Whether an entry stands where the marker does; one that nobody has placed counts in its city. */
const standsHere = (entry: ArchiveEntry, w: ArchWizState): boolean =>
  knownPlaceOf(entry)
    ? isSamePlace(entry, { ...w, roughLL: undefined }, NAMED_ALIKE)
    : sameCity(qv.qvEntityCity(entry), w.city);

/** The name that was found, with a number where it is used elsewhere. An entry that is being edited may keep its own. */
function freeHere(name: string, w: ArchWizState): string {
  if (!name || name === w.before?.name) return name;
  const others = state.spotLedger.filter((entry) => !isForeign(entry) && !standsHere(entry, w));
  return qv.qvJunctionFreeName({ lat: w.lat, lng: w.lng }, name, others);
}

function offer(w: ArchWizState, name: string): void {
  const now = w.name.trim();
  const isOwn = !!now && now !== w.lastAutoName && w.nameManual;
  if (
    !w.editId &&
    !isOwn &&
    name &&
    state.spotLedger.some((e) => e.name.trim() === name && standsHere(e, w))
  ) {
    // A new junction is not the one that stands here already.
    [w.name, w.lastAutoName] = ['', ''];
    say(w, html`该位置已有路口档案「${name}」，请填写新路口的名称；${useFound}`, 'warn');
  } else if (!name) say(w, html`该位置未识别到道路名，请手工填写路口名称`, 'warn');
  else if (!isOwn) take(w, name);
  else say(w, html`位置识别为「${name}」，已保留你填写的名称；${useFound}`);
}

/** What the service is thinking about. */
let asked: { w: ArchWizState; lat: number; lng: number; request: number } | null = null;

const operations = {
  archWizGeoTip(text: Markup, look: '' | 'ok' | 'warn' = ''): void {
    editWizard((w) => say(w, text, look));
  },

  /** Offers the name that was found at the wizard's place; an empty one stands for none. */
  archWizApplyGeoName(name: string): void {
    editWizard((w) => offer(w, name));
  },

  /** Looks the name of the wizard's place up. An entry keeps its name until that is asked for. */
  archWizRegeo(force = false): void {
    const w = openWizard();
    if (!w || w.lat === null || w.lng === null) return;
    const { lat, lng } = w;
    if (w.editId && w.name && !force) {
      qv.archWizGeoTip(html`沿用档案中的路口名称；需要按位置重新识别可点「↻ 取路名」。`);
      return;
    }
    if (!force && w.geoAt?.[0] === lat && w.geoAt[1] === lng) {
      qv.archWizApplyGeoName(w.geoName);
      return;
    }
    // Going on to the next step asks nothing anew.
    const isAsked = asked?.w === w && asked.lat === lat && asked.lng === lng && asked.request === w.geoSeq;
    if (!force && isAsked) return;
    const request = ++w.geoSeq;
    const question = { w, lat, lng, request };
    asked = question;
    qv.archWizGeoTip(html`正在按位置识别路名…`);
    qv.qvAmapRegeoName(lat, lng, (name, error) => {
      if (asked === question) asked = null;
      // Only the last question's answer counts, for the place that it was asked about, and until the name is confirmed.
      if (openWizard() !== w || w.geoSeq !== request || w.lat !== lat || w.lng !== lng || w.step > 2) return;
      if (error) {
        const reason = Object.hasOwn(ERRORS, error) ? ERRORS[error] : error;
        qv.archWizGeoTip(html`高德接口返回「${reason}」，暂时无法自动取路名。${askKey}`, 'warn');
        return;
      }
      w.geoAt = [lat, lng];
      w.geoName = freeHere(name, w);
      qv.archWizApplyGeoName(w.geoName);
    });
  },

  archWizRegeoNow(): void {
    editWizard((w) => {
      if (w.lat === null || w.lng === null) say(w, html`还没有定位，请先在第 1 步地图上选点`, 'warn');
      else w.nameManual = false;
    });
    qv.archWizRegeo(true);
  },

  archWizUseGeo(): void {
    editWizard((w) => w.geoName && take(w, w.geoName));
  },

  archWizNameInput(typed: string): void {
    editWizard((w) => {
      w.name = typed;
      w.nameManual = !!typed.trim() && typed.trim() !== w.geoName;
      if (!w.geoName) return;
      if (w.nameManual) say(w, html`位置识别为「${w.geoName}」；${useFound}`);
      else say(w, found(w.geoName), 'ok');
    });
  },

  archWizAskKey(): void {
    qv.qvAmapKeyOpen(() => qv.archWizRegeo(true));
  },
};
type PlaceNameOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PlaceNameOperations {}
}

export function install(): void {
  define(operations);
}
