/** What is wrong with a `config.json`, for the user who has to mend it. */
import { objectIn, readText } from './config.ts';

interface ConfigFault {
  /** Names the file, and the line where there is one. */
  text: string;
  /** The file may name a data service: then the accounts are there, and not on this computer. */
  mayNameService: boolean;
}

const STRING = /\s*"(?:[^"\\\p{Cc}]|\\(?:["\\/bfnrt]|u[\da-fA-F]{4}))*"/uy;
const PLAIN = /\s*(?:true|false|null|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?)(?![\w.])/y;
const sign = (one: string) => new RegExp(`\\s*\\${one}`, 'y');
const SIGNS = {
  '{': sign('{'),
  '}': sign('}'),
  '[': sign('['),
  ']': sign(']'),
  ',': sign(','),
  ':': sign(':'),
};

/** The line from which on the text is no JSON object. */
function faultyLine(text: string): number {
  let end = 0;
  const take = (token: RegExp): boolean => {
    token.lastIndex = end;
    const found = token.test(text);
    if (found) end = token.lastIndex;
    return found;
  };
  const list = (close: RegExp, item: () => boolean): boolean => {
    if (take(close)) return true;
    do if (!item()) return false;
    while (take(SIGNS[',']));
    return take(close);
  };
  const entry = () => take(STRING) && take(SIGNS[':']) && value();
  const value = (): boolean =>
    take(STRING) ||
    take(PLAIN) ||
    (take(SIGNS['{']) ? list(SIGNS['}'], entry) : take(SIGNS['[']) && list(SIGNS[']'], value));
  if (take(SIGNS['{'])) list(SIGNS['}'], entry);
  // Where the next token is sound by itself, something is missing or superfluous before it.
  const before = end;
  const isSound = [STRING, PLAIN, ...Object.values(SIGNS)].some(take);
  const next = text.slice(before).search(/\S/);
  const place = isSound || next < 0 ? before : before + next;
  return text.slice(0, place).split('\n').length;
}

/** Null when the file is sound or missing. */
export function configFault(path: string): ConfigFault | null {
  try {
    const text = readText(path);
    if (objectIn(text)) return null;
    return {
      text: `配置文件 ${path} 第 ${faultyLine(text)} 行有误`,
      mayNameService: text.includes('cloudUpstream'),
    };
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' ? null : { text: `配置文件 ${path} 无法读取（${code}）`, mayNameService: true };
  }
}

const SERVICE = 'cloudUpstream';
/** So many letters may be wrong, missing or too many in a name that was meant to be another. */
const SLIPS = 3;

/** How many letters have to be changed, added or taken away to make one text the other. */
function slips(a: string, b: string): number {
  let row = Array.from({ length: b.length + 1 }, (_, j) => j);
  for (const [i, letter] of [...a].entries()) {
    const above = row;
    row = [i + 1];
    for (let j = 0; j < b.length; j++)
      row.push(Math.min(above[j + 1] + 1, row[j] + 1, above[j] + Number(letter !== b[j])));
  }
  return row[b.length];
}

/**
 * The name under which a file gives the address of a data service, where that is misspelt and so does nothing. With a
 * mark before it, like "_", an entry is put aside.
 */
export function misspeltService(path: string): string | null {
  try {
    const settings = objectIn(readText(path)) ?? {};
    if (SERVICE in settings) return null;
    const isMeant = ([name, value]: [string, unknown]) =>
      typeof value === 'string' &&
      /^\s*[a-z]/i.test(name) &&
      slips(name.trim().toLowerCase(), SERVICE.toLowerCase()) <= SLIPS &&
      value.trim() !== '';
    return Object.entries(settings).find(isMeant)?.[0] ?? null;
  } catch {
    return null;
  }
}
