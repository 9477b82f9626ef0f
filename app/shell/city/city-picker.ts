/** The panel in which a province, a city and, after a city, a district is chosen. One at a time. */
import { on, value } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { DEFAULT_CITY, QV_NATION_CITY } from '../../geo/cities.ts';
import { CN_REGIONS, type Region } from '../../geo/regions.ts';
import { keepPlaced } from '../point-popup.ts';
import { knownDistricts } from './district-view.ts';

const SEARCH_HINT = '搜索城市 / 区县（如：福州、青岛、东湖区）';
const MOST_RESULTS = 120;

type Choice = (city: string) => void;

/**
 * Null while the picker is closed. Timers compare it with their own panel to learn whether that is
 * still the open one.
 */
let cityPickerPanel: HTMLElement | null = null;
let cityPickerAnchor: HTMLElement | null = null;
/**
 * Lives as long as the panel: set on opening and dropped on closing.
 */
let cityPickerCb: Choice | null = null;
/**
 * The province whose cities are listed. It has to be among the regions on offer, or the list of
 * cities stays empty.
 */
let cityPickerProvince = DEFAULT_CITY;
let cityPickerKeyword = '';
/** The name marked as the current one. */
let cityPickerCurrent = '';
/** The city whose districts are shown; empty at the level of provinces and cities. */
let cityPickerDistrictCity = '';

/**
 * Compares whole names, so the nationwide view and a city that the table lacks give undefined, and
 * the callers choose a substitute.
 */
const provinceOf = (city: string): string | undefined =>
  CN_REGIONS.find(([, cities]) => cities.includes(city))?.[0];
const searchField = (): HTMLInputElement | null => byId<HTMLInputElement>('cityPickerSearch');

/** Ready for the next text: a city, or after a city its districts. */
function clearSearch(): void {
  // Emptying the field by script fires no input event, so the keyword is reset separately. Nothing
  // is drawn here: callers clear first and render afterwards, or the old keyword would still
  // filter.
  cityPickerKeyword = '';
  const field = searchField();
  if (!field) return;
  field.value = '';
  field.focus();
}

function closeOnPressOutside(e: MouseEvent): void {
  const at = e.target as Node;
  // The header button counts as inside, so that its press is left to its own handler. Listening
  // for the press rather than the click matters too: a click may redraw the lists, and its target
  // would then no longer be in the panel.
  if (cityPickerPanel?.contains(at) || byId('cityPickBtn')?.contains(at)) return;
  qv.closeCityPicker();
}

function closeOnEscape(e: KeyboardEvent): void {
  // While an input method is composing, Escape belongs to it and leaves the panel open.
  if (e.key !== 'Escape' || e.isComposing) return;
  // The dialog below stays open.
  e.preventDefault();
  qv.closeCityPicker();
}

function nationButton(): Markup {
  return html`<button type="button" class="cp-wide${cityPickerCurrent === QV_NATION_CITY && ' active'}"${on('click', 'pickCity', QV_NATION_CITY)}>
    <b>🌐 ${QV_NATION_CITY}</b> <small>显示全部档案</small>
  </button>`;
}

function cityButton(city: string, below: string, tip: string): Markup {
  return html`<button type="button" class="cp-item${cityPickerCurrent === city && ' active'}" title="${tip}"${on('click', 'pickCity', city)}>
    <b>${city}</b><small>${below}</small>
  </button>`;
}

function searchResults(nation: boolean): Markup {
  const found = qv.citySearchList(cityPickerKeyword);
  // The nationwide entry has its own button, so it is taken out here. For 「all」 the search finds
  // just that entry: no city remains, but one match was found, so the message about no match stays
  // away.
  const cities = found.filter(([, city]) => city !== QV_NATION_CITY);
  return html`${nation && nationButton()}${
    cities.length
      ? cities.map(([province, city]) =>
          cityButton(city, `› 区县 · ${province}`, '选择该市；点击后可继续下钻区县'),
        )
      : cities.length === found.length && html`<p class="cp-empty">未找到匹配城市</p>`
  }`;
}

