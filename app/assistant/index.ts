/** Registers this folder's operations; the assistant begins once the page stands. */
import { define, qv } from '../core/kit/registry.ts';
import { whenReady } from '../core/work/page.ts';
import * as arterials from './arterials.ts';
import * as chat from './chat.ts';
import * as models from './models.ts';
import * as offline from './offline.ts';
import * as panel from './panel.ts';
import * as template from './template.ts';
import * as voice from './voice.ts';

/**
 * Starts the assistant: the parts put their operations into the shared registry, and when the page
 * is ready the start operation runs through it, drawing the panel and then connecting to the
 * model.
 */
const operations = {
  initAIAssistant(): void {
    // The panel comes first: connecting fills its model list and writes into its conversation.
    qv.buildAssistantUI();
    models.connect();
  },
};
type StartOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends StartOperations {}
}

export function install(): void {
  for (const part of [panel, models, chat, arterials, offline, template, voice]) part.install();
  define(operations);
  whenReady('assistant', () => qv.initAIAssistant());
}
