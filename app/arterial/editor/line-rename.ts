/** Renaming a line, with everything that refers to it by name: archive entries, the open design, saved plans. */

import { JunctionSet, type NamedPlace } from '../../archive/sync/same-junction.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { clamp } from '../../core/model/numbers.ts';
import { normalName } from '../../core/work/line-names.ts';
import { state } from '../../core/work/state.ts';
import { amendLine } from '../../shell/unsaved.ts';

const MAX_LENGTH = 24;

/** Records that may carry the name of the line they got their timing from. */
interface NamesLine {
  linePhases?: { line?: string; lineName?: string } | null;
  autoFromLine?: string;
  schemes?: (Pick<TimingScheme, 'name' | 'lineName' | 'fromLine'> & Pick<NamesLine, 'linePhases'>)[];
}

function replaceIn<T extends object>(
  record: T | null | undefined,
  keys: (keyof T)[],
  from: string,
  to: string,
): number {
  let count = 0;
  for (const key of record ? keys : []) {
    if (record![key] !== from) continue;
    record![key] = to as T[keyof T];
    count++;
  }
  return count;
}

function renameIn(record: NamesLine | null | undefined, from: string, to: string): number {
  if (!record) return 0;
  let count = replaceIn(record.linePhases, ['line', 'lineName'], from, to);
  count += replaceIn(record, ['autoFromLine'], from, to);
  for (const scheme of Array.isArray(record.schemes) ? record.schemes : []) {
    // An issued scheme begins with the name of its line.
    if (scheme.fromLine === from && scheme.name?.startsWith(`${from} `))
      scheme.name = to + scheme.name.slice(from.length);
    count += replaceIn(scheme, ['lineName', 'fromLine'], from, to);
    replaceIn(scheme.linePhases, ['line', 'lineName'], from, to);
  }
  return count;
}

/** `isMeant` tells the junctions at which the name is that of the line. */
function renameRefs(
  from: string,
  to: string,
  isMeant: (junction: NamedPlace) => boolean = () => true,
): number {
  if (!from || !to || from === to) return 0;
  const sources: (NamesLine | null | undefined)[] = state.spot && isMeant(state.spot) ? [state.spot] : [];
  for (const entry of state.spotLedger)
    if (!entry.__sharedRef && isMeant(entry)) sources.push(entry, entry.plan);
  let count = 0;
  for (const source of sources)
    count += tolerate('qvLineRenameSyncRefs', () => renameIn(source, from, to)) ?? 0;
  return count;
}

/** The name of a plan after its line was renamed: "干线1 · 方案2" follows, any other name stays. */
function planNameAfterRename(plan: string, from: string, to: string): string {
  const name = plan.trim();
  if (name === from) return to;
  const rest = name.startsWith(from) ? /^\s*·\s*/.exec(name.slice(from.length)) : null;
  return rest ? `${to} · ${name.slice(from.length + rest[0].length)}` : plan;
}

/** True while a name is being typed in the tree: its answer is what draws the tree again. */
export const isRenaming = (): boolean => !!document.activeElement?.matches('#lineList .at-inp-edit');

