/** The junctions of the current line beside the monitoring map, and the small dialog of each. */
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { itCycle } from '../../core/engine/index.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { qvPhaseCnName } from '../../core/phases/phase-names.ts';
import { followRecord } from '../../shell/dialogs.ts';

/**
 * Opening, following and closing must all name the same dialog, hence one constant.
 */
const DIALOG = 'qvQvModal';

const operations = {
  // Rebuilds the whole list from the current line. Does nothing when the page has no place for it,
  // and shows a short note for a line without junctions.
  renderQuilvaneList(): void {
    const list = byId('qvQvList');
    if (!list) return;
    const { intersections } = qv.qvCurLine();
    const entries = intersections.map((it, i) => {
      const archived = !!qv.qvEntryOf(it);
      // The click carries only the position. The junction is looked up again in whatever line is
      // current by then, so the handler has to check it.
      return html`<button type="button" class="qv-entry"${on('click', 'qvQvShowIntersection', i)}>
        <span class="no">${i + 1}</span>
        <span class="name"><b>${junctionName(it, i)}</b><small>周期 ${itCycle(it) || '-'}s · ${it.phases.length} 相位${archived && ' · 已优化'}</small></span>
        <span class="go">查看 ›</span>
      </button>`;
    });
    put(list, entries.length ? html`${entries}` : html`<p class="empty">当前干线暂无路口</p>`);
  },

  qvQvShowIntersection(index: number): void {
    const { id, intersections } = qv.qvCurLine();
    const it = intersections[index];
    // A position that the current line no longer has, or -1, opens nothing.
    if (!it) return;
    const entry = qv.qvEntryOf(it);
    const phases = qv
      .qvNamedPhases(it, it.phases)
      .map(
        (p) => html`<tr><td title="${p.k}">${qvPhaseCnName(p)}</td><td class="num">${p.time || 0}s</td></tr>`,
      );
    // The foot depends on the archive: with an entry there is a button that opens it by id,
    // without one only a tip.
    qv.qvModal(
      DIALOG,
      `优化路口：${junctionName(it, index)}`,
      html`<div class="figures"><div><span>周期</span><b>${itCycle(it) || '-'} <small>s</small></b></div><div><span>相位</span><b>${phases.length} <small>个</small></b></div></div>
        <table class="table">
          <thead><tr><th>相位</th><th class="num">时间</th></tr></thead>
          <tbody>${phases.length ? phases : html`<tr><td colspan="2">无相位数据</td></tr>`}</tbody>
        </table>
        ${
          entry
            ? html`<div class="dialog-foot"><button type="button" class="btn main"${on('click', 'qvQvOpenEntry', entry.id)}>在单点优化中打开</button></div>`
            : html`<p class="tip">该路口暂无单点配时台账，可在单点优化中为其设计。</p>`
        }`,
    );
    // Looks the place up anew at each call, by the line's id and the junction object itself,
    // because the index given at opening goes stale when junctions move. Gives -1 once another
    // line is current.
    const at = (): number => (qv.qvCurLine().id === id ? placeInLine(id, it) : -1);
    // The first function tells whether the dialog still has its junction, the second draws it
    // again at its present place. If a junction at index 2 has moved to 1, the dialog is redrawn
    // with 1.
    followRecord(
      DIALOG,
      `路口「${it.name}」`,
      () => at() >= 0,
      () => qv.qvQvShowIntersection(at()),
    );
  },

  qvQvOpenEntry(id: string): void {
    qv.qvCloseModal(DIALOG);
    qv.archiveGoOptimize(id);
  },
};
type OptimisedListOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends OptimisedListOperations {}
}

export function install(): void {
  define(operations);
  // Drawing is tied to these topics by the operation's name, so the string must match a key of
  // `operations`.
  shows(['line', 'lines'], 'qvQvList', 'renderQuilvaneList');
}
