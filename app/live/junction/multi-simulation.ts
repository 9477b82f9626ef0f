/** 在线模拟: archive entries side by side, each under the scheme that is in force now. */
import './animation.css';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { each, everySecond, inSlices, type Timer } from '../../core/kit/time.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { qvClockSec, qvClockText } from '../signal/clock.ts';
import { type AnimSim, qvAnimState, schemeSim } from '../timing/anim-model.ts';
import { LAMP_WORD, qvAnimCardSVG, qvAnimTLInner } from './anim-drawing.ts';
import { isInSight, simNow } from './lamp-animation.ts';

/**
 * Lays out the chosen junctions of the archive as cards in a dialog and redraws them on a timer.
 * Opening settles the list of ids, empties the remembered simulations and starts the timer; adding
 * and removing change only that list and then render. A render first puts empty cards for the
 * leading ids, then fills those in sight from the scheme in force at that moment. What
 * `qvSimSimOf` finds is remembered by entry and scheme until the next opening.
 */
const DIALOG = 'qvSimModal';
const GRID = 'qvSimGrid';
const CHOICE = 'qvSimSel';

/** The entries shown, in their order; kept until the page is left. */
let qvSimItems: string[] = [];
/** What each entry does under each of its schemes, found once an opening. */
const __qvSimSims = new Map<string, AnimSim | null>();
/**
 * Held so that opening again can stop the former timer; otherwise both would render the same grid.
 */
let timer: Timer | null = null;
/** So many cards at a time: the archive may hold thousands of junctions. */
const PART = 24;
/**
 * The limit of cards laid out: 24 after opening, then 48, 72 and so on, one step for each render
 * that finds the last card in sight.
 */
let drawn = PART;

const allIds = (): string[] => qv.qvVisibleLedger().map((entry) => entry.id);
/**
 * Searches the whole ledger, not just its visible part; undefined when the entry is gone.
 */
const entryOf = (id: string): ArchiveEntry | undefined => state.spotLedger.find((entry) => entry.id === id);

/**
 * One `now` serves both the clock and the lamp, so the two on a card belong to the same moment.
 */
function content(entry: ArchiveEntry, now: Date): Markup {
  const { name, scheme, C, phases } = qv.qvRunsNow(entry);
  const sim = simNow(entry);
  const shown = qvAnimState(sim, qvClockSec(now));
  const figure = sim.C
    ? qvAnimCardSVG(sim, shown, { light: qv.qvDiagIsLight() })
    : html`<span class="hint">无动画</span>`;
  // Without a scheme in force a cycle may still be known: C=90 adds the bracket with the
  // junction's own 90 s, C=0 leaves it out.
  const timing = name
    ? `C=${C || '-'}s · ${phases.list.length} 相位${scheme?.fromTemplate ? ' · 模板方案' : ''}`
    : `当前无生效时段方案${C ? `（路口自身配时 C=${C}s）` : ''}`;
  return html`<header><b title="${entry.name}">${entry.name}</b><time>${qvClockText(now)}</time></header>
    <div class="sm-body"><div class="sm-figure">${figure}</div><div><b class="${!name && 'lamp-red'}">${name ? `生效：${name}` : '无方案'}</b><p class="hint">${timing}</p>
    <p class="sm-phase">${shown && html`${shown.phase.label} · <b class="lamp-${shown.seg}">${LAMP_WORD[shown.seg]} ${shown.remain}s</b>`}</p></div></div>
    <footer><div class="an-line">${sim.C > 0 && qvAnimTLInner(sim, shown)}</div><button type="button" class="text-btn"${on('click', 'qvSimRemove', entry.id)}>移除</button></footer>`;
}

