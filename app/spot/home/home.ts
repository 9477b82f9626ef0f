/** The two views of the tab, the home map with its list and the open design, and the ways between them. */
import './home.css';
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { on, tellGone } from '../../core/kit/events.ts';
import { byId, html, type Markup, nothing, put, setText, show } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { every, type Timer } from '../../core/kit/time.ts';
import { shows } from '../../core/kit/views.ts';
import type { ArchivePeriod } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { optimisePeriod, page, whenReady } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { leaveDesign, openedAs } from '../../shell/unsaved.ts';
import { homeJunction } from './home-map.ts';

const windowOf = ({ start, end }: ArchivePeriod): string => `${start || '00:00'}–${end || '23:59'}`;

/** Which period of the archive is being optimised, while the open design is that entry's. */
function periodTip(s: SpotDesign): Markup {
  const { __qvOptFromPeriod: period, __qvOptFromLedgerName: name, __qvOptFromLedgerId: id } = page;
  if (!period?.name || (name && name !== openedAs(s).name)) return nothing;
  const hint = '改流量/配时后点「保存到路口台账」自动回写档案该时段';
  return html`<span class="chip" title="${hint}">🕒 当前优化时段：<b>${period.name}</b> ${windowOf(period)} · ${hint}</span>${
    id &&
    html`<button type="button" class="btn small text"${on('click', 'qvOptSwitchPeriod')}>切换时段</button>`
  }`;
}

/** The tab is being entered for the open design. */
let entersDesign = false;

function showPart(part: 'spotHome' | 'spotCalc'): void {
  show(byId('spotHome'), part === 'spotHome');
  show(byId('spotCalc'), part === 'spotCalc');
}

/** The name of the junction that the design view shows. */
let shown: string | undefined;
const noteShown = (): void => {
  shown = openedAs(qv.spotEnsure()).name;
};

/** Another junction begins at its drawing; the same one keeps its place. Two new ones have no names yet to differ by. */
function showFromTop(s: SpotDesign, isNew: boolean): void {
  if (isNew || openedAs(s).name !== shown)
    for (const part of document.querySelectorAll('html, #spotCalc, .spot-drawings, .spot-side'))
      part.scrollTop = 0;
  noteShown();
}

let schemeClock: Timer | null = null;

const operations = {
  renderSpotHome(): void {
    showPart('spotHome');
    if (!qv.qvGateTab('spot')) return;
    qv.renderSpotTree();
    qv.renderSpotHomeList();
    qv.spotHomeInitMap();
  },

  /** For whoever shows a design next: the home view, which that would hide again, takes long to draw. */
  spotEnterDesign(): boolean {
    if (byId('tab-spot')?.classList.contains('active')) return true;
    showPart('spotCalc');
    entersDesign = true;
    try {
      return qv.switchTab('spot');
    } finally {
      entersDesign = false;
    }
  },

  /** Shows the open design, whoever changed it last. */
  spotOpenCalc(isNew = false): void {
    showPart('spotCalc');
    const s = qv.spotEnsure();
    setText('spotCalcName', s.name || '未命名路口');
    put(byId('spotCalcTip'), periodTip(s));
    qv.renderSpot();
    qv.spotSchemesHydrate();
    qv.spotRenderSchemes();
    qv.spotLineSyncBanner();
    showFromTop(s, isNew);
    schemeClock?.stop();
    schemeClock = every(1000, 'spotCalc', () => qv.spotSchemeClockTick());
  },

  /** Opens an archive entry, for one of its periods if one is given. */
  openSpotFromLedger(id: string, chosen: ArchivePeriod | null = null): void {
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) {
      qv.showToast('未找到该路口台账', 'error');
      return;
    }
    // It may have changed while the user was asked about unsaved work.
    const period = chosen?.name ? entry.periods?.find(({ name }) => name === chosen.name) : null;
    if (period === undefined) {
      tellGone(`时段「${chosen!.name}」`, '删除或改名');
      return;
    }
    if (!qv.spotEnterDesign()) return;
    if (period?.name) optimisePeriod(period, id, entry.name || '');
    else optimisePeriod();
    qv.spotLedgerApplyToSpot(entry, period);
    tolerate('archiveActiveScheme', () => {
      if (qv.archiveActiveScheme(entry)?.source !== 'arterial') return;
      const follows = qv.spotEnsure().ctrlMode === 'arterial';
      qv.showToast(`该路口当前生效为干线下发方案${follows ? '（控制模式：干线协调控制）' : ''}`);
    });
    qv.spotOpenCalc();
    if (period?.name)
      qv.showToast(
        `已按「${period.name}」时段（${windowOf(period)}）同步流量、车道与相位信息，保存后自动回写档案该时段`,
      );
  },

  spotHomeBack(): void {
    leaveDesign('离开这一页', () => {
      optimisePeriod();
      qv.renderSpotHome();
    });
  },

  qvOptSwitchPeriod(): void {
    if (page.__qvOptFromLedgerId) qv.archiveGoOptimize(page.__qvOptFromLedgerId);
    else qv.showToast('当前不在档案时段优化中', 'error');
  },

  /** Opens an arterial junction of the home map in the design. */
  spotMapJunctionCalc(i: number): void {
    const junction = homeJunction(i);
    if (!junction) return;
    const { ref, lineRef } = junction;
    if (!lineRef) {
      qv.showToast('该路口暂无所属干线信息', 'error');
      return;
    }
    const index = placeInLine(lineRef.id, ref);
    if (index < 0) tellGone(`路口「${ref.name}」`);
    else qv.openIntersectionSpot(lineRef.id, index);
  },

  showSpotHome(): void {
    qv.renderSpotHome();
  },
};
type HomeOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HomeOperations {}
}

export function install(): void {
  define(operations);
  shows(['entry'], 'tab-spot', () => {
    if (!entersDesign) qv.renderSpotHome();
  });
  // A save may have named it.
  shows(['archive'], 'spotCalc', noteShown);
  // A design that was left open goes on with its archive period.
  whenReady('spotPeriod', () => {
    const s = qv.spotEnsure();
    const entry = qv.spotOpenEntry();
    const period = entry?.periods?.find(({ name }) => name === s.__period);
    if (entry && period) optimisePeriod(period, entry.id, entry.name);
  });
}
