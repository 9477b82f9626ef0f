/** What has been entered in the wizard outlives the end of the page: a crash must not cost the work of five steps. */
import { diskRecord } from '../../accounts/disk.ts';
import { html } from '../../core/kit/markup.ts';
import { qv, tolerate } from '../../core/kit/registry.ts';
import type { ArchWizState } from './wizard-state.ts';

/** Each entry of each user has its own, or another wizard, opened first, would cost the work after all. */
const recordOf = (editId = '') =>
  diskRecord(`quilvane_v2_archive_wizard|${qv.qvCurrentUser()?.username}|${editId}`);

/** One that can't be read counts as none, and has no step. */
function readDraft(editId?: string): Partial<ArchWizState> {
  const text = recordOf(editId).read();
  const draft: unknown = text && tolerate('archWizDraft', () => JSON.parse(text));
  return { ...(draft as object | null) };
}

/** Emptied, not removed: the disk keeps what local storage lacks, and gives it back. */
export function dropDraft(editId?: string): void {
  const record = recordOf(editId);
  if (record.read()) record.clear();
}

export const keepDraft = ({ hint, ...wizard }: ArchWizState): void =>
  recordOf(wizard.editId).write(JSON.stringify(wizard));

/** An entry has become one with another: what was left unsaved of it goes on with that. */
export function moveDraft(from: string, to: string): void {
  const draft = readDraft(from);
  if (!draft.step) return;
  dropDraft(from);
  keepDraft({ ...(draft as ArchWizState), editId: to });
}

/** Opens a wizard, or what the user has left unsaved in an earlier one. Without an answer nothing opens, and that stays. */
export function openOrGoOn(w: ArchWizState, open: (w: ArchWizState, left: boolean) => void): void {
  const draft = readDraft(w.editId);
  if (!draft.step) {
    open(w, false);
    return;
  }
  const answer = (chosen: ArchWizState) => () => {
    // One that fails to open must not do so again.
    dropDraft(w.editId);
    open(chosen, chosen !== w);
  };
  qv.qvAskSave({
    title: '上次填写的内容还没保存',
    msg: html`路口「${draft.name || '未命名'}」上次填写的内容还没保存。继续填写吗？`,
    okText: '继续填写',
    discardText: '放弃',
    onSave: answer(draft as ArchWizState),
    onDiscard: answer(w),
  });
}
