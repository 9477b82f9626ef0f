import type { CloudSyncState, UserAccount } from '../model/accounts.ts';
import type { ArchiveEntry } from '../model/archive.ts';

/**
 * Operations that are already called but belong to subsystems which are not built yet. They are reached
 * with `attempt` or `has` only. Whoever builds one deletes its line here.
 */
export interface Later {
  qvWizState: { open: boolean };
  /** The map of 干线优化, once it exists. */
  configMap: { setView(center: [number, number], zoom: number): unknown } | null;
  /** Asks for the key of the map service, and goes on when there is one. */
  qvAmapKeyOpen(then: () => void): void;
  qvArchReadOnly(entry: ArchiveEntry): boolean;
  /** False for entries that this user has hidden or may not see. */
  qvArchVisible(entry: ArchiveEntry): boolean;
  /** Holds the page to the region of the signed-in user. */
  qvUmApplyRegion(): void;
  /** The synchronisation of accounts: its state, and what changes here tell it. */
  qvCloudState(): CloudSyncState;
  qvCloudTouch(): void;
  qvCloudSnapshotLocal(): void;
  qvCloudPull(): Promise<boolean>;
  qvCloudPush(): Promise<boolean>;
  qvCloudSync(): void;
  qvCloudUploadAll(): Promise<boolean>;
  /** Accounts that are deleted for good, everywhere, and those whose deletion is still to be passed on. */
  __qvPurgedIds: ReadonlySet<string>;
  qvExplicitDelHas(id: string): boolean;
  qvExplicitDelMark(id: string): void;
  qvRenameMark(id: string, from: string, to: string): void;
  /** Renamed accounts by their ids. */
  qvRenameMap(): ReadonlyMap<string, { from: string; to: string }>;
  qvRenameConsume(id: string): void;
  /** The password that new accounts begin with: whether there is one, and giving it to an account. */
  qvInitPwdIsSet(): boolean;
  qvInitPwdApply(user: UserAccount): boolean;
  qvUmRender(): void;
  qvUmNav(pane: string): void;
  /** Draws everybody's shared work into the console. */
  qvUmRenderData(): void;
  qvUmRenderAudit(): void;
  qvSharedOpen(): void;
}
