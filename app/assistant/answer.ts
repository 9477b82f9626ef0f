/** What a model writes is text with two marks: **bold** and code between triple backticks. Markup in it stays text. */
import { html, type Markup } from '../core/kit/markup.ts';

/** Every second piece stood between the marks. */
export const boldPieces = (line: string): string[] => line.split(/\*\*(.+?)\*\*/);

const bold = (line: string): (Markup | string)[] =>
  boldPieces(line).map((piece, i) => (i % 2 ? html`<b>${piece}</b>` : piece));

const lines = (text: string): Markup[] =>
  text.split(/\r?\n/).map((line, i) => html`${i > 0 && html`<br>`}${bold(line)}`);

/** So many characters of an answer that is being written are drawn anew with each of its pictures. */
const PART = 2000;
const MARK = '```';

/** Where the part that begins there ends: after a line, if there is one. */
function endOfPart(answer: string, from: number): number {
  const line = answer.lastIndexOf('\n', from + PART);
  return line > from ? line + 1 : from + PART;
}

/**
 * A growing answer in parts, each formatted by itself, so that a long one costs no more than a short one. `draw` puts the
 * part with that number into its place; those before the last are drawn once.
 */
export function partsWriter(draw: (part: number, content: Markup) => void): (answer: string) => void {
  let part = 0;
  let from = 0;
  let inCode = false;
  return (answer) => {
    for (;;) {
      const end = answer.length - from > PART ? endOfPart(answer, from) : answer.length;
      const text = (inCode ? MARK : '') + answer.slice(from, end);
      const endsInCode = text.split(MARK).length % 2 === 0;
      const isWhole = end < answer.length;
      draw(part, aiFormat(endsInCode && (isWhole || inCode) ? text + MARK : text));
      if (!isWhole) return;
      inCode = endsInCode;
      from = end;
      part++;
    }
  };
}

export function aiFormat(answer: string): Markup {
  const pieces = answer.split(/```([\s\S]*?)```/);
  return html`${pieces.map((piece, i) =>
    i % 2 ? html`<pre>${lines(piece.replace(/^\r?\n/, ''))}</pre>` : lines(piece),
  )}`;
}

const [THINK, THOUGHT] = ['<think>', '</think>'];

/**
 * What a model says after the thought that it may begin with: nothing as long as it thinks. The first mark may be
 * missing. Further on, as in a piece of code, the marks are the answer's own.
 */
export function withoutThought(text: string): string {
  const first = text.trimStart().slice(0, THINK.length);
  const isMarked = first !== '' && THINK.startsWith(first);
  const end = text.indexOf(THOUGHT);
  if (end < 0) return isMarked ? '' : text;
  const before = text.slice(0, end);
  const line = before.slice(before.lastIndexOf('\n') + 1);
  const isInCode = [before.split(MARK), line.split('`')].some(({ length }) => length % 2 === 0);
  if (!isMarked && (isInCode || before.includes(THINK))) return text;
  return text.slice(end + THOUGHT.length).trimStart();
}
