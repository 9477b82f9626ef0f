/** The dialog that shows a junction of an arterial as it runs, without opening it for a change. */
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { everySecond } from '../../core/kit/time.ts';
import type { Intersection } from '../../core/model/line.ts';
import type { LivePhase } from '../../core/model/live.ts';
import { sum } from '../../core/model/numbers.ts';
import { followRecord } from '../../shell/dialogs.ts';
import { type HomeJunction, homeJunction, homeJunctionNow } from './home-map.ts';

/**
 * A green of 30 s in a cycle of 120 s gives 25.0%; without a cycle the share is 0.0% instead of a
 * division by zero. The total adds the phase times, not the greens that the shares are worked out
 * from.
 */
function phaseTable(phases: readonly LivePhase[], C: number): Markup {
  const rows = phases.map(
    ({ label, coord, time, green }, i) =>
      html`<tr><td>${i + 1}</td><td>${label}</td><td>${
        coord ? html`<b class="text-brand">协调</b>` : '非协调'
      }</td><td class="num">${time} s</td><td class="num">${(C ? (green / C) * 100 : 0).toFixed(1)}%</td></tr>`,
  );
  const total = sum(phases, 'time');
  return html`<table class="table"><thead><tr><th>#</th><th>相位</th><th>属性</th><th class="num">相位时间</th><th class="num">绿信比</th></tr></thead>
    <tbody>${rows.length ? rows : html`<tr><td colspan="5">该路口尚未配置相位</td></tr>`}</tbody>
    <tfoot><tr><td colspan="3">合计</td><td class="num">${total} s</td><td class="num">—</td></tr></tfoot></table>`;
}

const operations = {
  spotJunctionViewFromMap(i: number): void {
    const junction = homeJunction(i);
    if (junction) qv.spotJunctionViewPopup(junction, i);
    else qv.showToast('地图数据已刷新，请重新点击该路口', 'error');
  },

  // Without an index the dialog has no buttons at its foot. The test is against `undefined`, so
  // the junction at index 0 keeps them. The index itself only decides this: the button into timing
  // carries what `homeJunctionNow` gives.
  spotJunctionViewPopup(junction: HomeJunction, index?: number): void {
    const { name, line, ref, lineRef } = junction;
    // There may be no live context. The cycle then shows as 0 s, the phase table has its single
    // row of explanation, and the live part is neither drawn nor mounted.
    const context = qv.qvLiveCtxNow(ref, lineRef);
    const cycle = context?.C ?? 0;
    const offset = Math.round(qv.qvLiveOffsetAt(context));
    const figures = [
      ['路口名称', name || '未命名'],
      ['所属干线', line || '—'],
      ['周期', `${cycle} s`],
      ['相位差', `${offset} s`],
    ];
    qv.qvModal(
      'spotJunctionViewModal',
      `路口查看 · ${name || '未命名'}`,
      html`<div class="figures">${figures.map(([label, value]) => html`<div><span>${label}</span><b>${value}</b></div>`)}</div>
        ${context && html`<h4>实时运行状态 · 路口状态图</h4><div class="jn-live"><div id="qvJnJunc"></div><div id="qvJnStat"></div></div>`}
        ${phaseTable(context?.phases ?? [], cycle)}
        ${
          index !== undefined &&
          html`<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', 'spotJunctionViewModal')}>关闭</button><button type="button" class="btn main"${on('click', 'spotViewedJunctionCalc', homeJunctionNow(junction))}>进入配时</button></div>`
        }`,
      { width: 'mid' },
    );
    // Looks the junction up by line id and place at each call, because the records held since the
    // opening may have been replaced or removed.
    const now = (): Intersection | undefined =>
      qv.lineById(lineRef.id)?.intersections[placeInLine(lineRef.id, ref)];
    // The first callback tells whether the junction still exists, the second draws the dialog
    // again from the present records. The redraw asserts that both are there, so it must run only
    // while the first one answers true. Passing `index` on keeps the foot as it was.
    followRecord(
      'spotJunctionViewModal',
      `路口「${name}」`,
      () => !!now(),
      () => qv.spotJunctionViewPopup({ ...junction, ref: now()!, lineRef: qv.lineById(lineRef.id)! }, index),
    );
    if (!context) return;
    // Needs the dialog to be drawn already: `qvJnJunc` and `qvJnStat` are part of its markup.
    qv.qvLiveJunctionMount('qvJnJunc', context);
    // Works out the state anew at each call. The direct call below fills the box at once, without
    // waiting for the first tick.
    const status = () => put(byId('qvJnStat'), qv.qvLiveStatusHTML(context, qv.qvLiveState(context)));
    status();
    everySecond('qvJnStat', status);
  },

  spotViewedJunctionCalc(index: number): void {
    qv.qvCloseModal('spotJunctionViewModal');
    qv.spotMapJunctionCalc(index);
  },
};
type JunctionViewOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends JunctionViewOperations {}
}

export function install(): void {
  define(operations);
}
