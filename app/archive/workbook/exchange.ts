/** The whole archive as rows of a workbook, and what rows from outside bring into it. */
import { reasonOf } from '../../core/kit/reasons.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { sameCity } from '../../geo/cities.ts';
import { cityOf, provinceOf, UNKNOWN } from '../../geo/regions.ts';
import { newEntryId } from '../entries/own-entries.ts';
import { archProvOfCity } from '../entries/regions.ts';
import { ARCH_EXCEL_COLS, type ColumnKey, headingOf, inOrder } from './columns.ts';
import { entryToRow, isBeyondColumns, leadsNowhere, rowToEntry } from './entry-row.ts';
import type { CellValue } from './workbook-write.ts';

/** The headings, and a row for each entry that can be written. */
export function* rowsOfEntries(
  entries: readonly ArchiveEntry[],
  modeOf: (entry: ArchiveEntry) => string,
): Generator<CellValue[]> {
  yield ARCH_EXCEL_COLS.map(({ label }) => label);
  for (const entry of entries) {
    let row: CellValue[];
    try {
      row = inOrder(entryToRow(entry, modeOf(entry)));
    } catch {
      continue;
    }
    yield row;
  }
}

export interface Imported {
  entries: ArchiveEntry[];
  /** Those of them that have become crosses, with the shapes that their rows name. */
  reshaped: Map<ArchiveEntry, string>;
  /** Those with lanes that led to no road, and turn now. */
  turned: Set<ArchiveEntry>;
  /** Empty rows. */
  skipped: number;
  /** Headings that no column bears. */
  unknown: string[];
  /** What went wrong, one text a row. */
  errors: string[];
}

/**
 * Makes entries of rows whose first one holds the headings. Throws when there is nothing to read in them. `numbers` are
 * those of the rows where the user sees them, if they don't just count on.
 */
export function* entriesOfRows(
  rows: readonly (readonly string[])[],
  numbers: readonly number[] = [],
  now = new Date(),
): Generator<void, Imported> {
  if (rows.length < 2) throw new Error('文件中没有可导入的数据行');
  const headings = rows[0].map((text) => text.trim());
  const places = new Map<ColumnKey, number>(
    ARCH_EXCEL_COLS.map(({ key, label }) => [key, headings.indexOf(label)]),
  );
  if (places.get('name') === -1) {
    const separated = headings.some((text) => /(^|[;；，\t])\s*路口名\s*([;；，\t]|$)/.test(text));
    throw new Error(
      separated
        ? '文件各列之间不是英文逗号，无法导入。请另存为 .xlsx，或以逗号分隔的 .csv。'
        : 'Excel 表头缺少「路口名」列，无法导入。请先用「导出 Excel」获取模板。',
    );
  }
  const known = new Set<string>(ARCH_EXCEL_COLS.map(({ label }) => label));
  const unknown = headings.filter((text) => text && !known.has(text));
  const [reshaped, turned] = [new Map<ArchiveEntry, string>(), new Set<ArchiveEntry>()];
  const imported: Imported = { entries: [], reshaped, turned, skipped: 0, unknown, errors: [] };
  const ids = new Set<string>();
  for (const [i, row] of rows.entries()) {
    if (!i) continue;
    const textIn = (key: ColumnKey): string => row[places.get(key) ?? -1] ?? '';
    const cell = (key: ColumnKey): string => {
      const text = textIn(key);
      if (text.startsWith('='))
        throw new Error(`${headingOf(key)}的公式「${text}」没有计算结果，请用表格软件打开文件并保存后再导入`);
      return text;
    };
    const place = `第${numbers[i] ?? i + 1}行`;
    const name = textIn('name').trim();
    if (!name) {
      if (row.some((text) => text.trim())) imported.errors.push(`${place}：缺少路口名`);
      else imported.skipped++;
      continue;
    }
    try {
      const entry = rowToEntry(cell, newEntryId(ids), now);
      imported.entries.push(entry);
      const type = cell('type').trim();
      if (isBeyondColumns(type)) reshaped.set(entry, type);
      if (leadsNowhere(cell)) turned.add(entry);
    } catch (error) {
      const reason = reasonOf(error);
      imported.errors.push(`${place}「${name}」：${reason}`);
    }
    yield;
  }
  return imported;
}

/** Rows that leave the city open come into the chosen one, or no list would show them; those of another province don't. */
export function giveCity(entries: readonly ArchiveEntry[], city: string): void {
  const prov = archProvOfCity(city);
  for (const entry of entries) {
    // Long and short names of a province begin alike.
    const isOther = provinceOf(entry) !== UNKNOWN && !prov.startsWith(provinceOf(entry).slice(0, 2));
    if (city && cityOf(entry) === UNKNOWN && !isOther) Object.assign(entry, { prov, city, sub: city });
  }
}

/** Those whose junction the archive holds already; a row may leave the city open. */
export function heldAlready(
  entries: readonly ArchiveEntry[],
  held: readonly ArchiveEntry[],
): Set<ArchiveEntry> {
  const cities = new Map<string, Set<string>>();
  for (const entry of held) {
    const name = entry.name.trim();
    if (!cities.has(name)) cities.set(name, new Set());
    cities.get(name)!.add(cityOf(entry));
  }
  const isHeld = (entry: ArchiveEntry): boolean => {
    const city = cityOf(entry);
    const found = [...(cities.get(entry.name) ?? [])];
    return found.some((other) => other === UNKNOWN || city === UNKNOWN || sameCity(other, city));
  };
  return new Set(entries.filter(isHeld));
}
