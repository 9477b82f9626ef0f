/** The archive out into a spreadsheet program, and back. */

import { whyUnfit } from '../../core/junction/phases-fit.ts';
import { PROPOSED } from '../../core/junction/suggested-greens.ts';
import { offerFile } from '../../core/kit/download.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { resultInSlices } from '../../core/kit/time.ts';
import { changed, forgetWorkedOut } from '../../core/kit/views.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { asker } from '../../core/work/asker.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { QV_NATION_CITY } from '../../geo/cities.ts';
import { isFromElsewhere } from '../../shell/city/region.ts';
import { allowed, stillAllowed } from '../../shell/rights.ts';
import { controlOf, lineJunctions } from '../entries/entry-facts.ts';
import { isIssuedBy } from '../schemes/running.ts';
import { caughtUp, standingOf } from '../sync/catch-up.ts';
import { archCsvParse, csvText } from './csv.ts';
import { entriesOfRows, giveCity, heldAlready, type Imported, rowsOfEntries } from './exchange.ts';
import { isNamedAs } from './scheme-cell.ts';
import { readSheet } from './workbook-read.ts';
import { writeWorkbook } from './workbook-write.ts';

/**
 * Caps only the lines listed in the error dialog, not the count above them: with 75 errors, 60 are
 * listed and a last line says that 15 are left out.
 */
const MOST_ERRORS = 60;

/**
 * Both kinds end as rows of texts, but only a workbook brings `numbers` and `others`. For a CSV
 * they stay undefined, and entriesOfRows then counts the rows itself. A name ending in .xls passes
 * here, and the unpacking turns down old content with advice on how to save it.
 */
async function readFile(file: File): Promise<{ rows: string[][]; numbers?: number[]; others?: number }> {
  const kind = /\.(csv|xlsx?)$/i.exec(file.name)?.[1].toLowerCase();
  if (!kind) throw new Error('不支持的文件类型，请使用 .xlsx 或 .csv');
  const content = await file.arrayBuffer().catch(() => {
    throw new Error('读取文件失败');
  });
  return kind === 'csv' ? { rows: archCsvParse(csvText(content)) } : readSheet(content);
}
const archFileToRows = async (file: File): Promise<string[][]> => (await readFile(file)).rows;

const MOST_NAMED = 5;

/** The first of several texts, and how many there are if these aren't all. */
function named(texts: readonly string[], unit: string): string {
  // The number behind the names is the total, not the remainder: seven texts give five quoted ones
  // and 等 7.
  const first = texts.slice(0, MOST_NAMED).map((text) => `「${text}」`);
  return `${first.join('')}${texts.length > first.length ? `等 ${texts.length} ${unit}` : ''}`;
}

const ofOtherRegions = (count: number): string => `${count} 个不属于当前账号的区域，未导入`;

/**
 * Builds one sentence for each thing that happened and leaves out those with a count of zero.
 * `taken` must be a subset of `entries`, the same objects, since the lookups in `reshaped` and
 * `turned` go by identity.
 */
function outcome(
  { entries, reshaped, turned, skipped, unknown, errors }: Imported,
  taken: readonly ArchiveEntry[],
  outside: number,
): string {
  // Entries of other regions are gone from `entries` by now, so the difference is just the held
  // ones: 10 read and 7 taken leave 3.
  const left = entries.length - taken.length;
  // Has one text for each reshaped junction, repeats included. The message names each shape once
  // but counts the junctions.
  const crosses = taken.flatMap((entry) => reshaped.get(entry) ?? []);
  const turning = taken.filter((entry) => turned.has(entry)).length;
  const proposed = taken.filter(({ plan }) => plan?.__greensProposed).length;
  const inSight = new Set(qv.qvCityLedger());
  const elsewhere = taken.filter((entry) => !inSight.has(entry)).length;
  const all = qv.qvCityAllowed(QV_NATION_CITY) ? '，点顶栏「🌐 全国」可查看' : '';
  return `成功导入 ${taken.length} 个路口${left ? `，未导入已有的 ${left} 个` : ''}${skipped ? `，跳过 ${skipped} 个空行` : ''}${
    errors.length ? `，${errors.length} 行失败` : ''
  }${outside ? `，${ofOtherRegions(outside)}` : ''}。${taken.length ? '位置未自动配置，请在列表中逐个移动定位。' : ''}${
    crosses.length
      ? `类型为${named([...new Set(crosses)], '种')}的 ${crosses.length} 个路口已按十字路口导入。`
      : ''
  }${
    turning ? `${turning} 个 T 形路口有驶往无道路一侧的车道，已改为可通行的方向，请核对流量。` : ''
  }${proposed ? `${proposed} 个路口${PROPOSED}，请增加车道或减少流量。` : ''}${elsewhere ? `${elsewhere} 个不属于「${state.city}」，不在当前列表中${all}。` : ''}${unknown.length ? `表头${named(unknown, '列')}无法识别，未导入。` : ''}`;
}