const operations = {
  qvSimOpen(): void {
    qv.qvEnsureSchemesAll();
    const ids = new Set(allIds());
    // The former choice keeps its order and loses what is no longer visible: A, B, C without B
    // becomes A, C. If nothing is left, all visible entries are taken.
    qvSimItems = qvSimItems.filter((id) => ids.has(id));
    if (!qvSimItems.length) qvSimItems = [...ids];
    drawn = PART;
    __qvSimSims.clear();
    const choices = qv.qvVisibleLedger();
    qv.qvModal(
      DIALOG,
      '多路口在线运行模拟',
      html`<div class="sm-ops"><select id="${CHOICE}" aria-label="路口">${!choices.length && html`<option value="">（暂无台账路口）</option>`}</select><button type="button" class="btn small secondary"${on('click', 'qvSimAdd')}>＋ 加入模拟</button><button type="button" class="btn small"${on('click', 'qvSimAddAll')}>全部加入</button></div><div id="${GRID}" class="sm-grid"></div>`,
      { width: 'wide' },
    );
    const select = byId<HTMLSelectElement>(CHOICE);
    const offer = ({ id, name }: ArchiveEntry) => select?.append(new Option(name, id));
    // The options come in slices, and the filling ends once the select has left the page.
    void inSlices(each(choices, offer), () => !!select?.isConnected);
    timer?.stop();
    qv.qvSimRender();
    timer = everySecond(GRID, () => qv.qvSimRender());
  },

  qvSimAdd(): void {
    const id = byId<HTMLSelectElement>(CHOICE)?.value;
    // An id is taken once only, since it is also the key of its card; the empty option adds
    // nothing.
    if (id && !qvSimItems.includes(id)) qvSimItems.push(id);
    qv.qvSimRender();
  },
  qvSimAddAll(): void {
    qvSimItems = allIds();
    qv.qvSimRender();
  },
  qvSimRemove(id: string): void {
    qvSimItems = qvSimItems.filter((shown) => shown !== id);
    qv.qvSimRender();
  },
  qvSimItemsGet: (): string[] => [...qvSimItems],

  qvSimRender(): void {
    const now = new Date();
    // More follow as the last one comes into sight.
    const last = byId(GRID)?.lastElementChild;
    // Measured on the cards of the previous render, so it must come before the grid is written
    // again. An empty grid or the hint has no such card and leaves the limit alone.
    if (last?.matches('.sm-card') && isInSight(last)) drawn += PART;
    // Ids without an entry drop out here, so cards and `entries` match one to one and the index
    // below finds the right entry.
    const entries = qvSimItems.slice(0, drawn).flatMap((id) => entryOf(id) ?? []);
    const none = html`<p class="empty">请先加入路口进行在线运行模拟（可「全部加入」）。</p>`;
    // Cards fill themselves as they come into sight.
    const cards = entries.map(
      ({ id }) => html`<article class="sm-card" data-key="${id}" data-live="${id}"></article>`,
    );
    put(byId(GRID), cards.length ? html`${cards}` : none);
    const shown = [...(byId(GRID)?.querySelectorAll('.sm-card') ?? [])];
    for (const [i, element] of shown.entries()) {
      if (!isInSight(element)) continue;
      element.classList.toggle('none', !qv.qvRunsNow(entries[i]).name);
      put(element, content(entries[i], now));
    }
  },

  qvSimSimOf(entry: ArchiveEntry | null, scheme: TimingScheme | null): AnimSim | null {
    if (!entry || !scheme) return null;
    const key = `${entry.id}@${scheme.id || scheme.name || ''}`;
    let sim = __qvSimSims.get(key);
    // Only undefined means not asked yet. A stored null is an answer too and isn't worked out
    // again.
    if (sim === undefined) {
      sim = schemeSim(entry, scheme);
      __qvSimSims.set(key, sim);
    }
    return sim;
  },
};
type SimulationOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SimulationOperations {}
}

export function install(): void {
  define({ ...operations, __qvSimSims });
  // Handed out through a function because opening, adding all and removing replace the array; the
  // value itself would soon be a stale list.
  expose('qvSimItems', () => qvSimItems);
}
