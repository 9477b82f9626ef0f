/**
 * Operations that are already called but belong to subsystems which are not built yet. They are reached
 * with `attempt` or `has` only. Whoever builds one deletes its line here.
 */
export interface Later {
  /** Asks for the key of the map service, and goes on when there is one. */
  qvAmapKeyOpen(then: () => void): void;
}
