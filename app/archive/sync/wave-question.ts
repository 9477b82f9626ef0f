/** What is asked before a save gives a junction another timing in arterials. */
import type { TimingScheme } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';

/**
 * Empty where no green wave is concerned. `scheme` is what an arterial has issued to the junction for the same hours, and
 * `why` tells why its present phases can't stay.
 */
export function waveQuestion(
  junction: string,
  lines: readonly Line[],
  why = '',
  scheme?: TimingScheme,
): string {
  const waves = lines.filter(({ solution }) => solution?.ok).map(({ name }) => `「${name}」`);
  const facts = [
    waves.length && `在干线${waves.join('')}的绿波中`,
    scheme &&
      `时段 ${scheme.start}–${scheme.end} 已有干线下发方案（${scheme.dateDesc || '每日'}），在此时段内仍按干线运行`,
  ].filter(Boolean);
  if (!facts.length) return '';
  // A colleague's arterial isn't here, and gets nothing.
  const isHere = waves.length || state.lines.some(({ name }) => name === scheme?.fromLine);
  const effect = isHere
    ? '本次配时会写入干线，影响该路口的干线绿波通行'
    : '该干线不在当前工作区，本次配时只保存到路口台账';
  const reason = why && `干线现有的相位不适合改动后的路口（${why}）。\n`;
  return `路口「${junction}」${facts.join('，')}。\n${reason}${effect}，是否继续？`;
}
