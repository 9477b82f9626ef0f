/** 历史方案对比: two plans of a line's history, the earlier one at the left. */
import { leastBand } from '../../core/engine/index.ts';
import { on } from '../../core/kit/events.ts';
import { html } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { comparablePlan } from '../compare/before-after.ts';
import { changeTiles, planPanes, timingOf, timingTable } from '../compare/compare-view.ts';
import { type ComparedSide, comparedFigures, lampsText, sideOf, WHOSE } from '../compare/comparison.ts';
import { tagText } from './snapshot.ts';

/**
 * Takes two snapshot ids from the current line's history, turns each into a plan that can be
 * compared on the line as it is now, and shows both in a modal with tiles of changes, two diagrams
 * and a timing table. The earlier snapshot is side A throughout, the later one side B.
 * `__qvHistCmpDemo` keeps the pair after the dialog is built, because the buttons in it carry only
 * the letter of their side. `qvHistComparePair` therefore has to succeed before `qvHistCmpDemo`
 * has a run to play.
 */
const DIALOG = 'qvHistCmpModal';

let __qvHistCmpDemo: { line: Line; sides: Record<'A' | 'B', ComparedSide & { label: string }> } | null = null;

const operations = {
  qvHistComparePair(one: string, other: string): void {
    const line = qv.qvCurLine();
    // An id that isn't found adds nothing here, so the count below reveals it. Sorting by `ts`
    // makes the order of the arguments irrelevant: index 0 is the earlier plan from here on.
    const found = [one, other].flatMap((id) => qv.qvHistFind(line, id) ?? []).sort((a, b) => a.ts - b.ts);
    if (found.length < 2) {
      qv.showToast('未找到所选历史方案', 'error');
      return;
    }
    // The timing table pairs rows by index, which needs equally many on both sides.
    if (found[0].rows.length !== found[1].rows.length) {
      qv.showToast('两条历史方案的路口数不一致，无法对比', 'error');
      return;
    }
    const sides = found.flatMap((snapshot) => {
      const plan = comparablePlan(line, snapshot);
      return plan
        ? {
            ...sideOf(line, plan, leastBand(state)),
            label: `${snapshot.at} · ${tagText(snapshot.tag)}`,
          }
        : [];
    });
    // A snapshot without a comparable plan was dropped above. Nothing opens then, and the pair of
    // the previous comparison stays in place.
    if (sides.length < 2) return;
    const [a, b] = sides;
    __qvHistCmpDemo = { line, sides: { A: a, B: b } };
    const pane = (side: typeof a, key: 'A' | 'B') => ({
      side: key === 'A' ? ('before' as const) : ('after' as const),
      tag: `history${key}`,
      title: html`<span class="${key === 'A' ? 'before' : 'after'}">${key === 'A' ? '①' : '②'} ${side.label}</span>`,
      buttons: html`<button type="button" class="btn small" title="对${key === 'A' ? '较早' : '较晚'}方案跑一遍上行/下行头车演示，直观看车辆是否沿绿波带连续通过"${on('click', 'qvHistCmpDemo', key)}>▶ 模拟头车演示（${key}）</button>`,
      legend: `周期 ${Math.round(side.plan.C)}s · 绿带=上行绿波带宽 · 蓝带=下行绿波带宽 · 绿/蓝虚线=车辆轨迹 · 「等 Ns」=停车等待`,
      shown: side,
    });
    const lamps = lampsText(line, qv.qvWaveNow(line), '', '两条方案');
    // Names come from the snapshots, not from the line. The table shows the later snapshot's name
    // and falls back to the earlier one's where that is empty.
    const names = found.map(({ rows }) => rows.map(({ name }) => name));
    qv.qvModal(
      DIALOG,
      `历史方案对比 · ${a.label} vs ${b.label}`,
      html`<div class="compare"><p>左＝<b class="before"><i class="swatch before"></i>${a.label}</b>（较早）　→　右＝<b class="after"><i class="swatch after"></i>${b.label}</b>（较晚）。两张时距图共用同一时间轴，可直接比较车辆通行轨迹；行程均按干线当前的间距和速度计算。${WHOSE}</p>
        ${changeTiles(comparedFigures(a, b))}${lamps && html`<p class="banner warn">${lamps}</p>`}${planPanes(line, [pane(a, 'A'), pane(b, 'B')])}
        <h4 class="section-title">逐路口配时对比<span class="hint compare-note">左侧为较早方案、右侧为较晚方案</span></h4>
        ${timingTable(
          ['A周期', 'A相位差', 'A上行绿灯', 'B周期', 'B相位差', 'B上行绿灯'],
          names[1].map((name, i) => ({
            name: name || names[0][i],
            before: timingOf(a.plan.rows[i], a.plan.C),
            after: timingOf(b.plan.rows[i], b.plan.C),
          })),
        )}<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>关闭</button></div></div>`,
      { width: 'wide', line, front: true },
    );
  },

  qvHistCmpDemo(which: 'A' | 'B'): void {
    if (!__qvHistCmpDemo) {
      qv.showToast('对比数据未就绪', 'error');
      return;
    }
    // The runs were worked out when the pair was compared, so the demonstration plays those the
    // dialog's figures belong to, even if the line has been edited since.
    const { line, sides } = __qvHistCmpDemo;
    const { plan, runs, label } = sides[which];
    qv.qvHeadcarRender(line, plan, runs.up, runs.dn, runs.cum, `头车测试 · ${label}`);
  },
};
type SnapshotCompareOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SnapshotCompareOperations {}
}

export function install(): void {
  define(operations);
  // A getter, since the variable is assigned anew with each comparison.
  expose('__qvHistCmpDemo', () => __qvHistCmpDemo);
}
