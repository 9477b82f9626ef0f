/** What the tab holds while the page lives; nothing of it is stored. */
import { setText } from '../core/kit/markup.ts';
import { qv } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import type { LatLng } from '../core/model/place.ts';
import type { Trip } from './drive/read-analysis.ts';
import type { MergedVideo } from './joining/joiner.ts';

export interface Recorded {
  name: string;
  size: number;
  file: File;
}

export interface VideoTabState {
  /** The recordings in driving order, and which of them is selected; -1 when none is. */
  files: Recorded[];
  sel: number;
  /** The trip that is shown, and where it comes from. */
  data: Trip | null;
  src: string;
  /** The track that the map draws in place of the trip's points. One from a KML file stays when another trip comes. */
  coords: LatLng[];
  coordsFromKml: boolean;
  /** The last merged video with the files that it was made of, and its address. */
  merged: (MergedVideo & { parts: readonly File[] }) | null;
  mergedUrl: string | null;
}

export const tab: VideoTabState = {
  files: [],
  sel: -1,
  data: null,
  src: '',
  coords: [],
  coordsFromKml: false,
  merged: null,
  mergedUrl: null,
};

/** The merged video, while the list is still the one that was merged. */
export function mergedList(): VideoTabState['merged'] {
  const { files, merged } = tab;
  const isSame =
    merged?.parts.length === files.length && merged.parts.every((part, i) => part === files[i].file);
  return isSame ? merged : null;
}

/** Shows a trip. Without a track of its own it is drawn by its points, or over a track from a KML file. */
export function show(data: Trip, src: string, track?: LatLng[]): void {
  Object.assign(tab, { data, src });
  if (track || !tab.coordsFromKml) Object.assign(tab, { coords: track ?? [], coordsFromKml: false });
  setText('vaSrc', src || '已载入数据');
  qv.qvVaRenderStats();
  qv.qvVaRenderStops();
  qv.qvVaRenderSegments();
  qv.qvVaRenderChart();
  qv.qvVaEvaluate();
  drawTrack();
}

export function drawTrack(): void {
  qv.qvVaRenderMap();
  after(120, () => qv.qvVaFit());
}
