/** The map's legend, which is also the switchboard of its layers. */
import { checked, on } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { grades } from '../grades.ts';
import type { LayerSwitch } from './layers.ts';

/**
 * Indexed by zoom level less one, so the order must follow levels 1 to 3.
 */
const LEVEL = ['① 总览 · 所有绿波带', '② 运行 · 灯态 + 车辆试跑', '③ 路口 · 悬停看相位图'];
const BASIS = '带宽占比 = 线路绿波带宽 ÷ 沿线各路口最小协调相位时间（不是现状周期）';
const NOTES =
  '绿波带走廊表示已配置的干线绿波协调方案，颜色表示带宽质量；绿/蓝车道线为车辆仿真。取消勾选即从地图隐藏，不删除任何档案。\n缩放分级：① 绿波带总览 → ② 放大出现灯态与车辆试跑 → ③ 再放大出现路口状态图（点「状态图」看大图）';

const badge = (label: string, kind = ''): Markup => html`<i class="map-badge ${kind}">${label}</i>`;

/**
 * Rows appear in this order. Each key is the switch that its checkbox hands to qvLVToggle.
 */
const ITEMS: readonly [key: LayerSwitch, label: string, sign: Markup | null, tip: string][] = [
  [
    'corridor',
    '干线绿波带 / 仿真车道线',
    null,
    '显示/隐藏绿波带走廊、线路名与绿/蓝上下行车道仿真线（走廊按带宽占比五档着色）',
  ],
  ['coords', '干线协调路口', badge('干'), '显示/隐藏干线中段（协调）路口标记'],
  ['ends', '干线起 / 终点', html`${badge('起')}${badge('终', 'end')}`, '显示/隐藏干线首末路口标记'],
  ['spots', '单点路口（非绿波带）', badge('单', 'spot'), '显示/隐藏未纳入绿波带的单点路口'],
  [
    'lamps',
    '当前信号灯色（实时）',
    html`<i class="lamp green"></i><i class="lamp yellow"></i><i class="lamp red"></i>`,
    '显示/隐藏路口图标上的实时灯色与倒计时（关闭后只留圆形角标）',
  ],
];

let qvLegendHidden = false;
/**
 * Kept between calls, because qvLegendSyncUI redraws the rows without being told the spots.
 */
let hasSpots = false;

/**
 * Counts 'spots' even while its row is left out; qvLVAll sets that switch too, so ticking the box
 * for all still makes this true.
 */
const allOn = (): boolean => ITEMS.every(([key]) => qv.qvLVOn(key));

function legend(): Markup {
  // The boxes are drawn from the switches themselves. A change goes through qvLVToggle, which ends
  // in qvLegendSyncUI and so builds the rows again.
  const items = ITEMS.filter(([key]) => key !== 'spots' || hasSpots).map(([key, label, sign, tip]) => {
    const box = html`<input type="checkbox"${flag('checked', qv.qvLVOn(key))}${on('change', 'qvLVToggle', key, checked)}>`;
    const item = html`<label class="lg-item${!qv.qvLVOn(key) && ' off'}" data-key="${key}" title="${tip}">${box}<span>${label}</span>${sign}</label>`;
    return key === 'corridor' ? html`${item}${grades(BASIS)}` : item;
  });
  return html`<header><b>图例</b><label title="显示/隐藏全部图层"><input type="checkbox"${flag('checked', allOn())}${on('change', 'qvLVAll', checked)}>全选</label>
      <button type="button" class="close-btn" title="隐藏图例" aria-label="隐藏图例"${on('click', 'qvToggleMonitorLegend', false)}>×</button></header>
    ${items}
    <footer><b id="qvMonLodTag">${LEVEL[qv.qvMonLODLevel() - 1]}</b><span class="lg-info" role="img" title="${NOTES}" aria-label="${NOTES}">i</span></footer>`;
}

const operations = {
  renderMonitorLegend(_plans?: readonly unknown[], spots?: readonly unknown[]): void {
    // Without spots the earlier answer stands; an empty list takes the row away.
    if (spots) hasSpots = spots.length > 0;
    qv.qvLegendSyncUI();
  },
  // Must run after any change of switch, zoom level or visibility, since the panel holds no state
  // of its own. It is filled even while hidden.
  qvLegendSyncUI(): void {
    const panel = document.querySelector<HTMLElement>('.monitor-map-legend');
    show(panel, !qvLegendHidden);
    show(byId('monitorLegendReopen'), qvLegendHidden);
    put(panel, legend());
  },
  qvToggleMonitorLegend(on: boolean): void {
    // Held in memory only, unlike the layer switches, so the legend is open again after a reload.
    qvLegendHidden = !on;
    qv.qvLegendSyncUI();
  },
};
type LegendOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LegendOperations {}
}

export function install(): void {
  define(operations);
}
