/**
 * When the current arterial is deleted in another window or on another machine, the first one takes its place. What the
 * user had open for the deleted one ends then, so that nothing that is typed or saved next goes into another.
 */
import { typed } from '../core/kit/entries.ts';
import { tellGone } from '../core/kit/events.ts';
import { byId } from '../core/kit/markup.ts';
import { qv } from '../core/kit/registry.ts';
import { heed } from '../core/kit/views.ts';
import { whenReady } from '../core/work/page.ts';
import { state } from '../core/work/state.ts';
import { closeLostDialogs } from './dialogs.ts';

/** The current line when lines were last changed. */
let last = { id: '', name: '' };

function note(): void {
  const line = qv.lineById(state.currentLineId);
  if (line) last = { id: line.id, name: line.name };
}

/** Whoever signs in brings other lines: what a colleague has left here goes, and nobody has deleted it. */
function tellLost(what: string): void {
  if (!qv.qvDataSync.isArriving()) tellGone(what);
}

/** Where the current line is edited. */
const EDITORS = '#tab-config, #lineDetailModal, #qvWiz';

/** Nobody hears of what was typed last: leaving the field would change the next arterial. */
function dropTyping(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement) || !field.closest(EDITORS)) return;
  const silence = (e: Event): void => e.stopImmediatePropagation();
  addEventListener('change', silence, true);
  field.blur();
  removeEventListener('change', silence, true);
  typed({ target: field });
}

function leaveLine(): void {
  const { name } = last;
  const isAtWork = !!byId('tab-config')?.classList.contains('active');
  dropTyping();
  if (isAtWork && qv.configIsDetail()) qv.configBackToMap();
  const isGuided = qv.qvWizState.open;
  qv.qvWizClose();
  if (closeLostDialogs() || isAtWork || isGuided) tellLost(`干线「${name}」`);
}

export function install(): void {
  whenReady('lostLine', note);
  heed((topics, arrived) => {
    if (!topics.includes('line') && !topics.includes('lines')) return;
    if (arrived) {
      if (last.id && !qv.lineById(last.id)) leaveLine();
      else if (closeLostDialogs()) tellLost('该干线');
    }
    note();
  });
}
