/** The operations that ask for a right whoever calls them. */
import { type OpName, qv, wrap } from '../core/kit/registry.ts';
import type { PageKey, Right } from './rights.ts';

/**
 * Puts a rights check in front of operations that already exist, whichever button, key or script
 * calls them. Each row gives the operation, the page or pages it belongs to, the right it asks for
 * and the label handed to the check. layGuards walks the rows once and wraps each operation by
 * name, so a row takes effect only if its name matches a registered operation exactly.
 */
export const QV_GUARDS: readonly (readonly [OpName, PageKey | readonly PageKey[], Right, string])[] = [
  ['spotHomeNew', 'spot', 'btn', '新建单点路口'],
  ['spotPickStart', 'spot', 'btn', '新建单点路口'],
  ['spotToLineSync', 'spot', 'edit', '同步到干线'],
  ['spotApplyLinePhases', 'spot', 'edit', '采用干线配时'],
  ['spotLedgerSave', 'spot', 'edit', '保存到路口台账'],
  ['spotLedgerDelete', 'spot', 'edit', '删除路口档案'],
  ['spotSchemeAddOpen', 'spot', 'edit', '存为新时段方案'],
  ['spotSchemeSave', 'spot', 'edit', '保存时段方案'],
  ['spotSchemeDelete', 'spot', 'edit', '删除时段方案'],
  ['addLine', 'config', 'btn', '新建干线'],
  ['ldAddIt', 'config', 'btn', '添加路口'],
  ['ldDelIt', 'config', 'edit', '删除路口'],
  ['ldPhaseAdd', 'config', 'btn', '添加相位'],
  ['ldPhaseDel', 'config', 'edit', '删除相位'],
  ['ldPhaseTime', 'config', 'edit', '修改相位时间'],
  ['ldPhaseType', 'config', 'edit', '修改相位类型'],
  ['ldSetSpeed', 'config', 'edit', '修改设计速度'],
  ['applyLineDetail', 'config', 'edit', '保存干线配置'],
  ['optimizeNow', ['config', 'solution'], 'btn', '最优计算'],
  ['saveCurrentPlan', ['config', 'solution'], 'edit', '保存方案'],
  ['toggleItOverlap', ['config', 'solution'], 'btn', '搭接试算'],
  ['setOverlapChoice', ['config', 'solution'], 'btn', '选择搭接组合'],
  ['deletePlan', 'monitor', 'edit', '删除方案'],
  ['spotPopApply', 'spot', 'edit', '保存车道参数'],
  ['spotAddLane', 'spot', 'edit', '添加车道'],
  ['spotDelLane', 'spot', 'edit', '删除车道'],
  ['spotSetLaneExp', 'spot', 'edit', '设置拓展车道'],
  ['spotSetChk', 'spot', 'edit', '修改配时参数'],
  ['spotNameKeep', 'spot', 'edit', '保存道路名称'],
  ['ldSetItSchedule', 'config', 'edit', '设置路口运行时段'],
  ['deleteLine', 'config', 'btn', '删除干线'],
  ['qvLineRenameApply', 'config', 'edit', '修改干线名称'],
  ['spotLedgerLoad', 'spot', 'edit', '载入台账方案'],
  ['spotLedgerEdit', 'spot', 'edit', '编辑单点路口'],
  ['spotCalc', 'spot', 'btn', '计算单点配时'],
];

/** After all other operations exist, and before the plan history, which then lies outside: a refused call is none. */
export function layGuards(): void {
  for (const [name, pages, right, label] of QV_GUARDS) {
    // The wrapper hands on all arguments and the result. Names are looked up while the table is
    // walked, rights only when a call comes, so a login or logout needs no second laying.
    const laid = wrap(name, 'right', (next: (...args: never[]) => unknown) => (...args: never[]) => {
      // A refused call ends here and gives undefined, so callers can't count on a result.
      if (qv.qvGuardBtn(pages, right, label)) return next(...args);
    });
    // Stops at a row that matches nothing: an operation renamed elsewhere would otherwise run
    // without its check.
    if (!laid) throw new Error(`${name} can't be guarded: there is no such operation`);
  }
}
