/** How large a PNG or JPEG is, read from its first bytes. */
interface ImageSize {
  w: number;
  h: number;
  ext: 'png' | 'jpeg';
}

const UNKNOWN: ImageSize = { w: 1140, h: 540, ext: 'png' };

/** A start-of-frame marker; the codes between them mean tables. */
const isFrame = (marker: number): boolean =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);

export function imageSize(bytes: Uint8Array): ImageSize {
  const at = (i: number, count: number): number => {
    let value = 0;
    for (let k = 0; k < count; k++) value = value * 256 + (bytes[i + k] ?? 0);
    return value;
  };
  if (at(0, 4) === 0x89504e47) return { w: at(16, 4), h: at(20, 4), ext: 'png' };
  if (at(0, 2) !== 0xffd8) return UNKNOWN;
  for (let i = 2; i < bytes.length; ) {
    if (bytes[i] !== 0xff) i++;
    else if (isFrame(bytes[i + 1])) return { w: at(i + 7, 2), h: at(i + 5, 2), ext: 'jpeg' };
    else i += 2 + at(i + 2, 2);
  }
  return UNKNOWN;
}
