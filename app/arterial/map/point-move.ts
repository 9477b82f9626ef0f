/** A junction dragged on the configuration map is moved only when the user confirms it. */

import { followersOf, junctionOf } from '../../archive/entries/junction-place.ts';
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { isPlaceholderName, type NamedPlace } from '../../archive/sync/same-junction.ts';
import { on, tellGone } from '../../core/kit/events.ts';
import { html } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import { changeCourse } from '../../core/model/course.ts';
import { junctionKey, keepKey } from '../../core/model/identity.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { isWithin, LIMITS } from '../../core/model/limits.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { qvKm } from '../../geo/distance.ts';
import { placeRefusal } from '../../shell/city/region.ts';
import type { Marker } from '../../shell/maps.ts';
import { mayEdit } from '../editor/junction-edit.ts';
import { movedWays } from './moved-ways.ts';

/**
 * Holds a dragged junction's move in `pending` until a dialog is answered. Asking sends the marker
 * back when the move is tiny, forbidden or refused. Confirming looks the junction up again, stores
 * its place and the spacings to its neighbours, and may ask for a new name; cancelling only
 * returns the marker. Until the confirmation the marker has moved on the map but the junction's
 * data has not.
 */
interface Position {
  lat: number;
  lng: number;
}
/**
 * Keeps the junction object itself, so that the confirmation can look for it in the line again.
 * `from` is where the marker returns to, if there is one.
 */
interface MoveRequest {
  line: Line;
  it: Intersection;
  marker: Marker | null;
  from: Position;
  to: Position;
}

/**
 * At most one move waits here: asking sets it, confirming or cancelling clears it.
 */
let pending: MoveRequest | null = null;

const metres = (a: Position, b: Position): number => qvKm([a.lat, a.lng], [b.lat, b.lng]) * 1000;

function putBack({ marker, from }: Pick<MoveRequest, 'marker' | 'from'>): void {
  marker?.setLatLng(from);
}

