/** The popup that names the junction or a road, opened by a click on the name in the drawing. */
import './popups.css';
import { spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import { numberValue, on } from '../../core/kit/events.ts';
import { byId, html, put, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef } from '../../core/model/spot.ts';
import { closeFromOutside, placeBesidePoint, pointPopup } from '../../shell/point-popup.ts';

/** `J` for the junction, else an approach. */
let __spotNameEdit: 'J' | ArmRef | null = null;

const operations = {
  spotNameEditOpen(ref: 'J' | ArmRef, x: number, y: number): void {
    const s = qv.spotEnsure();
    const arm = ref === 'J' ? null : spotArmRef(s, ref);
    // An approach that does not exist leaves the popup and __spotNameEdit as they were.
    if (ref !== 'J' && !arm) return;
    __spotNameEdit = ref;
    const caption = arm
      ? `${spotArmLabel(s, ref)} · 道路名称`
      : '路口名称（保存后自动同步进口道路名与地图路口）';
    const el = pointPopup('spotNamePop');
    // One form serves both cases: the road width row appears for an approach and is left out for
    // the junction. The width is stored by its own change event through spotSetCrossLen, so the
    // save button and the Enter key handle just the name.
    put(
      el,
      html`<label for="spotNameInp">${caption}</label>
      <div class="row">
        <input id="spotNameInp" type="text" value="${arm ? arm.name : s.name}" placeholder="${arm ? '道路名' : '如：解放路 × 北京路'}"${on('enterkey', 'spotNameKeep')}>
        <button type="button" class="btn small main"${on('click', 'spotNameKeep')}>保存</button>
      </div>
      ${
        arm &&
        html`<label class="row">横断面
          <input id="spotCrossInp" type="number" min="4" max="80" value="${num(arm.crossLen, 20)}"${on('change', 'spotSetCrossLen', ref, numberValue)}>
          <span class="unit">m · 道路断面宽度</span>
        </label>`
      }`,
    );
    show(el, true);
    placeBesidePoint(el, byId('spotDiagram'), x, y, 10);
    // Selects the whole name so that typing replaces it. The popup may be gone by then, hence the
    // optional call.
    after(30, () => byId<HTMLInputElement>('spotNameInp')?.select());
  },

  spotNameKeep(): void {
    // Undefined means there is no field, and then nothing is saved. That differs from an empty
    // text, which the two branches below treat differently.
    const text = byId<HTMLInputElement>('spotNameInp')?.value.trim();
    const ref = __spotNameEdit;
    if (text !== undefined && ref === 'J') {
      // An empty junction name is ignored and the old one stays, whereas an approach accepts an
      // empty name.
      if (text) qv.spotSetJname(text);
    } else if (text !== undefined && ref) {
      qv.spotSetArmName(ref, text);
      qv.showToast('道路名称已保存');
    }
    // Runs whatever was saved or skipped, and last, because it clears the reference.
    qv.spotNameClose();
  },

  spotNameClose(): void {
    show(byId('spotNamePop'), false);
    // Forgetting the reference matters as much as hiding: a later spotNameKeep then saves nothing,
    // even if the field still holds text.
    __spotNameEdit = null;
  },
};
type NamePopupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends NamePopupOperations {}
}

export function install(): void {
  define(operations);
  expose('__spotNameEdit', () => __spotNameEdit);
  // A click outside closes without saving the name. A changed road width has its own handler and
  // does not depend on the save button.
  closeFromOutside('spotNamePop', () => qv.spotNameClose());
}
