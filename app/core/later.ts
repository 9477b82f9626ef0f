import type { Markup } from './markup.ts';
import type { ArchiveEntry } from './model/archive.ts';
import type { Line, Solution } from './model/line.ts';
import type { SpotDesign } from './model/spot.ts';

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
  /** The one pipeline after every edit: solves what is stale, redraws, asks for storage. */
  updateAll(): void;
  qvPersist(): void;
  /** True when the switch has really happened; a question about unsaved work may hold it back. */
  switchTab(tab: string): boolean;
  solveLine(line: Line): Solution;
  renderDiagramV2(line: Line, solution: Solution | null, svgId?: string): void;
  /** Redraws every channelisation and flow diagram in the theme's colours. */
  qvDiagRefreshAll(): void;
  spotEnsure(): SpotDesign;
  /** Saves the open design into the archive; no entry when that was refused. */
  spotLedgerSave(): ArchiveEntry | undefined;
  renderSpotHomeList(): void;
  /** A phase as a figure of its own junction. */
  spotPhaseChip(phase: object, arms: readonly string[] | undefined, size: number): Markup;
  renderArchiveTab(): void;
  renderMonitorTab(): void;
  renderSolmonList(): void;
  /** Ranks the junctions of the congestion city anew. */
  loadCongestionWarning(): void;
  qvEvalCitySet(city: string): void;
  /** Tells the cloud that an interface preference may have changed. */
  qvPrefSync(): void;
  /** False for entries that this user has hidden or may not see. */
  qvArchVisible(entry: ArchiveEntry): boolean;
  qvOpenLogin(): void;
  /** Writes an entry of the audit log. */
  qvAudit(category: string, action: string, detail?: string): void;
  /** True when the signed-in user may press buttons ("btn") or edit ("edit") on a page; else tells why not. */
  qvGuardBtn(page: string, right: 'btn' | 'edit', label: string): boolean;
  qvCanView(page: string): boolean;
  qvGateTab(page: string): void;
}
