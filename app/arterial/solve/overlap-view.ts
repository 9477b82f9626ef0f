/** The overlap trial panel: every arrangement of every junction, what it would cost, and which one is used. */

import { delayPlain, delayText, waitAt } from '../../core/engine/index.ts';
import { checked, on } from '../../core/kit/events.ts';
import { flag, html, type Markup } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line, Solution, SolutionRow } from '../../core/model/line.ts';
import { type CandidateTrial, candidateTrials, cheapest } from './overlap-trials.ts';
import { phaseStrip } from './phase-strip.ts';

/**
 * Key, label and tooltip of each mode. The keys are what `setOverlapMode` compares and stores on
 * the line, so they can't be renamed here alone.
 */
const MODES = [
  ['sys', '系统推荐（默认）', '各路口沿用系统择优结果（不开搭接时即保持不搭接）'],
  ['best', '最优', '全部路口统一采用「加权等待/提前放行代价最小」的相位组合（含搭接）'],
  ['manual', '手动选择', '保留并尊重您的逐行「选用」结果，不做自动覆盖'],
] as const;

/**
 * Fixed text, built once: the seconds named in it don't follow the settings.
 */
const NOTE = html`自定义相位路口与系统相位一致，均可试算（默认仍保持您手配的原相位，不自动改乱）；勾选任一相位组合即手动采用（默认勾选<b>系统推荐</b>）；手动勾选后左侧方案表与时距图自动同步。同轴左转 ≥ 5s 且 直行剩余(直行−左转) ≥ 5s 时即可「直行拆分·单边通行」或「分向双搭接」搭接；直行−左转 ＜ 最小搭接 时用「直左合并·单边放」（上行/下行直左平分 直行+左转 的时间）；也可在下方选用新增的「分向双搭接」（直行 + 上行通行 + 下行通行 三种段自由排布，直行可置于前 / 中 / 后）进一步比选更优排布。`;

function head(line: Line, manual: number): Markup {
  // False when nothing was chosen by hand; otherwise the same suffix goes on the manual button and
  // on the one that restores all.
  const count = manual > 0 && `（${manual} 个已手动）`;
  const mode = line.overlapMode ?? 'sys';
  return html`<div class="ol-modes">
      <span>采用方式</span>
      <span class="segmented">${MODES.map(
        ([key, label, tip]) =>
          html`<button type="button" class="${key === mode && 'active'}" aria-pressed="${String(key === mode)}" title="${tip}"${on('click', 'setOverlapMode', key)}>${label}${key === 'manual' && count}</button>`,
      )}</span>
      <button type="button" class="text-btn"${on('click', 'clearAllOverlapChoices')}>全部恢复系统推荐${count}</button>
    </div>
    <p class="ol-note hint">${NOTE}</p>`;
}

/**
 * One arrangement as a table row. An arrangement without a trial shows dashes for both waits and
 * 0s for both greens. The radios of a junction share a name made from `row.i`, so choosing in one
 * junction leaves the others alone.
 */
function candidateRow(line: Line, row: SolutionRow, entry: CandidateTrial, verdict: Markup | string): Markup {
  const { cand, trial, runs: used } = entry;
  const seconds = (len: number | undefined) => html`<td class="num">${Math.round(len ?? 0)}s</td>`;
  return html`<tr data-key="${cand.key}" class="${used && 'on'}">
    <td title="${cand.label}">${phaseStrip(qv.qvNamedPhases(row.it, cand.phases), line)}</td>
    <td class="num">${trial ? delayText(waitAt(trial.upWin, trial.rUp)) : '—'}</td>
    <td class="num">${trial ? delayText(waitAt(trial.downWin, trial.rDn)) : '—'}</td>
    ${seconds(trial?.upWin.len)}${seconds(trial?.downWin.len)}
    <td class="ol-use"><label class="check"><input type="radio" name="ol-${row.i}"${flag('checked', used)}${on('change', 'setOverlapChoice', row.i, cand.key)}> ${used ? '采用' : '选用'}</label> ${verdict}</td>
  </tr>`;
}

