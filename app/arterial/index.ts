/** Registers this folder's operations, in the order in which they build on each other. */
export function install(): void {}
