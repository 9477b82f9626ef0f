/** Controls ask for a right before they call anything: nothing has changed yet when it is refused. */
import { askBeforeCalls } from '../core/kit/events.ts';
import { type OpName, qv } from '../core/kit/registry.ts';
import { changed } from '../core/kit/views.ts';
import { QV_GUARDS } from './guards.ts';
import type { PageKey, Right } from './rights.ts';

type Row = readonly [label: string, ...operations: OpName[]];

/** They replace arterials, plans and archive, as 打开文件 does. */
const RESTORE: Row = ['恢复初始档案', 'qvArchiveRestoreSeed', 'qvArchiveSeedUndo', 'qvArchiveSeedDo'];

/** What only controls ask for: the program itself may call these at any time. Whatever asks by itself is not listed. */
const CONTROLS: readonly (readonly [PageKey | readonly PageKey[], Right, readonly Row[]])[] = [
  [
    'config',
    'edit',
    [
      ['修改干线参数', 'onDirectionChange', 'onWeightChange', 'onMinBandChange', 'onMinOverlapChange'],
      ['修改干线参数', 'onPhaseSchemeChange', 'onCommonCycleChange', 'toggleAdaptive', 'adjustSpeed'],
      ['修改干线参数', 'toggleDirection', 'qvWizSetDir', 'qvWizSetSpeed', 'qvWizSetCycle'],
      ['修改干线参数', 'qvWizSetScheme', 'qvWizSetOverlap'],
      ['修改干线方向', 'ldSetUpDir', 'ldSetDownDir', 'detectDirections'],
      ['修改路口顺序', 'ldAutoOrderAll'],
      ['修改路口参数', 'ldSetIt', 'schSetSeg', 'ldRecalcDist', 'applyBatchSettingsV2'],
      ['修改相位', 'ldPhaseMove', 'ldPhaseCoord', 'ldSetPhaseMode', 'ldCycleToCommon', 'clearArrangements'],
      ['设置路口运行时段', 'ldSetItAllDay'],
      ['设置干线运行时段', 'qvLineScheduleSet', 'qvSchedAddDate', 'qvSchedDelDate', 'qvSchedPickToday'],
      ['修改干线名称', 'qvLineRenameStart'],
      ['删除路口', 'removeIntersection'],
      ['重置参数', 'resetAll'],
      ['打开文件', 'importConfig'],
      RESTORE,
      ['配置指令', 'sendMessage'],
      // In 干线详情, which has to be saved.
      ['添加路口', 'ldAddIt', 'archivePickForLine'],
      ['添加相位', 'ldPhaseAdd'],
    ],
  ],
  [['config', 'solution'], 'edit', [['保存方案', 'saveCurrentPlanConfirmOk', 'saveCurrentPlanReplaceDo']]],
  [
    'config',
    'btn',
    [
      ['添加路口', 'qvAddPtMode', 'qvWizAddPoint', 'addIntersection', 'archivePickForLine'],
      ['加载示例', 'loadExample'],
      ['周期寻优', 'applyAdaptive', 'unifyAllCycles'],
      ['选择搭接组合', 'setOverlapMode', 'clearOverlapChoice', 'clearAllOverlapChoices'],
    ],
  ],
  [
    'spot',
    'edit',
    [
      // Whoever may not save has nothing of a new junction.
      ['新建单点路口', 'spotHomeNew', 'spotPickStart'],
      ['修改路口信息', 'spotSetJname', 'spotSetSub', 'spotSetGps', 'spotLocPick', 'spotLocPickConfirm'],
      ['修改配时参数', 'onSpotTypeChange', 'onSpotModeChange', 'onSpotParamChange'],
      [
        '修改控制模式',
        'onSpotCtrlModeChange',
        'spotCtrlLeaveLine',
        'spotCtrlToArterial',
        'spotClearLinePhases',
      ],
      ['修改进口', 'spotSetCrossLen', 'spotSetLtMode', 'spotSetRtMode'],
      ['修改进口', 'spotAddCustomArm', 'spotDelCustomArm', 'spotBindCustomDrag', 'spotProtractorClick'],
      ['修改车道', 'spotPickLaneType', 'spotPopFlowChange', 'spotPopSatChange', 'spotPopExpChange'],
      ['修改车道', 'spotPopTaperChange', 'spotPopWaChange'],
      // What the wizard saves is a design with its timing.
      ['单点优化', 'archiveNew', 'archiveGotoNew', 'archiveEditWizard'],
      ['应用人工配时', 'spotApplyManualTiming', 'spotClearManualTiming'],
    ],
  ],
  ['spot', 'btn', [['计算单点配时', 'spotCalcFromUI']]],
  ['archive', 'edit', [['另存共享路口', 'qvAdoptSharedUI', 'qvSharedAdopt'], RESTORE]],
];

/** Their right is called by the page that has it; a guest is told what he wanted. */
const WANTED: Partial<Record<string, string>> = {
  archiveNew: '新建路口',
  archiveGotoNew: '新建路口',
  archiveEditWizard: '编辑路口档案',
};

interface Needed {
  pages: PageKey | readonly PageKey[];
  right: Right;
  label: string;
}

/** All that an operation needs, since one may create and change. */
const rights = new Map<string, Needed[]>();
function need(name: string, needed: Needed): void {
  rights.set(name, [...(rights.get(name) ?? []), needed]);
}
for (const [name, pages, right, label] of QV_GUARDS) need(name, { pages, right, label });
for (const [pages, right, rows] of CONTROLS)
  for (const [label, ...names] of rows) for (const name of names) need(name, { pages, right, label });

export function guardControls(): void {
  for (const name of rights.keys())
    if (!(name in qv)) throw new Error(`${name} can't be guarded: there is no such operation`);
  askBeforeCalls((name, el) => {
    const needed = rights.get(name) ?? [];
    const wanted = qv.qvCurrentUser() ? undefined : WANTED[name];
    const asked = el?.dataset.right;
    const isAllowed =
      (!asked || qv.qvGuardBtn(...(JSON.parse(asked) as Parameters<typeof qv.qvGuardBtn>))) &&
      needed.every(({ pages, right, label }) => qv.qvGuardBtn(pages, right, wanted ?? label));
    if (isAllowed) return true;
    // Fields show again what counts, not what was just entered.
    changed('line');
    qv.renderSpot();
    qv.spotCloseLanePop();
    return false;
  });
}
