/** 查看状态 of an entry: how its junction runs now, its lanes, and the schemes that compete for its day. */
import { SPOT_DIR_LABEL, SPOT_LANE_TYPES } from '../../core/junction/design.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import type { Compass, LaneType } from '../../core/model/spot.ts';
import { archCtrlLabel, trafficNote } from '../entries/entry-facts.ts';
import { entryById } from '../entries/entry-lookup.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { archPeriodHasFlow } from '../periods/flows.ts';
import { archPeriodPlanOf } from '../periods/period-plan.ts';
import { isNew } from '../periods/typed-traffic.ts';
import { qvSchemeNormalize, windowDays } from '../schemes/schemes.ts';
import { withPlansTied } from '../sync/filed-plans.ts';
import { followedName } from './detail-view.ts';
import { followEntryIn } from './follow-entry.ts';

const DIALOG = 'qvLedgerViewModal';
const STATUS = { prefix: 'qvLedger' };
/** Without the arrow that stands before them. */
const LANE_NAMES: ReadonlyMap<LaneType, string> = new Map(
  SPOT_LANE_TYPES.map(([type, label]) => [type, label.slice(label.indexOf(' ') + 1)]),
);

/**
 * Builds the table of approaches for the period that runs now, or gives false where no approach
 * has lanes, which leaves out heading and table together.
 */
function approaches(entry: ArchiveEntry): Markup | false {
  const tied = withPlansTied(entry);
  const period = tied.periods?.find(({ name }) => name === followedName(tied));
  // Where no period bears the followed name, the entry's own design is shown, and the heading goes
  // without a period tag.
  const plan = period ? archPeriodPlanOf(tied, period) : entry.plan;
  // A design of type `custom` yields no rows here, so the whole section is left out for it.
  const arms = plan?.type === 'custom' ? [] : archPeriodArmList(plan);
  const rows = arms
    .filter(({ arm }) => arm.lanes?.length)
    .map(({ ref, arm: { name, lanes } }) => {
      // Rounded once, after adding: lanes of 120.4 and 130.4 pcu/h show 251, where rounding each
      // first would show 250.
      const flow = Math.round(lanes.reduce((sum, lane) => sum + num(lane.q), 0));
      // A lane type without a label shows its stored code.
      const lanesText = lanes.map(({ t }) => LANE_NAMES.get(t) ?? t).join(' / ');
      return html`<tr><td class="name">${SPOT_DIR_LABEL[ref as Compass] ?? ref}</td><td>${name}</td><td class="num">${lanes.length}</td><td class="num">${flow} <small>pcu/h</small></td><td>${lanesText}</td></tr>`;
    });
  // A period that has flows, and whose plan doesn't count as new, needs no warning. In all other
  // cases `trafficNote` decides by the entry as a whole, and its text is empty if that has
  // traffic.
  const isEntered = period && plan && archPeriodHasFlow(tied, period) && !isNew(plan);
  const note = !isEntered && trafficNote(entry);
  return (
    rows.length > 0 &&
    html`<h4 class="section-title">进口车道与流量${period && html` <span class="tag">${period.name}</span>`}${note && html` <span class="hint warn">${note}</span>`}</h4><table class="table dense"><thead><tr><th>进口</th><th>道路名</th><th class="num">车道数</th><th class="num">合计流量</th><th>车道功能</th></tr></thead><tbody>${rows}</tbody></table>`
  );
}

/**
 * Lists the entry's schemes, the latest issued first, and marks the one that runs. False for an
 * entry without schemes, so that no empty table appears.
 */
function schemeTable(entry: ArchiveEntry): Markup | false {
  if (!entry.schemes?.length) return false;
  const { scheme: running, name: runningName, C: runningC } = qv.qvRunsNow(entry);
  // `runs` compares the stored object itself with the one from `qvRunsNow`. This has to happen
  // before the row becomes a copy, which would equal no stored scheme. The inner spread gives
  // `qvSchemeNormalize` an object of its own, so fields it sets don't land in the entry. Sorting
  // makes a new array too, and the order in the archive stays: issued at 100 and 200, the rows
  // read 200, 100.
  const rows = entry.schemes
    .map((scheme) => ({ ...qvSchemeNormalize({ ...scheme }), runs: scheme === running }))
    .toSorted((a, b) => b.issuedAt! - a.issuedAt!)
    .map((scheme) => {
      const { name, start, end, dateDesc, savedAt, source, runs } = scheme;
      const days = dateDesc || windowDays(scheme);
      const origin = source === 'arterial' ? ['干线', 'ok'] : ['单点', 'own'];
      // The running scheme shows the cycle that runs now, the same figure as in the line above the
      // table; the others show the cycle worked out from the scheme itself.
      return html`<tr><td class="name">${name}</td><td>${start}–${end}</td><td>${days}</td><td class="num">${runs ? runningC : qv.qvSchemeCycle(scheme)}s</td>
        <td><span class="tag ${origin[1]}">${origin[0]}</span></td><td>${
          runs ? html`<span class="tag ok">生效中</span>` : html`<span class="tag">未生效</span>`
        }</td><td>${savedAt}</td></tr>`;
    });
  return html`<h4 class="section-title">时段配时档案（${rows.length} 套）</h4>
    <p class="hint">当前生效：<b>${runningName || '无时段方案（按路口自身配时）'}</b> · 周期 ${runningC}s · 控制模式：<b>${archCtrlLabel(qv.archControlNow(entry))}</b></p>
    <table class="table dense"><thead><tr><th>方案名</th><th>时段</th><th>适用日期</th><th class="num">周期</th><th>来源</th><th>状态</th><th>保存时间</th></tr></thead><tbody>${rows}</tbody></table>`;
}

const operations = {
  // Draws the whole dialog from the entry's present state. It looks the entry up by id on every
  // call, which is why `followEntryIn` can use it as the redraw: a record that was replaced under
  // the same id is picked up.
  spotLedgerView(id: string): void {
    const entry = entryById(id);
    if (!entry) {
      qv.showToast('台账记录不存在', 'error');
      return;
    }
    qv.qvModal(
      DIALOG,
      `查看状态 · ${entry.name}（${archCtrlLabel(qv.archControlNow(entry))}）`,
      html`<div class="entry-view">${qv.qvSpotStatusBlocks(entry, STATUS)}${approaches(entry)}${schemeTable(entry)}</div>
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>关闭</button>
          <button type="button" class="btn main"${on('click', 'spotLedgerViewLoad', id)}>载入到单点优化</button>
        </div>`,
      { width: 'wide' },
    );
    // Comes after `qvModal`, once the status blocks are in the dialog. Blocks and binding must be
    // given the same `STATUS`, whose prefix connects them.
    qv.qvSpotStatusBind(entry, STATUS);
    followEntryIn(DIALOG, entry, () => qv.spotLedgerView(id));
  },

  spotLedgerViewLoad(id: string): void {
    qv.qvCloseModal(DIALOG);
    // A visible tab is not switched to again. If the switch is refused, the entry isn't loaded,
    // though the dialog has closed by then.
    if (byId('tab-spot')?.checkVisibility() || qv.switchTab('spot')) qv.spotLedgerLoad(id);
  },
};
type EntryViewOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends EntryViewOperations {}
}

export function install(): void {
  define(operations);
}
