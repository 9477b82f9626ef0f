/**
 * Operations that are already called but belong to subsystems which are not built yet. They are reached
 * with `attempt` or `has` only. Whoever builds one deletes its line here.
 */
export interface Later {
  /** Fills the work state from storage. */
  qvBootV2(): void;
  /** The first full render. */
  init(): void;
  /** The message line, in the error style when asked. */
  showToast(text: string, kind?: 'error'): void;
  /** Writes an entry of the audit log. */
  qvAudit(category: string, action: string, detail?: string): void;
  /** True when the signed-in user may press buttons ("btn") or edit ("edit") on a page; else tells why not. */
  qvGuardBtn(page: string, right: 'btn' | 'edit', label: string): boolean;
  qvCanView(page: string): boolean;
  qvGateTab(page: string): void;
}
