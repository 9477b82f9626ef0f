/** Moves the whole page to another city, and keeps the cities of records in step with their coordinates. */
import { attempt, define, qv, tolerate } from '../../core/kit/registry.ts';
import { arrived, changed, outdated, prepares } from '../../core/kit/views.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { cityCenter, QV_NATION_CITY } from '../../geo/cities.ts';
import { type Located, QV_GEO_FIX_KM } from '../../geo/ownership.ts';
import { regionRefusal } from './region.ts';

const SCAN_PAUSE_MS = 1000;
/** The time of the last scan, and the last message that one has shown. */
let __qvGeoRepairAt = Number.NEGATIVE_INFINITY;
let __qvGeoFixTold = '';

/** Everything that shows lines shows those of another city now; no record has changed. */
function showCity(): void {
  outdated('line', 'lines', 'plans');
  changed('city');
}

/** The centre of a small place is looked up. */
function centreMaps(city: string): void {
  const center = cityCenter(city);
  if (center) {
    qv.qvApplyCityCenter(city, center);
    return;
  }
  qv.resolveCityCenter(city, (found) => {
    // The user may have moved on while the service was looking.
    if (state.city !== city || qv.qvDistrictState()) return;
    const { lines, spots } = qv.qvCityScopeStat();
    if (found) {
      qv.qvApplyCityCenter(city, found);
      // They fit themselves to what lies there once more.
      outdated('city');
    } else if (!lines && !spots) {
      // Where the city has junctions, the maps show these.
      qv.showToast(`暂未获取到「${city}」的中心坐标，地图保持原位`, 'error');
    }
  });
}

/** Lines without a city, evaluation, congestion and maps go along. */
function takeAlong(city: string): void {
  const nowhere = [...new Set([...state.lines, qv.qvCurLine()])].filter((line) => !line.city);
  for (const line of nowhere) line.city = city;
  if (nowhere.length) arrived('lines');
  attempt('qvEvalCitySet', city);
  page.congestionCity = city;
  attempt('loadCongestionWarning');
  centreMaps(city);
}

const operations = {
  /** Switches to a city, or to all. A signed-in user may be held to one. */
  onCityChange(name: string): void {
    qv.qvDistrictClear();
    const city = name.trim();
    const refused = regionRefusal(city);
    if (refused) {
      qv.showToast(refused, 'error');
      return;
    }
    const isNation = city === QV_NATION_CITY;
    if (!isNation) {
      const lock = page.__qvRegionLock;
      // Within a province the city is the user's own choice.
      if (lock && !lock.city) page.__qvOwnCity = null;
      page.__qvLastRealCity = city;
    }
    state.city = city;
    qv.qvCityRemember(city);
    qv.qvCityLabel();
    if (!isNation) takeAlong(city);
    qv.qvFollowCity();
    showCity();
    const { lines, spots } = qv.qvCityScopeStat();
    const found = `（绿波 ${lines} 条 / 路口与单点 ${spots} 条）`;
    qv.showToast(
      isNation
        ? `已切换到「${city}」：显示全部档案${found}`
        : `已切换到 ${city}：仅显示该市档案${found}${qv.qvCityAllowed(QV_NATION_CITY) ? '；点「全国」查看全部' : ''}`,
    );
  },

  /** A city node of a tree was picked. False when it is no place. */
  qvTreeFocusCity(name: string | null | undefined): boolean {
    const city = (name ?? '').trim();
    if (qv.qvIsVirtualRegion(city)) return false;
    return (
      tolerate('qvTreeFocusCity', () => {
        if (city === state.city) qv.qvSyncMapsToCity();
        else qv.onCityChange(city);
        return true;
      }) ?? false
    );
  },

  /**
   * Gives every record the city in which it lies, where the stored one is plainly wrong. Trees and lists call it
   * before they group their records; it answers at once when it has just run.
   */
  qvGeoRepairAll(): number {
    const now = performance.now();
    if (now - __qvGeoRepairAt < SCAN_PAUSE_MS) return 0;
    __qvGeoRepairAt = now;
    // Others' entries are theirs to correct.
    const own = state.spotLedger.filter((entry) => !entry.__sharedRef);
    const records = new Set<Located>([...state.lines, ...own]);
    const repaired = [...records].filter((record) => qv.qvGeoRepairEntity(record));
    if (!repaired.length) return 0;

    changed('lines', 'archive');
    const { name = '', __geoFixed } = repaired[0];
    const more = repaired.length > 1 ? `（共 ${repaired.length} 条）` : '';
    const message = `已按路口坐标校正「${name}」的城市归属：${__geoFixed?.from} → ${__geoFixed?.to}${more}`;
    if (message !== __qvGeoFixTold) qv.toastAlso(message);
    __qvGeoFixTold = message;
    const reason = `；依据路口 GPS 就近匹配地级市，原归属距坐标已超过 ${QV_GEO_FIX_KM}km`;
    qv.qvAudit('系统', '城市归属校正', message + reason);
    return repaired.length;
  },
};
type CitySwitchOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CitySwitchOperations {}
}

export function install(): void {
  define(operations);
  prepares(['line', 'lines', 'archive'], () => qv.qvGeoRepairAll());
}
