/** Files for office programs: XML texts and pictures in an uncompressed ZIP archive. */

/** What XML may not hold at all, in any form. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones
const FORBIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;
const ESCAPED: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
};

export function xmlText(text: string): string {
  return text.replace(FORBIDDEN, '').replace(/[&<>"]/g, (c) => ESCAPED[c]);
}

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, n) => {
  for (let bit = 0; bit < 8; bit++) n = n & 1 ? (n >>> 1) ^ 0xedb88320 : n >>> 1;
  return n;
});

/** Goes on from what comes `before` these bytes. */
export function crc32(bytes: Uint8Array, before = 0): number {
  let crc = ~before;
  for (const byte of bytes) crc = (crc >>> 8) ^ CRC_TABLE[(crc ^ byte) & 0xff];
  return ~crc >>> 0;
}

const VERSION = 20;
const [FILE, DIRECTORY_ENTRY, DIRECTORY_END] = [0x04034b50, 0x02014b50, 0x06054b50];
/** Version, flags, method, time, date; checksum, both sizes; lengths of the name and of what follows it. */
const FACTS = '2222244422';

/** Writes values of two or four bytes, one after the other, and returns where they end. */
function write(view: DataView, at: number, widths: string, ...values: readonly number[]): number {
  for (const [i, value] of values.entries()) {
    if (widths[i] === '2') view.setUint16(at, value, true);
    else view.setUint32(at, value, true);
    at += Number(widths[i]);
  }
  return at;
}

export interface ZipEntry {
  name: string;
  data: Uint8Array;
}

type Bytes = Uint8Array<ArrayBuffer>;
const utf8 = new TextEncoder();

/** A long text is turned into bytes this much at a time. */
const PIECE = 100_000;

/** A file of an archive while it is being written, so that a long one need not be held as one text. */
export class ZipContent {
  readonly pieces: Bytes[] = [];
  length = 0;
  crc = 0;
  #waiting = '';

  readonly name: string;

  constructor(name: string) {
    this.name = name;
  }

  add(data: Uint8Array): this {
    this.pieces.push(data as Bytes);
    this.length += data.length;
    this.crc = crc32(data, this.crc);
    return this;
  }

  write(text: string): void {
    this.#waiting += text;
    if (this.#waiting.length > PIECE) this.end();
  }

  end(): this {
    const text = this.#waiting;
    this.#waiting = '';
    return this.add(utf8.encode(text));
  }
}

/** An archive of the given files, in their order, as the pieces of a `Blob`. */
export function zipPieces(contents: readonly ZipContent[]): Bytes[] {
  const files = contents.map((content) => ({ name: utf8.encode(content.name), content, at: 0 }));
  const headers = files.reduce((sum, { name }) => sum + 76 + 2 * name.length, 22);
  const bytes = new Uint8Array(headers);
  const view = new DataView(bytes.buffer);
  const pieces: Bytes[] = [];
  const facts = ({ name, content: { crc, length } }: (typeof files)[number]) => {
    return [VERSION, 0, 0, 0, 0, crc, length, length, name.length, 0];
  };

  let at = 0;
  /** Where the file that comes next lies in the archive. */
  let place = 0;
  for (const file of files) {
    const start = at;
    file.at = place;
    at = write(view, at, `4${FACTS}`, FILE, ...facts(file));
    bytes.set(file.name, at);
    at += file.name.length;
    pieces.push(bytes.subarray(start, at), ...file.content.pieces);
    place += at - start + file.content.length;
  }
  const start = at;
  for (const file of files) {
    at = write(view, at, `42${FACTS}22244`, DIRECTORY_ENTRY, VERSION, ...facts(file), 0, 0, 0, 0, file.at);
    bytes.set(file.name, at);
    at += file.name.length;
  }
  const count = files.length;
  write(view, at, '42222442', DIRECTORY_END, 0, 0, count, count, at - start, place, 0);
  pieces.push(bytes.subarray(start));
  return pieces;
}

/** The same in one piece. */
export function buildZip(entries: readonly ZipEntry[]): Bytes {
  const pieces = zipPieces(entries.map(({ name, data }) => new ZipContent(name).add(data)));
  const bytes = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const piece of pieces) {
    bytes.set(piece, at);
    at += piece.length;
  }
  return bytes;
}

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';

export const xmlPart = (name: string, xml: string): ZipEntry => ({
  name,
  data: utf8.encode(DECLARATION + xml),
});

/** A member of an office file, of XML without its declaration in pieces. Gives way after each. */
export function* xmlContent(name: string, xml: Iterable<string>): Generator<void, ZipContent> {
  const content = new ZipContent(name);
  content.write(DECLARATION);
  for (const text of xml) {
    content.write(text);
    yield;
  }
  return content.end();
}
