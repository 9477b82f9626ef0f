/** An archive entry's marker is dropped at another place of a map. */
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { LatLng } from '../../core/model/place.ts';
import type { Marker } from '../../shell/maps.ts';

/** Moves the entry there, or puts its marker back and says why. */
export function dropEntry(
  entry: ArchiveEntry,
  marker: Marker,
  from: LatLng,
  to: LatLng,
  kind = '路口',
): void {
  const place = { lat: to[0], lng: to[1] };
  const refusal =
    qv.qvMoveRefusal(entry, place) ||
    (!qv.qvJunctionMoves(entry, place) && `附近已有另一个「${entry.name}」，位置未更新`);
  if (refusal) marker.setLatLng(from);
  qv.showToast(refusal || `${kind}「${entry.name}」位置已更新`, refusal ? 'error' : undefined);
}
