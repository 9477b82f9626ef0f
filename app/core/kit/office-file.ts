/** Files for office programs: XML texts and pictures in an uncompressed ZIP archive. */

/** What XML may not hold at all, in any form. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones
const FORBIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;
const ESCAPED: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};

export function xmlText(text: string): string {
  return text.replace(FORBIDDEN, '').replace(/[&<>"']/g, (c) => ESCAPED[c]);
}

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, n) => {
  for (let bit = 0; bit < 8; bit++) n = n & 1 ? (n >>> 1) ^ 0xedb88320 : n >>> 1;
  return n;
});

export function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff;
  for (const byte of bytes) crc = (crc >>> 8) ^ CRC_TABLE[(crc ^ byte) & 0xff];
  return ~crc >>> 0;
}

const VERSION = 20;

/** Writes fields of two or four bytes, one after the other, and returns where they end. */
function write(
  view: DataView,
  at: number,
  fields: readonly (readonly [bytes: 2 | 4, value: number])[],
): number {
  for (const [bytes, value] of fields) {
    if (bytes === 2) view.setUint16(at, value, true);
    else view.setUint32(at, value, true);
    at += bytes;
  }
  return at;
}

export interface ZipEntry {
  name: string;
  data: Uint8Array;
}

/** An archive of the given files, in their order. */
export function buildZip(entries: readonly ZipEntry[]): Uint8Array<ArrayBuffer> {
  const utf8 = new TextEncoder();
  const files = entries.map(({ name, data }) => ({
    name: utf8.encode(name),
    content: data,
    crc: crc32(data),
    at: 0,
  }));
  const size = files.reduce((sum, { name, content }) => sum + 76 + 2 * name.length + content.length, 22);
  const bytes = new Uint8Array(size);
  const view = new DataView(bytes.buffer);
  const facts = ({ name, content, crc }: (typeof files)[number]) =>
    [
      ...([
        [2, VERSION],
        [2, 0],
        [2, 0],
        [2, 0],
        [2, 0],
      ] as const),
      ...([
        [4, crc],
        [4, content.length],
        [4, content.length],
        [2, name.length],
        [2, 0],
      ] as const),
    ] as const;

  let at = 0;
  for (const file of files) {
    file.at = at;
    at = write(view, at, [[4, 0x04034b50], ...facts(file)]);
    bytes.set(file.name, at);
    bytes.set(file.content, at + file.name.length);
    at += file.name.length + file.content.length;
  }
  const directory = at;
  for (const file of files) {
    at = write(view, at, [[4, 0x02014b50], [2, VERSION], ...facts(file)]);
    at = write(view, at, [
      [2, 0],
      [2, 0],
      [2, 0],
      [4, 0],
      [4, file.at],
    ]);
    bytes.set(file.name, at);
    at += file.name.length;
  }
  const count = files.length;
  write(view, at, [
    [4, 0x06054b50],
    [2, 0],
    [2, 0],
    [2, count],
    [2, count],
    [4, at - directory],
    [4, directory],
    [2, 0],
  ]);
  return bytes;
}

export const xmlPart = (name: string, xml: string): ZipEntry => ({
  name,
  data: new TextEncoder().encode(`<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${xml}`),
});

/** An archive of the given members, in their order: names, and XML without its declaration. */
export function officeFile(members: readonly (readonly [name: string, xml: string])[], type: string): Blob {
  return new Blob([buildZip(members.map(([name, xml]) => xmlPart(name, xml)))], { type });
}
