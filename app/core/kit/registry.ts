/**
 * The page-wide registry: every operation that the markup, another subsystem or the developer tools call
 * by name, and the tables and objects that belong to them.
 *
 * A module lists its operations in one table, declares that `Registry` has them, and hands the table to
 * `define` from its `install`:
 *
 *     const operations = { lineById(id: string): Line | null { … } };
 *     type LineOperations = typeof operations;
 *     declare module './registry.ts' { interface Registry extends LineOperations {} }
 *     export function install(): void { define(operations); }
 *
 * Calls go through `qv` (`qv.lineById(id)`), also inside the same file: guards, history hooks and feature
 * wrappers attach by name, and a call that bypasses the registry bypasses them. Give every operation an
 * explicit return type, or TypeScript can't resolve tables that call each other.
 */

// biome-ignore lint/suspicious/noEmptyInterface: filled by the modules' declarations
export interface Registry {}

type Callable = (...args: never[]) => unknown;
export type OpName = { [K in keyof Registry]: Registry[K] extends Callable ? K : never }[keyof Registry] &
  string;
export type OpArgs<K extends OpName> = Registry[K] extends (...args: infer A) => unknown ? A : never;
export type OpResult<K extends OpName> = Registry[K] extends (...args: never[]) => infer R ? R : never;

type Loose = Record<string, unknown>;
type Host = typeof globalThis & { qv?: object };

/** One object for the whole page: `window.qv` where an earlier script has made it. */
const host = globalThis as Host;
host.qv ??= {};
export const qv = host.qv as Registry;
const entries = qv as unknown as Loose;

/** Failures that a caller survived. Browser tests read this list and fail on entries they did not expect. */
export const failures: { name: string; error: unknown }[] = [];
entries.failures = failures;

export function survived(name: string, error: unknown): void {
  failures.push({ name, error });
  if (failures.length > 200) failures.shift();
  console.error(`${name}:`, error);
}

/**
 * Registers a table of operations, constants or objects. A name belongs to one module: whoever wants to add to
 * another's operation puts a wrapper around it.
 */
export function define(table: object): void {
  for (const [name, value] of Object.entries(table)) {
    if (name in entries && entries[name] !== value) throw new Error(`${name} is defined twice`);
    entries[name] = value;
  }
}

/** Registers a value that is computed at each reading (a module's private `let` shown under its name). */
export function expose(name: string, get: () => unknown): void {
  Object.defineProperty(qv, name, { get, configurable: true, enumerable: true });
}

/**
 * Calls an operation and survives its failure, which gives `undefined`. Only for a step that must not stop what comes
 * after it, such as drawing or sending something while the user's work is being saved. All else is called as
 * `qv.name()`: whoever has clicked is told when that fails.
 */
export function attempt<K extends OpName>(name: K, ...args: OpArgs<K>): OpResult<K> | undefined {
  try {
    const result = (entries[name] as (...a: unknown[]) => unknown)(...args);
    if (result instanceof Promise) result.catch((error) => survived(name, error));
    return result as OpResult<K>;
  } catch (error) {
    survived(name, error);
    return undefined;
  }
}

/** Runs a piece of work whose failure must not stop what follows. */
export function tolerate<T>(name: string, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    survived(name, error);
    return undefined;
  }
}

const WRAPS = Symbol('wraps');
type Wrapped = Callable & { [WRAPS]?: Set<string> };

/**
 * Puts work before or after an operation. `mark` names the wrapper: the same one is never put on twice.
 * Returns false when the operation carries the mark already.
 */
export function wrap<K extends OpName>(
  name: K,
  mark: string,
  make: (next: (...args: OpArgs<K>) => OpResult<K>) => (...args: OpArgs<K>) => OpResult<K>,
): boolean {
  const current = entries[name] as Wrapped;
  if (current[WRAPS]?.has(mark)) return false;
  const wrapped = make(current as never) as unknown as Wrapped;
  wrapped[WRAPS] = new Set([...(current[WRAPS] ?? []), mark]);
  entries[name] = wrapped;
  return true;
}

/** Calls an operation whose name is only known at run time (controls, tests). */
export function callByName(name: string, args: unknown[]): unknown {
  const op = entries[name];
  if (typeof op !== 'function') {
    survived(name, new Error(`no operation named ${name}`));
    return undefined;
  }
  return (op as (...a: unknown[]) => unknown)(...args);
}
