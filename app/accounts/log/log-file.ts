/** The log as a table for office programs. Pure. */
import type { AuditEntry, NetPlace } from '../../core/model/accounts.ts';

/** A field that begins like a formula would be calculated, whoever wrote it. */
function field(text: string): string {
  const plain = /^[\s]*[=+\-@]|^[\t\r\n]/.test(text) ? `'${text}` : text;
  return `"${plain.replaceAll('"', '""')}"`;
}

const HEADS = ['时间', '账号', '姓名', '角色', '网络位置', '类别', '操作', '详情', '页面'];

interface Labels {
  role(role: string): string;
  page(page: string): string;
  place(place: NetPlace | null): string;
}

/** The newest entry first, as on the screen. The mark at its start tells the programs that it is UTF-8. */
export function logFile(entries: readonly AuditEntry[], labels: Labels): string {
  const rows = entries.map(({ at, user, name, role, net, cat, act, detail, page }) => [
    at,
    user,
    name,
    labels.role(role),
    labels.place(net),
    cat,
    act,
    detail,
    labels.page(page),
  ]);
  return `\ufeff${[HEADS, ...rows].map((row) => row.map((text) => field(String(text ?? ''))).join()).join('\r\n')}\r\n`;
}
