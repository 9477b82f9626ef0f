/** What has been entered in the wizard outlives the end of the page: a crash must not cost the work of five steps. */
import { readKept } from '../../core/kit/kept.ts';
import { qv, tolerate } from '../../core/kit/registry.ts';
import type { ArchWizState } from './wizard-state.ts';

const PLACE = 'quilvane_v2_archive_wizard';

interface Draft {
  user?: string;
  wizard: ArchWizState;
}

export const dropDraft = (): void => {
  tolerate(PLACE, () => localStorage.removeItem(PLACE));
};

export function keepDraft({ hint, ...wizard }: ArchWizState): void {
  const draft: Draft = { user: qv.qvCurrentUser()?.username, wizard };
  try {
    localStorage.setItem(PLACE, JSON.stringify(draft));
  } catch {
    // Storage is full: an older copy would be worse than none.
    dropDraft();
  }
}

/** What the user has left unsaved of an entry, or of a new one, and wants to go on with. */
export function leftDraft(editId?: string): ArchWizState | null {
  const { user, wizard } = readKept(PLACE) as Partial<Draft>;
  if (!wizard || user !== qv.qvCurrentUser()?.username || wizard.editId !== editId) return null;
  const goOn = confirm(`路口「${wizard.name || '未命名'}」上次填写的内容还没保存。继续填写吗？`);
  // One that fails to open must not do so again.
  dropDraft();
  return goOn ? wizard : null;
}