const QUESTION = 'archImportHeldModal';
/** Which rows the user takes; nothing when the import is called off. */
type Take = 'all' | 'new' | null;
/**
 * Hands the choice from the dialog's buttons to the import that waits for it. There is one slot,
 * so it belongs to the question asked last; before the first question it does nothing.
 */
let answer: (take: Take) => void = () => undefined;

function askForHeld(held: number, all: number): Promise<Take> {
  const right = stillAllowed('archive', 'edit', '导入Excel');
  qv.qvModal(
    QUESTION,
    '导入的路口已在档案中',
    html`<p>文件中的 ${all} 个路口里，有 ${held} 个与路口档案中的已有路口同名。已有档案不会被修改。</p>
      <div class="dialog-foot"><button type="button" class="btn"${on('click', 'archImportTake', null)}>取消导入</button>
        <button type="button" class="btn"${on('click', 'archImportTake', 'all')}${right}>作为新路口再次导入</button>
        <button type="button" class="btn main"${on('click', 'archImportTake', 'new')}${right}>${
          held < all ? `跳过，只导入其余 ${all - held} 个` : '跳过已有路口'
        }</button></div>`,
    { onClose: () => answer(null) },
  );
  // A promise settles once, so the first answer counts and later calls change nothing.
  return new Promise((resolve) => {
    answer = resolve;
  });
}

/** A junction that comes back goes on with what its arterials have issued, unless a road would never get green. */
function bringBack(entry: ArchiveEntry): void {
  // Each round works on the entry as the round before left it, so the schemes of several arterials
  // add up.
  for (const place of standingOf(entry)) {
    const back = caughtUp(entry, place);
    const issued = back.schemes?.filter(isIssuedBy(place.line)) ?? [];
    // One unfit scheme is enough to pass over this arterial as a whole; the entry stays as it was
    // and the next one is still tried. A scheme's own `linePhases` take precedence over the
    // arterial's.
    if (issued.some(({ linePhases }) => whyUnfit(entry.plan!, (linePhases ?? place.it).phases))) continue;
    // A workbook names these, too, among the junction's own plans.
    const isCopy = (own: TimingScheme): boolean =>
      own.source !== 'arterial' && issued.some((scheme) => isNamedAs(own, scheme));
    // The filtered list comes last so that it replaces the one in `back`. If 早高峰 was issued and
    // the cell also held a 早高峰, only the issued one stays.
    Object.assign(entry, back, { schemes: back.schemes?.filter((scheme) => !isCopy(scheme)) });
  }
}

