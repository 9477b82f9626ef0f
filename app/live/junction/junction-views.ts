/** A junction as it runs now: a plain cross, its channelisation with the lanes in their lamps' colours, and a card. */
import './junction-views.css';
import { compassOf, SPOT_DIR_LABEL, SPOT_DIR_NAME } from '../../core/junction/design.ts';
import { byId, html, join, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { everySecond, type Timer } from '../../core/kit/time.ts';
import type { LampMap, LampSegment, LiveContext, LivePhase, LiveState } from '../../core/model/live.ts';
import { isCustomRef } from '../../core/model/lone-approach.ts';
import { COMPASS, type Compass, type SpotSolveResult } from '../../core/model/spot.ts';
import { flowArrows } from '../../core/phases/phase-icon.ts';
import { type Movement, possible } from '../../core/phases/phase-key.ts';
import { shownLamps } from '../signal/lamps.ts';
import { SEGMENT_WORD } from '../signal/segments.ts';
import { qvLiveState } from '../signal/signal.ts';

/** What a view needs of a state; others than the live ones may bring their own. */
interface ShownState {
  seg: LampSegment;
  /**
   * Only printed, never calculated with, so a text will do as well as a number.
   */
  remain: number | string;
  /**
   * Movements that remain green whatever seg says.
   */
  staying?: LampMap;
  /**
   * The name is shown only when the label is missing or empty.
   */
  phase: Partial<Pick<LivePhase, 'key' | 'label' | 'dir' | 'arms'>> & { name?: string; lamps: LampMap };
}

const SHOWN = { green: '#22c55e', yellow: '#f2c200', red: '#e8564a', none: '#9aa4af' } as const;

const cut = (text: string, length: number): string => [...text].slice(0, length).join('');

/**
 * With lamps for this approach, only its released movements are drawn; without them, a single
 * straight arrow stands for the barred approach, in full red during a red segment and pale
 * otherwise. The right-turn arrow is added in both cases, in a fixed grey.
 */
function approachArrows(from: Compass, state: ShownState | null): Markup {
  const lamps = shownLamps(state?.phase)[from];
  const staying = state?.staying?.[from];
  const colour = (mov: 'str' | 'left') => SHOWN[staying?.[mov] ? 'green' : (state?.seg ?? 'none')];
  // The phase's arms go along with the movement, so that possible can judge it against the roads
  // there are.
  const draw = (mov: Movement, shown: string) =>
    flowArrows(possible([{ from, mov }], state?.phase.arms), shown, 3.4);
  // Nothing released is one pale arrow; right turns are free.
  const barred = state?.seg === 'red' ? SHOWN.red : '#cfa6a2';
  return html`${lamps ? html`${lamps.left && draw('L', colour('left'))}${lamps.str && draw('T', colour('str'))}` : draw('T', barred)}${draw('R', '#7c8896')}`;
}

/** The roads of the plain cross, and where their names stand. */
const ROADS: Readonly<Record<Compass, { road: string; at: [x: number, y: number] }>> = {
  N: { road: 'M44 0h32v60H44z', at: [60, 8] },
  E: { road: 'M60 44h60v32H60z', at: [114, 63] },
  S: { road: 'M44 60h32v60H44z', at: [60, 117] },
  W: { road: 'M0 44h60v32H0z', at: [6, 63] },
};
/**
 * A phase that names no arms has all four roads. The result keeps the order of COMPASS, not that
 * of the arms.
 */
const roadsIn = (phase: { arms?: readonly string[] } | undefined): Compass[] =>
  COMPASS.filter((dir) => phase?.arms?.includes(dir) ?? true);

const secondsOf = (state: ShownState | null): string => (state ? `${state.remain}s` : '--');

/** The movements that release a lane of each type. */
const QV_TURN_ACTS: Readonly<Record<string, readonly ('str' | 'left' | 'right')[]>> = {
  straight: ['str'],
  left: ['left'],
  leftU: ['left'],
  usturn: ['left'],
  right: ['right'],
  sl: ['str', 'left'],
  variable: ['str', 'left'],
  sr: ['str', 'right'],
  lr: ['left', 'right'],
};

/** What a phase shows that releases an approach alone. */
const ALL = { str: true, left: true };

/**
 * Right turns are ignored here, so a pure right lane never counts as released and its caller must
 * colour it separately. An sr lane depends on str alone, an lr lane on left alone. Unknown lane
 * types are treated as straight.
 */
function isReleased(lamps: LampMap[Compass], turn: string): boolean {
  return (QV_TURN_ACTS[turn] ?? ['str']).some((act) => act !== 'right' && !!lamps?.[act]);
}

/** Shafts have no fill, and heads no stroke: the other one is their colour. */
function recolour(group: Element, colour: string): void {
  for (const path of group.querySelectorAll('path')) {
    const { style } = path;
    // The side that is none stays none, so the same test still picks the right property when the
    // lane is recoloured a second later.
    if (style.fill === 'none') style.stroke = colour;
    else if (style.stroke === 'none') style.fill = colour;
  }
}

/** What belongs to editing a drawing. */
const EDITING = '.sp-lane-q, .sp-lane-m, .sp-lane-add, .sp-sat-legend, .sp-center-name, .sp-arm-rot';

/**
 * Separate records, so that mounting a junction and a diagram under the same id does not stop the
 * other's timer.
 */
const junctionTimers: Record<string, Timer> = {};
const diagramTimers: Record<string, Timer> = {};

/** Draws at once and then each second, while the element is in sight; one timer an element. */
function keepCurrent(timers: Record<string, Timer>, id: string, draw: () => void): void {
  // Stopped before the element is looked up: a second mount must not leave two timers drawing, and
  // a mount whose element is gone must not leave the old one running.
  timers[id]?.stop();
  if (!byId(id)) return;
  draw();
  timers[id] = everySecond(id, draw);
}

const operations = {
  qvLiveJunctionSVG(context: LiveContext | null, state: ShownState | null): Markup {
    const colour = state ? SHOWN[state.seg] : '#c9d1d8';
    const label = cut(state?.phase.label || state?.phase.name || '无配时方案', 9);
    // The first phase of the context comes before the current one, so the roads stay the same
    // while the phases change. The current phase serves when there is no context or it has no
    // phases.
    const roads = roadsIn(context?.phases[0] ?? state?.phase);
    return html`<svg class="lv-cross" viewBox="0 0 120 120" role="img"><title>${context?.name ?? ''} 实时路口状态</title>
      <rect width="120" height="120" rx="8" fill="#16222c"/><path d="M44 44h32v32H44z${roads.map((dir) => ROADS[dir].road).join('')}" fill="#2b3c49"/>
      ${roads.map((from) => approachArrows(from, state))}
      <g class="lv-compass">${roads.map((dir) => html`<text x="${ROADS[dir].at[0]}" y="${ROADS[dir].at[1]}">${SPOT_DIR_NAME[dir]}</text>`)}</g>
      <rect x="23" y="44" width="74" height="32" rx="6" fill="#10181e" stroke="${colour}" stroke-width="1.4"/>
      <text x="60" y="56.5" font-size="8.5" fill="#fff">${label}</text><text x="60" y="70" font-size="11" font-weight="700" fill="${state ? colour : SHOWN.none}">${state ? SEGMENT_WORD[state.seg] : '无方案'} ${secondsOf(state)}</text></svg>`;
  },

  qvLiveJuncInfoHTML(_context: LiveContext | null, state: (ShownState & { i: number }) | null): Markup {
    if (!state) return html`<p class="qv-lj-none">无可用配时，无法模拟灯态</p>`;
    const rows = roadsIn(state.phase).map((approach) => {
      const lamps = shownLamps(state.phase)[approach];
      const staying = state.staying?.[approach];
      // Gives a list of one or none, so that the spread below drops movements without a lamp; if
      // both are missing, the row says 禁行. In a yellow segment a staying 直行 is still marked green,
      // while a released 左转 is yellow.
      const word = (mov: 'str' | 'left', name: string) =>
        lamps?.[mov] ? [html`<b class="lamp-${staying?.[mov] ? 'green' : state.seg}">${name}</b>`] : [];
      const words = [...word('str', '直行'), ...word('left', '左转')];
      return html`<p class="qv-lj-row">${SPOT_DIR_LABEL[approach]} ${words.length ? join(words, '/') : html`<span>禁行</span>`}</p>`;
    });
    // The index counts from 0, the card from 1.
    return html`<p class="qv-lj-phase">第 ${state.i + 1} 相位 · ${state.phase.label || state.phase.name || ''}</p><p class="qv-lj-big lamp-${state.seg}">${SEGMENT_WORD[state.seg]} ${state.remain}s</p>${rows}`;
  },

  /** Shows a junction's lamps in an element, with the card in that whose id ends in "-info", and keeps them current. */
  qvLiveJunctionMount(id: string, context: LiveContext): void {
    // The state is worked out anew at each draw, and the drawing and the card share it, so both
    // show the same second.
    keepCurrent(junctionTimers, id, () => {
      const state = qvLiveState(context);
      put(byId(id), qv.qvLiveJunctionSVG(context, state));
      put(byId(`${id}-info`), qv.qvLiveJuncInfoHTML(context, state));
    });
  },

  /** Colours the lanes of a finished channelisation drawing by what their lamps show. */
  qvLivePaintDiagram(id: string, state: ShownState | null): void {
    const drawing = byId(id);
    if (!drawing) return;
    const palette = qv.qvDiagPal();
    const { liveG, liveY, liveR, liveOff, liveFree, centerBox, centerSub } = palette;
    // The design last drawn under this id, which compassOf needs to turn a lane's arm into a
    // compass side.
    const design = qv.__qvDiagRes.get(id)?.res.s;
    const lit = state ? { green: liveG, yellow: liveY, red: liveR }[state.seg] : liveOff;
    const lamps = shownLamps(state?.phase);
    for (const lane of drawing.querySelectorAll<SVGElement>('.sp-lane-ic')) {
      const { arm = '', turn = 'variable' } = lane.dataset;
      const side = compassOf(design, arm);
      // When the phase releases one custom arm alone, lanes are matched by the arm's own reference
      // instead of the compass side, since two arms may share a side. That arm gets straight and
      // left; every other arm gets nothing.
      const alone = isCustomRef(state?.phase.dir);
      const shown = alone ? state?.phase.dir === arm && ALL : lamps[side];
      const released = !!state && !!shown && isReleased(shown, turn);
      const stays = released && isReleased(state.staying?.[side], turn);
      const barred = turn === 'right' ? liveFree : liveR;
      // First match wins: no state gives the off colour, a staying movement green, a released one
      // the colour of the segment, and the rest are barred. Right-turn lanes end up in that last
      // case, where barred is the free colour for them.
      recolour(lane, !state ? liveOff : stays ? liveG : released ? lit : barred);
    }
    for (const part of drawing.querySelectorAll<SVGElement>(EDITING)) part.style.display = 'none';
    // Searched within this drawing only, as each painted drawing has a group with this id. It is
    // created once and refilled at later paints, so the plates do not pile up.
    let centre = drawing.querySelector('#qvLvCenter');
    if (!centre) {
      // An element made without the SVG namespace would not be rendered inside the drawing.
      centre = document.createElementNS('http://www.w3.org/2000/svg', 'g');
      centre.id = 'qvLvCenter';
      drawing.append(centre);
    }
    const label = state && cut(state.phase.label || state.phase.name || '', 11);
    // Without a label, the line with the seconds moves up from 298 to 286 to sit in the middle of
    // the plate.
    put(
      centre,
      html`<rect x="226" y="249" width="108" height="62" rx="10" fill="${centerBox}" stroke="${lit}" stroke-width="2.5"/>${label && html`<text x="280" y="272" font-size="14" font-weight="600" fill="${centerSub}">${label}</text>`}<text x="280" y="${label ? 298 : 286}" font-size="21" font-weight="700" fill="${qv.inked(lit, palette)}">${state ? SEGMENT_WORD[state.seg] : '无配时'} ${secondsOf(state)}</text>`,
    );
  },

  /** Draws a solved design into an element once, and keeps the colours of its lanes current. */
  qvLiveDiagramMount(
    id: string,
    context: LiveContext | null,
    result?: SpotSolveResult | null,
    infoId = `${id}-info`,
  ): void {
    // Must come before the first paint, which colours lanes that are already drawn. Without a
    // result, whatever drawing the element holds is painted.
    if (result) qv.renderSpotDiagram(result, id);
    keepCurrent(diagramTimers, id, () => {
      const state: LiveState | null = qvLiveState(context);
      qv.qvLivePaintDiagram(id, state);
      put(byId(infoId), context ? qv.qvLiveJuncInfoHTML(context, state) : nothing);
    });
  },
};
/**
 * The type of this table extends Registry below, so an operation added here is typed on qv without
 * a second declaration.
 */
const table = { ...operations, QV_TURN_ACTS };
type JunctionViewTable = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends JunctionViewTable {}
}

export function install(): void {
  define(table);
  expose('__qvJuncTimers', () => junctionTimers);
  expose('__qvDiagTimers', () => diagramTimers);
}
