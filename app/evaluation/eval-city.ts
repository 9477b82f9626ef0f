/** The city whose junctions 单点评价 shows: that of the header, until the user picks another. */
import { byId, setText, show } from '../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../core/kit/registry.ts';
import { state } from '../core/work/state.ts';
import { cityCenter } from '../geo/cities.ts';
import { cityMap, moveMap } from '../shell/maps.ts';

/** Counts while the header names the city for which it was picked. */
let picked = { city: '', header: '' };

/** The zoom at which 单点服务水平总览 shows a city. */
export const SPOT_CITY_ZOOM = 12;

/** Writes the city into the page's head. An arterial lies where it lies: only 单点评价 offers others. */
export function nameCity(city: string, isChoice: boolean): void {
  setText('evalCityLabel', city);
  const button = byId<HTMLButtonElement>('evalCityBtn');
  if (button) {
    button.disabled = !isChoice;
    button.title = isChoice ? '选择评价城市（默认同步顶栏城市）' : '当前干线所在城市';
  }
  show(byId('evalCitySyncBtn'), isChoice);
}

const operations = {
  qvEvalCityGet: (): string => (picked.header === state.city && picked.city) || state.city,

  qvEvalCitySet(city: string): void {
    picked = { city, header: state.city };
    const center = cityCenter(city);
    if (center) {
      // The arterial's stays on the arterial.
      for (const { map, zoom } of qv.qvCityMaps())
        if (map !== cityMap('evaluation')) tolerate('qvEvalCitySet', () => moveMap(map, center, zoom));
    }
    // Out of sight, both pages are drawn when they are opened.
    if (!byId('tab-evaluation')?.classList.contains('active')) return;
    if (byId('evalPaneSpot')?.checkVisibility()) {
      qv.evalSpotFitCity(city);
      qv.renderEvalSpotPane();
    } else qv.renderEvaluationTab();
  },

  qvEvalCitySync(): void {
    qv.qvEvalCitySet(state.city);
    qv.showToast(`评价城市已同步为：${state.city}`);
  },

  qvOpenEvalCityPicker(): void {
    qv.openCityPicker(byId('evalCityBtn'), qv.qvEvalCityGet(), (city) => {
      if (qv.qvCityAllowed(city)) qv.qvEvalCitySet(city);
      else qv.showToast(`当前账号不能查看「${city}」的档案`, 'error');
    });
  },

  /** Draws the figures of both pages anew. */
  qvRenderEvalDash(): void {
    qv.qvRenderLineDash();
    qv.qvRenderSpotDash();
    qv.renderBandGrade();
  },
};
type EvalCityOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends EvalCityOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvEvalCity', () => picked.city);
}
