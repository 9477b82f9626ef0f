/** The AI score on the page: first card of the summary, badge of the results bar and of both diagrams. */
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { type AiScore, aiScore, NO_SCORE, QV_AI_SCORE_BANDS, qvAiScoreFromPct } from './ai-score.ts';

const NOT_YET = '请先完成试算';

/** What keeps a high score beside 未贯通 from being misread. */
const SECTIONS = ' · 未贯通，按两两路段计分';

const badgeText = (score: AiScore): string => `AI 打分 ${score.ok ? score.score : '—'}`;

/** The style sheet makes text, border and ground of these two, in the dark as well. */
function paint(el: HTMLElement, score: AiScore): void {
  el.style.setProperty('--score', score.color);
  el.style.setProperty('--score-ground', score.bg);
  el.classList.toggle('scored', score.ok);
  el.title = score.tip ? score.tip + (score.sections ? SECTIONS : '') : NOT_YET;
}

function refreshBadges(score: AiScore): void {
  byId('qvAiScoreRb')?.remove();
  const bar = byId('resultsBar');
  const badges = [...document.querySelectorAll<HTMLElement>('[data-ai-badge]')];
  if (bar) {
    const own = document.createElement('span');
    own.id = 'qvAiScoreRb';
    bar.prepend(own);
    badges.push(own);
  }
  for (const badge of badges) {
    badge.classList.add('ai-badge');
    badge.textContent = badgeText(score);
    paint(badge, score);
  }
}

const operations = {
  QV_AI_SCORE_BANDS,
  qvAiScoreFromPct,

  /** The score of a solution; the empty one when there is none or something fails. */
  qvAiScoreFromSolution(line: Line | null | undefined, solution: Solution | null | undefined): AiScore {
    const score = tolerate('qvAiScoreFromSolution', () => {
      if (!line || !solution?.ok) return NO_SCORE;
      const greens = qv.qvBandCoordMin({
        intersections: line.intersections,
        lineId: line.id,
        upDir: line.upDir,
        downDir: line.downDir,
        cycleTime: solution.C,
      });
      return aiScore(line, solution, greens, state.direction);
    });
    return { ...(score ?? NO_SCORE) };
  },

  qvAiScoreCardHTML(score: AiScore): Markup {
    const name = html`<span>AI 综合打分 <i class="tag">${score.sections ? '按路段' : 'AI'}</i></span>`;
    if (!score.ok)
      return html`<div class="ai-score">${name}<b>—</b><small class="note">${NOT_YET}</small></div>`;
    return html`<div class="ai-score scored" style="--score:${score.color};--score-ground:${score.bg}" title="${score.tip}">${name}<b>${score.score}<small>分<i> ${score.text}</i></small></b><small class="note">${score.text} · ${Math.round(score.pct)}% · ${score.dir}${score.sections && SECTIONS}</small></div>`;
  },

  qvAiScoreRefresh(line: Line, solution: Solution): AiScore {
    const score = qv.qvAiScoreFromSolution(line, solution);
    tolerate('qvAiScoreRefresh', () => refreshBadges(score));
    return score;
  },
};
type ScoreOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ScoreOperations {}
}

export function install(): void {
  define(operations);
}
