/** Which saved plan of an arterial the user is working on, and which one runs in the hours that he has set. */

import { planNow } from '../../archive/sync/looked-up.ts';
import { hoursSet, planInHours } from '../../archive/sync/plans-beside.ts';
import { on } from '../../core/kit/events.ts';
import { html, type Markup, nothing } from '../../core/kit/markup.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';

/** The plan that was loaded last, or saved since. */
export function openPlan(line: Line): SavedPlan | undefined {
  const own = state.savedPlans.filter((plan) => plan.lineId === line.id);
  return own.find(({ id }) => id === line.loadedPlan) ?? own.at(-1);
}

/**
 * Setting the hours of another plan doesn't open that: whoever goes on to change one junction would give all others the greens
 * of the open plan there. Once junctions have sent their timing for these hours, to load the plan would take that back.
 */
export function otherPlanNote(line: Line): Markup {
  const hours = hoursSet(line);
  const open = openPlan(line)?.schedule;
  // Of several for these hours, the one that was loaded runs there.
  if (line.sentFor === hours || (open && hoursSet(line, open) === hours)) return nothing;
  const plan = planInHours(line);
  if (!plan) return nothing;
  return html`<p class="banner info"><span>该时段已有方案「${plan.name}」，修改它请先载入，再同步路口配时</span><button type="button" class="text-btn"${on('click', 'qvPlanLoad', planNow(plan))}>载入</button></p>`;
}
