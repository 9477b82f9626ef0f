/** In words and one number: how far a solution's green bands run. */
import type { BandStat, Direction, Solution } from '../../core/model/line.ts';

const DIRECTION_NAMES: Record<Direction, string> = { up: '上行', down: '下行' };

/** The width of a band that runs through, else the mean of what runs from junction to junction. */
export function effectiveWidth(stat: BandStat): number {
  return stat.ok ? stat.full : stat.avg;
}

type Verdict = Pick<Solution, 'wUp' | 'wDn' | 'fullBandUp' | 'fullBandDown'>;

export function bandVerdict(solution: Verdict): string {
  const { wUp, wDn, fullBandUp, fullBandDown } = solution;
  if (!(wUp > 0 && wDn > 0)) {
    const dir = wUp > 0 ? 'up' : 'down';
    const through = dir === 'up' ? fullBandUp : fullBandDown;
    return DIRECTION_NAMES[dir] + (through ? '单向全长贯通' : '未贯通（两两路口）');
  }
  if (fullBandUp && fullBandDown) return '双向全长贯通';
  if (fullBandUp) return '仅上行全长贯通';
  return fullBandDown ? '仅下行全长贯通' : '未贯通（按两两路口显示）';
}
