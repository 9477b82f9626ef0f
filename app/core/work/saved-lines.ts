/** Each line as it was last saved or opened, but for its plan history: what its editor goes back to. */
import type { Line } from '../model/line.ts';

export type SavedLine = Omit<Line, 'history'>;

export const savedLines = new Map<string, SavedLine>();

export function keepAsSaved({ history: _, ...rest }: Line): void {
  savedLines.set(rest.id, structuredClone(rest));
}
