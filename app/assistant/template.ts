/** 快速创建模板: a blank junction in the archive, to be filled in 单点优化. */
import { define, qv } from '../core/kit/registry.ts';
import { changed } from '../core/kit/views.ts';
import { soundEntries } from '../core/model/sound-archive.ts';
import { page } from '../core/work/page.ts';
import { state } from '../core/work/state.ts';
import { allowed } from '../shell/rights.ts';

/** With this the id of a template begins. */
export const TEMPLATE = 'tpl_';

const operations = {
  aiCreateTemplate(): void {
    // Whoever may not edit it, or see the page where that is done, gets none.
    const mayMake = (['btn', 'edit'] as const).every((right) => allowed('spot', right, '新建单点路口'));
    if (!mayMake || !qv.switchTab('spot')) return;
    const blank = {
      id: `${TEMPLATE}${Date.now()}`,
      name: '模板-新建路口',
      sub: '',
      // Lists and trees go by the city.
      city: qv.qvCurCityName() || page.__qvLastRealCity,
      plan: { arms: {}, phases: [], lat: 0, lng: 0 },
      los: '',
    };
    state.spotLedger.push(...soundEntries([blank]));
    changed('archive');
    qv.renderSpotHome();
    qv.showToast('已创建单点路口模板，可在「单点优化」页编辑');
  },
};
type TemplateOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends TemplateOperations {}
}

export function install(): void {
  define(operations);
}
