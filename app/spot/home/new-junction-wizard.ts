/**
 * The new-junction wizard: shape, lanes and flows, timing. It works on the open design, and puts back the one that
 * was open before when it is broken off.
 */

import { passDesignTo, placeDesign } from '../../archive/sync/junction-change.ts';
import { SPOT_DIR_LABEL, spotArmsOf } from '../../core/junction/design.ts';
import { closedTurns, leadOn } from '../../core/junction/open-turns.ts';
import { missingIn } from '../../core/junction/solver-notes.ts';
import { byId, html, type Markup, put, setText } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { clamp, sum } from '../../core/model/numbers.ts';
import type {
  Compass,
  LaneType,
  SpotArm,
  SpotDesign,
  SpotShape,
  SpotSolveResult,
} from '../../core/model/spot.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { edited } from '../design/design-edit.ts';
import { lanesStep, NEXT, resultStep, shapeStep, type WizardArm } from './new-junction-steps.ts';

interface WizardState {
  /** The open design as it was before. */
  orig: SpotDesign;
  type: SpotShape;
  arms: Partial<Record<Compass, WizardArm>>;
  finished: boolean;
  /** Shows the current step again. */
  reopen: () => void;
}

let __spotWiz: WizardState | null = null;

const DEFAULT_ARM: WizardArm = { lanes: 3, flow: 800 };
const SHARE: Partial<Record<LaneType, number>> = { left: 0.25, straight: 0.6, right: 0.15 };

/** An approach whose lanes share its flow as their kinds usually do. */
export function spotWizMakeArm(dir: Compass, lanes?: number, flow?: number): SpotArm {
  const count = clamp(Math.round(lanes || 1), 1, 8);
  const total = Math.max(0, Math.round(flow || 0));
  const types: LaneType[] = Array(count).fill('straight');
  if (count > 1) types[0] = 'left';
  if (count > 2) types[count - 1] = 'right';
  const shares = types.map((t) => SHARE[t]!);
  const all = sum(shares);
  return {
    name: SPOT_DIR_LABEL[dir],
    crossLen: 20,
    lanes: types.map((t, i) => ({ t, q: Math.round((total * shares[i]) / all) })),
  };
}

/** Takes over what stands in the fields of the second step, while it is shown. */
function readArms({ type, arms }: WizardState): void {
  for (const dir of spotArmsOf(type)) {
    const typed = (what: string) => byId<HTMLInputElement>(`sw_${what}_${dir}`)?.value;
    const [lanes, flow] = [typed('lane'), typed('flow')];
    if (lanes === undefined || flow === undefined) continue;
    arms[dir] = {
      lanes: clamp(Math.round(Number(lanes) || 1), 1, 8),
      flow: Math.max(0, Math.round(Number(flow) || 0)),
    };
  }
}

/**
 * Shows the junction timed in the design view. Where the flows are beyond every formula it starts with proposed
 * greens.
 */
function timeJunction(): SpotSolveResult | null {
  const solved = tolerate('spotWizStep3', () => {
    qv.spotOpenCalc(true);
    qv.spotCalcFromUI();
    if (page.__spotRes?.noCalc) {
      qv.spotEnsure().__greensProposed = true;
      edited();
    }
    return page.__spotRes;
  });
  return solved ?? null;
}

