/** The start of the page's work: the stored work state, the city, and the first full render. */
import { html } from '../core/kit/markup.ts';
import { define, qv, tolerate } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import { page } from '../core/work/page.ts';
import { isFromParts } from '../core/work/persistence.ts';
import { state } from '../core/work/state.ts';
import { DEFAULT_CITY } from '../geo/cities.ts';

const YELLOW_DONE = 'qvYlw3v1';
let yellowDone = false;

const operations = {
  /**
   * Once in a storage's life: yellow times of 2 s become 3 s. Those set afterwards stay, also where local storage has
   * been dropped: what the database holds has been through this.
   */
  qvYlwMigrate(): void {
    if (yellowDone) return;
    yellowDone = true;
    tolerate('qvYlwMigrate', () => {
      if (localStorage.getItem(YELLOW_DONE) === '1') return;
      const designs = isFromParts() ? [] : [state.spot, ...state.spotLedger.map((entry) => entry.plan)];
      for (const design of designs) if (Number(design?.yellow) === 2) design!.yellow = 3;
      localStorage.setItem(YELLOW_DONE, '1');
    });
  },

  /** Fills `state` from storage and settles the city. */
  qvBootV2(): void {
    tolerate('qvRestore', () => qv.qvRestore());
    const remembered = qv.qvCityRemembered();
    if (remembered && !isFromParts()) state.city = qv.qvCityResolve(state.city, 0) || state.city;
    // After a kill, what the database holds may be minutes newer than local storage.
    else if (remembered?.city !== state.city) qv.qvCityRemember(state.city);
    page.__qvLastRealCity = qv.qvIsNationwide() ? (qv.qvCityRemembered()?.real ?? '') : state.city;
    page.congestionCity = page.__qvLastRealCity || DEFAULT_CITY;
    qv.qvYlwMigrate();
    qv.fillParameters();
    qv.qvCityLabel();
    after(120, () => qv.qvBootCityView('boot'));
    qv.updateCycleInputVisibility();
  },

  /** The first full render. */
  init(): void {
    qv.addMessage(
      'system',
      html`<b>欢迎使用Quilvane</b><br><br>可通过对话框或左侧表单配置参数。支持自动/手动规划干线、批量设置、时距图可视化。`,
    );
    qv.updateWeightSliderVisibility();
    qv.updateCycleInputVisibility();
    const measureMaps = () => {
      for (const { map } of qv.qvCityMaps()) qv.qvFixMapSize(map);
    };
    addEventListener('qv:maps-resize', measureMaps);
    qv.updateAll();
    qv.renderMonitorTab();
  },
};
type BootOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends BootOperations {}
}

export function install(): void {
  define(operations);
}
