/**
 * What the controls call that take only the first click of a double click, and one press of a held key. Whatever is clicked
 * fast on purpose, like a counter, is not listed.
 */
import type { OpName } from './registry.ts';

export const NO_DOUBLE_CLICK: ReadonlySet<string> = new Set([
  // Removes something, or asks whether to: the second click would take the next one, or answer unread.
  'deleteLine',
  'removeIntersection',
  'resetAll',
  'ldDelIt',
  'ldPhaseDel',
  'qvSchedDelDate',
  'deletePlan',
  'qvHistClear',
  'qvHistClearArm',
  'qvHistDel',
  'archiveDelete',
  'archiveDeleteDo',
  'archPeriodDel',
  'archPhaseDelAt',
  'archWizArmDel',
  'archWizLaneDel',
  'archWizPopLaneDel',
  'archWizPeriodAllDay',
  'archWizPeriodDel',
  'archWizPeriodTabDel',
  'archWizPeriodPhasePopDel',
  'spotDelCustomArm',
  'spotLedgerDelete',
  'spotPopDelete',
  'spotSchemeAskDelete',
  'qvSimRemove',
  'qvVaRemoveSel',
  'qvAuditClear',
  'qvUmOrgDel',
  'qvUmRegionClear',
  'qvUmSelBatchDelete',
  'qvUmUserDelete',

  // Begins a new arterial: there would be two.
  'addLine',
  'loadExample',

  // Answers a question that has just opened under the pointer, and hasn't been read.
  'applyPlan',
  'saveCurrentPlanReplaceDo',
  'qvArchiveSeedDo',
  'archWizTaken',
  'qvAskDo',

  // Leads to the next step or the one before: it would go two.
  'archWizLocConfirm',
  'archWizInfoNext',
  'archWizLaneNext',
  'archWizFlowNext',
  'archWizStep',
  'archWizSave',

  // Saves with the second click although the first one has just had a name refused.
  'applyLineDetail',

  // Asks the assistant: it would do so twice.
  'aiQuickAsk',
  'aiQuickEval',
  'generateMonitorReport',

  // Ends or takes back what the same button has just done.
  'aiStop',
  'aiToggleVoice',
  'archPhaseModeSet',
  'exportWordReport',
  'ldAutoOrderAll',
  'qvToggleShareUI',
  'qvUmUserToggle',

  // Stands where 退出 was a moment ago.
  'qvOpenLogin',
] satisfies OpName[]);