function junctionBlock(line: Line, solution: Solution, row: SolutionRow, minOverlapTime: number): Markup {
  const it = line.intersections[row.i];
  const trials = candidateTrials(line, solution, row, minOverlapTime);
  // With the trial switched off only the first candidate, the junction's own phases, can be
  // recommended. The others are still listed and can be chosen by hand.
  const recommended = cheapest(it.overlap ? trials : trials.slice(0, 1));
  // Own phases that leave a direction without green cost infinity, so whatever has a trial counts
  // as cheaper.
  const plain = trials[0].trial?.cost ?? Number.POSITIVE_INFINITY;
  // Always found, since `candidateTrials` puts the running arrangement into its list.
  const running = trials.find(({ runs }) => runs)!;
  const adopted = running.trial?.cost ?? plain;
  // The margin keeps rounding noise from counting as a gain: against a cost of 12, 11.995 is no
  // better but 11.98 is.
  const isCheaper = ({ trial }: CandidateTrial, cost: number) => !!trial && trial.cost < cost - 0.01;

  const badge = row.overlapApplied
    ? html`<span class="tag ok">已采用搭接</span>`
    : it.overlap && html`<span class="tag">试算后未采用</span>`;
  // Compares by identity, which works because `cheapest` returns one of the entries it was given.
  // The recommended tag comes first; the others are measured against what runs now. If that costs
  // 20, a candidate at 15 is marked as better.
  const verdict = (t: CandidateTrial) => {
    if (t === recommended) return html`<span class="tag ok">系统推荐</span>`;
    return isCheaper(t, adopted) ? html`<span class="tag warn">更优</span>` : '—';
  };
  // A single candidate means there is nothing to compare, and the hint explains when overlaps are
  // offered. Otherwise it advises keeping the own phases, but only if no candidate beats their
  // cost, not that of the running arrangement, and nothing was chosen by hand.
  const hint =
    trials.length < 2
      ? `该路口无可用搭接：需存在同轴左转相位且直行、左转均 ≥ 5s，且「直行−左转」≥ 5s（或 ＜ 最小搭接 ${minOverlapTime}s 走直左合并单边放）。已采用单边放 / 搭接拆分、或左转＜5s / 直行剩余＜5s 的路口不再提供拆分试算；方向型相位(东/西/南/北直行+左转)需先合并为同轴「东西/南北直行+左转」。`
      : !row.manualChoice &&
        !trials.some((t) => isCheaper(t, plain)) &&
        html`试算结论：搭接组合的加权等待/提前放行代价均不低于原方案，<b>保持不搭接</b>更优。仍可手动勾选其他组合强制采用。`;

  // The waits in the heading come from the solution's row, those in the table from each trial. The
  // table is left out when there is only one candidate.
  return html`<div class="ol-junction">
    <div class="ol-head">
      <label class="check"><input type="checkbox"${flag('checked', it.overlap)}${on('change', 'toggleItOverlap', row.i, checked)}> <b>${row.i + 1}. ${junctionName(it, row.i)}</b></label>
      <span>当前：<b>${running.cand.label}</b> · 上行 ${delayPlain(waitAt(row.upWin, row.rUp))} · 下行 ${delayPlain(waitAt(row.downWin, row.rDn))}</span>
      ${badge}${row.manualChoice && html`<span class="tag warn">手动选择</span>`}
    </div>
    ${hint && html`<p class="hint">${hint}</p>`}
    ${
      trials.length > 1 &&
      html`<div class="sol-scroll"><table class="table dense ol-table">
      <thead><tr><th>相位组合</th><th class="num">上行头车</th><th class="num">下行头车</th><th class="num">上行绿灯</th><th class="num">下行绿灯</th><th>结论 / 采用</th></tr></thead>
      <tbody>${trials.map((t) => candidateRow(line, row, t, verdict(t)))}</tbody>
    </table></div>`
    }
    ${row.manualChoice && html`<button type="button" class="text-btn"${on('click', 'clearOverlapChoice', row.i)}>恢复系统推荐组合</button>`}
  </div>`;
}

export function overlapPanel(line: Line, solution: Solution, minOverlapTime: number): Markup {
  // Counts the rows solved with a manual choice; the mode buttons show the number.
  const manual = solution.rows.filter((row) => row.manualChoice).length;
  return html`${head(line, manual)}${solution.rows.map((row) => junctionBlock(line, solution, row, minOverlapTime))}`;
}
