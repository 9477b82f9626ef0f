/** Between a picture of one line of text and the recognition model: its input, and what its scores say. */

/** Height of every picture that the model reads. */
export const INPUT_HEIGHT = 48;

/** The width that a band takes at the model's height. */
export function inputWidth(width: number, height: number, limit = 1440): number {
  return Math.min(limit, Math.max(32, Math.round((width * INPUT_HEIGHT) / height)));
}

/** Three equal planes of grey from -1 to 1, of a picture's RGBA values. */
export function inputOf(pixels: Uint8ClampedArray): Float32Array {
  const size = pixels.length / 4;
  const planes = new Float32Array(3 * size);
  for (let i = 0, p = 0; i < size; i++, p += 4)
    planes[i] = ((0.299 * pixels[p] + 0.587 * pixels[p + 1] + 0.114 * pixels[p + 2]) / 255 - 0.5) / 0.5;
  planes.copyWithin(size, 0, size);
  planes.copyWithin(2 * size, 0, size);
  return planes;
}

/** The model's characters, one a line; some stand in apostrophes. */
export function characterList(file: string): string[] {
  return file.split('\n').map((line) => line.trim().replace(/^'(.*)'$/, '$1'));
}

/**
 * The text that `steps` × `classes` scores spell. At each step the best class counts; class 0 is the gap between
 * characters, and a class that goes on over several steps is one character.
 */
export function decode(scores: Float32Array, classes: number, characters: readonly string[]): string {
  let text = '';
  let previous = 0;
  for (let start = 0; start < scores.length; start += classes) {
    let best = 0;
    for (let k = 1; k < classes; k++) if (scores[start + k] > scores[start + best]) best = k;
    if (best && best !== previous) text += characters[best - 1] ?? '';
    previous = best;
  }
  return text;
}
