/*
 * Checks which differences between a new part and the parts before it make `misfit` name a reason.
 * The rows vary one base format; a pattern must match the reason given, and null means that the
 * part can be joined.
 */
import { expect, test } from 'vitest';
import { misfit, type PartFormat } from './part-format.ts';

const part = (change: Partial<PartFormat> = {}): PartFormat => ({
  width: 1920,
  height: 1080,
  video: { codec: 'avc1.640028', description: new Uint8Array([1, 2]) },
  audio: null,
  ...change,
});
const sound = (sampleRate: number): AudioDecoderConfig => ({
  ...{ codec: 'mp4a.40.2', sampleRate, numberOfChannels: 1 },
});

test.each<[what: string, part: PartFormat, reason: RegExp | null]>([
  [
    'an equal part',
    part({ video: { codec: 'avc1.640028', description: new Uint8Array([1, 2]).buffer } }),
    null,
  ],
  ['another size', part({ width: 1280, height: 720 }), /1280×720.*1920×1080/],
  ['another codec', part({ video: { codec: 'hev1.1.6.L120' } }), /hev1/],
  ['another encoder', part({ video: { codec: 'avc1.640028', description: new Uint8Array([1, 3]) } }), /参数/],
  ['no sound', part(), null],
  ['the same sound', part({ audio: sound(48000) }), null],
  ['another sound', part({ audio: sound(8000) }), /声音/],
])('%s', (_, next, reason) => {
  // The first part is silent, so sound is compared with the second's, while size, codec and set-up
  // bytes are compared with the first's.
  const found = misfit([part(), part({ audio: sound(48000) })], next);
  if (reason) expect(found).toMatch(reason);
  else expect(found).toBe(null);
});
