/** Lines and their junctions: constructors, normaliser, names, the current line. */
import type { Line } from './model/line.ts';
import { define } from './registry.ts';
import { state } from './state.ts';

const operations = {
  /** The current line, normalised. */
  qvCurLine(): Line {
    return state.lines[0];
  },
};
type LineOperations = typeof operations;
declare module './registry.ts' {
  interface Registry extends LineOperations {}
}

export function install(): void {
  define(operations);
}
