/** Where the controls of the monitor map lead. */
import { on } from '../../core/kit/events.ts';
import { byId, html } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { state } from '../../core/work/state.ts';
import { followRecord } from '../../shell/dialogs.ts';
import { cityMap } from '../../shell/maps.ts';
import { openJunction } from '../../spot/home/open-junction.ts';
import { type MonitorFreeSpot, placeOfSpot, spotNow } from './data.ts';
import { lineName } from './places.ts';

const DIALOG = 'qvMonSpotStatusModal';
const VIEW = { prefix: 'qvMonSpot', typeLabel: '单点路口 · 非绿波带' };

/**
 * The index counts the list as it is at the moment of the call, so it can mean another spot once
 * the list has changed. Out of range gives undefined.
 */
const spotAt = (i: number): MonitorFreeSpot | undefined => qv.monitorFreeSpots()[i];

const operations = {
  openMonitorDetail(k: number): void {
    const plan = qv.monitorLinePlans()[k];
    if (!plan) return;
    // The line is selected before the tab changes. When switchTab refuses, the selection stays,
    // but neither the plan nor the toast follows.
    qv.selectLine(plan.lineId);
    if (!qv.switchTab('solution')) return;
    qv.solmonSelectLine(plan.lineId);
    qv.showToast(`已打开干线「${lineName(plan, k)}」的绿波方案（监控点位与干线配置实时联动）`);
  },

  /** Opens a line's junction in the single-intersection design. */
  openIntersectionSpot(lineId: string, index: number): void {
    const line = qv.lineById(lineId);
    const junction = line?.intersections[index];
    // A deleted line and an index past its junctions end in the same message.
    if (!line || !junction) {
      qv.showToast('打开单点配置失败：未找到该路口，它可能已被删除', 'error');
      return;
    }
    openJunction(line, junction, '已切换到单点路口配置，名称已同步');
  },

  qvMonitorSpotStatus(i: number): void {
    const spot = spotAt(i);
    if (!spot) {
      qv.showToast('未找到该单点路口', 'error');
      return;
    }
    qv.qvModal(
      DIALOG,
      `查看状态 · ${spot.entry.name || '未命名'}`,
      html`${qv.qvSpotStatusBlocks(spot.entry, VIEW)}<div class="dialog-foot">
        <button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>关闭</button>
        <button type="button" class="btn"${on('click', 'qvMonitorSpotConfig', spot.id)}>进入配时</button>
        <button type="button" class="btn main"${on('click', 'qvMonitorSpotLocate', spotNow(spot.id))}>地图定位</button></div>`,
      { width: 'mid' },
    );
    qv.qvSpotStatusBind(spot.entry, VIEW);
    // Looked up by id at each call, since the index that opened the dialog may belong to another
    // spot by then. A negative result tells followRecord that the spot is gone.
    const at = (): number => placeOfSpot(spot.id);
    followRecord(
      DIALOG,
      `路口「${spot.entry.name}」`,
      () => at() >= 0,
      () => qv.qvMonitorSpotStatus(at()),
    );
  },

  qvMonitorSpotLocate(i: number): void {
    qv.qvCloseModal(DIALOG);
    qv.focusFreeSpot(i);
  },

  focusFreeSpot(i: number): void {
    const spot = spotAt(i);
    const map = cityMap('monitor');
    if (!spot || !map) return;
    // Without animation the map has its new centre and zoom at once, so the level of detail below
    // is applied to the final view before the markers are searched.
    map.setView([spot.lat, spot.lng], 16, { animate: false });
    qv.qvMonLODApply();
    // Markers are matched by position, to within a millionth of a degree, about 0.1 m of latitude.
    const at = (a: number, b: number) => Math.abs(a - b) < 1e-6;
    for (const m of qv.monitorMarkers) {
      const { lat, lng } = m.getLatLng();
      if (at(lat, spot.lat) && at(lng, spot.lng)) m.openPopup();
    }
  },

  /** Opens the timing of an archive entry. */
  qvMonitorSpotConfig(id: string): void {
    qv.qvCloseModal(DIALOG);
    // Searched in the ledger itself and not among the map's spots, so an entry that the map
    // doesn't show can be opened too.
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) {
      qv.showToast('未找到该路口台账', 'error');
      return;
    }
    if (!qv.switchTab('spot')) return;
    qv.archiveGoOptimize(id);
    // Unsaved work, or several periods, are asked about first.
    if (byId('spotCalc')?.checkVisibility()) qv.showToast(`已切到「单点优化」：路口「${entry.name}」`);
  },
};
type ActionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ActionOperations {}
}

export function install(): void {
  define(operations);
}
