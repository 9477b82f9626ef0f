/** The members of a workbook's ZIP archive, stored or deflated. */
import { reasonOf } from '../../core/kit/reasons.ts';

import { breather } from '../../core/kit/time.ts';

const END_RECORD = 0x06054b50;
const DIRECTORY_HEADER = 0x02014b50;
/** Files of Excel up to 2003 begin with it, and encrypted ones. */
const COMPOUND_FILE = 0xe011cfd0;
const latin = new TextDecoder('latin1');

/** Does a piece of the reading; its failure gets `what` in front. Failures that are told already pass through. */
export class WorkbookError extends Error {}
export function reading<T>(what: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    if (error instanceof WorkbookError) throw error;
    throw new WorkbookError(`${what}：${reasonOf(error)}`);
  }
}

interface Member {
  name: string;
  method: number;
  bytes: Uint8Array<ArrayBuffer>;
}

function members(buffer: ArrayBuffer): Member[] {
  const view = new DataView(buffer);
  let end = buffer.byteLength - 22;
  while (end >= 0 && view.getUint32(end, true) !== END_RECORD) end--;
  if (end < 0) {
    const isOld = buffer.byteLength > 4 && view.getUint32(0, true) === COMPOUND_FILE;
    const way = isOld ? '：旧版 .xls 或加密的文件，请用表格软件另存为未加密的 .xlsx 再导入' : '';
    throw new WorkbookError(`文件不是有效的 Excel(xlsx)${way}`);
  }
  const found: Member[] = [];
  let at = view.getUint32(end + 16, true);
  for (let left = view.getUint16(end + 10, true); left > 0; left--) {
    if (view.getUint32(at, true) !== DIRECTORY_HEADER) break;
    const size = view.getUint32(at + 20, true);
    const local = view.getUint32(at + 42, true);
    const [name, extra, comment] = [28, 30, 32].map((offset) => view.getUint16(at + offset, true));
    const start = local + 30 + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
    found.push({
      name: latin.decode(new Uint8Array(buffer, at + 46, name)),
      method: view.getUint16(at + 10, true),
      bytes: new Uint8Array(buffer, start, size),
    });
    at += 46 + name + extra + comment;
  }
  return found;
}

function inflater(): DecompressionStream {
  try {
    return new DecompressionStream('deflate-raw');
  } catch {
    throw new WorkbookError('当前浏览器不支持解压 Excel，请另存为 .csv 再导入');
  }
}

/** A workbook of 60,000 junctions takes a third of it. What a small file claims to hold tells nothing. */
const MOST_BYTES = 400_000_000;

/** The texts of an archive's members; only those that are asked for are unpacked. */
export class Archive {
  readonly #members: ReadonlyMap<string, Member>;
  #room: number;

  constructor(buffer: ArrayBuffer, mostBytes = MOST_BYTES) {
    this.#members = new Map(reading('读取 Excel 失败', () => members(buffer)).map((m) => [m.name, m]));
    this.#room = mostBytes;
  }

  get names(): string[] {
    return [...this.#members.keys()];
  }

  has(name: string): boolean {
    return this.#members.has(name);
  }

  /** Empty for a member that is not there. Whoever only looks for something gets no more than up to there. */
  async text(name: string, wanted?: RegExp): Promise<string> {
    const member = this.#members.get(name);
    if (!member) return '';
    const { method, bytes } = member;
    if (method !== 0 && method !== 8) throw new WorkbookError('不支持的 Excel 压缩方式');
    const stored = new Blob([bytes]).stream();
    const unpacked = method ? stored.pipeThrough(inflater()) : stored;
    const decoder = new TextDecoder();
    const pieces: string[] = [];
    const breathe = breather();
    const reader = unpacked.getReader();
    try {
      for (;;) {
        const { done, value } = await reader.read();
        if (done) break;
        this.#room -= value.length;
        if (this.#room < 0) throw new WorkbookError('Excel 解压后过大，无法读取');
        pieces.push(decoder.decode(value, { stream: true }));
        if (wanted?.test(pieces.at(-1)!)) {
          await reader.cancel();
          break;
        }
        await breathe();
      }
    } catch (error) {
      await reader.cancel().catch(() => undefined);
      if (error instanceof WorkbookError) throw error;
      throw new WorkbookError(`解压 Excel 失败：${reasonOf(error)}`);
    }
    return pieces.join('');
  }
}
