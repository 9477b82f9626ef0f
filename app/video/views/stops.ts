/*
 * Describes stops for the table, the hint above it and the map's popup. The caller passes in the
 * search for a junction, so these views depend on no list of junctions and table and map can give
 * the same answer.
 */
import { html, type Markup, nothing } from '../../core/kit/markup.ts';
import type { Match } from '../drive/nearest.ts';
import type { Trip } from '../drive/read-analysis.ts';
import type { TrackStop } from '../drive/track.ts';
import { clockText } from '../texts.ts';

/**
 * Any field may be missing, so each use needs a fallback.
 */
type Stop = Partial<TrackStop>;
/** The junction at which a vehicle stood, if there is a known one. */
type FindMatch = (stop: Stop) => Match | null;

const span = ({ startSec, endSec }: Stop): string => `${clockText(startSec)} → ${clockText(endSec)}`;

/** A file may hold the figures of a trip alone. */
const lacksRows = ({ stops, summary }: Trip): boolean => !stops.length && summary.stopCount !== 0;

/**
 * Stays empty where rows are lacking, since a count of 0 would then be wrong. A summary that says
 * 0 stops does give a count of 0.
 */
export function stopHint(trip: Trip | null): string {
  return trip && !lacksRows(trip) ? `共 ${trip.stops.length} 段 · 停车判定含红灯与拥堵，须人工核对画面` : '';
}

/** Raw satellite positions lie hundreds of metres off, where another junction may be. */
const PLACES_HINT = '录像坐标须与地图一致（高德坐标）；印卫星坐标时可能对上别的路口';

export function stopTable(trip: Trip | null, find: FindMatch): Markup {
  // Without rows, only a stop count of exactly 0 proves that the trip had no stops. A count of 3,
  // or none, means that the details are lacking.
  if (!trip?.stops.length)
    return html`<p class="empty">${!trip ? '载入 analysis.json 后显示停车段' : lacksRows(trip) ? '数据中没有停车明细' : '全程没有停车'}</p>`;
  // Adds up the rows themselves, not the summary's total, so the foot agrees with the column
  // above. A missing duration counts as 0: 30, none and 45 give 01:15.
  const total = trip.stops.reduce((sum, { durSec = 0 }) => sum + durSec, 0);
  const row = (stop: Stop) => {
    const match = find(stop);
    // Dropping empty parts avoids a dangling separator when a junction has no label.
    const place = match ? [match.name, match.label].filter(Boolean).join(' · ') : '未匹配';
    return html`<tr><td>${stop.idx}</td><td class="num">${span(stop)}</td><td class="${!match && 'unknown'}" title="${place}">${place}</td><td class="num wait">${clockText(stop.durSec)}</td><td>${stop.type || '—'}</td><td title="${stop.note}">${stop.note}</td></tr>`;
  };
  return html`<p class="hint">${PLACES_HINT}</p><table class="table dense va-stops">
    <thead><tr><th>#</th><th>起止时刻</th><th>最近路网路口</th><th class="num">等待时长</th><th>类型</th><th>备注</th></tr></thead>
    <tbody>${trip.stops.map(row)}</tbody>
    <tfoot><tr><td colspan="3">合计等灯 / 停车时间</td><td class="num" colspan="1">${clockText(total)}</td><td colspan="2"></td></tr></tfoot>
  </table>`;
}

/** What the map says about a stop. */
export function stopPopup(stop: Stop, find: FindMatch): Markup {
  const match = find(stop);
  const label = match?.label ? `（${match.label}）` : nothing;
  return html`<div class="va-popup"><b>停车 ${stop.idx}</b>
    <span>时长：${clockText(stop.durSec)}</span>
    <span>时刻：${span(stop)}</span>
    <span>位置：${match ? html`${match.name}${label}` : '路网未匹配到路口'}</span>
    <em>${stop.type || '红灯/拥堵待核'}，需画面核对</em></div>`;
}
