import { qvFw2hw } from './password.ts';

const folded = (name: string): string => qvFw2hw(name).trim().toLowerCase();

/** How user names are compared everywhere: as somebody may type them who signs in. */
export const sameName = (a: string, b: string): boolean => folded(a) === folded(b);

/** Rows of the accounts' table that are no accounts bear such names: an account of one would reach no other machine. */
export const reservedName = (name: string): string => (name.startsWith('__') ? '用户名不能以 __ 开头' : '');
