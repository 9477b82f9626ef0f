/** The tab 路口档案. */
import { quietTab } from '../shell/quiet-tab.ts';

export const archiveTab = quietTab(
  'archive',
  '路口档案',
  '这里将存放全市路口的档案：位置、车道与流量、时段方案和相位图。',
);