function districtList(city: string): Markup {
  const all = knownDistricts(city);
  // No list yet means that it is still being loaded; an empty list means that the city has none to
  // show, which is told further down.
  if (!all) return html`<p class="cp-empty">正在读取「${city}」区县…</p>`;
  const key = cityPickerKeyword.trim();
  // The city's own name keeps all its districts: in 苏州市, the text 「苏州」 hides none. An empty key is
  // contained in every name and does the same.
  const items = all.filter((d) => city.includes(key) || d.name.includes(key));
  if (!items.length) {
    return key
      ? html`<p class="cp-empty">没有匹配的区县</p>`
      : html`<p class="cp-empty">暂未获取到该市区县数据（服务不可用或该市不设区）<br>可点上方「就用市区」继续</p>`;
  }
  // The city is compared as well as the name, since districts of different cities can share a
  // name.
  const view = qv.qvDistrictState();
  return html`${items.map(({ name, center: [lat, lng] }) => {
    const active = view?.city === city && view.name === name;
    return html`<button type="button" class="cp-item${active && ' active'}" title="定位到 ${name} 中心"${on('click', 'qvDistrictPick', city, name)}>
      <b>${name}</b><small>${lng.toFixed(3)}, ${lat.toFixed(3)}</small>
    </button>`;
  })}`;
}

function describe(placeholder: string, fallback: string): void {
  const field = searchField();
  if (field) field.placeholder = placeholder;
  const label = byId('cityPickerLabel');
  if (label) label.textContent = qv.qvCityPickerCurrentLabel(fallback);
}

