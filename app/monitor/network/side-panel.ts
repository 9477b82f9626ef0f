/** The panel at the left of 路网监控. It shows what needs optimising, or the ranking of congested junctions. */
import { on } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put, setText } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';

const MODES = {
  reminder: {
    title: '待优化提醒',
    about: '现状保存方案中需优化的提醒',
    refresh: '刷新提醒',
    again: on('click', 'renderOptimizeReminder'),
  },
  ranking: {
    title: '拥堵预警',
    about: '按路口实时拥堵程度排名',
    refresh: '刷新拥堵',
    again: on('click', 'loadCongestionWarning', true),
  },
};
type SideMode = keyof typeof MODES;

export interface SideContent {
  stats: Markup;
  list: Markup;
}

export const liveTraffic = {
  /** Why it is missing where it was read by itself: told beside the reminders, which need no network. */
  missing: '',
  /** It is on its way. */
  isAwaited: false,
};

let mode: SideMode = 'reminder';
export const sideMode = (): SideMode => mode;
/** The next drawing shows the reminders. */
export function backToReminders(): void {
  mode = 'reminder';
}

/** Heading, button, counts and list change together. */
export function showSide(next: SideMode, { stats, list }: SideContent): void {
  mode = next;
  const { title, about } = MODES[mode];
  setText('monitorSideTitle', title);
  setText('monitorSideSub', about);
  showRefresh();
  put(byId('congestionStats'), stats);
  put(byId('congestionList'), list);
  qv.qvCityLabel();
}

export function showRefresh(): void {
  const { refresh, again } = MODES[mode];
  const busy = mode === 'ranking' && liveTraffic.isAwaited;
  put(
    byId('monitorSideRefresh'),
    html`<button type="button" class="btn small" id="congestionRefreshBtn"${flag('disabled', busy)}${again}>${busy ? '查询中...' : refresh}</button>`,
  );
}
