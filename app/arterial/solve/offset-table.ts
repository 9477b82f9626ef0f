/** What a solution means at each junction: offset, phases, waits of the two head cars. */

import { delayText, itEffPhases, phaseTime, waitAt } from '../../core/engine/index.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line, Solution, SolutionRow } from '../../core/model/line.ts';
import { sum } from '../../core/model/numbers.ts';
import { phaseStrip } from './phase-strip.ts';
import { qvSegSpeedTxt } from './segment-speed.ts';

/**
 * Percentage of the cycle that a green of `len` seconds takes, with one decimal and without the
 * sign, which the table adds. 30 s of a 90 s cycle gives "33.3". `C` must be above 0, as it is the
 * divisor.
 */
export function greenShare(len: number, C: number): string {
  return ((len / C) * 100).toFixed(1);
}

function combination(row: SolutionRow, line: Line, C: number): Markup {
  const phases = itEffPhases(row.it);
  const total = sum(phases.map(phaseTime));
  // Half a second of slack absorbs fractions in the phase times. With a cycle of 90, a total of
  // 90.5 still passes, though the tag rounds it to 91s; 90.6 is marked bad.
  const fits = Math.abs(total - C) <= 0.5;
  return html`<div>${phaseStrip(qv.qvNamedPhases(row.it), line)}<span class="tag ${fits ? 'ok' : 'bad'}" title="相位时长合计应等于公共周期">合计 ${Math.round(total)}s</span></div>`;
}

export function offsetTable(line: Line, solution: Solution): Markup {
  const { C } = solution;
  const rows = solution.rows.map((row, i) => {
    // A speed belongs to the road from the junction before, so the first row has none and shows a
    // dash.
    const speeds = i ? `${qvSegSpeedTxt(line, i, 'up')} / ${qvSegSpeedTxt(line, i, 'down')}` : '—';
    return html`<tr>
      <td class="no">${i + 1}</td>
      <td class="name"><span class="clamp">${junctionName(row.it, i)}</span>${row.overlapApplied && html` <span class="tag">搭接</span>`}</td>
      <td class="num">${C}s</td>
      <td class="phases">${combination(row, line, C)}</td>
      <td class="num"><b>${row.offsetShown}s</b></td>
      <td class="num">${speeds}</td>
      <td class="num">${delayText(waitAt(row.upWin, row.rUp))}</td>
      <td class="num">${delayText(waitAt(row.downWin, row.rDn))}</td>
      <td class="num">${greenShare(row.upWin.len, C)}%</td>
      <td class="num">${greenShare(row.downWin.len, C)}%</td>
    </tr>`;
  });
  const ratio = (dir: string) => html`${dir}<br>绿信比`;
  // These five headings stand over the last five cells of each row: speeds, two waits, two green
  // shares. A change in the order or number of one needs the same in the other.
  const heads = [html`路段速度<br>上/下(km/h)`, '上行头车', '下行头车', ratio('上行'), ratio('下行')];
  return html`<div class="sol-scroll"><table class="table dense offset-table">
    <thead><tr><th>#</th><th>路口</th><th class="num">周期</th><th>相位组合<span class="serves"><i class="up">上行</i><i class="down">下行</i></span></th><th class="num">相位差</th>${heads.map(
      (h) => html`<th class="num">${h}</th>`,
    )}</tr></thead>
    <tbody>${rows}</tbody>
  </table></div>`;
}
