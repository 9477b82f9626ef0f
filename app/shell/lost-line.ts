/**
 * When the current arterial is deleted in another window or on another machine, the first one takes its place. What the
 * user had open for the deleted one ends then, so that nothing that is typed or saved next goes into another.
 */
import { tellGone } from '../core/kit/events.ts';
import { byId } from '../core/kit/markup.ts';
import { qv } from '../core/kit/registry.ts';
import { heed } from '../core/kit/views.ts';
import { whenReady } from '../core/work/page.ts';
import { state } from '../core/work/state.ts';
import { closeLostDialogs } from './dialogs.ts';

const user = (): string | undefined => qv.qvCurrentUser()?.id;

/** The current line when lines were last changed, and whose it was. */
let last = { id: '', name: '', by: undefined as string | undefined };

function note(): void {
  const line = qv.lineById(state.currentLineId);
  if (line) last = { id: line.id, name: line.name, by: user() };
}

/** The field that the user is in forgets what was typed: leaving it would change the next arterial. */
function dropTyping(tab: HTMLElement): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement) || !tab.contains(field)) return;
  field.value = field.defaultValue;
  field.blur();
}

function leaveLine(): void {
  const tab = byId('tab-config');
  const isAtWork = !!tab?.classList.contains('active');
  if (isAtWork) {
    dropTyping(tab!);
    if (qv.configIsDetail()) qv.configBackToMap();
  }
  const isGuided = qv.qvWizState.open;
  qv.qvWizClose();
  if (closeLostDialogs() || isAtWork || isGuided) tellGone(`干线「${last.name}」`);
}

export function install(): void {
  whenReady('lostLine', note);
  heed((topics, arrived) => {
    if (!topics.includes('line') && !topics.includes('lines')) return;
    // Whoever signs in brings other lines.
    if (arrived && last.id && last.by === user() && !qv.lineById(last.id)) leaveLine();
    note();
  });
}
