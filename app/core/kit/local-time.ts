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

const STORED = /^\s*(\d{4})[-/](\d{1,2})[-/](\d{1,2})(?:[ T]+(\d{1,2}):(\d{1,2})(?::(\d{1,2}))?)?\s*$/;

/** When a stored local date and time was, in ms; 0 for anything else. */
export function localMs(text: string | null | undefined): number {
  const parts = STORED.exec(text ?? '');
  if (!parts) return 0;
  const [year, month, day, hours, minutes, seconds] = parts.slice(1).map((part) => Number(part ?? 0));
  // Some browsers write the first hour of a day as 24.
  return new Date(year, month - 1, day, hours % 24, minutes, seconds).getTime();
}
