/** The page's generic dialog. Stacking, fitting and moving it is the overlay manager's work. */
import { on, tellGone } from '../core/kit/events.ts';
import { byId, html, type Markup, put, setText } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { follow } from '../core/kit/views.ts';
import type { Line } from '../core/model/line.ts';

/** What a dialog asks before the user's "×" closes it; `false` keeps it open. */
const hooks = new Map<string, () => unknown>();

/** The arterials that open dialogs belong to, by their ids. */
const lines = new Map<string, string>();

/** Closes what belongs to an arterial that has gone. True when there was any. */
export function closeLostDialogs(): boolean {
  const lost = [...lines].filter(([id, line]) => !qv.lineById(line) && byId(id)?.checkVisibility());
  for (const [id] of lost) qv.qvCloseModal(id);
  return lost.length > 0;
}

/**
 * For a dialog about one record, each time it has been drawn: it goes along with what changes there and with what runs.
 * When the record is gone it closes, and says so if that has happened elsewhere.
 */
export function followRecord(
  id: string,
  what: string,
  isThere: () => boolean,
  draw: () => void,
  how?: string,
): void {
  follow(['moment', 'archive', 'line', 'lines'], id, (arrived) => {
    if (isThere()) {
      draw();
      return;
    }
    qv.qvCloseModal(id);
    if (arrived) tellGone(what, how);
  });
}

/** Whether another dialog lies over an open one. */
const isCovered = (mask: HTMLElement): boolean =>
  [...document.querySelectorAll<HTMLElement>(`#${mask.id} ~ .qv-modal-mask`)].some(
    ({ style }) => style.display === 'flex',
  );

function begin(dialog: HTMLElement): void {
  const field = dialog.querySelector<HTMLElement>('input, select, textarea');
  (field ?? dialog.querySelector<HTMLElement>('.dialog-foot .main'))?.focus({ preventScroll: true });
}

/** Whoever sits down here next finds none. */
export function emptyPasswords(dialog: HTMLElement): void {
  for (const field of dialog.querySelectorAll<HTMLInputElement>('[type="password"]')) field.value = '';
}

const operations = {
  /**
   * Opens the dialog with this id, or fills it anew. It keeps its width until another one is given. `onClose` runs when
   * the user closes the dialog by "×" or Escape, not when the program does. With a `line`, it belongs to that arterial.
   * One that opens lies above all others; `front` brings it there as well when it is open beneath them, for dialogs that
   * lead to each other. With `focus`, its first field has the focus as it opens, or its main button where there is none;
   * else the dialog itself gets it.
   */
  qvModal(
    id: string,
    title: string,
    body: Markup,
    {
      width,
      onClose,
      line,
      front,
      focus,
    }: {
      width?: 'mid' | 'wide';
      onClose?: () => unknown;
      line?: Line;
      front?: boolean;
      focus?: boolean;
    } = {},
  ): void {
    let mask = byId(id);
    if (!mask) {
      mask = document.createElement('div');
      mask.id = id;
      mask.className = 'qv-modal-mask';
      document.body.append(mask);
    }
    if (width) mask.classList.add(`qv-mask-${width}`);
    if (onClose) hooks.set(id, onClose);
    else hooks.delete(id);
    if (line) lines.set(id, line.id);
    else lines.delete(id);
    const opens = mask.style.display !== 'flex' || (front && isCovered(mask));
    if (!opens) {
      setText(`${id}-title`, title);
      put(mask.querySelector('.qv-modal-b'), body);
    } else {
      // Opened again, it begins anew: in the middle, at its top, with empty fields. The last in the page lies above.
      if (mask !== document.body.lastElementChild) document.body.append(mask);
      mask.replaceChildren();
      put(
        mask,
        html`<div class="qv-modal" role="dialog" aria-modal="true" aria-labelledby="${id}-title">
          <div class="qv-modal-h">
            <span id="${id}-title">${title}</span>
            <button type="button" class="qv-modal-x" aria-label="关闭"${on('click', 'qvCloseModal', id, true)}>×</button>
          </div>
          <div class="qv-modal-b">${body}</div>
        </div>`,
      );
    }
    mask.style.display = 'flex';
    qv.qvFitModal(mask);
    if (opens && focus) begin(mask);
  },

  qvCloseModal(id: string, byUser?: boolean): void {
    if (byUser && hooks.get(id)?.() === false) return;
    const mask = byId(id);
    if (!mask) return;
    mask.style.display = 'none';
    emptyPasswords(mask);
  },
};
type DialogOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends DialogOperations {}
}

export function install(): void {
  define(operations);
}
