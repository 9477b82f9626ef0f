/**
 * The page works in one city at a time, or in all. The scope decides what lists, trees and maps show; it is a
 * filter for viewing and never changes, deletes or uploads a record.
 */
import { on } from '../../core/kit/events.ts';
import { readKept, writeKept } from '../../core/kit/kept.ts';
import { byId, html, type Markup, nothing, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { arrived, drawNow, outdated } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { page, whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { cityCenter, DEFAULT_CITY, QV_NATION_CITY, sameCity } from '../../geo/cities.ts';
import { type Located, lineCrossCity } from '../../geo/ownership.ts';
import { switchTabThen } from '../unsaved.ts';
import { inRegion } from './region.ts';

/** Not with the work state: an older copy of that must not bring back an older city. */
const QV_CITY_KEY = 'qv-city';
/** Groups of the organisation trees that are no place. */
const QV_VIRTUAL_REGION = new Set(['未分配', '未分组', '未归属', '其他', '未知', '全部', '无']);

interface RememberedCity {
  city: string;
  /** When it was chosen, in ms. */
  at: number;
  /** The last single city, where all are shown. */
  real?: string;
}

/** Every view asks for these, and an administrator's archive holds everybody's: each city is compared once. */
function inCity(entries: readonly ArchiveEntry[], scope = state.city): ArchiveEntry[] {
  const answers = new Map<string, boolean>();
  return entries.filter((entry) => {
    const city = qv.qvEntityCity(entry);
    let answer = answers.get(city);
    if (answer === undefined) {
      answer = qv.qvEntityInCity(entry, scope);
      answers.set(city, answer);
    }
    return answer;
  });
}

const operations = {
  qvIsNationwide(city: string = state.city): boolean {
    return city.trim() === QV_NATION_CITY;
  },

  /** The city that a record names itself; empty when it names none. */
  qvEntityCity(entity: Located | null | undefined): string {
    const { city, sub, plan } = entity ?? {};
    return (city || sub || plan?.sub || plan?.city || '').trim();
  },

  qvEntityInCity(entity: Located, city: string = state.city): boolean {
    const scope = city.trim();
    if (!scope || scope === QV_NATION_CITY) return true;
    const own = qv.qvEntityCity(entity);
    return own !== '' && sameCity(own, scope);
  },

  /** The lines in scope. Lines through several prefecture cities are in none. */
  qvCityLines(): Line[] {
    return state.lines.filter((line) => qv.qvEntityInCity(line) && !lineCrossCity(line, state.city).bad);
  },

  /** The current line, while it lies in the chosen city. */
  qvLineHere(): Line | null {
    const line = qv.qvCurLine();
    return !line.city || qv.qvEntityInCity(line) ? line : null;
  },

  /** Goes on with a line of the chosen city, where the current one lies in another. */
  qvFollowCity(): void {
    if (qv.qvLineHere()) return;
    state.__cfgSelLine = null;
    const [line] = qv.qvCityLines();
    if (!line) return;
    state.currentLineId = line.id;
    arrived('line', 'lines');
  },

  /** What stands in place of a city's arterials, or of its junctions, while there are none; with the way to the first. */
  qvCityNone(kind: 'line' | 'spot', city: string = state.city): Markup {
    const [what, rest, mayAdd, label, way] =
      kind === 'line'
        ? [
            '干线',
            '新建干线并添加路口后，这里显示它的绿波和指标。',
            qv.qvPermOk('config', 'btn'),
            '+ 新建干线',
            on('click', 'qvFirstLine'),
          ]
        : [
            '路口档案',
            '新建路口并完成配时后，这里显示服务水平和延误。',
            qv.qvPermOk('spot', 'edit'),
            '＋ 新建路口',
            on('click', 'archiveGotoNew', city),
          ];
    return html`<div class="empty"><b>「${city}」还没有${what}</b>${
      mayAdd && html`<span>${rest}</span><button type="button" class="btn main"${way}>${label}</button>`
    }${city === state.city && qv.qvCityScopeEmpty(kind)}</div>`;
  },

  qvFirstLine(): void {
    switchTabThen('config', () => qv.addLine());
  },

  /** The archive entries that the user may see, wherever they lie: another account may have left its own here. */
  qvVisibleLedger(): ArchiveEntry[] {
    return state.spotLedger.filter((entry) => qv.qvArchVisible(entry));
  },

  /** Those in scope, or in another city: the user's own and those that others share. */
  qvCityLedger(city?: string): ArchiveEntry[] {
    return inCity(state.spotLedger, city).filter((entry) => qv.qvArchVisible(entry));
  },

  qvCityLineIds(): Set<string> {
    return new Set(qv.qvCityLines().flatMap((line) => line.id || []));
  },

  qvCityScopeStat(): { lines: number; spots: number; linesAll: number; spotsAll: number } {
    const entries = qv.qvVisibleLedger();
    return {
      lines: qv.qvCityLines().length,
      spots: inCity(entries).length,
      linesAll: state.lines.length,
      spotsAll: entries.length,
    };
  },

  /** Redraws the open tab; the others draw themselves when they are opened. */
  qvCityScopeRefresh(): void {
    outdated('city');
    drawNow();
  },

  /** Tells why a list is empty although the work state is not. */
  qvCityScopeEmpty(kind: string): Markup {
    if (qv.qvIsNationwide()) return nothing;
    const stat = qv.qvCityScopeStat();
    const [seen, all] = kind === 'spot' ? [stat.spots, stat.spotsAll] : [stat.lines, stat.linesAll];
    if (!all || seen) return nothing;
    return html`<p class="scope-hint">当前「${state.city}」无该市档案；全部 ${all} 条档案仍完整保留。${
      qv.qvCityAllowed(QV_NATION_CITY) && html`<br>点击顶栏城市选择「🌐 ${QV_NATION_CITY}」即可查看全部。`
    }</p>`;
  },

  /** Whether the signed-in user may work in a city. */
  qvCityAllowed(city: string): boolean {
    return qv.qvIsNationwide(city) ? !page.__qvRegionLock : inRegion(city);
  },

  qvIsVirtualRegion(name: string | null | undefined): boolean {
    const text = (name ?? '').trim();
    return !text || QV_VIRTUAL_REGION.has(text);
  },

  qvCityKnown(city: string | null | undefined): boolean {
    return !!city && (qv.qvIsNationwide(city) || cityCenter(city) !== null);
  },

  qvCityRemembered(): RememberedCity | null {
    const { city, at, real } = readKept(QV_CITY_KEY);
    if (typeof city !== 'string' || !city) return null;
    return { city, at: Number(at) || 0, real: typeof real === 'string' ? real : '' };
  },

  /** What a guest looks at, or a region's user is held to, is nobody's choice. */
  qvCityRemember(city: string): void {
    if (!city || page.__qvOwnCity !== null) return;
    const real = qv.qvIsNationwide(city) ? page.__qvLastRealCity : city;
    const chosen: RememberedCity = { city, at: Date.now(), real };
    writeKept(QV_CITY_KEY, chosen);
    qv.qvPrefSync();
  },

  /**
   * The city to work in, given the one of a work state and when that was saved: the one last chosen, unless the
   * work state is newer. A name that no table holds is never taken over. Null leaves the choice to the caller.
   */
  qvCityResolve(prefer?: string | null, preferAt = 0): string | null {
    const remembered = qv.qvCityRemembered();
    const known = remembered && qv.qvCityKnown(remembered.city) ? remembered : null;
    if (known && known.at >= preferAt) return known.city;
    if (prefer) return qv.qvCityKnown(prefer) ? prefer : (known?.city ?? DEFAULT_CITY);
    return remembered?.city ?? null;
  },

  /** Writes the city into the header and the congestion panel. */
  qvCityLabel(): void {
    const { city } = state;
    const district = qv.qvDistrictState()?.name;
    const everywhere = qv.qvIsNationwide();
    setText('cityPickLabel', district ? `${city} · ${district}` : city);
    setText(
      'congestionCityLabel',
      everywhere ? `${QV_NATION_CITY}（${page.__qvLastRealCity || DEFAULT_CITY}）` : city,
    );
    const button = byId('cityPickBtn');
    if (!button) return;
    button.title = everywhere
      ? '当前：全国（显示全部档案）；点选具体地市可只看该市档案'
      : `选择省 / 市 / 区县；点市后可继续下钻区县，不点则保持市区${district ? `；当前 ${city} · ${district}` : ''}`;
  },

  openHeaderCityPicker(): void {
    qv.openCityPicker(byId('cityPickBtn'), state.city, (city) => qv.onCityChange(city));
  },

  openCongestionCityPicker(): void {
    const anchor = byId('congestionCityBtn') ?? byId('cityPickBtn');
    qv.openCityPicker(anchor, state.city, (city) => qv.onCityChange(city));
  },
};
const table = { ...operations, QV_CITY_KEY, QV_VIRTUAL_REGION };
type CityScopeOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CityScopeOperations {}
}

export function install(): void {
  define(table);
  whenReady('lineOfCity', () => qv.qvFollowCity());
}
