/** A solution in a few figures: the cards over the results, the table of segments, the bar under the map. */
import { bandStat, segTravel } from '../../core/engine/index.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { type OpResult, qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Band, BandStat, Direction, Line, Solution } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { shortNames } from '../diagram/short-names.ts';
import { effectiveWidth } from './band-verdict.ts';
import { qvSegSpeedTxt } from './segment-speed.ts';

/**
 * Cards and results bar both take their figure from here, so the two can't differ by rounding.
 */
function bandValue(stat: BandStat): number {
  return Math.round(effectiveWidth(stat));
}

/**
 * The order of the tests matters. A non-empty `ends` says that the band doesn't hold now, and
 * outranks even a through band of the plan. Otherwise a through band of 36 s in a cycle of 120 s
 * reads "30% C", and what is left is described by its pairs of junctions.
 */
function bandNote(stat: BandStat, C: number, ends: string): string {
  if (ends) return `按方案计 · ${ends}`;
  if (stat.ok) return `${Math.round((stat.full / C) * 100)}% C · 全长贯通`;
  // Written as a negation so that NaN lands here too, and not in the text about pairs.
  if (!(stat.avg > 0)) return '未形成有效绿波带';
  return `两两路口均值 · 最小 ${Math.round(stat.min)}s · ${stat.pairs.length} 段`;
}

/**
 * It begins with the separator because `figure` appends it directly to the note in the tooltip.
 */
const WHOLE_PHASE = ' · 带宽按整个相位计算，含黄灯和全红';

/** `more` stands beside the figure where there is no room for the note below it. */
const seconds = (n: number | string, more = ''): Markup => html`<b>${n} <small>s<i>${more}</i></small></b>`;
const words = (text: Markup | string, tone = ''): Markup => html`<b class="words ${tone}">${text}</b>`;

/** `more` is told by the tooltip alone. */
function figure(title: string, value: Markup, note: string, mark = '', more = ''): Markup {
  return html`<div title="${note}${more}"><span>${mark && html`<i class="swatch ${mark}"></i>`}${title}</span>${value}<small class="note">${note}</small></div>`;
}

/**
 * Only weights above 0 count. With 1 and 0 the answer is up only; whatever has no positive `wUp`
 * falls through to down only.
 */
function coordination({ wUp, wDn }: Solution): string {
  if (wUp > 0 && wDn > 0) return '双向协调';
  return wUp > 0 ? '仅上行单向绿波' : '仅下行单向绿波';
}

/**
 * What interrupts the wave now is tested before the bands of the solution, so a plan with full
 * bands still reads as interrupted while a junction breaks it. Of several such junctions only the
 * first is named.
 */
function reach({ fullBandUp, fullBandDown }: Solution, { ends, impassable }: OpResult<'qvWaveNow'>): Markup {
  if (impassable && !ends.length) return words('无法贯通', 'band-ends');
  if (ends.length) return words(html`<i class="long">到「${ends[0].name}」</i>中断`, 'band-ends');
  if (fullBandUp && fullBandDown) return words('双向全长贯通', 'band-both');
  if (fullBandUp) return words('仅上行全长贯通', 'band-up');
  return fullBandDown
    ? words('仅下行全长贯通', 'band-down')
    : words(html`未贯通<i class="long">（两两路口协调）</i>`, 'band-none');
}

