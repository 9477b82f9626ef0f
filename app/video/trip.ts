/** The trip that the tab shows: from a file, the shipped sample or the automatic analysis, and its views. */
import { byId, put, setText } from '../core/kit/markup.ts';
import { reasonOf } from '../core/kit/reasons.ts';
import { define, qv } from '../core/kit/registry.ts';
import { shows } from '../core/kit/views.ts';
import type { LatLng } from '../core/model/place.ts';
import { state } from '../core/work/state.ts';
import { readKml } from './drive/kml.ts';
import { type Match, nearestJunction } from './drive/nearest.ts';
import { placesOf, readAnalysis, type Trip, tripOf } from './drive/read-analysis.ts';
import { SAMPLE_TRIP } from './sample-trip.generated.ts';
import { drawTrack, show, tab } from './state.ts';
import { speedChart } from './views/chart.ts';
import { tripFigures } from './views/figures.ts';
import { scoreView } from './views/score-view.ts';
import { segmentTable } from './views/segments.ts';
import { stopHint, stopTable } from './views/stops.ts';

/** Takes over what a file holds; `take` gives the message of success. */
async function importFile(file: File, kind: string, take: (text: string) => string): Promise<void> {
  try {
    qv.showToast(take(await file.text()));
  } catch (error) {
    qv.showToast(`${kind} 解析失败：${reasonOf(error)}`, 'error');
  }
}

const operations = {
  async qvVaImportJSON(file: File | undefined): Promise<void> {
    if (!file) return;
    await importFile(file, 'analysis.json', (text) => {
      show(readAnalysis(text), file.name);
      return '分析数据已载入';
    });
  },

  /** Takes the track only; the trip stays. */
  async qvVaImportKML(file: File | undefined): Promise<void> {
    if (!file) return;
    await importFile(file, 'track.kml', (text) => {
      Object.assign(tab, { coords: readKml(text), coordsFromKml: true, src: tab.src || file.name });
      drawTrack();
      return `轨迹已载入：${tab.coords.length} 个坐标点`;
    });
  },

  qvVaLoadDemo(): void {
    show(SAMPLE_TRIP, '栖峦样例 · analysis.json', placesOf(SAMPLE_TRIP));
    qv.showToast('演示数据已载入');
  },

  /** Whatever the trip lacks counts as empty. */
  qvVaApplyData(trip: Partial<Trip>, source = '自动解析'): void {
    show(tripOf(trip), source);
  },

  /** Fails when the text is no JSON. */
  qvVaImportJSONText(text: string, source?: string): void {
    qv.qvVaApplyData(JSON.parse(text), source);
  },

  qvVaSetCoords(track?: LatLng[] | null): void {
    Object.assign(tab, { coords: track ?? [], coordsFromKml: false });
    drawTrack();
  },

  /** The known junction within 150 m. */
  qvVaNearest(lat: number | null | undefined, lng: number | null | undefined): Match | null {
    if (typeof lat !== 'number' || typeof lng !== 'number') return null;
    return nearestJunction([lat, lng], state.lines, state.spotLedger);
  },

  qvVaRenderStats(): void {
    put(byId('vaStats'), tripFigures(tab.data));
  },
  qvVaRenderChart(): void {
    put(byId('vaChart'), speedChart(tab.data));
  },
  qvVaRenderStops(): void {
    setText('vaStopHint', stopHint(tab.data));
    put(
      byId('vaStops'),
      stopTable(tab.data, ({ lat, lng }) => qv.qvVaNearest(lat, lng)),
    );
  },
  qvVaRenderSegments(): void {
    put(byId('vaSegs'), segmentTable(tab.data));
  },
  qvVaEvaluate(): void {
    put(byId('vaEval'), scoreView(tab.data));
  },
};
type TripOperations = typeof operations & {
  /** The sample trip that comes with the page. */
  QV_VA_DEMO: typeof SAMPLE_TRIP;
};
declare module '../core/kit/registry.ts' {
  interface Registry extends TripOperations {}
}

export function install(): void {
  define({ ...operations, QV_VA_DEMO: SAMPLE_TRIP });
  // The junctions at which it stopped may have been named, moved or added since.
  shows(['lines', 'archive'], 'vaStops', 'qvVaRenderStops');
}
