/** What a camera burns into its pictures, read from the recognised text: speed, position and wall time. */
import type { LatLng } from '../../core/model/place.ts';

const textOf = (value: unknown): string => String(value ?? '');

/** Between the parts of a number, as the recogniser renders a point or comma. */
const SEP = '[.,，\\-:：]';

const SPEED = [
  /(?:^|\D)(\d{1,3})\s*km\s*\/?\s*h/i,
  /(?:^|\D)(\d{1,3})\s*km/i,
  // Glued to the six decimals of the longitude.
  new RegExp(`\\d{2}${SEP}\\d{6}${SEP}\\d{2,3}${SEP}\\d{6}(\\d{1,2})\\s*km/?h`, 'i'),
];

/** Whole km/h from 0 to 150. */
export function parseSpeed(value: unknown): number | null {
  // "KM0H" is a misread "KM/H".
  const text = textOf(value).replace(/\b(km)\s*0\s*(h)\b/gi, '$1/$2');
  for (const form of SPEED) {
    const digits = form.exec(text)?.[1];
    if (digits) return Number(digits) <= 150 ? Number(digits) : null;
  }
  return null;
}

const GAP = '\\s*[,，\\-.\\s]\\s*';
const LAT = { split: `(\\d{2})${SEP}(\\d{6})`, whole: '(\\d{2})(\\d{6})' };
const LNG = { split: `(\\d{2,3})${SEP}(\\d{6})`, whole: '(\\d{2,3})(\\d{6})' };
/** With and without the points and the gap that the recogniser may have missed. */
const POSITION = [
  LAT.split + GAP + LNG.split,
  LAT.split + GAP + LNG.whole,
  LAT.whole + LNG.split,
  LAT.whole + GAP + LNG.split,
  LAT.split + LNG.split,
].map((form) => new RegExp(`(?:^|\\D)${form}(?!\\d)`));

export function parseGps(value: unknown): { lat: number; lng: number } | null {
  // A speed glued to the longitude goes, the six decimals stay.
  const text = textOf(value).replace(/(\d{6})\d{1,2}\s*km\s*\/?\s*h/gi, '$1 ');
  for (const form of POSITION) {
    const found = form.exec(text);
    if (!found) continue;
    let [a, b]: LatLng = [Number(`${found[1]}.${found[2]}`), Number(`${found[3]}.${found[4]}`)];
    if (a > 90 || b > 180) continue;
    // Some cameras print the longitude first.
    if (b <= 55 && a >= 70) [a, b] = [b, a];
    if (a <= b) return { lat: a, lng: b };
  }
  return null;
}

const TIME = /(\d{4})[-./年]\s*(\d{1,2})[-./月]\s*(\d{1,2})\s*日?\s*(\d{1,2}):(\d{1,2}):(\d{1,2})/;

/** Of the form 2024-03-05 07:08:09. */
export function parseTime(value: unknown): string | null {
  const found = TIME.exec(textOf(value));
  if (!found) return null;
  const [year, month, day, hour, minute, second] = found.slice(1).map(Number);
  if (month < 1 || month > 12 || day < 1 || day > 31 || hour > 23 || minute > 59 || second > 59) return null;
  const two = (n: number) => String(n).padStart(2, '0');
  return `${year}-${two(month)}-${two(day)} ${[hour, minute, second].map(two).join(':')}`;
}