const operations = {
  /** The regions on offer: all, or the one that the user is held to. */
  qvUmRegions(): readonly Region[] {
    const province = page.__qvRegionLock?.province;
    // A lock without a province restricts nothing here.
    return province ? CN_REGIONS.filter(([name]) => name === province) : CN_REGIONS;
  },

  /** Province and city of each match; the nationwide view first, with an empty province. */
  citySearchList(keyword: string): [province: string, city: string][] {
    const key = keyword.trim();
    // An empty key is part of both names and matches too, which is why the key is tested again
    // before the entry is added.
    const nation = ['全国', '全部'].some((name) => name.includes(key)) || key.toLowerCase() === 'all';
    // A match on the province brings all its cities: 「江苏」 lists every city there, whatever its own
    // name.
    const found = qv
      .qvUmRegions()
      .flatMap(([province, cities]) =>
        cities
          .filter((city) => city.includes(key) || province.includes(key))
          .map((city): [string, string] => [province, city]),
      );
    // Put in front, it can't fall victim to the cut at 120 results.
    if (key && nation && !page.__qvRegionLock) found.unshift(['', QV_NATION_CITY]);
    return found.slice(0, MOST_RESULTS);
  },

  /** Opens under a button, marks the current city and hands over what is chosen. */
  openCityPicker(anchor: HTMLElement | null, current: string, choose: Choice): void {
    // This must come before the assignments below, because closing drops the callback. It also
    // removes a panel that is still open, with its listeners.
    qv.closeCityPicker();
    cityPickerAnchor = anchor;
    cityPickerCb = choose;
    cityPickerKeyword = '';
    cityPickerCurrent = current;
    cityPickerDistrictCity = '';
    // The locked province goes first, as it is then the only one on offer.
    cityPickerProvince = page.__qvRegionLock?.province || provinceOf(current) || DEFAULT_CITY;

    const panel = document.createElement('div');
    panel.className = 'city-picker';
    panel.setAttribute('role', 'dialog');
    panel.setAttribute('aria-label', '选择城市');
    put(
      panel,
      html`<div class="cp-search"><input type="search" class="field" id="cityPickerSearch" autocomplete="off" placeholder="${SEARCH_HINT}" aria-label="${SEARCH_HINT}"${on('input', 'onCitySearch', value)}${on('enterkey', 'onCityEnter')}></div>
        <div class="cp-body"><div class="cp-provinces" id="cityPickerProvinces"></div><div class="cp-cities" id="cityPickerCities"></div></div>
        <div class="cp-foot"><span id="cityPickerLabel"></span><button type="button" class="btn small"${on('click', 'closeCityPicker')}>关闭</button></div>`,
    );
    // Caught on the way down, before handlers on the elements inside see the key. Removing it
    // needs the same `true`.
    document.addEventListener('keydown', closeOnEscape, true);
    // Rendering looks its containers up by id, so the panel has to be in the document before that.
    document.body.append(panel);
    keepPlaced(panel, () => {
      const box = anchor?.getBoundingClientRect() ?? { left: 8, bottom: 0 };
      // Keeps 560 px free to the right, but never goes beyond 8 px from the left edge: in a window
      // 1280 wide, a button at 900 gives 720; in one 500 wide, the result is 8.
      panel.style.left = `${Math.max(8, Math.min(box.left, innerWidth - 560))}px`;
      panel.style.top = `${Math.max(8, Math.min(box.bottom + 6, innerHeight - 430))}px`;
    });
    cityPickerPanel = panel;
    qv.renderCityPicker();
    after(50, () => searchField()?.focus());
    // Not at once: the press that opened the panel is still on its way.
    after(0, () => {
      // The panel may have been closed or replaced in the meantime; a listener added then would
      // outlive it.
      if (cityPickerPanel === panel) document.addEventListener('mousedown', closeOnPressOutside);
    });
  },

  closeCityPicker(): void {
    document.removeEventListener('mousedown', closeOnPressOutside);
    document.removeEventListener('keydown', closeOnEscape, true);
    // Has to happen before the removal, after which the focus would no longer be in the panel.
    // Where the user has already gone elsewhere, the focus stays there.
    if (cityPickerPanel?.contains(document.activeElement)) cityPickerAnchor?.focus({ preventScroll: true });
    cityPickerPanel?.remove();
    cityPickerPanel = null;
    cityPickerCb = null;
  },

  renderCityPicker(): void {
    const [provinces, cities] = [byId('cityPickerProvinces'), byId('cityPickerCities')];
    // With the panel closed there is nothing to draw, so a district list that arrives late does no
    // harm.
    if (!provinces || !cities) return;
    const nation = !page.__qvRegionLock;
    if (!cityPickerDistrictCity) describe(SEARCH_HINT, cityPickerCurrent);
    // This search is for cities only. At the district level the keyword filters the districts
    // instead, in `districtList`.
    if (!cityPickerDistrictCity && cityPickerKeyword.trim()) {
      put(provinces, html`<p class="cp-empty">搜索结果</p>`);
      put(cities, searchResults(nation));
      return;
    }
    const regions = qv.qvUmRegions();
    const province = (name: string, label: string, control: Markup, active: boolean): Markup =>
      html`<button type="button" class="cp-province${active && ' active'}" title="${name}"${control}>${label}</button>`;
    put(
      provinces,
      html`${
        nation &&
        province(
          QV_NATION_CITY,
          `🌐 ${QV_NATION_CITY}`,
          on('click', 'pickCity', QV_NATION_CITY),
          cityPickerCurrent === QV_NATION_CITY,
        )
      }${regions.map(([name]) => province(name, name, on('click', 'pickProvince', name), name === cityPickerProvince))}`,
    );
    // The buttons have just been replaced, so the marked one is brought into view again; the list
    // doesn't move if it is visible already.
    provinces.querySelector('.active')?.scrollIntoView({ block: 'nearest' });
    if (cityPickerDistrictCity) {
      qv.qvCityPickerDistrictRender(provinces, cities, cityPickerDistrictCity);
      return;
    }
    const shown = regions.find(([name]) => name === cityPickerProvince)?.[1] ?? [];
    put(
      cities,
      html`${nation && nationButton()}${shown.map((city) => cityButton(city, '› 区县', `选择${city}市区；点击后可继续下钻区县`))}`,
    );
  },

  pickProvince(province: string): void {
    cityPickerProvince = province;
    cityPickerDistrictCity = '';
    clearSearch();
    qv.renderCityPicker();
    // The container outlives the redraw and would keep the scroll position of the former list.
    byId('cityPickerCities')?.scrollTo(0, 0);
  },

  /** Takes what the search has left, once that is a single one. */
  onCityEnter(): void {
    const key = cityPickerKeyword.trim();
    // Without text nothing is found, so Enter in an empty field chooses nothing.
    const found = key && !cityPickerDistrictCity ? qv.citySearchList(key) : [];
    if (found.length === 1) {
      qv.pickCity(found[0][1]);
      return;
    }
    const districts = byId('cityPickerCities')?.querySelectorAll<HTMLElement>('.cp-item');
    // Only district buttons have this class at that level, so the button for staying with the city
    // isn't counted. The click takes the same way as the user's own.
    if (key && cityPickerDistrictCity && districts?.length === 1) districts[0].click();
  },

  onCitySearch(text: string): void {
    cityPickerKeyword = text;
    qv.renderCityPicker();
    byId('cityPickerCities')?.scrollTo(0, 0);
  },

  /** Hands the city over at once and goes on to its districts, unless the city was refused. */
  pickCity(city: string): void {
    // Kept in a variable, because closing the panel clears the field before the nationwide choice
    // is handed over.
    const choose = cityPickerCb;
    if (city === QV_NATION_CITY) {
      cityPickerDistrictCity = '';
      qv.closeCityPicker();
      choose?.(city);
      return;
    }
    cityPickerCurrent = city;
    cityPickerDistrictCity = city;
    cityPickerProvince = provinceOf(city) ?? cityPickerProvince;
    clearSearch();
    tolerate('pickCity', () => choose?.(city));
    // Refusal is read from the state, not from an answer: the callback must have set `state.city`
    // by the time it returns. Otherwise the panel goes back to the cities and marks the one still
    // in force.
    if (state.city !== city) {
      cityPickerDistrictCity = '';
      cityPickerCurrent = state.city;
      qv.renderCityPicker();
      return;
    }
    // Drawn at once, with a note while the districts are being read, and again when they have
    // arrived.
    qv.renderCityPicker();
    qv.qvDistrictLoad(city, () => qv.renderCityPicker());
  },

  qvCityPickerCurrentLabel(fallback: string): string {
    const district = qv.qvDistrictState()?.name;
    // Gives 「当前：苏州市（市区）」, or with a district 「当前：苏州市 · 吴中区（区县视图）」. The fallback counts only while
    // the state has no city.
    return `当前：${state.city || fallback || '-'}${district ? ` · ${district}（区县视图）` : '（市区）'}`;
  },

  /** The provinces stay beside the districts, so that the user can go straight to another one. */
  qvCityPickerDistrictRender(_provinces: HTMLElement, cities: HTMLElement, city: string): void {
    describe(`筛选「${city}」区县（如：东湖区）`, city);
    put(
      cities,
      html`<div class="cp-bar">
          <button type="button" class="btn small"${on('click', 'qvDistrictBackCity')}>‹ 返回城市</button>
          <b>${city}</b><small>点区县 → 地图自动定位到该区县中心；不点则保持市区</small>
        </div>
        <button type="button" class="cp-wide"${on('click', 'qvDistrictKeepCity', city)}>📍 就用市区（不下钻，保持市中心）</button>
        ${districtList(city)}`,
    );
  },

  qvDistrictBackCity(): void {
    // Only the level changes: the city handed over before stays chosen and marked.
    cityPickerDistrictCity = '';
    clearSearch();
    qv.renderCityPicker();
  },
};
type CityPickerOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CityPickerOperations {}
}

export function install(): void {
  define(operations);
  // Passed as a function, since the variable changes with every opening and closing.
  expose('cityPickerPanel', () => cityPickerPanel);
}