/** `score` is the card of the AI score. */
export function summaryCards(line: Line, solution: Solution, score: Markup): Markup {
  const { C, wUp, wDn } = solution;
  const now = qv.qvWaveNow(line);
  const up = bandStat(solution.bandUp);
  const down = bandStat(solution.bandDown);
  // Beside the figure stands the share of the cycle if the band runs through and holds now, or the
  // word for "plan" if it doesn't hold. A band that exists only between pairs is marked as such,
  // and one with an average of 0 gets no mark.
  const width = (stat: BandStat, holds: boolean) => {
    const share = holds ? `${Math.round((stat.full / C) * 100)}% C` : '方案';
    return seconds(bandValue(stat), stat.ok ? ` ${share}` : stat.avg ? ' 两两' : '');
  };
  // Each direction passes an empty text to `bandNote` while its wave holds; only a broken one
  // passes `now.brief`, which then replaces the usual note.
  return html`<div class="figures sol-figures">
    ${score}
    ${figure('公共周期', seconds(C), '各路口已统一为该周期')}
    ${figure('上行带宽', width(up, now.up), bandNote(up, C, now.up ? '' : now.brief), 'up', WHOLE_PHASE)}
    ${figure('下行带宽', width(down, now.down), bandNote(down, C, now.down ? '' : now.brief), 'down', WHOLE_PHASE)}
    ${figure('协调方式', words(coordination(solution)), `上行权重 ${wUp.toFixed(2)} / 下行权重 ${wDn.toFixed(2)}`)}
    ${figure('绿波带', reach(solution, now), now.text || '全长贯通需相邻路口行程时间匹配周期')}
    ${figure('加权等待代价', seconds(solution.cost.toFixed(1)), '各路口等红灯/提前放行加权和')}
    ${figure('全程行程时间（不含红灯）', words(`上行 ${Math.round(solution.travelUp)}s / 下行 ${Math.round(solution.travelDown)}s`), '按各路段的上下行速度累计')}
  </div>${qv.waveText(line)}`;
}

/** One row a road segment; the timing spreadsheet has the same table. */
export function segmentCells(line: Line): (string | number)[][] {
  // A segment belongs to the junction at its far end, which also carries the distance, so the
  // first junction has no row. After the slice `k` is the near junction and `i` the far one: three
  // junctions give the pairs 0–1 and 1–2, a single one gives none.
  return line.intersections.slice(1).map((it, k) => {
    const i = k + 1;
    // The order of the cells is a contract: `segmentTable` takes them apart by position and its
    // headings follow the same order.
    return [
      `${junctionName(line.intersections[k], k)} → ${junctionName(it, i)}`,
      Math.round(num(it.distance)),
      qvSegSpeedTxt(line, i, 'up'),
      qvSegSpeedTxt(line, i, 'down'),
      segTravel(line, i, 'up').toFixed(1),
      segTravel(line, i, 'down').toFixed(1),
    ];
  });
}

/** Characters of each of both names that have room in a block. */
const NAME_ROOM = 6;

/** The table of segments, laid out sideways: one block a segment, so that it stays low on long lines. */
export function segmentTable(line: Line): Markup {
  // One short name for each junction, hence one more than there are rows: row `i` joins names `i`
  // and `i + 1`. The full names stay in the tooltip.
  const names = shortNames(line.intersections.map(junctionName), NAME_ROOM);
  const head = ['路段', '间距(m)', '上行速度', '下行速度', '上行行程(s)', '下行行程(s)'];
  const rows = segmentCells(line).map(
    ([name, metres, up, down, upTime, downTime], i) =>
      html`<tr><td class="name" title="${name}">${names[i]} → ${names[i + 1]}</td><td class="metres">${metres}</td><td class="up">${up}</td><td class="down">${down}</td><td class="up-time">${upTime}</td><td class="down-time">${downTime}</td></tr>`,
  );
  return html`<div class="sol-segments">
    <h4>两两路段速度<small>（上行出口 / 下行进口 · km/h）</small></h4>
    <table><thead><tr>${head.map((h) => html`<th>${h}</th>`)}</tr></thead><tbody>${rows}</tbody></table>
  </div>`;
}

export function resultsBar(line: Line, solution: Solution): Markup {
  const now = qv.qvWaveNow(line);
  // `mark` is both the colour class and the key into `now`. A through band that holds gets no
  // remark, one that doesn't is marked as planned, and the rest as pairwise.
  const part = (name: string, band: Band | undefined, mark: Direction) => {
    const stat = bandStat(band);
    const basis = stat.ok ? !now[mark] && '（方案）' : '（两两）';
    return html`<span><i class="swatch ${mark}"></i>${name} <b>${bandValue(stat)} s</b>${basis}</span>`;
  };
  return html`<span>周期 <b>${solution.C}s</b></span>${part('上行', solution.bandUp, 'up')}${part('下行', solution.bandDown, 'down')}${qv.waveText(line)}<span class="solved-at">${line.solutionAt && `计算时间 ${line.solutionAt}`}</span>`;
}
