/** Issues the run windows of an arterial into the archive entries of its junctions. */
import { on } from '../../core/kit/events.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { html } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { ownEntry } from '../entries/own-entries.ts';
import { before, isIssuedBy } from '../schemes/running.ts';
import { archiveSchemePush, type Issues, issueTime } from '../schemes/schemes.ts';
import { qvSchemeSameWindow, spotSchemeDayLabel } from '../schemes/windows.ts';
import {
  arterialScheme,
  issueTo,
  type ReplacedScheme,
  scheduleFields,
  stayingBeside,
} from './arterial-scheme.ts';
import { isOpenDesignOf } from './line-push.ts';
import { entryOfJunction } from './same-junction.ts';

/** Each junction that follows the line and has an entry, with the entry to write into. */
function junctionEntries(line: Line): { it: Intersection; i: number; entry: ArchiveEntry }[] {
  return line.intersections.flatMap((it, i) => {
    const entry = entryOfJunction(state.spotLedger, it);
    return entry && !entry.standalone ? [{ it, i, entry: ownEntry(entry) }] : [];
  });
}

const timeFor = (junctions: readonly { entry: ArchiveEntry }[]): number =>
  issueTime(junctions.map(({ entry }) => entry));

function giveDesign(scheme: TimingScheme, staying?: Issues): void {
  const s = qv.spotEnsure();
  archiveSchemePush(s, structuredClone(scheme), staying);
  attempt('spotLineSyncBanner');
  attempt('spotRenderSchemes');
}

interface JunctionIssue {
  it: Intersection;
  entry: ArchiveEntry;
  scheme: TimingScheme;
}

/** All junctions of a line keep the same ones of its former plans, or some would go on with a plan that is gone. */
function issueAll(junctions: readonly JunctionIssue[]): ReplacedScheme[] {
  const staying = stayingBeside(junctions);
  return junctions.flatMap(({ it, entry, scheme }) => {
    const replaced = issueTo(entry, scheme, staying);
    if (isOpenDesignOf(it)) giveDesign(scheme, staying);
    return replaced;
  });
}

/** The line's other plans whose hours the one that was just issued shares. */
function tellBeside(line: Line, entry?: ArchiveEntry): void {
  const issued = entry?.schemes?.filter(isIssuedBy(line)) ?? [];
  const last = issued.at(-1);
  const others = issued.filter((s) => s !== last && qvSchemeSameWindow(s, last!));
  const tell = (plans: readonly TimingScheme[], how: string): void => {
    const hours = plans.map((s) => {
      const days = s.dateMode === 'daily' ? '' : `${spotSchemeDayLabel(s)} `;
      return `${days}${s.start}–${s.end}（周期 ${s.C}s）`;
    });
    if (hours.length) qv.toastAlso(`本干线此前下发的 ${hours.join('、')}方案${how}`);
  };
  const isFirst = (s: TimingScheme) => before(s, last!) < 0;
  tell(others.filter(isFirst), '继续有效，在其时段内优先运行');
  tell(
    others.filter((s) => !isFirst(s)),
    '在其余时段继续有效',
  );
}

const operations = {
  /** The number of schemes issued; -1 when the line has no window of its own. */
  qvSyncLineScheduleToLedger(line: Line | null | undefined): number {
    if (!line) return 0;
    const schedule = qv.qvLineSchedule(line);
    if (!schedule.autoLedger) return 0;
    if (!schedule.start || !schedule.end) return -1;
    const found = junctionEntries(line);
    const issue = { line, at: timeFor(found), savedAt: localDateTime() };
    const junctions = found.map(({ it, i, entry }) => {
      const fields = { id: `SC${issue.at}_L${i}`, ...scheduleFields(line, schedule) };
      return { it, entry, scheme: arterialScheme(entry, it, issue, fields) };
    });
    const replaced = issueAll(junctions);
    if (junctions.length) changed('archive');
    tellBeside(line, junctions[0]?.entry);
    qv.qvSchemeReplacedModal(replaced, line.name);
    return junctions.length;
  },

  /** Issues the junctions' own run windows instead. */
  syncLineSchedulesToSpot(line: Line | null | undefined): number {
    if (!Array.isArray(line?.intersections)) return 0;
    qv.qvLineStampSaved(line);
    const timed = junctionEntries(line).filter(({ it }) => it.schedule?.start && it.schedule.end);
    const issue = { line, at: timeFor(timed), savedAt: line.savedAt };
    const junctions = timed.map(({ it, i, entry }) => {
      const { start, end } = it.schedule!;
      const scheme = arterialScheme(entry, it, issue, {
        id: `SC${issue.at}_${i}`,
        name: `干线方案 ${start}–${end}`,
        start,
        end,
        lineName: line.name || '',
        lineDate: line.savedAt,
        solutionAt: line.solutionAt || '',
      });
      const others = (s: TimingScheme) =>
        s.fromLine !== scheme.fromLine || s.start !== start || s.end !== end;
      entry.schemes = entry.schemes?.filter(others);
      if (isOpenDesignOf(it)) {
        const s = qv.spotEnsure();
        s.schemes = s.schemes.filter(others);
      }
      return { it, entry, scheme };
    });
    issueAll(junctions);
    if (junctions.length) changed('archive');
    return junctions.length;
  },

  /** Tells which of the junctions' own schemes an arterial has replaced. */
  qvSchemeReplacedModal(replaced: readonly ReplacedScheme[], line: string): void {
    if (!replaced.length) return;
    const rows = replaced.map(
      ({ name, start, end, days, plan }) =>
        html`<tr><td class="name">${name}</td><td>${start}–${end}</td><td>${days}</td><td>${plan}</td></tr>`,
    );
    qv.qvModal(
      'qvSchemeReplacedModal',
      '单点方案被替换提醒',
      html`<div class="banner warn">已替换 ${replaced.length} 个单点优化方案（干线绿波方案已下发并生效）</div>
        <p>以下单点优化方案被「${line || '干线'}」下发方案覆盖，在其下发时段内不再运行；如需恢复，请在「路口档案」中启用该计划，或在「单点优化」中切换为单点独立运行。</p>
        <div class="table-scroll"><table class="table dense"><thead><tr><th>方案名</th><th>时段</th><th>适用日期</th><th>原计划</th></tr></thead><tbody>${rows}</tbody></table></div>
        <div class="dialog-foot"><button type="button" class="btn main"${on('click', 'qvCloseModal', 'qvSchemeReplacedModal')}>我知道了</button></div>`,
    );
  },
};
type ScheduleIssueOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ScheduleIssueOperations {}
}

export function install(): void {
  define(operations);
}
