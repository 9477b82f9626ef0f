/** What has been entered in the wizard outlives the end of the page: a crash must not cost the work of five steps. */
import { readKept } from '../../core/kit/kept.ts';
import { qv, tolerate } from '../../core/kit/registry.ts';
import type { ArchWizState } from './wizard-state.ts';

/** Each entry of each user has its own, or another wizard, opened first, would cost the work after all. */
const placeOf = (editId = ''): string =>
  `quilvane_v2_archive_wizard|${qv.qvCurrentUser()?.username}|${editId}`;

export function dropDraft(editId?: string): void {
  const place = placeOf(editId);
  tolerate(place, () => localStorage.removeItem(place));
}

export function keepDraft({ hint, ...wizard }: ArchWizState): void {
  try {
    localStorage.setItem(placeOf(wizard.editId), JSON.stringify(wizard));
  } catch {
    // Storage is full: an older copy would be worse than none.
    dropDraft(wizard.editId);
  }
}

/** What the user has left unsaved of an entry, or of a new one, and wants to go on with. */
export function leftDraft(editId?: string): ArchWizState | null {
  const wizard = readKept(placeOf(editId)) as Partial<ArchWizState>;
  if (!wizard.step) return null;
  const goOn = confirm(`路口「${wizard.name || '未命名'}」上次填写的内容还没保存。继续填写吗？`);
  // One that fails to open must not do so again.
  dropDraft(editId);
  return goOn ? (wizard as ArchWizState) : null;
}
