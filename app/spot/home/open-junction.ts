/** The way from a junction of an arterial into the single-intersection design. */
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { tellGone } from '../../core/kit/events.ts';
import { qv } from '../../core/kit/registry.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { openAnother } from '../../shell/unsaved.ts';

/** `done` tells what has been done with it. Arterials may change while the user is asked about unsaved work. */
export function openJunction({ id }: Line, junction: Intersection, done: string): void {
  openAnother(() => {
    const at = placeInLine(id, junction);
    const present = qv.lineById(id)?.intersections[at];
    if (!present) {
      tellGone(`路口「${junction.name}」`);
      return;
    }
    if (!qv.spotEnterDesign()) return;
    qv.selectLine(id);
    qv.spotSyncFromJunction(present, id, at);
    qv.spotOpenCalc();
    qv.showToast(`路口「${present.name}」${done}`);
  });
}
