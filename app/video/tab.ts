/** The tab 视频分析. */
import { quietTab } from '../shell/quiet-tab.ts';

export const videoTab = quietTab(
  'videoanalysis',
  '视频分析',
  '这里将分析跟车录像：行车轨迹、速度曲线、停车等灯与干线评价。',
);
