/** The phase plans of all junctions of a line, as cards; also in a dialog of their own. */
import {
  greenWindowOfPhases,
  isCoordPhase,
  offeredAs,
  phaseTime,
  serveText,
} from '../../core/engine/index.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { followMoment } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { sum } from '../../core/model/numbers.ts';
import { phaseColor, spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { greenShare } from './offset-table.ts';

/**
 * `index` counts from 0 and the heading adds one. The cycle on the card is the sum of this
 * junction's own phase times, so it can differ from the common cycle that the dialog names.
 */
function junctionCard(line: Line, it: Intersection, index: number): Markup {
  const phases = qv.qvNamedPhases(it);
  const C = sum(phases.map(phaseTime));
  // The window is measured on exact times; rounding comes last and serves the display alone.
  const green = (dir: 'up' | 'down') => Math.round(greenWindowOfPhases(phases, line, dir).len);
  const blocks = phases.map((p, i) => {
    const t = phaseTime(p);
    // The phase is identified by its position in the junction, so `phases` must keep its order up
    // to here.
    const coord = isCoordPhase(it, i, line);
    const marks = `${coord ? ' coord' : ''}${p.overlap ? ' overlap' : ''}`;
    // The exact time goes into flex-grow, while the label is rounded: phases of 30.4 s and 60.8 s
    // share the free width 1:2 and read 30s and 61s. A cycle of 0 shows a share of 0% instead of
    // dividing by it.
    return html`<div class="pg-phase${marks}" style="flex-grow:${t};border-top-color:${phaseColor(p.k)}">
      <span class="pg-name">${spotPhaseLabel(p)} <b>${Math.round(t)}s</b></span>
      <span class="pg-share">绿信比 ${C ? greenShare(t, C) : 0}%</span>
      <span class="pg-tags"><span class="tag${coord && ' ok'}">${coord ? serveText(p.k, line, coord) : '非协调'}</span>${
        p.overlap && html`<span class="tag warn">搭接</span>`
      }</span>
    </div>`;
  });
  return html`<div class="pg-junction">
    <div class="pg-head"><b class="clamp">${index + 1} ${junctionName(it, index)}</b>${
      it.overlapArrangement &&
      html` <span class="tag">${offeredAs(it, line, it.overlapArrangement).label}</span>`
    }<span class="pg-facts">周期 ${Math.round(C)}s · 上行绿灯 ${green('up')}s · 下行绿灯 ${green('down')}s</span></div>
    <div class="pg-phases">${blocks}</div>
  </div>`;
}

const EMPTY = html`<p class="empty">暂无路口</p>`;

function junctionCards(line: Line): Markup[] {
  return line.intersections.map((it, i) => junctionCard(line, it, i));
}

const operations = {
  phaseGridHTML(line: Line): Markup {
    return line.intersections.length ? html`${junctionCards(line)}` : EMPTY;
  },

  renderPhaseGridV2(line: Line): void {
    put(byId('phaseGridV2'), qv.phaseGridHTML(line));
  },

  openPhaseGridPop(): void {
    const line = qv.qvCurLine();
    const { solution } = line;
    // This is the cycle of the stored solution, not a sum of phases; without a solution, or with a
    // cycle of 0, the part is left out.
    const cycle = solution?.C ? ` · 公共周期 ${solution.C}s` : '';
    const head = html`<p><b>${line.name || '干线'}</b>${cycle} · 共 ${line.intersections.length} 个路口${
      !solution?.ok && html`<span class="hint warn">（尚未「最优计算」，以下为干线配置中的相位方案）</span>`
    }</p>${qv.waveText(line)}`;
    qv.qvModal('phaseGridModal', '各路口相位方案', html`${head}${qv.phaseGridHTML(line)}`, { width: 'wide' });
    // The opener itself is handed over, not the markup made above: each run reads the current line
    // anew.
    followMoment('phaseGridModal', qv.openPhaseGridPop);
  },
};
type PhaseGridOperations = typeof operations;
/**
 * This only tells the compiler that `qv` has these functions. At run time they are there once
 * `install` has passed them to `define`.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends PhaseGridOperations {}
}

export function install(): void {
  define(operations);
}
