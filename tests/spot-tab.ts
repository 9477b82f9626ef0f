/*
 * Adds a full-window section with a list view and a hidden calculation view to the page. Its
 * controls only name their handlers in data attributes; no listeners are attached here, so the
 * page itself must act on them.
 */
import type { Page } from 'playwright-core';

/** The bare elements of the tab 单点优化, as long as the page's frame has none. */
export async function mountSpotTab(page: Page): Promise<void> {
  // The callback runs in the browser, so it can't use variables of this module.
  await page.evaluate(() => {
    // One id stands for the whole section: a second call adds nothing, which keeps the ids unique.
    if (document.getElementById('spotHome')) return;
    // Appending leaves the body's existing elements and their listeners intact, which assigning
    // innerHTML would not.
    document.body.insertAdjacentHTML(
      'beforeend',
      `<section id="tab-spot" class="tab-content" style="position:fixed;inset:0;overflow:auto;background:#fff">
        <div id="spotHome"><button data-click="spotHomeNew">＋ 新建单点路口</button><div id="spotTree"></div>
          <div id="spotHomeMap" style="height:500px"></div>
          <div id="spotPickBar" hidden><button data-click="spotPickConfirm">✓ 确定</button></div>
          <div id="spotHomeList" style="height:300px;overflow:auto"></div></div>
        <div id="spotCalc" hidden><button data-click="spotHomeBack">← 返回路口列表</button><b id="spotCalcName"></b>
          <input id="spotJnameTop" data-change="spotSetJname" data-change-args='[{"$":"value"}]'>
          <input id="spotManualC" type="number" data-change="onSpotParamChange">
          <button data-click="spotCalcFromUI">计算单点配时</button>
          <button data-click="spotLedgerSave">💾 保存到路口台账</button>
          <svg id="spotDiagram" viewBox="0 0 560 560" style="width:560px"></svg>
          <svg id="spotFlow" viewBox="-40 -48 640 660" style="width:560px"></svg>
          <div id="spotCycleRing"></div><div id="spotSummary"></div><div id="spotPhaseBand"></div>
          <div id="spotPhaseTable"></div></div></section>`,
    );
  });
}
