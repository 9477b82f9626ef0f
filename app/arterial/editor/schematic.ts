/** The card 干线线路示意图: the current line as a chain of junctions with editable segments between them. */
import { type JunctionItem, junctionItems } from '../../archive/sync/looked-up.ts';
import { choice, on, value } from '../../core/kit/events.ts';
import { byId, html, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { DESIGN_SPEED, FIELD_MAX } from '../../core/model/limits.ts';
import type { Heading, Intersection, Line, Phase } from '../../core/model/line.ts';
import { headingOptions, speedFields } from './line-editor-view.ts';
import './schematic.css';
import { shows } from '../../core/kit/views.ts';

/**
 * Label and tag class for each point type; a junction without a type gets no tag.
 */
const POINT_TAGS = {
  start: ['起点', 'ok'],
  end: ['终点', 'bad'],
  waypoint: ['途径', 'todo'],
} as const;

function topBar(line: Line): Markup {
  const heading = (name: 'ldSetUpDir' | 'ldSetDownDir', label: string, current: Heading) =>
    html`<label class="field">${label}<select${on('change', name, choice)}>${headingOptions(current, (d) => d)}</select></label>`;
  // From metres to kilometres with two decimals: 770 m reads 0.77 km.
  const km = (qv.lineTotalDist(line) / 1000).toFixed(2);
  return html`<div class="sch-bar">
    ${heading('ldSetUpDir', '上行方向', line.upDir)}${heading('ldSetDownDir', '下行方向', line.downDir)}
    ${speedFields(line)}
    <div class="field">线路<b>${line.intersections.length} 个路口 · ${km} km</b></div>
    <span class="sch-go">
      <button type="button" class="btn"${on('click', 'openLineDetail', line.id)}>相位配置</button>
      <button type="button" class="btn secondary"${on('click', 'qvGotoConfigOptimize')}>优化试算 →</button>
    </span>
  </div>
  <div class="sch-legend">
    <b class="up">↓ 上行（向${line.upDir}）</b><b class="down">↑ 下行（向${line.downDir}）</b>
    <span>协调轴向：${qv.axisLabel(line)}</span><span class="sch-tip">点击路口节点可编辑相位</span>
  </div>`;
}

function chip(phase: Phase & { name?: string }, it: Intersection, index: number, line: Line): Markup {
  // The phase's own flag wins even when it is false; the junction is asked only when the flag is
  // undefined. Using || here would let a phase that was switched off appear as coordinated. The
  // index must be the position in the list from qvNamedPhases.
  const coord = phase.coord === undefined ? qv.isCoordPhase(it, index, line) : phase.coord;
  return html`<span class="sch-chip${coord ? ' coord' : ''}" style="border-left-color:${qv.phaseColor(phase.k)}"
    title="${qv.spotPhaseLabel(phase)} · ${qv.serveText(phase.k, line, coord)}">${phase.name ?? qv.phaseShort(phase.k)} <b>${phase.time || 0}s</b></span>`;
}

function node(it: Intersection, i: number, line: Line, key: string): Markup {
  // Chips and the phase count both come from this list, so they agree with each other even where
  // it differs from it.phases.
  const phases = qv.qvNamedPhases(it);
  const tag = it.pointType ? POINT_TAGS[it.pointType] : null;
  // A click opens the detail of the whole line; the junction's index is not passed on.
  return html`<div data-key="${key}" class="sch-node" role="button" tabindex="0"${on('click', 'openLineDetail', line.id)}>
    <span class="no-badge">${i + 1}</span>
    <span class="sch-name"><b title="${it.name}">${it.name}</b>${tag ? html`<span class="tag ${tag[1]}">${tag[0]}</span>` : nothing}</span>
    <span class="sch-chips">${phases.map((phase, p) => chip(phase, it, p, line))}</span>
    <span class="sch-cycle">周期 <b>${qv.itCycle(it)}s</b><small>${phases.length} 相位${it.overlapArrangement ? ' · 已搭接' : ''}</small></span>
  </div>`;
}

/** The segment that ends at junction `i`. */
function segment(i: number, line: Line, { key, at }: JunctionItem): Markup {
  // Needs i of at least 1. A segment draws on both its ends: for i = 2 the upward speed is the
  // outSpeed of junction 1, while the downward speed and the distance are the inSpeed and distance
  // of junction 2.
  const before = line.intersections[i - 1];
  const it = line.intersections[i];
  // A junction speed that is missing or 0 shows the line's speed instead. The edit is sent with
  // the item's `at`, not with i.
  const speed = (field: 'upSpeed' | 'downSpeed', label: string, current: number) =>
    html`<input type="number" class="small" min="${DESIGN_SPEED.least}" max="${DESIGN_SPEED.most}" aria-label="${label}" value="${current}"${on('change', 'schSetSeg', at, field, value)} />`;
  // The prefix keeps this key apart from that of the node it leads to, which is built from the
  // same item.
  return html`<div data-key="to ${key}" class="sch-seg">
    <span class="sch-lanes" aria-hidden="true"><i class="down"></i><i class="up"></i></span>
    <label>${speed('downSpeed', '下行速度', it.inSpeed || line.downSpeed)} km/h <b class="down">↑ 下行</b></label>
    <label><input type="number" class="small" min="0" max="${FIELD_MAX.distance}" aria-label="间距" value="${it.distance || 0}"${on('change', 'schSetSeg', at, 'dist', value)} /> m <small>间距可修改</small></label>
    <label>${speed('upSpeed', '上行速度', before.outSpeed || line.upSpeed)} km/h <b class="up">↓ 上行</b></label>
  </div>`;
}

const operations = {
  renderSchematic(): void {
    const body = byId('schematicBody');
    // Nothing is computed while the card is not in the page.
    if (!body) return;
    const line = qv.qvCurLine();
    // Read by the same index as the intersections, so both must come from the same state of the
    // line.
    const items = junctionItems(line);
    // The first junction has no segment before it, so three junctions give three nodes and two
    // segments.
    const chain = line.intersections.map(
      (it, i) => html`${i ? segment(i, line, items[i]) : nothing}${node(it, i, line, items[i].key)}`,
    );
    const empty = html`<p class="empty">暂无路口，请在地图上选点或点击「相位配置」添加路口</p>`;
    // The top bar is drawn for an empty line too, so its headings and speeds can be set before any
    // junction exists.
    put(body, html`${topBar(line)}${chain.length ? chain : empty}`);
  },
};
type SchematicOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SchematicOperations {}
}

export function install(): void {
  define(operations);
  // Tied to 'line' alone, so an edit made elsewhere has to announce that topic for the card to
  // follow.
  shows(['line'], 'schematicBody', 'renderSchematic');
}
