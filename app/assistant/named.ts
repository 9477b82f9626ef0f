/** What a question names: the junctions and arterials whose figures belong to its answer. */
import type { ArchiveEntry } from '../core/model/archive.ts';
import type { Line } from '../core/model/line.ts';

export type Named = { entry: ArchiveEntry; line?: undefined } | { line: Line; entry?: undefined };

const isWordy = (sign: string | undefined): boolean => !!sign && /[0-9a-z]/i.test(sign);

/** Where a name stands in a text, but not as the beginning or end of a longer number or Latin word: K1 isn't K12. */
function placeOf(name: string, text: string): number {
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const end = at + name.length;
    const goesOn = isWordy(text[end - 1]) && isWordy(text[end]);
    if (!goesOn && !(isWordy(text[at]) && isWordy(text[at - 1]))) return at;
  }
  return -1;
}

/**
 * In the order of the question. A name within a longer one, as that of a street in its junctions', names nothing; of
 * several records with one name the first counts.
 */
export function namedIn(question: string, entries: readonly ArchiveEntry[], lines: readonly Line[]): Named[] {
  const known = [
    ...entries.map((entry) => ({ name: entry.name?.trim(), named: { entry } })),
    ...lines.map((line) => ({ name: line.name?.trim(), named: { line } })),
  ].filter(({ name }) => name && question.includes(name));
  let rest = question;
  const found: { at: number; named: Named }[] = [];
  for (const { name, named } of known.sort((a, b) => b.name.length - a.name.length)) {
    const at = placeOf(name, rest);
    if (at < 0) continue;
    found.push({ at, named });
    rest = rest.replaceAll(name, ' '.repeat(name.length));
  }
  return found.sort((a, b) => a.at - b.at).map(({ named }) => named);
}
