import { qvFw2hw } from './password.ts';

const folded = (name: string): string => qvFw2hw(name).trim().toLowerCase();

/** How user names are compared everywhere: as somebody may type them who signs in. */
export const sameName = (a: string, b: string): boolean => folded(a) === folded(b);
