/** The phase bar that stands for an entry's timing. */
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { qv, tolerate } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { BarOptions } from '../../core/phases/phase-bar.ts';
import type { PhaseSet } from '../entries/entry-facts.ts';

function sizes(count: number, detail: boolean): BarOptions {
  if (detail) return { h: 52, arrow: 30 };
  // Up to 4 phases get arrows of 19, 5 or more get 15.
  return { h: 34, arrow: count <= 4 ? 19 : 15, mini: true };
}

/**
 * Tells in the tooltip where the phases come from. A source that none of the four tests names is
 * taken as calculated from lanes and flows.
 */
function sourceText({ src, pname }: PhaseSet): string {
  if (src === 'plan') return '已存方案相位';
  if (src === 'period') return `取自时段「${pname}」的自定义相位`;
  if (src === 'scheme') return `时段方案「${pname}」的相位`;
  if (src === 'line') return `取自干线同步配时（与「查看状态」同源）· ${pname}`;
  return '按当前渠化与流量实时计算的相位方案（已按档案周期折算）';
}

/** What the junction runs, unless other phases are given. In the list, the bar leads to the entry's detail. */
export function archPhaseCell(
  entry: ArchiveEntry,
  mode?: 'detail',
  phases: PhaseSet = qv.qvRunsNow(entry).phases,
): Markup {
  const { list } = phases;
  const options = { ...sizes(list.length, mode === 'detail'), chipFig: true };
  // An empty list skips the drawing and yields 0, and a drawing that gives nothing back is falsy
  // too: both end in the dash below.
  const bar = list.length && tolerate('renderPhaseBar', () => qv.renderPhaseBar(list, options));
  if (!bar) return html`<span class="none">—</span>`;
  const title = `${sourceText(phases)}（共 ${list.length} 个相位）`;
  // In the detail the bar has no click, as it would lead to where the user already is.
  return mode === 'detail'
    ? html`<div class="arch-bar" title="${title}">${bar}</div>`
    : html`<div class="arch-bar" title="${title} · 点击查看档案详情"${on('click', 'archiveOpenDetail', entry.id)}>${bar}</div>`;
}