const operations = {
  /** Rewrites references by name in the open design and the archive; returns how many there were. */
  qvLineRenameSyncRefs(from: string, to: string): number {
    // A name that is put in its own place changes nothing.
    const isNamed = (entry: ArchiveEntry): boolean =>
      !entry.__sharedRef && renameIn(entry, from, from) + renameIn(entry.plan, from, from) > 0;
    let count = 0;
    qv.qvDataSync.followEdit(state.spotLedger.filter(isNamed), () => {
      count = renameRefs(from, to);
    });
    if (count) changed('archive', 'design');
    return count;
  },

  /**
   * The same for a line that has got another name because `bearer` has its own: at that one's junctions, which of both was
   * meant isn't known, and nothing changes. Records are just coming in, so what was worked out from them is old.
   */
  qvLineRenameOwnRefs(line: Line, from: string, bearer: Line): number {
    const [own, others] = [line, bearer].map(({ intersections }) => new JunctionSet(intersections));
    const isOwn = (junction: NamedPlace): boolean => !!own.find(junction) && !others.find(junction);
    return renameRefs(from, line.name, isOwn);
  },

  qvLineRenameFixPlanNames(lineId: string, from: string, to: string): number {
    if (!from || !to || from === to) return 0;
    let count = 0;
    // The plan that gave the line this name may have been saved anew since: it is another record then.
    const isOfPlan = !!qv.lineById(lineId)?.__namedAfter;
    for (const plan of state.savedPlans) {
      if (plan.__sharedRef || (plan.lineId && plan.lineId !== lineId) || !plan.name?.trim()) continue;
      if (isOfPlan && plan.name.trim() === from) continue;
      const next = planNameAfterRename(plan.name, from, to);
      if (next === plan.name) continue;
      plan.name = next;
      count++;
    }
    return count;
  },

  /** Applies a rename and returns the final name; the empty text when there was none. */
  qvLineRenameApply(id: string, name: string): string {
    const line = qv.lineById(id);
    if (!line) {
      qv.showToast('干线不存在，无法修改名称', 'error');
      return '';
    }
    const from = (line.name ?? '').trim();
    let to = normalName(name);
    if (!to) {
      qv.showToast('干线名称不能为空', 'error');
      return '';
    }
    if (to === from) return from;
    to = to.slice(0, MAX_LENGTH);
    const taken = qv.qvLineNameUsed(id).has(to);
    if (taken) to = qv.qvLineUniqueName(to, id, from);
    let synced = qv.qvLineRenameSyncRefs(from, to);
    const planned = state.savedPlans.filter(({ lineId }) => !lineId || lineId === id);
    qv.qvDataSync.followEdit(planned, () => {
      synced += tolerate('plans', () => qv.qvLineRenameFixPlanNames(id, from, to)) ?? 0;
    });
    amendLine(line, (known) => {
      known.name = to;
      delete known.__namedAfter;
    });
    changed('line', 'lines', 'plans');
    qv.qvAudit('干线', '修改名称', `「${from}」改名为「${to}」${synced ? `，同步 ${synced} 处引用` : ''}`);
    if (taken) qv.showToast(`已存在同名干线，本次自动改名为「${to}」`);
    else qv.showToast(`干线名称已改为「${to}」${synced ? `（同步 ${synced} 处引用）` : ''}`);
    return to;
  },

  /** Edits a line's name in its tree row, in the element that was clicked. */
  qvLineRenameStart(e: Event, id: string): void {
    const host = (e.target as Element | null)?.closest<HTMLElement>('[data-click="qvLineRenameStart"]');
    const line = qv.lineById(id);
    if (!line) {
      qv.showToast('干线不存在，无法修改名称', 'error');
      return;
    }
    if (!host || host.dataset.live !== undefined) return;
    if (state.__cfgSelLine !== id) {
      // Its row offers 详情 and 编辑 from now on.
      qv.selectLine(id);
      qv.renderLineList();
    }
    const width = Math.round(clamp((host.offsetWidth || 80) + 56, 104, 260));
    const input = document.createElement('input');
    Object.assign(input, {
      type: 'text',
      className: 'at-inp-edit',
      maxLength: MAX_LENGTH,
      value: line.name,
      spellcheck: false,
    });
    input.autocomplete = 'off';
    input.setAttribute('aria-label', '干线名称');
    input.style.width = `${width}px`;
    host.dataset.live = '';
    host.replaceChildren(input);

    let ended = false;
    const end = (save: boolean) => {
      if (ended) return;
      ended = true;
      delete host.dataset.live;
      const name = normalName(input.value);
      host.textContent = line.name;
      if (save && !name) qv.showToast('干线名称不能为空', 'error');
      const renamed = save && name && name !== line.name && qv.qvLineRenameApply(id, name);
      if (!renamed) qv.renderLineList();
    };
    for (const type of ['click', 'dblclick', 'mousedown', 'keydown', 'keyup'] as const) {
      input.addEventListener(type, (e) => e.stopPropagation());
    }
    input.addEventListener('keydown', (e) => {
      if (e.isComposing || (e.key !== 'Enter' && e.key !== 'Escape')) return;
      e.preventDefault();
      end(e.key === 'Enter');
    });
    input.addEventListener('blur', () => end(true));
    input.focus();
    input.select();
  },
};
type RenameOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RenameOperations {}
}

export function install(): void {
  define(operations);
}
