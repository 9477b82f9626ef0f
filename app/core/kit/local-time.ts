/** Local dates and times as the records store them. */

const two = (n: number): string => String(n).padStart(2, '0');

/** 00:07:09. */
export function localTime(d = new Date()): string {
  return [d.getHours(), d.getMinutes(), d.getSeconds()].map(two).join(':');
}

/** 2026/3/5 00:07:09. */
export function localDateTime(d = new Date()): string {
  return `${d.getFullYear()}/${d.getMonth() + 1}/${d.getDate()} ${localTime(d)}`;
}

/** 2026-03-05. */
export function localDate(d = new Date()): string {
  return `${d.getFullYear()}-${two(d.getMonth() + 1)}-${two(d.getDate())}`;
}
