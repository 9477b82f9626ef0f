/** The tab 用户管理. Its entry in the dock stays hidden while there are no accounts. */
import { quietTab } from '../shell/quiet-tab.ts';

export const accountsTab = quietTab('usermgmt', '用户管理', '这里将管理账号、组织、权限与操作日志。');
