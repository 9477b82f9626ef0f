/** What the colours of green waves say. */
import { QV_BAND_GRADES } from '../core/engine/grade.ts';
import { html, type Markup } from '../core/kit/markup.ts';

/**
 * Negative ratios count as 0, and the rest round to whole percents.
 */
const percent = (ratio: number): number => Math.round(Math.max(0, ratio) * 100);

export function grades(basis: string): Markup {
  const items = QV_BAND_GRADES.map(({ key, text, min }, i) => {
    // A grade ends where the one before it begins, so the grades have to run from the highest
    // minimum down.
    const below = i ? QV_BAND_GRADES[i - 1].min : 1;
    return html`<li class="grade-${key}">${text} <small>${percent(min)}-${percent(below)}%</small></li>`;
  });
  return html`<ol class="grades">${items}</ol>
    <p class="grade-basis">${basis}</p>`;
}
