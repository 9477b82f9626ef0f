/**
 * What the controls call that remove something, begin a new arterial, lead to the next step or the one before, answer a
 * question which has just opened under the pointer, save although a name has just been refused, ask the assistant, or end or
 * take back what the same button has just done. Of a double click they take the first click alone. Whatever is clicked fast on
 * purpose, like a counter, is not listed.
 */
import type { OpName } from './registry.ts';

export const REMOVING: ReadonlySet<string> = new Set([
  ...(['addLine', 'applyLineDetail', 'loadExample'] as const),
  ...(['deleteLine', 'removeIntersection', 'resetAll', 'ldDelIt', 'ldPhaseDel', 'qvSchedDelDate'] as const),
  ...([
    'applyPlan',
    'deletePlan',
    'saveCurrentPlanReplaceDo',
    'qvHistClear',
    'qvHistClearArm',
    'qvHistDel',
  ] as const),
  ...(['archiveDelete', 'archiveDeleteDo', 'archPeriodDel', 'archPhaseDelAt', 'qvArchiveSeedDo'] as const),
  ...(['archWizArmDel', 'archWizLaneDel', 'archWizPopLaneDel', 'archWizTaken'] as const),
  ...(['archWizLocConfirm', 'archWizInfoNext', 'archWizLaneNext', 'archWizFlowNext'] as const),
  ...(['archWizStep', 'archWizSave'] as const),
  ...([
    'archWizPeriodAllDay',
    'archWizPeriodDel',
    'archWizPeriodTabDel',
    'archWizPeriodPhasePopDel',
  ] as const),
  ...(['spotDelCustomArm', 'spotLedgerDelete', 'spotPopDelete', 'spotSchemeAskDelete'] as const),
  ...(['qvAskDo', 'qvSimRemove', 'qvVaRemoveSel', 'qvAuditClear'] as const),
  ...(['aiToggleVoice', 'archPhaseModeSet', 'ldAutoOrderAll', 'qvToggleShareUI', 'qvUmUserToggle'] as const),
  'qvOpenLogin',
  ...(['aiQuickAsk', 'aiQuickEval', 'aiStop', 'exportWordReport', 'generateMonitorReport'] as const),
  ...(['qvUmOrgDel', 'qvUmRegionClear', 'qvUmSelBatchDelete', 'qvUmUserDelete'] as const),
] satisfies OpName[]);
