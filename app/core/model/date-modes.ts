/** The kinds of days on which a line's schedule or a time-of-day scheme runs. */
import type { DateModeKey } from './line.ts';

export const QV_DATE_MODES: readonly { key: DateModeKey; label: string }[] = [
  { key: 'daily', label: '每日' },
  { key: 'workday', label: '所有工作日' },
  { key: 'holiday', label: '节假日' },
  { key: 'custom', label: '自定义日期' },
];

export function qvDateModeDesc(rule: { mode?: string; dates?: readonly string[] }): string {
  switch (rule.mode) {
    case 'workday':
      return '所有工作日（周一至周五，法定节假日除外）';
    case 'holiday':
      return '节假日（含法定放假日期）';
    case 'custom':
      return `自定义：${rule.dates?.length ? rule.dates.join('、') : '未选择'}`;
    default:
      return '每日';
  }
}
