/** What is wrong with a `config.json` that can't be read, for the user who has to mend it. */
import { objectIn, readText } from './config.ts';

export interface ConfigFault {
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
export function faultyLine(text: string): number {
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
