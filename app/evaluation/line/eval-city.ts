/** The city that evaluations are shown in: that of the current line, until the user picks another. */
import { byId, setText } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { state } from '../../core/work/state.ts';
import { cityCenter } from '../../geo/cities.ts';
import { moveMap } from '../../shell/maps.ts';

let __qvEvalCity = '';

/** The zoom at which 单点服务水平总览 shows a city. */
export const SPOT_CITY_ZOOM = 12;

const operations = {
  qvEvalCityGet(): string {
    return __qvEvalCity || qv.qvCurLine().city || state.city;
  },

  qvEvalCitySet(city: string): void {
    __qvEvalCity = city;
    setText('evalCityLabel', city);
    const center = cityCenter(city);
    if (center) {
      for (const { map, zoom } of qv.qvCityMaps())
        tolerate('qvEvalCitySet', () => moveMap(map, center, zoom));
    }
    // Out of sight, both pages are drawn when they are opened.
    if (!byId('tab-evaluation')?.classList.contains('active')) return;
    if (center && byId('evalPaneSpot')?.checkVisibility()) qv.evalSpotFitCity(city);
    qv.qvRenderEvalDash();
  },

  qvEvalCitySync(): void {
    __qvEvalCity = '';
    const city = qv.qvEvalCityGet();
    qv.qvEvalCitySet(city);
    qv.showToast(`评价城市已同步为：${city}`);
  },

  qvOpenEvalCityPicker(): void {
    qv.openCityPicker(byId('evalCityBtn'), qv.qvEvalCityGet(), (city) => qv.qvEvalCitySet(city));
  },

  /** Draws the figures of both pages anew. */
  qvRenderEvalDash(): void {
    qv.qvRenderLineDash();
    qv.qvRenderSpotDash();
    qv.renderBandGrade();
  },
};
type EvalCityOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends EvalCityOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvEvalCity', () => __qvEvalCity);
}
