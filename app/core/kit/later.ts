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
  /** Tells the cloud that an interface preference may have changed. */
  qvPrefSync(): void;
  /** False for entries that this user has hidden or may not see. */
  qvArchVisible(entry: ArchiveEntry): boolean;
  qvOpenLogin(): void;
  /** The bar with the signed-in user; drawing it also begins and ends the guest's mode. */
  qvRenderUserBar(): void;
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
  qvRenameConsume(id: string): void;
  /** The password that new accounts begin with: whether there is one, and giving it to an account. */
  qvInitPwdIsSet(): boolean;
  qvInitPwdApply(user: UserAccount): boolean;
  qvUmRender(): void;
  qvUmNav(pane: string): void;
  /** Draws everybody's shared work into the console. */
  qvUmRenderData(): void;
  qvUmRenderAudit(): void;
  qvDataSync: {
    sync(): void;
    onLogin(): void;
    onLogout(): void;
    hideShared(entryId: string): void;
    /** Shares an entry or stops that; tells which, or nothing when it was refused. */
    toggleShare(entryId: string): boolean | undefined;
    /** Makes an entry the user's own; gives the id that it has then. */
    adoptShared(entryId: string): string;
    /** What other users share with this one. */
    shared(): { kind: string }[];
  };
  qvSharedOpen(): void;
}
