/** The colours that say how busy a lane is, by its share of capacity or by its flow. */
import { clamp, num } from '../model/numbers.ts';

type Rgb = readonly [red: number, green: number, blue: number];
const GREEN: Rgb = [46, 204, 113];
const YELLOW: Rgb = [241, 196, 15];
const RED: Rgb = [231, 76, 60];

export function spotMixColor(a: Rgb, b: Rgb, share: number): string {
  return `rgb(${a.map((channel, i) => Math.round(channel + (b[i] - channel) * share)).join()})`;
}

/** Green for an empty lane, yellow at 0.6 of its capacity, red when it is full. */
export function spotSatColor(ratio: number): string {
  const v = clamp(ratio, 0, 1.2);
  return v <= 0.6
    ? spotMixColor(GREEN, YELLOW, v / 0.6)
    : spotMixColor(YELLOW, RED, Math.min(1, (v - 0.6) / 0.4));
}

const FLOW_CLASSES = [
  [210, '#2f9e5f'],
  [420, '#8aab23'],
  [630, '#d69b1b'],
  [840, '#e07a2c'],
] as const;

/** The colour of a lane's flow in pcu/h; one that is missing counts as none. */
export function flowColour(flow: number | undefined): string {
  return FLOW_CLASSES.find(([below]) => num(flow, 0) < below)?.[1] ?? '#d4453f';
}
