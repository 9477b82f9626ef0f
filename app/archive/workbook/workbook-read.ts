/** Reads the first sheet of any workbook, whoever wrote it, as rows of texts. */
import { resultInSlices } from '../../core/kit/time.ts';
import { headingOf } from './columns.ts';
import { Archive, reading, WorkbookError } from './unzip.ts';

const ENTITY = /&(?:#x([0-9a-f]+)|#(\d+)|(amp|lt|gt|quot|apos));/gi;
const NAMED: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

function decode(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(ENTITY, (whole, hex?: string, decimal?: string, name?: string) => {
    if (name) return NAMED[name.toLowerCase()];
    const code = Number.parseInt(hex ?? decimal!, hex ? 16 : 10);
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}

interface Element {
  attributes: string;
  content: string;
  /** Where it begins and ends in the text that was searched. */
  from: number;
  to: number;
}
const patterns = new Map<string, RegExp>();

/** Finds the tags of a name, with whatever prefix. */
function tagsOf(name: string): RegExp {
  let pattern = patterns.get(name);
  if (!pattern) {
    // A tag never holds another "<", so that even a damaged one ends the search where the next begins.
    const attributes = `((?:\\s(?:[^<>"']|"[^<"]*"|'[^<']*')*?)?)`;
    pattern = new RegExp(`<(/?)(?:[\\w.-]+:)?${name}${attributes}(/?)>`, 'g');
    patterns.set(name, pattern);
  }
  return pattern;
}

/** The elements of a name, in one pass however damaged the text is. They must not lie in one another. */
function* eachElement(xml: string, name: string): Generator<Element> {
  let open: { attributes: string; from: number; inner: number } | null = null;
  for (const tag of xml.matchAll(tagsOf(name))) {
    const [whole, closing, attributes, empty] = tag;
    const end = tag.index + whole.length;
    if (closing) {
      if (open) {
        const { attributes, from, inner } = open;
        yield { attributes, content: xml.slice(inner, tag.index), from, to: end };
      }
      open = null;
    } else if (open) continue;
    else if (empty) yield { attributes, content: '', from: tag.index, to: end };
    else open = { attributes, from: tag.index, inner: end };
  }
}
const elements = (xml: string, name: string): Element[] => [...eachElement(xml, name)];

function without(xml: string, name: string): string {
  let rest = '';
  let at = 0;
  for (const { from, to } of eachElement(xml, name)) {
    rest += xml.slice(at, from);
    at = to;
  }
  return rest + xml.slice(at);
}

function attribute({ attributes }: Element, name: string): string | null {
  const found = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes);
  return found && decode(found[1] ?? found[2]);
}

/** The text of a shared or inline string, without the pronunciation that may stand beside it. */
function textOf(xml: string): string {
  const parts = elements(without(xml, 'rPh'), 't');
  return decode(parts.map((t) => t.content).join(''));
}

/** 0 for column A; -1 for what is no cell of a sheet. */
function columnOf(reference: string | null): number {
  const [letters] = /^[A-Z]{1,3}(?![A-Z])/.exec(reference ?? '') ?? [''];
  return [...letters].reduce((n, letter) => n * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function* sharedTexts(xml: string): Generator<void, string[]> {
  const texts: string[] = [];
  for (const { content } of eachElement(xml, 'si')) {
    texts.push(textOf(content));
    yield;
  }
  return texts;
}

/** A formula whose result nobody has stored: programs that write files without calculating leave it out. */
function uncalculated({ content }: Element): string {
  const [formula] = elements(content, 'f');
  return formula ? `=${decode(formula.content)}` : '';
}

export interface Sheet {
  rows: string[][];
  /** The number that each row bears in the sheet: blank ones may be left out. */
  numbers: number[];
}

/**
 * Only the first row of merged cells has their text, which counts for those below as well. A junction's name stands for one
 * row, and rows that hold nothing else stay empty.
 */
function* spreadMerged({ rows, numbers }: Sheet, xml: string): Generator<void> {
  const isFilled = rows.map((row) => row.some((text) => text.trim()));
  for (const cells of eachElement(xml, 'mergeCell')) {
    const reference = attribute(cells, 'ref') ?? '';
    const column = columnOf(reference);
    const [top, last] = (reference.match(/\d+/g) ?? []).map(Number);
    const first = numbers.indexOf(top);
    const text = rows[first]?.[column];
    // Headings are no data. A damaged reference may name a million rows.
    if (first > 0 && text && rows[0][column]?.trim() !== headingOf('name'))
      for (let i = first + 1; numbers[i] <= last; i++) {
        if (!isFilled[i]) continue;
        while (rows[i].length < column) rows[i].push('');
        rows[i][column] ||= text;
      }
    yield;
  }
}

function* rowsOf(xml: string, shared: readonly string[]): Generator<void, Sheet> {
  const sheet: Sheet = { rows: [], numbers: [] };
  let end = 0;
  for (const element of eachElement(xml, 'row')) {
    const row: string[] = [];
    for (const cell of eachElement(element.content, 'c')) {
      const reference = attribute(cell, 'r');
      // Without a reference, a cell follows the one before.
      const column = reference === null ? row.length : columnOf(reference);
      if (column < 0) continue;
      while (row.length < column) row.push('');
      const type = attribute(cell, 't');
      const [result] = elements(cell.content, 'v');
      const value = decode(result?.content ?? '');
      if (type === 'inlineStr') row[column] = textOf(cell.content);
      else if (type === 's') row[column] = shared[Number.parseInt(value, 10)] ?? '';
      else row[column] = value || (type === 'str' && result ? '' : uncalculated(cell));
    }
    sheet.rows.push(row);
    sheet.numbers.push(Number(attribute(element, 'r')) || (sheet.numbers.at(-1) ?? 0) + 1);
    end = element.to;
    yield;
  }
  yield* spreadMerged(sheet, xml.slice(end));
  return sheet;
}

/** The name of the member that holds the first sheet. */
function firstSheet(workbook: string, relationships: string, names: readonly string[]): string | undefined {
  const ids = elements(workbook, 'sheet').map((sheet) => attribute(sheet, '[\\w.-]+:id'));
  const id = ids.find(Boolean);
  const link = id && elements(relationships, 'Relationship').find((r) => attribute(r, 'Id') === id);
  const target = link && attribute(link, 'Target');
  if (!target) return names.find((name) => /xl\/worksheets\/sheet\d+\.xml$/.test(name));
  if (target.startsWith('/')) return target.slice(1);
  return target.startsWith('xl/') ? target : `xl/${target}`;
}

const VALUE = /<(?:[\w.-]+:)?[vt](?:\s[^<>]*)?>\s*[^<\s]/;

/** How many sheets beside the one that is read hold anything. */
async function countOthers(archive: Archive, read: string): Promise<number> {
  let count = 0;
  for (const name of archive.names) {
    if (name === read || !/^xl\/worksheets\/[^/]+\.xml$/.test(name)) continue;
    // What can't be unpacked isn't empty.
    const xml = await archive.text(name, VALUE).catch(() => '<v>?</v>');
    if (VALUE.test(xml)) count++;
  }
  return count;
}

export async function readSheet(buffer: ArrayBuffer): Promise<Sheet & { others: number }> {
  const archive = new Archive(buffer);
  const what = '解析 Excel 失败';
  const workbook = await archive.text('xl/workbook.xml');
  const relationships = await archive.text('xl/_rels/workbook.xml.rels');
  const name = reading(what, () => firstSheet(workbook, relationships, archive.names));
  if (!name || !archive.has(name)) throw new WorkbookError('未找到工作表');
  const [strings, sheet] = [await archive.text('xl/sharedStrings.xml'), await archive.text(name)];
  const others = await countOthers(archive, name);
  function* rows(): Generator<void, Sheet> {
    return yield* rowsOf(sheet, yield* sharedTexts(strings));
  }
  try {
    return { ...(await resultInSlices(rows())), others };
  } catch (error) {
    return reading(what, () => {
      throw error;
    });
  }
}

export const readWorkbook = async (buffer: ArrayBuffer): Promise<string[][]> =>
  (await readSheet(buffer)).rows;
