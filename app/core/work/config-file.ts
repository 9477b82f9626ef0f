/** Carries a whole workspace from one installation to another as a file. */
import { offerFile } from '../kit/download.ts';
import { localDateTime } from '../kit/local-time.ts';
import { attempt, define, qv } from '../kit/registry.ts';
import { inSlices } from '../kit/time.ts';
import type { Line } from '../model/line.ts';
import { ensureLineShape } from '../model/line-model.ts';
import { isRecord, soundJunctions } from '../model/sound-records.ts';
import { isFirstLine } from './lines.ts';
import { QV_SPOT_VER, state } from './state.ts';
import { readWork, takeIn, type Work, workReplaced } from './work-state.ts';

const FILE_NAME = '绿波干线配置.json';

/** A file of one line: its junctions, perhaps with settings. */
function oneLine(junctions: unknown): Line {
  const line = qv.newLine('导入干线');
  line.intersections = soundJunctions(junctions);
  return ensureLineShape(line);
}

/** There may be none yet. */
const areJunctions = (list: unknown): boolean => Array.isArray(list) && (!list.length || list.some(isRecord));

/** A line has a list of junctions; older files call it `ints`. */
const isLine = (record: unknown): boolean =>
  isRecord(record) && (areJunctions(record.intersections) || areJunctions(record.ints));

/** What a file holds, in new records; null when it is no configuration file. */
function readFile(text: string): Work | null {
  const source: unknown = JSON.parse(text);
  if (!isRecord(source)) return null;
  const hasLines = Array.isArray(source.lines) && source.lines.some(isLine);
  const work = readWork(source);
  if (hasLines) return work;
  if (!areJunctions(source.intersections)) return null;
  const line = oneLine(source.intersections);
  return { ...work, lines: [line], currentLineId: line.id, savedPlans: undefined };
}

/** The work that a file would replace, in words. Nothing while there is only the example of a new workspace. */
function replacedBy(work: Work): string {
  const { lines, savedPlans, spotLedger, spot } = state;
  const own = lines.length > 1 || !lines.every(isFirstLine);
  // What others share stays.
  const entries = spotLedger.filter((entry) => !entry.__sharedRef);
  return [
    work.spot && spot && qv.qvSpotDirty() && `未保存的单点配时「${spot.name || '未命名'}」`,
    own && `${lines.length} 条干线`,
    work.savedPlans && savedPlans.length && `${savedPlans.length} 个绿波方案`,
    work.spotLedger && entries.length && `${entries.length} 个路口档案`,
  ]
    .filter(Boolean)
    .join('、');
}

/** A file needs the right to edit each part of the work that it brings. */
const mayReplace = (work: Work): boolean =>
  qv.qvGuardBtn('config', 'edit', '打开文件') &&
  (!work.spot || qv.qvGuardBtn('spot', 'edit', '打开文件')) &&
  (!work.spotLedger || qv.qvGuardBtn('archive', 'edit', '打开文件'));

const utf8 = new TextEncoder();

/**
 * The text of a file in parts, as `JSON.stringify` indents it: lines with their histories and everybody's archive are
 * long. Gives way after each record.
 */
function* textOf(content: object, parts: Uint8Array<ArrayBuffer>[]): Generator<void> {
  const add = (text: string): unknown => parts.push(utf8.encode(text));
  const inside = (value: unknown, indent: string): string =>
    JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`);
  let before = '{';
  for (const [key, value] of Object.entries(content)) {
    if (value === undefined) continue;
    add(`${before}\n  "${key}": `);
    before = ',';
    if (!Array.isArray(value) || !value.length) {
      add(inside(value, '  '));
      continue;
    }
    for (const [i, record] of [...value].entries()) {
      add(`${i ? ',' : '['}\n    ${inside(record, '    ')}`);
      yield;
    }
    add('\n  ]');
  }
  add('\n}');
}

const operations = {
  async exportConfig(): Promise<void> {
    const { city, direction, outWeight, inWeight, phaseScheme, minOverlapTime } = state;
    const { lines, currentLineId, savedPlans, spot } = state;
    // Whoever has worked here before may have left entries that only he sees.
    const spotLedger = state.spotLedger.filter((entry) => qv.qvArchVisible(entry));
    const content = {
      version: 2,
      city,
      direction,
      outWeight,
      inWeight,
      phaseScheme,
      minOverlapTime,
      lines,
      currentLineId,
      savedPlans,
      spot,
      spotLedger,
      spotVer: QV_SPOT_VER,
      exportedAt: localDateTime(),
    };
    const parts: Uint8Array<ArrayBuffer>[] = [];
    await inSlices(textOf(content, parts));
    offerFile(FILE_NAME, new Blob(parts, { type: 'application/json' }));
    qv.showToast(`配置已导出（含 ${lines.length} 条干线）`);
  },

  importConfig(): void {
    const picker = document.createElement('input');
    picker.type = 'file';
    picker.accept = '.json';
    picker.addEventListener('change', () => {
      const file = picker.files?.[0];
      if (file) void qv.importConfigFile(file);
    });
    picker.click();
  },

  async importConfigFile(file: File): Promise<void> {
    try {
      const work = readFile(await file.text());
      if (!work) {
        qv.showToast('文件格式无法识别', 'error');
        return;
      }
      if (!mayReplace(work)) return;
      const replaced = replacedBy(work);
      const question = `打开「${file.name}」会替换当前工作区的 ${replaced}。\n\n需要留底请先取消并「导出配置」。确认替换？`;
      if (replaced && !confirm(question)) return;
      if (work.spotLedger) work.spotLedger = qv.qvArchTakeOver(work.spotLedger);
      // Who is held to a region stays there; the file's records of other places are kept.
      if (work.city && !qv.qvCityAllowed(work.city)) delete work.city;
      const former = state.lines;
      takeIn(work);
      attempt('keepLoadedSettings', work);
      const { lines = [], savedPlans = [], spotLedger = [] } = work;
      qv.qvDataSync.opened([...lines, ...savedPlans, ...spotLedger]);
      // What others share is as the service has it, not as the file's writer saw it.
      qv.qvDataSync.applyShared();
      // An archive that stays has nothing more from arterials that are gone.
      if (!work.spotLedger) for (const line of former) attempt('qvLineRelease', line);
    } catch {
      qv.showToast('文件解析失败', 'error');
      return;
    }
    // Otherwise the next start would go back to the former city and hide what was loaded.
    qv.qvCityRemember(state.city);
    qv.qvFollowCity();
    workReplaced();
    const tab = document.querySelector<HTMLElement>('.tab-btn.active')?.dataset.tab;
    if (tab) qv.switchTab(tab);
    const elsewhere = state.lines.filter(({ city }) => city && !qv.qvCityAllowed(city)).length;
    const kept = elsewhere ? `（其中 ${elsewhere} 条在当前账号的区域外，已保留）` : '';
    qv.showToast(`配置已加载：${state.lines.length} 条干线${kept}`);
  },
};
type ConfigFileOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends ConfigFileOperations {}
}

export function install(): void {
  define(operations);
}
