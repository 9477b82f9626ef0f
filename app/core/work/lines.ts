/** The lines of the workspace: making them, the current one, selecting, adding and deleting. */

import { enteredPhases } from '../engine/index.ts';
import { localDateTime } from '../kit/local-time.ts';
import { attempt, define, expose, qv, tolerate } from '../kit/registry.ts';
import { changed } from '../kit/views.ts';
import type { Heading, Intersection, Line } from '../model/line.ts';
import { ensureLineShape } from '../model/line-model.ts';
import { DIR_OPPOSITE, lineAxis } from '../model/phase-types.ts';
import { recordCity } from '../model/place.ts';
import { state } from './state.ts';

/** Keeps the ids of lines apart that are made within one millisecond. */
let qvLineSeq = 1;

/** The first line of an empty workspace, from the example junctions. */
function firstLine(): Line {
  const seed = structuredClone(state.__seedIntersections);
  const line = newLine('干线1');
  if (seed.length) {
    line.upDir = '东';
    line.downDir = '西';
    line.intersections = seed;
    ensureLineShape(line);
    const straight = lineAxis(line) === 'ns' ? 'ns_str' : 'ew_str';
    for (const it of line.intersections) {
      const green = Number(it.greenTime);
      if (!(green >= 15 && green <= 150)) continue;
      for (const phase of it.phases) if (phase.k === straight) phase.time = Math.round(green);
    }
  } else {
    const [lat, lng] = qv.qvCityCenterOf();
    line.intersections = [newIntersection('路口1', lat, lng), newIntersection('路口2', 31.2264, 121.4705)];
  }
  return line;
}

const factsOf = ({ name, intersections }: Line): string =>
  JSON.stringify([
    name,
    intersections.map((it) => [
      it.name,
      it.distance,
      it.roadWidth,
      it.outSpeed,
      it.inSpeed,
      it.lat,
      it.lng,
      ...enteredPhases(it).map((p) => [p.k, p.coord, p.time]),
    ]),
  ]);

/** Whether a workspace holds nothing but the line that it began with. */
export function isFirstLine(line: Line): boolean {
  return !line.savedAt && !line.solutionAt && factsOf(line) === factsOf({ ...firstLine(), name: '干线1' });
}

/** A new line, not yet among the others. */
function newLine(name?: string, upDir?: Heading): Line {
  const up = upDir || '南';
  return {
    id: `L${Date.now()}_${qvLineSeq++}`,
    name: qv.qvLineUniqueName(name || qv.qvLineNextName()),
    city: recordCity(state.city),
    upDir: up,
    downDir: DIR_OPPOSITE[up],
    upSpeed: 40,
    downSpeed: 40,
    adaptive: false,
    cycleMin: 60,
    cycleMax: 180,
    commonCycle: null,
    savedAt: '',
    solutionAt: '',
    intersections: [],
  };
}

function newIntersection(name?: string, lat?: number, lng?: number): Intersection {
  const centre = qv.qvCityCenterOf();
  return {
    name: name || '路口',
    distance: 0,
    roadWidth: 30,
    outSpeed: 40,
    inSpeed: 40,
    lat: lat || centre[0],
    lng: lng || centre[1],
    pointType: null,
    phases: qv.defaultPhases(),
  };
}

const operations = {
  newLine,
  newIntersection,

  /**
   * The current line, normalised. An empty workspace gets its first line here. It may lie in another city than the chosen one:
   * whoever shows something of it asks `qvLineHere()`.
   */
  qvCurLine(): Line {
    if (!Array.isArray(state.lines) || !state.lines.length) {
      state.lines = [];
      const line = firstLine();
      state.lines = [line];
      state.currentLineId = line.id;
    }
    let line = state.lines.find((l) => l.id === state.currentLineId);
    if (!line) {
      line = state.lines[0];
      state.currentLineId = line.id;
    }
    return ensureLineShape(line);
  },

  lineById(id: string | null | undefined): Line | null {
    return state.lines.find((line) => line.id === id) ?? null;
  },

  /** Makes a line current, and opens its detail when asked. */
  selectLine(id: string, openDetail = false): void {
    const line = qv.lineById(id);
    if (!line) return;
    state.currentLineId = id;
    state.__cfgSelLine = id;
    state.__cfgNodeSel = null;
    ensureLineShape(line);
    changed('line', 'lines');
    if (openDetail) qv.openLineDetail(id);
  },

  /** Adds a line without junctions and makes it current. */
  qvBeginLine(city?: string): Line {
    const line = qv.newLine();
    if (city) line.city = city;
    state.lines.push(line);
    state.currentLineId = line.id;
    state.__cfgSelLine = line.id;
    state.__cfgNodeSel = null;
    qv.cfgTreeFilterClear();
    changed('line', 'lines');
    return line;
  },

  addLine(): void {
    const line = qv.qvBeginLine();
    // Its junctions are laid on the map.
    if (qv.configIsDetail()) qv.configBackToMap();
    qv.showToast(`已新建 ${line.name}：双击地图添加第一个路口`);
    // A city that nobody can find has been looked for by the user.
    if (qv.qvCityKnown(state.city)) tolerate('addLine', () => qv.configMap?.setView(qv.qvMapCenter(), 16));
    qv.qvWizOpen(2);
    qv.qvAudit('干线', '新建干线', `「${line.name}」（空白，待逐个添加路口）`);
  },

  deleteLine(id: string): void {
    if (state.lines.length <= 1) {
      qv.showToast('至少保留一条干线', 'error');
      return;
    }
    const plans = state.savedPlans.filter((plan) => plan.lineId === id).length;
    const kept = plans ? `\n\n该干线下的 ${plans} 条绿波方案档案保留在数据中心，地图上不再显示。` : '';
    const line = qv.lineById(id);
    const governed = line ? qv.qvLineGoverned(line).length : 0;
    const hours = line ? qv.qvLineIssuedHours(line) : '';
    const ended = hours ? `\n\n它下发到路口的 ${hours}方案就此结束。` : '';
    const freed = governed ? `\n\n删除后 ${governed} 个路口恢复各自的时段方案。` : '';
    if (!confirm(`确认删除该干线及其路口配置？${kept}${ended}${freed}`)) return;
    state.lines = state.lines.filter((line) => line.id !== id);
    if (state.currentLineId === id) state.currentLineId = state.lines[0].id;
    if (state.__cfgSelLine === id) state.__cfgSelLine = null;
    if (line) attempt('qvLineRelease', line);
    qv.qvFollowCity();
    changed('line', 'lines');
    qv.showToast('干线已删除');
    qv.qvAudit('干线', '删除干线', `干线 id=${id}${line ? `「${line.name}」` : ''}`);
  },

  /** Stamps a line that was never saved; an existing stamp stays. */
  qvLineStampSaved(line: Line | null | undefined): void {
    if (line) line.savedAt ||= localDateTime();
  },

  qvLineStampSolution(line: Line | null | undefined): void {
    if (line) line.solutionAt ||= localDateTime();
  },
};
type LineOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends LineOperations {}
}

export function install(): void {
  define(operations);
  expose('qvLineSeq', () => qvLineSeq);
}
