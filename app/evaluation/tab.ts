/** The tab 交通评价. */
import { quietTab } from '../shell/quiet-tab.ts';

export const evaluationTab = quietTab(
  'evaluation',
  '交通评价',
  '这里将评价干线与单点方案：通行效率、延误、停车次数和服务水平。',
);
