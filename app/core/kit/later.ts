/**
 * Operations that are already called but belong to subsystems which are not built yet. They are reached
 * with `attempt` or `has` only. Whoever builds one deletes its line here.
 */
// biome-ignore lint/suspicious/noEmptyInterface: nothing is announced at present
export interface Later {}