const operations = {
  spotWizMakeArm,

  spotWizModal(title: string, body: Markup): void {
    setText('spotNewWizardTitle', title);
    put(byId('spotNewWizardBody'), body);
    byId('spotNewWizard')?.classList.add('open');
  },

  spotWizCloseModal(): void {
    byId('spotNewWizard')?.classList.remove('open');
  },

  spotWizStart(name = '', lat?: number, lng?: number): void {
    const s = qv.spotEnsure();
    const orig = structuredClone(s);
    passDesignTo(s, { name });
    if (Number.isFinite(lat) && Number.isFinite(lng)) [s.lat, s.lng] = [lat, lng];
    placeDesign(s);
    __spotWiz = {
      orig,
      type: s.type || 'cross',
      arms: {},
      finished: false,
      reopen: qv.spotWizStep1,
    };
    qv.spotWizStep1();
  },

  spotWizStep1(): void {
    if (!__spotWiz) return;
    readArms(__spotWiz);
    __spotWiz.reopen = qv.spotWizStep1;
    qv.spotWizModal('新建路口 · 第 1 步 选择形状', shapeStep(__spotWiz.type));
  },

  spotWizSetType(type: SpotShape): void {
    if (!__spotWiz) return;
    qv.spotEnsure().type = type;
    __spotWiz.type = type;
    for (const dir of spotArmsOf(type)) __spotWiz.arms[dir] ??= { ...DEFAULT_ARM };
    qv.spotWizStep2();
  },

  spotWizStep2(): void {
    if (!__spotWiz) return;
    __spotWiz.reopen = qv.spotWizStep2;
    qv.spotWizModal('新建路口 · 第 2 步 车道与流量', lanesStep(__spotWiz.type, __spotWiz.arms));
  },

  spotWizGoStep3(): void {
    if (!__spotWiz) return;
    readArms(__spotWiz);
    qv.spotWizStep3();
  },

  spotWizBuildArms(): void {
    if (!__spotWiz) return;
    const s = qv.spotEnsure();
    const { type, arms } = __spotWiz;
    delete s.__manualGreen;
    delete s.__greensProposed;
    if (type === 'custom') s.carms = [];
    else
      s.arms = Object.fromEntries(
        spotArmsOf(type).map((dir) => {
          const { lanes, flow } = arms[dir] ?? DEFAULT_ARM;
          const arm = spotWizMakeArm(dir, lanes, flow);
          // Nobody goes straight on from a side road: one lane for each turn carries half.
          if (lanes === 2 && closedTurns(type, dir).includes('T'))
            arm.lanes.forEach((lane, i) => {
              lane.q = i ? Math.floor(flow / 2) : Math.ceil(flow / 2);
            });
          return [dir, { ...arm, lanes: leadOn(type, dir, arm.lanes) }];
        }),
      ) as SpotDesign['arms'];
  },

  /** Builds the junction and shows it timed, behind the dialog. */
  spotWizStep3(): void {
    if (!__spotWiz) return;
    __spotWiz.reopen = qv.spotWizStep3;
    qv.spotWizBuildArms();
    qv.spotWizModal('新建路口 · 第 3 步 优化配时结果', resultStep(__spotWiz.type, timeJunction()));
  },

  /** Leaves the new junction open in the design view. It counts as unsaved until it is in the archive. */
  spotWizFinish(): void {
    if (!__spotWiz) return;
    qv.spotWizBuildArms();
    const res = timeJunction();
    const s = qv.spotEnsure();
    const { name } = s;
    qv.qvAudit('单点', '新建路口', `向导完成并保存路口「${name || '未命名'}」类型=${__spotWiz.type}`);
    __spotWiz.finished = true;
    qv.spotWizCloseModal();
    const untimed = !res?.phases.length && `尚无配时：${NEXT[missingIn(s)]}`;
    if (name) qv.showToast(`新建路口「${name}」${untimed || '已生成配时，尚未保存到路口台账'}`);
    else
      qv.showToast(['新路口还没有名称，尚未列入路口台账；命名后请保存', untimed].filter(Boolean).join('。'));
  },

  spotWizAbort(): void {
    if (__spotWiz) {
      state.spot = structuredClone(__spotWiz.orig);
      page.__spotRes = null;
    }
    qv.renderSpotHome();
    qv.spotWizCloseModal();
    __spotWiz = null;
    qv.showToast('已取消新建路口');
  },

  spotWizTryClose(): void {
    if (!__spotWiz || __spotWiz.finished) {
      qv.spotWizCloseModal();
      return;
    }
    readArms(__spotWiz);
    qv.qvAskSave({
      title: '新建路口未保存',
      msg: html`新建路口尚未完成保存，关闭后将丢失当前配置。<br>是否先保存当前配置？`,
      okText: '保存并退出',
      discardText: '不保存退出',
      onSave: qv.spotWizFinish,
      onDiscard: qv.spotWizAbort,
      onCancel: __spotWiz.reopen,
    });
  },
};
type WizardOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends WizardOperations {}
}

export function install(): void {
  define(operations);
  expose('__spotWiz', () => __spotWiz);
}
