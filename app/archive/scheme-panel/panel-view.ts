/** The schemes of the open design over the day: the list, the timeline and what runs now. */
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { type OpResult, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import { clamp } from '../../core/model/numbers.ts';
import { isOutdated } from '../schemes/period-schemes.ts';
import { before, hasTiming } from '../schemes/running.ts';
import {
  clockText,
  hoursOf,
  midnightNote,
  qvTimeMin,
  spotSchemeDayLabel,
  spotSchemeDaysOk,
} from '../schemes/windows.ts';
import { OUTDATED } from '../timing/period-cards.ts';

type Running = OpResult<'qvRunsNow'>;

const COLOURS = ['#409eff', '#67c23a', '#e6a23c', '#f56c6c', '#b27cc8'];
const HOURS = [0, 6, 12, 18, 24];

/** Where a time of day lies on the timeline, in percent. */
export const dayPercent = (time: string | undefined): number => clamp(percent(qvTimeMin(time)), 0, 100);

const percent = (minutes: number): number => (minutes / 1440) * 100;

const mayRun = (scheme: TimingScheme): boolean => spotSchemeDaysOk(scheme) && hasTiming(scheme);

type Follower = Pick<ArchiveEntry, 'standalone'>;
/** Minutes of a day. */
type Span = [from: number, to: number];

/** What arterials have issued comes before the junction's own schemes. */
function rankOf(scheme: TimingScheme, { standalone }: Follower): number {
  const isIssued = scheme.source === 'arterial';
  if (!mayRun(scheme) || (isIssued && standalone)) return 2;
  return isIssued ? 0 : 1;
}

/** What others leave of a part of the day, where that is longest; nothing when they cover all of it. */
function widestGap([from, to]: Span, others: readonly Span[]): Span | undefined {
  const edges = [from, to, ...others.flat()].filter((at) => from <= at && at <= to).sort((a, b) => a - b);
  const free: Span[] = [];
  for (const [i, end] of edges.slice(1).entries()) {
    const begin = edges[i];
    if (begin === end || others.some(([a, b]) => a <= begin && end <= b)) continue;
    const last = free.at(-1);
    if (last?.[1] === begin) last[1] = end;
    else free.push([begin, end]);
  }
  return free.sort((a, b) => b[1] - b[0] - (a[1] - a[0]))[0];
}

export function timelineOf(schemes: readonly TimingScheme[], entry?: Follower | null): Markup {
  // The one that runs today where several meet lies on top.
  const rank = (scheme: TimingScheme) => rankOf(scheme, entry ?? {});
  const ranked = schemes.toSorted((a, b) => rank(a) - rank(b) || before(a, b));
  const segments = schemes.flatMap((scheme, i) => {
    const layer = ranked.indexOf(scheme);
    const above = ranked.slice(0, layer).flatMap(hoursOf);
    const look = `z-index: ${schemes.length - layer}; background: ${COLOURS[i % COLOURS.length]}`;
    // A window over midnight has a part at either end of the day; one without length is marked where it begins.
    const parts = hoursOf(scheme);
    const begin = qvTimeMin(scheme.start);
    return (parts.length ? parts : [[begin, begin] as Span]).map((part) => {
      const [from, to] = part;
      const at = `left: ${percent(from)}%; width: ${Math.max(percent(to - from), 1.5)}%`;
      // Its name stands where it is in sight.
      const gap = widestGap(part, above);
      const inset = (minutes: number) => `${(minutes / (to - from)) * 100}%`;
      return html`<span style="${at}; ${look}" title="${scheme.name}">${
        gap && html`<b style="left: ${inset(gap[0] - from)}; right: ${inset(to - gap[1])}">${scheme.name}</b>`
      }</span>`;
    });
  });
  return html`<div class="scheme-track">${segments}<i id="spotSchNow" style="left: ${dayPercent(clockText())}%"></i></div>
    <div class="scheme-hours">${HOURS.map((hour) => html`<span>${hour}:00</span>`)}</div>`;
}

const figuresOf = ({ C, phaseCount }: Pick<TimingScheme, 'C' | 'phaseCount'>, unit: string): string =>
  `C=${C || '-'}s · ${phaseCount || 0}${unit}`;

export function statusOf({ name, scheme, C, phases }: Running): Markup {
  const clock = html`<b class="clock">${clockText()}</b>`;
  if (!name) return html`${clock} <b class="none">无方案</b>（当前时刻无生效时段方案）`;
  const window = scheme && `（${spotSchemeDayLabel(scheme)} ${scheme.start}–${scheme.end}）`;
  return html`${clock} 当前生效：<b>${name}</b>${window}· ${figuresOf({ C, phaseCount: phases.list.length }, ' 相位')}`;
}

interface PanelMarks {
  /** The scheme that is being edited, by its id. */
  edited?: string;
  /** The archive period that the design is optimised for. */
  period: ArchivePeriod | null;
  /** The archive entry of the design. */
  entry: ArchiveEntry | null;
}

function row(scheme: TimingScheme, { edited, period, entry }: PanelMarks): Markup {
  const { id = '', name, start, end, flowTotal } = scheme;
  const optimised = !!name?.trim() && name.trim() === period?.name.trim();
  const title = scheme.source === 'arterial' ? '查看干线下发的配时' : '载入该时段方案进行编辑';
  return html`<li data-key="${id}" class="${id === edited && 'on'}${optimised && ' optimised'}">
    <button type="button" class="scheme-open" aria-pressed="${String(id === edited)}" title="${title}"${on('click', 'spotSchemeLoad', id)}>
      <span class="grip" aria-hidden="true">⋮⋮</span><span class="when">${start}–${end}</span>
      <span class="what"><b>${name}</b> <span class="tag">${spotSchemeDayLabel(scheme)}</span>
        ${scheme.fromLine && html`<span class="tag now">干线</span>`}
        ${scheme.fromTemplate && html`<span class="tag">模板</span>`}
        ${optimised && html`<span class="tag now">当前优化时段</span>`}
        ${entry && isOutdated(entry, scheme) ? OUTDATED : scheme.planUpdated && html`<span class="tag ok">计划已更新</span>`}</span>
      <span class="figures-text">${figuresOf({ ...scheme, C: qv.qvSchemeCycle(scheme) }, '相位')}${!!flowTotal && ` · Σ${flowTotal} pcu/h`}</span>
    </button>
    <button type="button" class="btn tiny text danger" aria-label="删除时段方案 ${name}"${on('click', 'spotSchemeAskDelete', id)}>删</button></li>`;
}

export function listOf(schemes: readonly TimingScheme[], marks: PanelMarks): Markup {
  const { period } = marks;
  const late = schemes.map(midnightNote).find(Boolean);
  return html`${
    period &&
    html`<p class="scheme-period">🕒 当前优化时段：<b>${period.name}</b> ${period.start || '00:00'}–${period.end || '23:59'} · 点「💾 保存到路口台账」后该时段方案会自动更新周期 / 相位计划</p>`
  }${
    schemes.length
      ? html`<ul class="schemes">${schemes.map((scheme) => row(scheme, marks))}</ul>${late && html`<p class="hint">${late}</p>`}`
      : html`<p class="hint">暂无时段方案。可在「路口档案 → 档案配时」配置时段（名称/日期/时间/流量），保存后自动同步到这里；也可点「＋ 存为新时段方案」把当前配时另存为一条新的时段方案。</p>`
  }`;
}
