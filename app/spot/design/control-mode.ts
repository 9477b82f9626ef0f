/** Whether the junction times itself or follows an arterial, and the bar that says so. */

import { openedAlone } from '../../archive/schemes/scheme-design.ts';
import { isOpenJunction, passDesignTo, placeDesign } from '../../archive/sync/junction-change.ts';
import { timedAt } from '../../archive/sync/line-timing.ts';
import { isSameJunction, type NamedPlace } from '../../archive/sync/same-junction.ts';
import { spotDefault } from '../../core/junction/design.ts';
import { spotCtrlAlgoName } from '../../core/junction/solver-notes.ts';
import { isProposed } from '../../core/junction/suggested-greens.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { prepares, shows } from '../../core/kit/views.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import type { Running } from '../../live/timing/running.ts';
import { openedAs } from '../../shell/unsaved.ts';
import { edited } from './design-edit.ts';
import { leaveLostArterial, sourceLine } from './open-design.ts';

type LineLink = Pick<Line, 'id' | 'name' | 'savedAt'>;

interface ArterialEligibility {
  /** An arterial holds this junction, or the one that the design was opened from still exists. */
  ok: boolean;
  links: LineLink[];
  saved: boolean;
  srcLine: boolean;
  lineName: string;
}

interface ControlState {
  mode: SpotDesign['ctrlMode'];
  /** Cycle that the arterial last sent, s; 0 for none. */
  lineC: number;
  lineName: string;
  lineAt: string;
  hasLineMap: boolean;
}

const FOLLOWS =
  '单点独立运行：周期按所选算法最优生成；干线协调控制：周期跟随干线已同步的配时锁定，仅按流量比重新分配绿信比';
const UNLINKED =
  '该路口尚未在「干线优化」中关联并保存，只能按单点独立运行。请先把路口加入某条干线并保存，再回到此处选用干线协调控制。';

/** At a crossing one of the arterials times the junction. */
function governing(link: LineLink | undefined, s: SpotDesign): string | undefined {
  const line = link && qv.lineById(link.id);
  const it = line?.intersections.find((other) => isSameJunction(other, s));
  return it ? qv.qvGoverningPlace(it, line!).line.name : link?.name;
}

function showMode(mode: SpotDesign['ctrlMode']): void {
  const select = byId<HTMLSelectElement>('spotCtrlMode');
  if (select) select.value = mode;
}

/** Tells what the open design is timed for instead, when it isn't the junction's own. */
function setMode(mode: SpotDesign['ctrlMode']): string {
  const s = qv.spotEnsure();
  const part = openedAlone(s, qv.spotOpenEntry());
  if (!part) s.ctrlMode = mode;
  showMode(s.ctrlMode);
  edited();
  qv.spotLedgerTakeMode(mode);
  return part;
}

/** What the bar says in one state: the colour of the state, the words, and one way on. */
interface Bar {
  state: 'locked' | 'waiting' | 'alone';
  title: string;
  body: Markup;
  button?: Markup | false;
}

const barButton = (label: string, attributes: Markup): Markup =>
  html`<button type="button" class="text-btn"${attributes}>${label}</button>`;

