/** What is picked in 绿波监控: an arterial, and the saved plan that its time-space diagram is open for. */
import { expose } from '../../core/kit/registry.ts';

export const picked = {
  /** None shows all green waves alike. */
  lineId: null as string | null,
  /** Index among the saved plans; -1 for none. */
  plan: -1,
};

export function install(): void {
  expose('solCurLineId', () => picked.lineId);
  expose('solCurIdx', () => picked.plan);
}