const operations = {
  async archExportExcel(): Promise<void> {
    // The heading row is counted too, so three junctions make four rows and end at 3. Entries that
    // can't be written yield no row and aren't counted.
    let count = -1;
    const onLines = lineJunctions(state.lines);
    function* rows() {
      for (const row of rowsOfEntries([...qv.qvVisibleLedger()], (entry) => controlOf(entry, onLines))) {
        count++;
        yield row;
      }
    }
    try {
      // The rows are made only while the workbook is written, so `count` is final only after this
      // await.
      const file = await resultInSlices(writeWorkbook({ name: '路口档案', rows: rows() }));
      offerFile(`路口档案_${Date.now()}.xlsx`, file);
      qv.showToast(`已导出 ${count} 个路口到 Excel（.xlsx）`);
    } catch (error) {
      qv.showToast(`导出失败：${reasonOf(error)}`, 'error');
    }
  },

  archImportExcelClick(): void {
    if (allowed('archive', 'edit', '导入Excel')) byId('archExcelFile')?.click();
  },

  /** Adds what a file holds to the archive; nothing that stands there is changed. */
  async archImportExcel(chosen: FileList | File | null | undefined): Promise<void> {
    const file = chosen instanceof File ? chosen : chosen?.[0];
    const field = byId<HTMLInputElement>('archExcelFile');
    if (!file) return;
    // Taken before the first await, so that the check after the question covers the reading as
    // well.
    const isStillHere = asker();
    let sheet: Awaited<ReturnType<typeof readFile>>;
    try {
      sheet = await readFile(file);
    } catch (error) {
      qv.showToast(`导入失败：${reasonOf(error)}`, 'error');
      return;
    } finally {
      // The same file may be chosen again.
      if (field) field.value = '';
    }
    const rest = sheet.others ? `（只读取了第一张工作表，其余 ${sheet.others} 张未导入）` : '';
    try {
      const imported = await resultInSlices(entriesOfRows(sheet.rows, sheet.numbers));
      const all = imported.entries.length;
      // Written back into `imported`, because both the question and the final message count from
      // this list.
      imported.entries = imported.entries.filter((entry) => !isFromElsewhere(entry));
      const outside = all - imported.entries.length;
      const held = heldAlready(imported.entries, qv.qvVisibleLedger());
      // Without any held junction no question is asked and everything is taken.
      const take = held.size ? await askForHeld(held.size, imported.entries.length) : 'all';
      if (!take || !isStillHere()) return;
      // Others may have imported them as well while the user was asked.
      const known = take === 'all' ? new Set() : heldAlready(imported.entries, qv.qvVisibleLedger());
      const entries = imported.entries.filter((entry) => !known.has(entry));
      const { errors } = imported;
      // Must come after heldAlready: an entry with an open city matches a namesake in any city,
      // but once it has a city it matches only there.
      giveCity(entries, qv.qvCurCityName() || page.__qvLastRealCity || '');
      state.spotLedger.push(...entries);
      forgetWorkedOut();
      // Runs before `changed`, so that the change is announced with the final schemes.
      entries.forEach(bringBack);
      if (entries.length) changed('archive');
      // Skipping held junctions may leave nothing to add; that was the user's choice and is told
      // as a result, not as an error.
      if (entries.length || take === 'new') qv.showToast(outcome(imported, entries, outside) + rest);
      else
        qv.showToast(`没有成功导入任何路口${outside ? `：${ofOtherRegions(outside)}` : ''}${rest}`, 'error');
      if (errors.length) qv.archImportErrModal(errors);
    } catch (error) {
      // Gets no prefix, since texts such as the one about the missing 路口名 column already say that
      // the import failed.
      qv.showToast(reasonOf(error) + rest, 'error');
    }
  },

  archImportTake(take: Take): void {
    qv.qvCloseModal(QUESTION);
    answer(take);
  },

  archImportErrModal(errors: readonly string[]): void {
    const shown = errors.slice(0, MOST_ERRORS);
    qv.qvModal(
      'archImportErrModal',
      '导入结果 · 部分失败',
      html`<p>以下 ${errors.length} 行未导入：</p><ul class="arch-errors">${shown.map((text) => html`<li>${text}</li>`)}${
        errors.length > shown.length && html`<li>… 其余 ${errors.length - shown.length} 行省略</li>`
      }</ul><div class="dialog-foot"><button type="button" class="btn main"${on('click', 'qvCloseModal', 'archImportErrModal')}>我知道了</button></div>`,
    );
  },
};
const table = { ...operations, archFileToRows };
/**
 * Derived from the table, so an operation added there is known to the registry's type as well.
 */
type ExchangeOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ExchangeOperations {}
}

/**
 * Importing the module defines nothing; calls such as `qv.archImportErrModal` need this to have
 * run.
 */
export function install(): void {
  define(table);
}