function arterialBar(s: SpotDesign, ctrl: ControlState): Bar {
  if (ctrl.lineC > 0) {
    // Minimum greens may need more than the arterial gives.
    const { Cact = 0, cycSrc } = page.__spotRes ?? {};
    const longer =
      Cact > ctrl.lineC + 1 && html`<span class="text-warn">，最短绿灯放不下，实际 ${Cact}s</span>`;
    const run = runningNow(s);
    const isOther = run.by !== 'arterial' || Math.round(run.C) !== ctrl.lineC;
    const instead = isOther && html`；<span class="text-warn">${runsText(run)}</span>`;
    // Its phases may have no counterpart in the arterial.
    const isAdopted = cycSrc ? cycSrc === 'line' : ctrl.hasLineMap;
    const split = isAdopted ? ' · 相位时间已按干线方案覆写' : ' · 仅按各相位流量比重新分配绿信比';
    return {
      state: 'locked',
      title: '干线协调控制',
      body: html`周期锁定 <b>${ctrl.lineC}s</b>${longer}（来自「${ctrl.lineName || '干线'}」${ctrl.lineAt && ` · ${ctrl.lineAt}`}）${split}${instead}`,
      button: barButton('解除干线配时', on('click', 'spotClearLinePhases')),
    };
  }
  const { links, saved } = qv.spotArterialEligible();
  const unsaved = links.length > 0 && !saved;
  return {
    state: 'waiting',
    title: '干线协调控制（待同步）',
    body: html`干线尚未对本路口同步配时，当前仍按<b>${spotCtrlAlgoName(s.algo)}</b>最优周期生成；干线优化同步周期后会自动锁定为干线周期。${
      unsaved && html`<span class="text-warn">该干线配置尚未保存</span>，保存后周期才会锁定。`
    }`,
    button: barButton('同步到干线', on('click', 'spotToLineSync')),
  };
}

/** What the lamps do, whatever the design is meant for. */
const runningNow = (s: SpotDesign): Running => qv.qvRunsNow(qv.spotOpenEntry() ?? s);

const runsText = ({ name, pinned, C }: Running): Markup =>
  html`路口现${pinned ? '手动启用' : '运行'}「${name || '路口自身配时'}」（周期 <b>${C}s</b>）`;

/** The design is the junction's own, while the junction follows its arterial. */
function followingBar(run: Running, line: string, how: Markup): Bar {
  const isCoordinated = run.by === 'arterial';
  const beside = run.pinned ? '手动启用计划' : '干线时段外单点运行';
  return {
    state: 'waiting',
    title: isCoordinated ? '干线协调运行' : beside,
    body: html`${
      isCoordinated
        ? html`路口现随「${line}」运行（周期 <b>${run.C}s</b>）`
        : html`${runsText(run)}，未退出「${line}」的协调`
    }；此处是它的单点配时：${how}`,
    button: barButton('单点独立运行', on('click', 'spotCtrlLeaveLine')),
  };
}

/** How the junction's own timing comes about. */
function ownTiming(s: SpotDesign): Markup {
  const phases = s.__archCustomPhases?.length;
  if (phases)
    return html`按<b>台账自定义相位</b>配时（${phases} 个相位，周期 = Σ相位时长），不按公式重算；如需自动配时，请在路口档案把该时段切为「自适应相位」。`;
  const res = page.__spotRes?.s === s ? page.__spotRes : null;
  if (res?.manualTiming) return html`各相位绿灯${isProposed(res) ? '暂按建议值' : '由人工指定'}。`;
  if (res?.cycSrc === 'none') return html`尚无周期。`;
  const manualC = Math.round(num(s.manualC));
  return html`周期按<b>${spotCtrlAlgoName(s.algo)}</b>最优生成${manualC > 0 && `（人工指定 ${manualC}s 优先）`}。`;
}

function standaloneBar(s: SpotDesign, ctrl: ControlState): Bar {
  const how = ownTiming(s);
  const bar = { state: 'alone', title: '单点独立运行' } as const;
  const run = runningNow(s);
  // A colleague's junction follows an arterial that isn't here.
  if (run.follows) return followingBar(run, run.follows.name, how);
  if (!qv.spotArterialEligible().ok)
    return {
      ...bar,
      body: html`${how}<span class="text-quiet">该路口未在「干线优化」中关联，暂不参与干线协调</span>，只能单点独立运行。`,
      button: barButton('前往干线优化关联', on('click', 'switchTab', 'config')),
    };
  if (ctrl.lineC > 0 || ctrl.hasLineMap)
    return {
      ...bar,
      body: html`${how}<span class="text-warn">干线同步配时（${ctrl.lineC > 0 ? `${ctrl.lineC}s` : '—'}）已停用</span>，切回干线协调控制可恢复。`,
      button: barButton('恢复干线协调', on('click', 'spotCtrlToArterial')),
    };
  return { ...bar, body: how };
}

