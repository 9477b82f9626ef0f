/** A double-click on the configuration map asks before it adds a junction to the current line. */

import type { KnownJunction } from '../../archive/entries/junction-name.ts';
import { isPlaceholderName, isSamePlace, NAMED_ALIKE } from '../../archive/sync/same-junction.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, nothing } from '../../core/kit/markup.ts';
import { attempt, define, expose, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { changed } from '../../core/kit/views.ts';
import { insertJunction, junctionName } from '../../core/model/junction-list.ts';
import type { Intersection, Line, Phase, PointType } from '../../core/model/line.ts';
import type { AppState } from '../../core/model/state.ts';
import { state } from '../../core/work/state.ts';
import { liesBeyond } from '../../geo/ownership.ts';
import {
  amongText,
  indexAmong,
  insertAmong,
  measureBeside,
  removeAmong,
  spacingBetween,
} from '../../geo/spacing.ts';
import { placeRefusal } from '../../shell/city/region.ts';
import { mayEdit } from '../editor/junction-edit.ts';
import { getConfigMap } from './config-map.ts';

type Mode = AppState['mapMode'];
interface Position {
  lat: number;
  lng: number;
}
interface AddRequest extends Position {
  mode: Mode;
  /**
   * Offered when nothing is known at the place, and used when the field is left blank.
   */
  defaultName: string;
  /** What stands there already. */
  known: KnownJunction | null;
}

/** What an addition does, told before it is confirmed. */
interface Addition {
  action: string;
  name: string;
  total: number;
  confirm: string;
  /** The start or end point that it takes the place of. */
  replaces: number | null;
  /** Where it belongs among the others, if it doesn't go to an end as its mode says. */
  among: number | null;
}

/**
 * Works out what adding a point would do, from the line as it is at the call. The dialog uses it
 * for its texts, and qvDoAddPoint calls it again, so the indexes acted on belong to the line at
 * that moment. On a line of four with a start point, a new start replaces it and the total stays
 * 4; without one the total is 5.
 */
function describeAddition(line: Line, mode: Mode, at: Position): Addition {
  const its = line.intersections;
  const n = its.length;
  const found = mode === 'start' || mode === 'end' ? its.findIndex((it) => it.pointType === mode) : -1;
  const next = qv.qvJunctionNextName(line, at, mode === 'start' ? 1 : n + 1);
  const base = { total: n + 1, name: next, replaces: null, among: null };
  if (mode === 'start' || mode === 'end') {
    const label = mode === 'start' ? '起点' : '终点';
    const confirm = `确认设为${label}`;
    if (found >= 0) {
      const former = its[found];
      // A former end point that was never placed, or that counts as the same place, is only being
      // put right, so its name stays. Otherwise the new point gets the next free name.
      const isPutRight = former.unplaced || isSamePlace(former, at, NAMED_ALIKE);
      return {
        action: `替换原有${label}`,
        name: isPutRight ? junctionName(former, found) : next,
        total: n,
        confirm,
        replaces: found,
        among: null,
      };
    }
    return mode === 'start'
      ? { ...base, action: '插入为新的起点', confirm }
      : { ...base, action: '追加为终点', confirm };
  }
  if (mode === 'waypoint')
    return {
      ...base,
      action: '添加为途径点',
      confirm: '确认添加途径点',
      among: indexAmong(line, at),
    };
  return { ...base, action: n ? '在末尾新增路口' : '设为干线第一个路口', confirm: '确认添加' };
}

/**
 * The first warning that fits wins. The tests use the exact distance and the text the rounded one,
 * so 39.6 still warns and reads 40 m. Exactly 3000 gives no distance warning.
 */
function warningFor(nearest: { name: string; d: number } | null, zoom: number | undefined): string {
  const d = nearest ? Math.round(nearest.d) : 0;
  if (nearest && nearest.d > 0 && nearest.d < 40) {
    return `落点距已有路口「${nearest.name}」仅 ${d} m，可能是误点或重复添加，请确认后再添加。`;
  }
  if (nearest && nearest.d > 3000) return `落点距最近路口 ${d} m，间距异常大，请确认是否点错了位置。`;
  if (zoom !== undefined && zoom < 14) {
    return `当前地图缩放较小（z=${zoom}），落点精度有限，建议放大后再点，或直接确认后到左侧列表微调。`;
  }
  return '';
}

/**
 * The addition the open dialog asks about; null once it is confirmed or cancelled.
 */
let pending: AddRequest | null = null;

const operations = {
  // Checks the point and describes the addition in a dialog. The junction itself is added by
  // qvDoAddPoint after the confirmation.
  qvAskAddPoint(at: Position, mode: Mode): void {
    if (!Number.isFinite(at?.lat) || !Number.isFinite(at?.lng)) return;
    if (!mayEdit('btn', '添加路口')) return;
    const current = qv.qvCurLine();
    const refusal = placeRefusal({ city: state.city, lat: at.lat, lng: at.lng });
    if (refusal) {
      qv.showToast(refusal, 'error');
      return;
    }
    // For a point beyond the current line the texts describe an empty new line. qvDoAddPoint makes
    // the same test again and begins the line then.
    const beyond = liesBeyond(current, at);
    const line = beyond ? qv.newLine() : current;
    const plan = describeAddition(line, mode, at);
    const known = qv.qvJunctionAt(at, line.intersections);
    // The end point that gives way is skipped, or moving a start by 20 m would warn about the very
    // junction being replaced.
    const found = beyond ? null : qv.qvNearestItOf(at.lat, at.lng, plan.replaces);
    const nearest = found && { name: junctionName(found.it, found.i), d: found.d };
    const nearestText = nearest
      ? `「${nearest.name}」· ${Math.round(nearest.d)} m`
      : line.intersections.length
        ? '—'
        : '干线还没有路口';
    const warning = beyond
      ? `落点与干线「${current.name}」可能不在同一城市：将在落点处新建一条干线。`
      : warningFor(nearest, getConfigMap()?.getZoom());
    pending = { lat: at.lat, lng: at.lng, mode, defaultName: plan.name, known };
    qv.qvModal(
      'qvAddPtModal',
      '确认添加路口',
      html`<p>点击位置如下，<b>确认后才会写入</b>干线数据；取消则不会添加任何路口。</p>
        <dl class="pt-grid">
          <dt>操作</dt><dd><b>${beyond ? '新建干线，设为第一个路口' : plan.action}</b>${line.name ? `　干线「${line.name}」` : ''}${plan.among !== null && amongText(line, plan.among)}</dd>
          <dt><label for="qvAddPtName">路口名称</label></dt>
          <dd><input type="text" id="qvAddPtName" maxlength="30" value="${known?.name ?? plan.name}" placeholder="可在此直接改名"${on('enterkey', 'qvAddPointConfirm')} />${
            known &&
            html`<p class="hint">此处已有路口「${known.name}」：沿用该名称即为同一路口，共用档案和位置。<button type="button" class="text-btn"${on('click', 'qvAddPointOther')}>是另一个路口</button></p>`
          }</dd>
          <dt>落点坐标</dt><dd class="coords">${qv.qvFmtLL(at.lat, at.lng)}</dd>
          <dt>最近路口</dt><dd>${nearestText}</dd>
          <dt>添加后</dt><dd>共 <b>${plan.total}</b> 个路口</dd>
        </dl>
        ${warning ? html`<p class="banner warn">${warning}</p>` : nothing}
        <p class="hint">确认后可在干线清单点「编辑」，继续调整名称 / 间距 / 相位；加错了在那里点「删除路口」。</p>
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvAddPointCancel')}>取消</button>
          <button type="button" class="btn main"${on('click', 'qvAddPointConfirm')}>${plan.confirm}</button>
        </div>`,
      beyond ? {} : { line },
    );
    // Selected after a short wait, so that typing replaces the suggested name.
    after(60, () => byId<HTMLInputElement>('qvAddPtName')?.select());
  },

  /** The user says that it isn't the junction that is known there. */
  qvAddPointOther(): void {
    const field = byId<HTMLInputElement>('qvAddPtName');
    if (!field || !pending) return;
    // Confirming compares the name with the known one, so another name in the field is enough to
    // separate the two junctions.
    field.value = pending.defaultName;
    field.select();
  },

  qvAddPointConfirm(): void {
    // Kept in a constant because pending is cleared before the junction is added.
    const request = pending;
    const typed = byId<HTMLInputElement>('qvAddPtName')?.value ?? '';
    if (request && !mayEdit('btn', '添加路口')) return;
    const name = typed.replace(/\s+/g, ' ').trim() || request?.defaultName || '';
    // Only the exact name keeps the tie to the known junction, and with it that junction's
    // position and phases.
    const known = request?.known?.name === name ? request.known : null;
    const line = qv.qvCurLine();
    // Only a name the user made up is checked for being taken. The suggested name, a placeholder
    // and the name of the known junction pass without it.
    const isNew = !!request && !known && name !== request.defaultName && !isPlaceholderName(name);
    // The point that gives way leaves its name.
    const gone = isNew ? describeAddition(line, request.mode, request).replaces : null;
    // With gone null no index matches, so all junctions stay in the list.
    const staying = line.intersections.filter((_, i) => i !== gone);
    // Returns before pending is cleared and the dialog closed, so the user can correct the name
    // and confirm again.
    if (isNew && qv.qvJunctionNameTaken(request, name, staying)) return;
    pending = null;
    qv.qvCloseModal('qvAddPtModal');
    if (request) qv.qvDoAddPoint(known ?? request, request.mode, name, known?.phases, true);
  },

  qvAddPointCancel(): void {
    pending = null;
    qv.qvCloseModal('qvAddPtModal');
    qv.showToast('已取消，未添加路口');
  },

  /** With `mayJoin`, a waypoint joins the others where it lies among them; all else goes to an end. */
  qvDoAddPoint(at: Position, mode: Mode, name: string, phases: Phase[] = [], mayJoin = false): void {
    // Must come before the current line is read, so that the junction goes to the line just begun.
    if (liesBeyond(qv.qvCurLine(), at)) qv.qvBeginLine();
    const line = qv.qvCurLine();
    // Read before the line changes, since both indexes count the junctions as they stand now.
    const { replaces, among } = describeAddition(line, mode, at);
    const joins = mayJoin && among !== null;
    const where = joins ? amongText(line, among) : '';
    const it: Intersection = {
      ...qv.newIntersection(name, at.lat, at.lng),
      greenTime: 35,
      outSpeed: line.upSpeed,
      inSpeed: line.downSpeed,
      lat: at.lat,
      lng: at.lng,
      phases,
    };
    // Removed before the new one goes in, so that the length used for an end point no longer
    // counts the old one. It can't upset the index among, which is set only for waypoints, and
    // those replace nothing.
    if (replaces !== null) removeAmong(line, replaces);
    // The other modes leave pointType as newIntersection set it.
    const typed = mode === 'start' || mode === 'end' || mode === 'waypoint' ? (mode as PointType) : null;
    if (typed) it.pointType = typed;
    if (joins) insertAmong(line, among, it);
    else {
      insertJunction(line, mode === 'start' ? 0 : line.intersections.length, it);
      measureBeside(line, it);
    }
    qv.ensureLineShape(line);
    if (phases.length) qv.autoCoordFlags(it, line);
    qv.qvGeoRepairEntity(line);
    if (replaces !== null) attempt('qvLineRelease', line);
    const label = { start: '已设置起点', end: '已设置终点', waypoint: '已添加途径点' };
    qv.showToast(`${typed ? label[typed] : '已添加路口'}：${name}${where}`);
    // Announced after the last change to the line, so that views redraw from its finished state.
    changed('line', 'lines');
    const detail = `「${name}」${typed ? `（${typed}）` : ''}，坐标 ${qv.qvFmtLL(at.lat, at.lng)}`;
    qv.qvAudit('干线', '地图添加路口', detail);
  },

  /** Spacings of a line from its positions. Next to a junction that nobody has placed the stored spacing stays. */
  qvLineRecalcDist(line: Line | null | undefined): number {
    // A spacing is stored at the later junction of each pair, so the first has 0. For three
    // junctions, the second holds the way from the first and the third the way from the second.
    line?.intersections.forEach((it, i, all) => {
      it.distance = i === 0 ? 0 : spacingBetween(all[i - 1], it, it.distance);
    });
    return line?.intersections.length ?? 0;
  },

  recalcDistances(): void {
    qv.qvLineRecalcDist(qv.qvCurLine());
  },
};
type PointAddOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PointAddOperations {}
}

export function install(): void {
  define(operations);
  // Exposed through a function, so each read gives the present request and not the null from the
  // time of registering.
  expose('__qvAddPt', () => pending);
}
