/** Figures of a trip as cards, tables and pop-ups show them. */

/** A program of its own that does the same without a browser; it doesn't come with this one. */
export const LOCAL_TOOL = 'tools/video_track_analyze --video 第1段.mp4 第2段.mp4 --merge';

export const MERGE_HINT = '单段录像可直接自动解析；多段录像请先合并（可选）。';

const MISSING = '—';
const two = (n: number): string => String(n).padStart(2, '0');

/** 14:27, from an hour on 1:02:05. */
export function clockText(seconds: number | undefined): string {
  if (seconds === undefined) return MISSING;
  const whole = Math.round(seconds);
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60];
  return `${hours ? `${hours}:` : ''}${two(minutes)}:${two(whole % 60)}`;
}

export function figureText(value: number | undefined, decimals = 0): string {
  return value?.toFixed(decimals) ?? MISSING;
}
