/** Accounts, organisations and log entries, as the page keeps them. */

/** The pages for which rights are given, in the order of the tabs. */
export const QV_TABS = [
  ['monitor', '路网监控'],
  ['solution', '绿波监控'],
  ['archive', '路口档案'],
  ['spot', '单点优化'],
  ['config', '干线优化'],
  ['evaluation', '交通评价'],
] as const;
export type PageKey = (typeof QV_TABS)[number][0];

const names = new Map<string, string>(QV_TABS);
/** An unknown page, of a later version, stands under its key. */
export const pageName = (page: string): string => names.get(page) ?? page;

/** "all" stands for every page, also of later versions. */
export type PageList = string[];

export interface Region {
  province: string;
  /** Empty: the whole province. */
  city: string;
}

export interface UserAccount {
  id: string;
  username: string;
  /** What it was called on the computer that made it, until another account of that name came to light. */
  madeAs?: string;
  displayName?: string;
  orgId?: string;
  role: 'admin' | 'user';
  /** Missing counts as disabled. */
  active?: boolean;
  pages: PageList;
  editPages: PageList;
  btnPages: PageList;
  /** The one right to edit of older versions: true while `editPages` is not empty. */
  canEdit: boolean;
  region?: Region | null;
  salt?: string;
  pwdHash?: string;
  /** The clear password of very old stores; loading replaces it. */
  pwd?: string;
  email?: string;
  emailVerified?: boolean;
  /** When the password was last written, ISO 8601 in UTC. */
  updated_at?: string;
}

export interface Org {
  id: string;
  name: string;
  parentId: string | null;
}

/** Where a computer's connection comes from, as the log knows it. */
export interface NetPlace {
  ip: string;
  prov: string;
  city: string;
  district: string;
  isp: string;
}

export interface AuditEntry {
  id: string;
  ts: number;
  at: string;
  user: string;
  name: string;
  role: 'admin' | 'user' | 'guest';
  org: string;
  cat: string;
  act: string;
  detail: string;
  page: string;
  net: NetPlace | null;
}

/** Carries one user's log entries to the service: a row among the accounts that is none. */
export interface AuditCarrierRow extends Omit<UserAccount, 'region'> {
  /** JSON text where it comes from the service. */
  region?: { audit?: AuditEntry[] } | string | null;
}

export interface PlatformStore {
  users: UserAccount[];
  orgs: Org[];
  /** Who is signed in in this window, and the password hash that opened it; null for a guest. */
  session: { userId: string; pwdHash?: string } | null;
  __auditRows: AuditCarrierRow[];
  /** What new accounts begin with; clear text in old stores only. */
  initPwd?: { salt: string; pwdHash: string } | string;
}

/** How the page's accounts stand to those of the service. */
export interface CloudSyncState {
  mode: 'init' | 'cloud' | 'offline' | 'local';
  /** There is a way to the service. */
  ready: boolean;
  /** The last exchange succeeded. */
  online: boolean;
  /** The first attempt to read has ended, with or without success. */
  pulled: boolean;
  lastErr: string;
  /** What the service or the local server calls it, where it does. */
  lastCode: string;
  /** What was said originally of the last failure. */
  lastDetail: string;
  /** 0 when there has been no exchange yet. */
  lastSyncAt: number;
}
