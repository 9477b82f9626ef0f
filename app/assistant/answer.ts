/** What a model writes is text with two marks: **bold** and code between triple backticks. Markup in it stays text. */
import { html, type Markup } from '../core/kit/markup.ts';

/** Every second piece stood between the marks. */
export const boldPieces = (line: string): string[] => line.split(/\*\*(.+?)\*\*/);

const bold = (line: string): (Markup | string)[] =>
  boldPieces(line).map((piece, i) => (i % 2 ? html`<b>${piece}</b>` : piece));

const lines = (text: string): Markup[] =>
  text.split(/\r?\n/).map((line, i) => html`${i > 0 && html`<br>`}${bold(line)}`);

export function aiFormat(answer: string): Markup {
  const pieces = answer.split(/```([\s\S]*?)```/);
  return html`${pieces.map((piece, i) =>
    i % 2 ? html`<pre>${lines(piece.replace(/^\r?\n/, ''))}</pre>` : lines(piece),
  )}`;
}