const operations = {
  /** The arterials that hold a junction. Where only its name is known, all that hold one of this name. */
  spotLineLinks(junction: string | NamedPlace): LineLink[] {
    const wanted = typeof junction === 'string' ? { name: junction } : junction;
    return state.lines
      .filter((line) => line.intersections.some((it) => isSameJunction(it, wanted)))
      .map(({ id, name, savedAt }) => ({ id, name, savedAt }));
  },

  spotArterialEligible(): ArterialEligibility {
    const s = qv.spotEnsure();
    const renamed = qv.spotLineLinks(s);
    // Arterials know a junction by its old name until the new one is saved.
    const links = renamed.length ? renamed : qv.spotLineLinks(openedAs(s));
    const srcLine = sourceLine(s) !== null;
    return {
      ok: links.length > 0 || srcLine,
      links,
      saved: links.some((link) => link.savedAt),
      srcLine,
      lineName: governing(links[0], s) || s.linePhases?.line || s.linePhases?.lineName || '',
    };
  },

  /** Brings the control-mode select in line with the design. */
  spotCtrlSyncSelect(): ArterialEligibility | undefined {
    const select = byId<HTMLSelectElement>('spotCtrlMode');
    const option = select?.querySelector<HTMLOptionElement>('option[value="arterial"]');
    if (!select || !option) return undefined;
    const eligible = qv.spotArterialEligible();
    leaveLostArterial();
    const line = eligible.lineName && `：${eligible.lineName}`;
    option.disabled = !eligible.ok;
    option.textContent = eligible.ok
      ? `干线协调控制（跟随干线周期${line}）`
      : '干线协调控制（该路口未在干线优化中关联，不可选）';
    const s = qv.spotEnsure();
    const { follows } = runningNow(s);
    const alone = select.querySelector<HTMLOptionElement>('option[value="standalone"]')!;
    const isChoice = !follows || s.ctrlMode === 'arterial';
    alone.textContent = isChoice ? '单点独立运行' : `单点配时（路口随「${follows.name}」协调）`;
    select.title = eligible.ok ? FOLLOWS : UNLINKED;
    showMode(s.ctrlMode);
    return eligible;
  },

  /** The arterial with which the open junction runs in its hours, whatever its design is timed for. */
  spotFollows(): Running['follows'] {
    return runningNow(qv.spotEnsure()).follows;
  },

  spotCtrlState(): ControlState {
    const { ctrlMode, linePhases, lineTimeMap } = qv.spotEnsure();
    return {
      mode: ctrlMode,
      lineC: Math.round(num(linePhases?.C)),
      lineName: linePhases?.line || linePhases?.lineName || '',
      lineAt: linePhases ? timedAt(linePhases) : '',
      hasLineMap: Object.keys(lineTimeMap ?? {}).length > 0,
    };
  },

  spotCtrlRender(): void {
    // A junction that has just lost its arterial has another timing, which ends here again.
    if (leaveLostArterial()) {
      qv.spotShow();
      return;
    }
    qv.spotCtrlSyncSelect();
    const s = qv.spotEnsure();
    const ctrl = qv.spotCtrlState();
    const bar = ctrl.mode === 'arterial' ? arterialBar(s, ctrl) : standaloneBar(s, ctrl);
    const tip = byId('spotCtrlTip');
    if (tip) tip.dataset.state = bar.state;
    put(tip, html`<span>控制模式：<b>${bar.title}</b></span> <span>${bar.body}</span>${bar.button}`);
  },

  onSpotCtrlModeChange(mode: string): void {
    qv.spotCtrlSyncSelect();
    const { mode: current } = qv.spotCtrlState();
    if (mode === current) {
      showMode(current);
      return;
    }
    if (mode === 'arterial') qv.spotCtrlToArterial();
    else qv.spotCtrlLeaveLine();
  },

  /** Takes the junction out of its arterial, once the user has agreed to what that ends. */
  spotCtrlLeaveLine(): void {
    const { mode, lineC, hasLineMap } = qv.spotCtrlState();
    const back = qv.spotArterialEligible().ok
      ? '数据保留，切回干线协调即可恢复'
      : '该干线不在当前工作区，退出后不能切回';
    const question = [
      '切换为「单点独立运行」后，本路口退出干线协调，以下内容将立即失效：',
      '',
      `① 干线同步周期${lineC > 0 ? `（${lineC}s）` : ''}不再锁定，改为按最优周期重新生成；`,
      `② 已采用的干线相位时间停用（${back}）；`,
      '③ 干线后续批量优化 / 同步周期不再写入本路口。',
      '',
      '确认切换为单点独立运行？',
    ].join('\n');
    const isTied = lineC > 0 || hasLineMap || !!runningNow(qv.spotEnsure()).follows;
    if (isTied && tolerate('confirm', () => confirm(question)) === false) showMode(mode);
    else qv.spotCtrlToStandalone();
  },

  spotCtrlToArterial(): void {
    if (!qv.spotArterialEligible().ok) {
      showMode('standalone');
      qv.showToast('该路口未在「干线优化」中关联，不能选用干线协调控制（请先把路口加入干线并保存）', 'error');
      qv.spotCtrlRender();
      return;
    }
    const s = qv.spotEnsure();
    qv.spotFollowLine(true);
    const part = setMode('arterial');
    const { lineC } = qv.spotCtrlState();
    const timing = lineC > 0 ? `周期锁定为干线 ${lineC}s` : '干线尚未同步配时，暂按最优周期生成';
    const beside = `此处仍是「${part}」的单点配时，不随干线时才运行`;
    qv.showToast(`已切换为干线协调控制：${part ? beside : timing}`);
    const how = lineC > 0 ? `（周期锁定 ${lineC}s）` : '（干线未同步，暂按最优周期）';
    qv.qvAudit('单点', '控制模式', `路口「${s.name || '未命名'}」控制模式改为干线协调控制${how}`);
  },

  /** What the arterial sent stays in the design, so that switching back restores it. */
  spotCtrlToStandalone(): void {
    const s = qv.spotEnsure();
    const isKnown = !!qv.spotOpenEntry();
    qv.spotFollowLine(false);
    setMode('standalone');
    const isOptimum = page.__spotRes?.cycSrc === 'formula';
    qv.showToast(
      isKnown
        ? `已切换为单点独立运行：${isOptimum ? '周期按最优重新生成，' : ''}干线优化对该路口将失效`
        : `${isOptimum ? '周期已按最优重新生成；' : ''}路口还没有台账，请先保存到路口台账，再切换为单点独立运行`,
    );
    if (!isKnown) return;
    qv.qvAudit('单点', '控制模式', `路口「${s.name || '未命名'}」改为单点独立运行，干线同步配时失效`);
  },

  /** Opens an arterial's junction in the design, with its archive entry when it has one. */
  spotSyncFromJunction(junction: Intersection, lineId?: string | null, index?: number): void {
    const s = qv.spotEnsure();
    const src = { lineId: lineId || '', idx: Math.trunc(num(index)) };
    const name = junction.name ?? '';
    const entry = qv.qvEntryOf(junction);
    if (!isOpenJunction(s, junction, src)) {
      // Lanes, flows and road names are those of the junction that was open.
      const { type, arms } = spotDefault();
      if (!entry) Object.assign(s, { type, arms });
      passDesignTo(s, junction, entry);
    }
    if (entry) {
      qv.spotLedgerApplyToSpot(entry);
      qv.showToast(`已载入「${name}」的路口台账配时方案`);
    }
    s.src = src;
    placeDesign(s);
    qv.spotAutoArmNames(s);
    qv.renderSpot();
    qv.qvSpotMarkSaved();
  },
};
type ControlModeOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ControlModeOperations {}
}

export function install(): void {
  define(operations);
  shows(['moment', 'archive'], 'spotCtrlTip', 'spotCtrlRender');
  prepares(['line', 'lines'], () => {
    if (state.spot && leaveLostArterial() && byId('spotCalc')?.checkVisibility()) qv.spotShow();
  });
}
