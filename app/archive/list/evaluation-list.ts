/** The archive's entries as 交通评价 lists them: how well each runs, and whose timing is in force. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import { judgedAt } from '../entries/entry-facts.ts';
import { isOverloaded, trafficText, unsolvedText } from '../entries/entry-figures.ts';
import { namesLine, timedAt } from '../sync/line-timing.ts';

/** How the junction's own timing does, whatever runs. */
function ownTiming(entry: ArchiveEntry): string {
  const figures = qv.qvItHcmOf(entry);
  if (!figures) return '未录入流量，不作评价';
  const traffic = trafficText(entry);
  const level = `服务水平 ${qv.qvLosOfEntry(entry)} 级${traffic && `（${traffic}）`}`;
  // Figures can exist and yet be invalid. If the junction is overloaded, or no service level is
  // stored with the entry, cycle and delay are left out: the row gives the reason and, for an
  // overload, the level as well.
  if (figures.invalid && (isOverloaded(entry) || !entry.los))
    return [unsolvedText(entry), isOverloaded(entry) && level].filter(Boolean).join(' · ');
  // Invalid figures that get this far belong to an entry with a stored level, so the stored cycle
  // and delay stand in for the calculated ones, and the reason is added in brackets at the end.
  const [C, delay] = figures.invalid ? [num(entry.C), num(entry.delay)] : [figures.C, figures.delay];
  return `单点配时周期 ${Math.round(C)}s · 平均控制延误 ${delay.toFixed(1)} s/pcu · ${level}${figures.invalid ? `（${unsolvedText(entry)}）` : ''}`;
}

function row(entry: ArchiveEntry): Markup {
  const { id, name, linePhases, autoFromLine } = entry;
  const run = qv.qvRunsNow(entry);
  const fromLine = run.by === 'arterial';
  // A timing sent by an arterial counts just when it has a save time; without one, this is falsy
  // and the tag that names its arterial drops out.
  const given = linePhases?.savedAt && linePhases;
  // At a crossing, another arterial may have the hour than the one that has sent its timing last.
  const line = run.scheme?.fromLine || run.follows?.name || '';
  // True when an arterial is in force but the timing sent last doesn't name it. The tag then names
  // the arterial that runs, and the hint leaves out the time of the override, since that time
  // belongs to the other one.
  const isOther = fromLine && !!given && !namesLine(given, { name: line });
  const wave = isOther ? `干线绿波「${line}」` : '干线绿波';
  const runs = fromLine ? wave : run.by === 'scheme' ? `单点方案「${run.name}」` : '单点配时';
  return html`<li data-key="${id}"><div><b class="clamp">${name}</b>
      ${autoFromLine && html`<span class="tag">干线自动</span>`}
      ${given && html`<span class="tag">来自干线${given.line || given.lineName} · ${timedAt(given)}</span>`}
      ${
        (given || fromLine) &&
        html`<span class="tag ${fromLine ? 'ok' : 'c-spot'}">生效：${runs} ${run.C}s</span>`
      }
      <p class="hint">${ownTiming(entry)} · 保存于 ${judgedAt(entry)}${
        given && fromLine && !isOther && ` · 绿波覆盖于 ${timedAt(given)}`
      }</p></div>
    <button type="button" class="btn small quiet"${on('click', 'spotLedgerView', id)}>查看</button>
    <button type="button" class="btn small quiet"${on('click', 'spotLedgerViewLoad', id)}>载入到单点优化</button>
    <button type="button" class="btn small danger"${on('click', 'spotLedgerDelete', id)}>删除</button></li>`;
}

/** A city has thousands of entries: the first ones are shown, and more at a time when asked for. */
const STEP = 50;
/**
 * Kept for as long as the module lives, so a redraw after a change leaves the list as long as the
 * user has made it.
 */
let most = STEP;

const operations = {
  renderEvalLedger(): void {
    const all = qv.qvCityLedger(qv.qvEvalCityGet());
    const entries = all.slice(0, most);
    const rest = all.length - entries.length;
    put(
      byId('evalLedgerList'),
      entries.length
        ? html`<ul class="eval-ledger">${entries.map(row)}</ul>${
            rest > 0 &&
            html`<p class="pager"><span>共 ${all.length} 条，已显示 ${entries.length} 条</span><button type="button" class="btn small quiet"${on('click', 'qvEvalLedgerMore')}>显示更多</button></p>`
          }`
        : html`<p class="hint">暂无台账记录：在单点优化页点击「💾 保存到路口台账」，即可按路口名称归档当前配时方案。</p>`,
    );
  },

  qvEvalLedgerMore(): void {
    // The first press goes from 50 to 250 entries, the next to 450. The limit may pass the end of
    // the list: slice stops there, and the button goes once nothing is left over.
    most += 4 * STEP;
    qv.renderEvalLedger();
  },
};
type EvaluationListOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends EvaluationListOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive', 'line', 'city', 'moment'], 'evalLedgerList', 'renderEvalLedger');
}
