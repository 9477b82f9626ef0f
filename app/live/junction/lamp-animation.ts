/** 信号动画: the lamps of the open design and of archive entries, each played from 0:00 of the day. */
import './animation.css';
import { on, value } from '../../core/kit/events.ts';
import { byId, html, type Markup, nothing, put, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { everySecond, type Timer } from '../../core/kit/time.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import { num } from '../../core/model/numbers.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { qvClockSec, qvClockText } from '../signal/clock.ts';
import { qvLiveOffsetAt } from '../signal/glide.ts';
import { qvLiveLamps } from '../signal/lamps.ts';
import {
  type AnimSim,
  drawnDesign,
  qvAnimSimOf,
  qvAnimState,
  qvSegOf,
  solveDesign,
  untimed,
  withTiming,
} from '../timing/anim-model.ts';
import { qvAnimCardSVG, qvAnimTLInner } from './anim-drawing.ts';

/** Stands for the open design among the ids of archive entries. */
const CURRENT = '__cur';
const SINGLE = 'qvAnimModal';
const DUAL = 'qvAnimModal2';
const GRID = 'qvAnimGrid';

let items: string[] = [];
let sims = new Map<string, AnimSim>();
/** Offsets that the user tries. */
const typed = new Map<string, number>();
/** How many of the items have had their turn. */
let drawn = 0;
let timer: Timer | null = null;

/** A part of an element's id. */
const idKey = (id: string): string => id.replace(/[^\w-]/g, '_');

/** What an entry's lamps show everywhere else. */
export function simNow(entry: ArchiveEntry): AnimSim {
  const sim = untimed(entry.name, entry.plan ?? null);
  const lamps = qv.qvLiveCtxOfEntry(entry);
  if (!lamps) return sim;
  const { phases, C, src } = lamps;
  return { ...sim, phases, C, src, offset: Math.round(qvLiveOffsetAt(lamps)) };
}

function currentSim(): AnimSim {
  const design = structuredClone(qv.spotEnsure());
  const sim = untimed(design.name || '当前路口', design);
  return withTiming(sim, page.__spotRes ?? solveDesign(design), '当前单点设计');
}

function about(id: string, sim: AnimSim): Markup {
  const timing = sim.C ? `C=${sim.C}s · ${sim.phases.length} 相位` : '无可用配时';
  return html`${timing} · 相位差 <input type="number" min="0" max="${FIELD_MAX.seconds}" value="${sim.offset}" aria-label="相位差"${on('change', 'qvAnimSetOff', id, value)}> s${sim.src && ` · ${sim.src}`}`;
}

/** Small cards leave out the far ends of two roads. */
function card(id: string, sim: AnimSim, small: boolean): Markup {
  const key = idKey(id);
  return html`<article class="an-card" id="qvAnim_${key}"><header><b title="${sim.name}">${sim.name || '未命名'}</b><time id="qvAnimC_${key}"></time></header>
    <p id="qvAnimP_${key}">${about(id, sim)}</p>
    <svg id="qvAnimD_${key}" viewBox="${small ? '0 54 560 452' : '0 0 560 560'}"></svg><div class="an-line" id="qvAnimT_${key}"></div></article>`;
}

/** In sight, or so near that scrolling finds it filled. */
export const isInSight = (element: Element): boolean => {
  const { top, bottom } = element.getBoundingClientRect();
  return bottom > -innerHeight && top < 2 * innerHeight;
};

/** So many cards at a time: the archive may hold thousands of junctions. */
const PART = 24;
let isDual = false;

/** Finds out what the next junctions do, and gives their cards. */
function nextCards(): Markup[] {
  const next = items.slice(drawn, drawn + PART);
  drawn += next.length;
  return next.flatMap((id) => {
    const entry = state.spotLedger.find((known) => known.id === id);
    const sim = id === CURRENT ? currentSim() : entry && simNow(entry);
    if (!sim) return [];
    sims.set(id, sim);
    return card(id, sim, isSmall());
  });
}

const isSmall = (): boolean => !isDual && sims.size > 1;

/** What a junction does now: its plan may change, and its offset glide. An offset that the user has typed stays. */
function follow(id: string, sim: AnimSim): AnimSim {
  const entry = state.spotLedger.find((known) => known.id === id);
  if (!entry) return sim;
  const now = simNow(entry);
  const fresh = { ...now, offset: typed.get(id) ?? now.offset };
  sims.set(id, fresh);
  put(byId(`qvAnimP_${idKey(id)}`), about(id, fresh));
  return fresh;
}

/** More cards follow as the last one comes into sight. */
function grow(grid: Element): void {
  while (drawn < items.length && grid.lastElementChild && isInSight(grid.lastElementChild)) {
    const part = document.createElement('div');
    put(part, html`${nextCards()}`);
    grid.append(...part.children);
  }
}

function open(dual: boolean): void {
  isDual = dual;
  const cards = nextCards();
  const missing = items.length ? '暂无可模拟路口。' : '暂无可模拟路口：请先在单点优化中保存路口台账。';
  const grid = html`<div id="${GRID}" class="an-grid${dual && ' dual'}">${cards.length ? cards : html`<p class="empty">${missing}</p>`}</div>`;
  // Both dialogs use the same names inside: the other one is emptied.
  const [shown, other] = dual ? [DUAL, SINGLE] : [SINGLE, DUAL];
  qv.qvCloseModal(other);
  put(byId(other), nothing);
  if (dual)
    qv.qvModal(
      shown,
      '双路口信号灯对比模拟（并排 · 0:00 起算 · 含相位差过渡）',
      html`<p class="hint">并排对比两个路口的信号灯状态与相位差过渡。</p>${grid}`,
      { width: 'wide' },
    );
  else
    qv.qvModal(
      shown,
      '路口信号灯动画模拟（0:00 起算 · 含相位差过渡）',
      html`<div class="an-ops"><button type="button" class="btn small"${on('click', 'qvAnimOpen', [], { dual: true })}>⇋ 并排对比双路口</button></div>${grid}`,
      { width: 'wide' },
    );
}

const operations = {
  /** Shows the lamps of the open design, or of the given archive entries, through a cycle. */
  qvAnimOpen(ids?: readonly string[] | null, { dual = false }: { dual?: boolean } = {}): void {
    const all = qv.qvVisibleLedger().map((entry) => entry.id);
    const chosen = ids?.length ? ids : qv.qvSimItemsGet();
    items = [...(chosen.length ? chosen : all)];
    if (byId('spotCalc')?.checkVisibility() && state.spot && !items.includes(CURRENT)) items.unshift(CURRENT);
    if (dual) for (const id of all) if (items.length < 2 && !items.includes(id)) items.push(id);
    sims = new Map();
    typed.clear();
    drawn = 0;
    open(dual);
    timer?.stop();
    qv.qvAnimRender();
    timer = everySecond(GRID, () => qv.qvAnimRender());
  },

  /** Tries an offset in the open dialog; nothing is stored. */
  qvAnimSetOff(id: string, value: unknown): void {
    const sim = sims.get(id);
    if (sim) sim.offset = Math.max(0, Math.round(num(value)));
    if (sim) typed.set(id, sim.offset);
    qv.qvAnimRender();
  },

  qvAnimRender(): void {
    const grid = byId(GRID);
    if (!grid) return;
    grow(grid);
    const now = new Date();
    for (const [id, known] of sims) {
      const key = idKey(id);
      const element = byId(`qvAnim_${key}`);
      if (!element || !isInSight(element)) continue;
      const sim = follow(id, known);
      const shown = qvAnimState(sim, qvClockSec(now));
      if (!byId(`qvAnimD_${key}`)?.firstChild) {
        const design = drawnDesign(sim.plan);
        if (design) qv.renderSpotDiagram(design, `qvAnimD_${key}`);
        element.classList.toggle('dim', !design);
      }
      qv.qvLivePaintDiagram(`qvAnimD_${key}`, shown);
      setText(`qvAnimC_${key}`, qvClockText(now));
      put(byId(`qvAnimT_${key}`), qvAnimTLInner(sim, shown));
    }
  },
};
const table = {
  ...operations,
  qvLampOf: qvLiveLamps,
  qvSegOf,
  qvAnimSimOf,
  qvAnimState,
  qvAnimCardSVG,
  qvAnimTLInner,
};
type AnimationTable = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends AnimationTable {}
}

export function install(): void {
  define(table);
}