const operations = {
  /**
   * Why a junction can't be taken to a place: the user has no right to work there, or it lies so far off that somebody has
   * mistyped it. Empty where it can.
   */
  qvMoveRefusal(junction: NamedPlace & { name: string; city?: string }, to: Position): string {
    const refusal = placeRefusal({ city: junction.city || state.city, lat: to.lat, lng: to.lng });
    if (refusal) return refusal;
    const leaves = (line: Line): boolean => {
      // The object itself is sought first, and anything else is matched by `junctionOf`. A line
      // where neither finds a junction raises no objection.
      const it = line.intersections.find((own) => own === junction) ?? junctionOf(line, junction, junction);
      return !!it && movedWays(line, it, to).some(({ spacing }) => !isWithin(spacing, LIMITS.distance));
    };
    // Goes through every line in the state, not just the current one, as the same junction may
    // stand in several. One spacing outside the limits is enough to refuse.
    const left = state.lines.filter(leaves).map(({ name }) => `「${name}」`);
    const most = LIMITS.distance.most / 1000;
    return left.length ? `该位置距干线${left.join('')}的相邻路口超过 ${most} km，请检查坐标` : '';
  },

  /** Stores a junction's new place. */
  qvJunctionMoved(it: Intersection | null | undefined, line: Line | null, lat: number, lng: number): void {
    if (!it) return;
    // Has to come before `place`, while `it` still holds the coordinates that the old spacings
    // belong to. Without a line there is no spacing to adjust.
    for (const { end, spacing } of line ? movedWays(line, it, { lat, lng }) : []) end.distance = spacing;
    const place = (): void => {
      keepKey(it, junctionKey, () => Object.assign(it, { lat, lng }));
      // Now there is a place to name it by.
      if (it.unplaced) delete it.__nameTried;
      delete it.unplaced;
    };
    if (line) changeCourse(line, place);
    else place();
    changed('line', 'lines');
    qv.showToast(`路口「${it.name}」位置已更新，与相邻路口的间距随之调整`);
  },

  qvAskMovePoint(
    idx: number,
    it: Intersection | undefined,
    at: Position | undefined,
    marker: Marker | null,
    line: Line = qv.qvCurLine(),
  ): void {
    if (!it || !at) return;
    // Copies the numbers, because the confirmation overwrites those of `it`.
    const from = { lat: it.lat, lng: it.lng };
    const to = { lat: at.lat, lng: at.lng };
    const moved = metres(from, to);
    // A shift of 2.9 m is undone without a message, one of 3 m goes on. The right to edit is only
    // asked for the latter.
    if (moved < 3 || !mayEdit('edit', '移动路口')) {
      putBack({ marker, from });
      return;
    }
    const refusal = qv.qvMoveRefusal(it, to);
    if (refusal) {
      putBack({ marker, from });
      qv.showToast(refusal, 'error');
      return;
    }
    // Set once all checks have passed. Nothing is stored yet, so the dialog can still read the old
    // spacing from `end.distance` and show it beside the new one.
    pending = { line, it, marker, from, to };
    const { others } = followersOf(it, to);
    qv.qvModal(
      'qvMovePtModal',
      '确认移动路口',
      html`<p>拖动地图上的路口标记会改变间距、绿波带宽与配时，<b>确认后才会保存</b>；取消则位置还原。</p>
        <dl class="pt-grid">
          <dt>移动路口</dt><dd><b>${junctionName(it, idx)}</b>（第 ${idx + 1} 个）</dd>
          <dt>原坐标</dt><dd class="coords">${qv.qvFmtLL(from.lat, from.lng)}</dd>
          <dt>新坐标</dt><dd class="coords">${qv.qvFmtLL(to.lat, to.lng)}　<span class="tag warn">位移 ${Math.round(moved)} m</span></dd>
          ${movedWays(line, it, to).map(
            ({ label, neighbour, end, spacing }) =>
              html`<dt>${label}</dt><dd>${end.distance || 0} m → <b>${spacing} m</b>　${junctionName(line.intersections[neighbour], neighbour)}</dd>`,
          )}
          ${others.length > 0 && html`<dt>同时移动</dt><dd>${others.map((other) => `「${other.line.name}」`).join('')}中的同一路口</dd>`}
        </dl>
        <p class="hint">确认后只改与相邻路口的间距，按两点在地图上的距离变化增减；路口名称保持不变（自动取名的路口会按新位置重新识别路名）。</p>
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvMovePointCancel')}>取消并还原</button>
          <button type="button" class="btn main"${on('click', 'qvMovePointConfirm')}>确认移动</button>
        </div>`,
      { onClose: () => qv.qvMovePointCancel() },
    );
  },

  qvMovePointConfirm(): void {
    qv.qvCloseModal('qvMovePtModal');
    const request = pending;
    // Cleared before the early returns, so a second confirmation finds no request and stops.
    pending = null;
    if (!request) return;
    if (!mayEdit('edit', '移动路口')) {
      putBack(request);
      return;
    }
    const { to } = request;
    // The line may have changed while the dialog was open: only this very junction is moved.
    const line = qv.lineById(request.line.id);
    // The index is sought anew, since junctions added or removed meanwhile would shift it. Where
    // it leads to no junction, the move is dropped.
    const idx = placeInLine(line?.id, request.it);
    const it = line?.intersections[idx];
    if (!line || !it) {
      putBack(request);
      tellGone(`路口「${request.it.name}」`);
      return;
    }
    qv.qvJunctionMoves(it, to);
    qv.qvJunctionMoved(it, line, to.lat, to.lng);
    qv.showToast(`路口「${junctionName(it, idx)}」位置已保存`);
    // With `nameAuto` true a name is asked for, with false it is kept; when unset, only a
    // placeholder name is replaced.
    if (it.nameAuto !== true && (it.nameAuto === false || !isPlaceholderName(it.name))) return;
    // Else the redraw that follows would ask as well.
    it.__nameTried = true;
    qv.qvAutoNameIt(it, (name) => {
      if (!name) return;
      qv.qvNameRefreshUI();
    });
  },

  // Also runs when the dialog reports its closing, so it must cope with an empty `pending`: then
  // no marker is moved.
  qvMovePointCancel(): void {
    if (pending) putBack(pending);
    pending = null;
    qv.qvCloseModal('qvMovePtModal');
    qv.showToast('已取消，路口位置未改动');
  },
};
type PointMoveOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PointMoveOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvMovePt', () => pending);
}
