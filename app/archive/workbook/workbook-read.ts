/** Reads the first sheet of any workbook, whoever wrote it, as rows of texts. */
import { reading, unzip, WorkbookError } from './unzip.ts';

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
}
const PREFIX = '(?:[\\w.-]+:)?';
const patterns = new Map<string, RegExp>();

/** Finds the elements of a name, with whatever prefix. They must not lie in one another. */
function patternOf(name: string): RegExp {
  let pattern = patterns.get(name);
  if (!pattern) {
    const attributes = `((?:\\s(?:[^>"']|"[^"]*"|'[^']*')*?)?)`;
    pattern = new RegExp(`<${PREFIX}${name}${attributes}(?:/>|>([^]*?)</${PREFIX}${name}\\s*>)`, 'g');
    patterns.set(name, pattern);
  }
  return pattern;
}

function elements(xml: string, name: string): Element[] {
  return Array.from(xml.matchAll(patternOf(name)), ([, attributes, content = '']) => ({
    attributes,
    content,
  }));
}

function attribute({ attributes }: Element, name: string): string | null {
  const found = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(attributes);
  return found && decode(found[1] ?? found[2]);
}

/** The text of a shared or inline string, without the pronunciation that may stand beside it. */
function textOf(xml: string): string {
  const parts = elements(xml.replace(patternOf('rPh'), ''), 't');
  return decode(parts.map((t) => t.content).join(''));
}

/** 0 for column A; -1 for what is no cell of a sheet. */
function columnOf(reference: string | null): number {
  const [letters] = /^[A-Z]{1,3}(?![A-Z])/.exec(reference ?? '') ?? [''];
  return [...letters].reduce((n, letter) => n * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function rowsOf(xml: string, shared: readonly string[]): string[][] {
  return elements(xml, 'row').map(({ content }) => {
    const row: string[] = [];
    for (const cell of elements(content, 'c')) {
      const column = columnOf(attribute(cell, 'r'));
      if (column < 0) continue;
      while (row.length < column) row.push('');
      const type = attribute(cell, 't');
      const value = decode(elements(cell.content, 'v')[0]?.content ?? '');
      if (type === 'inlineStr') row[column] = textOf(cell.content);
      else row[column] = type === 's' ? (shared[Number.parseInt(value, 10)] ?? '') : value;
    }
    return row;
  });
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

export async function readWorkbook(buffer: ArrayBuffer): Promise<string[][]> {
  const files = await unzip(buffer);
  return reading('解析 Excel 失败', () => {
    const utf8 = new TextDecoder();
    const text = (name: string): string => utf8.decode(files.get(name));
    const name = firstSheet(text('xl/workbook.xml'), text('xl/_rels/workbook.xml.rels'), [...files.keys()]);
    if (!name || !files.has(name)) throw new WorkbookError('未找到工作表');
    const shared = elements(text('xl/sharedStrings.xml'), 'si').map((si) => textOf(si.content));
    return rowsOf(text(name), shared);
  });
}
