/** The whole archive as rows of a workbook, and what rows from outside bring into it. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { lineJunctionNames } from '../entries/entry-facts.ts';
import { newEntryId } from '../entries/own-entries.ts';
import { ARCH_EXCEL_COLS } from './columns.ts';
import { entryToRow, rowToEntry } from './entry-row.ts';
import type { CellValue } from './workbook-write.ts';

/** The headings, and a row for each entry that can be written. */
export function rowsOfEntries(entries: readonly ArchiveEntry[], lines: readonly Line[]): CellValue[][] {
  const onLines = lineJunctionNames(lines);
  const rows = entries.flatMap((entry) => {
    try {
      return [entryToRow(entry, onLines)];
    } catch {
      return [];
    }
  });
  return [ARCH_EXCEL_COLS.map(({ label }) => label), ...rows];
}

export interface Imported {
  entries: ArchiveEntry[];
  /** Rows without a name. */
  skipped: number;
  /** What went wrong, one text a row. */
  errors: string[];
}

/** Makes entries of rows whose first one holds the headings. Throws when there is nothing to read in them. */
export function entriesOfRows(rows: readonly (readonly string[])[], now = new Date()): Imported {
  if (rows.length < 2) throw new Error('文件中没有可导入的数据行');
  const headings = rows[0].map((text) => text.trim());
  const places = new Map(ARCH_EXCEL_COLS.map(({ key, label }) => [key, headings.indexOf(label)]));
  if (places.get('name') === -1)
    throw new Error('Excel 表头缺少「路口名」列，无法导入。请先用「导出 Excel」获取模板。');
  const imported: Imported = { entries: [], skipped: 0, errors: [] };
  const ids = new Set<string>();
  rows.slice(1).forEach((row, i) => {
    const cell = (key: string): string => row[places.get(key) ?? -1] ?? '';
    const name = cell('name').trim();
    if (!name) {
      imported.skipped++;
      return;
    }
    try {
      imported.entries.push(rowToEntry(cell, newEntryId(ids), now));
    } catch (error) {
      const reason = error instanceof Error ? error.message : String(error);
      imported.errors.push(`第${i + 2}行「${name}」：${reason}`);
    }
  });
  return imported;
}
