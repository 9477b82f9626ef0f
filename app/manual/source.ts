/**
 * The text of the manual, of which its page and its Word edition are made. It is written in a small part of Markdown:
 * `#` chapters, `##` sections, steps, lists, tables after a line "表：…", pictures `![caption](name)`, tips after `>`.
 * Labels of the page stand in 「」, `[5.6]` and `[附录 D]` lead to what has that number.
 */
export interface Run {
  text: string;
  look?: 'label' | 'bold';
  /** The heading that it leads to. */
  to?: string;
}
export type Runs = readonly Run[];

interface Heading<Kind> {
  kind: Kind;
  id: string;
  number: string;
  name: string;
}

export type Block =
  | Heading<'chapter'>
  | Heading<'section'>
  | { kind: 'text' | 'tip'; runs: Runs }
  | { kind: 'steps' | 'list'; items: readonly Runs[] }
  | { kind: 'table'; caption: string; head: readonly string[]; rows: readonly (readonly Runs[])[] }
  | { kind: 'figure'; picture: string; caption: string };

const HEADING = /^##? ((?:附录 )?[\dA-F]+(?:\.\d+)?) (.+)$/;
const MARKS = /「(.+?)」|\*\*(.+?)\*\*|\[(.+?)\]/g;

/** The anchor of a heading. What it says in brackets at its end doesn't count. */
const idOf = (number: string, name: string): string =>
  `${number} ${name.replace(/（.*）$/, '')}`.replace(/[ .]/g, '-');

const rowOf = (line: string): string[] =>
  line
    .split(/(?<!\\)\|/)
    .slice(1, -1)
    .map((cell) => cell.trim().replaceAll('\\|', '|'));

export const plainText = (runs: Runs): string =>
  runs.map(({ text, look }) => (look === 'label' ? `「${text}」` : text)).join('');

export function readManual(written: string): Block[] {
  // Editors and copies of the folder may have brought Windows' line ends.
  const source = written.replaceAll('\r\n', '\n');
  const ids = new Map<string, string>();
  for (const line of source.split('\n')) {
    const [, number, name] = HEADING.exec(line) ?? [];
    if (number) ids.set(number, idOf(number, name));
  }

  function runsOf(text: string): Runs {
    const runs: Run[] = [];
    let end = 0;
    for (const { index, 0: whole, 1: label, 2: bold, 3: number } of text.matchAll(MARKS)) {
      if (index > end) runs.push({ text: text.slice(end, index) });
      end = index + whole.length;
      if (label) runs.push({ text: label, look: 'label' });
      else if (bold) runs.push({ text: bold, look: 'bold' });
      else if (ids.has(number)) runs.push({ text: number, to: ids.get(number) });
      else throw new Error(`The manual has no ${number}: ${text}`);
    }
    if (end < text.length) runs.push({ text: text.slice(end) });
    return runs;
  }

  function blockOf(lines: readonly string[]): Block {
    const [first] = lines;
    const [, number, name] = HEADING.exec(first) ?? [];
    if (number)
      return { kind: first[1] === '#' ? 'section' : 'chapter', id: idOf(number, name), number, name };
    const [, caption, picture] = /^!\[(.+)\]\((.+)\)$/.exec(first) ?? [];
    if (picture) return { kind: 'figure', picture, caption };
    if (first.startsWith('表：')) {
      const [head, , ...rows] = lines.slice(1).map(rowOf);
      return { kind: 'table', caption: first.slice(2), head, rows: rows.map((row) => row.map(runsOf)) };
    }
    const items = (mark: RegExp) => lines.map((line) => runsOf(line.replace(mark, '')));
    if (first.startsWith('- ')) return { kind: 'list', items: items(/^- /) };
    if (/^1\. /.test(first)) return { kind: 'steps', items: items(/^\d+\. /) };
    if (first.startsWith('> ')) return { kind: 'tip', runs: runsOf(first.slice(2)) };
    return { kind: 'text', runs: runsOf(lines.join('')) };
  }

  return source
    .split(/\n{2,}/)
    .map((part) => part.trim().split('\n'))
    .filter(([first]) => first)
    .map(blockOf);
}
