/** A value of which somebody else has another version by now. */
import { alike } from './same.ts';

type Tree = Record<string, unknown>;
const isTree = (value: unknown): value is Tree => typeof value === 'object' && value !== null;
const at = (tree: Tree, key: string): unknown => (Object.hasOwn(tree, key) ? tree[key] : undefined);

/** Takes the step from one state of a record to another, except where the value has gone its own way. */
export function follow<T>(value: T, from: T, to: T): T;
export function follow(value: unknown, from: unknown, to: unknown): unknown {
  if (alike(from, to)) return value;
  if (alike(value, from)) return to;
  if (!isTree(value) || !isTree(from) || !isTree(to)) return value;
  const part = (key: string): unknown => follow(at(value, key), at(from, key), at(to, key));
  if (Array.isArray(value))
    return value.length === from.length && value.length === to.length
      ? value.map((_, i) => part(String(i)))
      : value;
  const keys = new Set([value, from, to].flatMap((tree) => Object.keys(tree)));
  return Object.fromEntries([...keys].map((key) => [key, part(key)]).filter(([, v]) => v !== undefined));
}
