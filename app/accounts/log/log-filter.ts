/** Which entries of the log are shown, and how the list is divided into pages. Pure. */
import type { AuditEntry } from '../../core/model/accounts.ts';
import { clamp } from '../../core/model/numbers.ts';

/** Each has a look of its own. */
export const CATEGORIES = ['登录', '账号', '权限', '组织', '区域', '单点', '干线', '台账', '系统'] as const;

export interface LogFilter {
  user: string;
  cat: string;
  kw: string;
  /** Days, as 2026-03-05. */
  from: string;
  to: string;
}
export const NO_FILTER: LogFilter = { user: '', cat: '', kw: '', from: '', to: '' };

/** NaN for what is no day. */
const timeOf = (day: string, time: string): number =>
  day ? new Date(`${day}T${time}`).getTime() : Number.NaN;

function textOf({ act, detail, user, name, net }: AuditEntry): string {
  const place = net ? ` ${net.ip}${net.prov}${net.city}${net.isp}` : '';
  return `${act}${detail}${user}${name}${place}`.toLowerCase();
}

export function filterLog(entries: readonly AuditEntry[], filter: LogFilter): AuditEntry[] {
  const { user, cat } = filter;
  const keyword = filter.kw.toLowerCase();
  const first = timeOf(filter.from, '00:00:00');
  const last = timeOf(filter.to, '23:59:59.999');
  return entries.filter(
    (entry) =>
      (!user || entry.user === user) &&
      (!cat || entry.cat === cat) &&
      !((entry.ts || 0) < first) &&
      !((entry.ts || 0) > last) &&
      (!keyword || textOf(entry).includes(keyword)),
  );
}

const whole = (value: unknown, instead: number): number => Math.round(Number(value) || instead);

export const pageSize = (value: unknown): number => clamp(whole(value, 10), 10, 200);

export interface LogPage {
  size: number;
  page: number;
  pages: number;
  /** Places of the first entry and behind the last one, from 0. */
  from: number;
  to: number;
  /** The pages that can be picked: five around the current one. */
  numbers: number[];
}

export function pageOf(count: number, wanted: unknown, wantedSize: unknown): LogPage {
  const size = pageSize(wantedSize);
  const pages = Math.max(1, Math.ceil(count / size));
  const page = Math.min(pages, Math.max(1, whole(wanted, 1)));
  const last = Math.min(pages, Math.max(1, page - 2) + 4);
  const first = Math.max(1, last - 4);
  return {
    size,
    page,
    pages,
    from: (page - 1) * size,
    to: Math.min(page * size, count),
    numbers: Array.from({ length: last - first + 1 }, (_, i) => first + i),
  };
}
