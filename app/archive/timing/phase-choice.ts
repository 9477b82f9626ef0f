/** The content of the popup in which a phase gets its movements and its length. */
import { html, type Markup } from '../../core/kit/markup.ts';
import { PHASE_TYPES } from '../../core/model/phase-types.ts';
import { spotPhaseArrowsFull } from '../../core/phases/phase-icon.ts';

/** Both directions of an axis first, then single approaches; those that mix through and left are not offered. */
const ORDER = [
  'ew_str',
  'ew_perm',
  'ew_left',
  'ns_str',
  'ns_perm',
  'ns_left',
  ...['thru', 'str', 'left'].flatMap((kind) => ['e', 'w', 's', 'n'].map((side) => `${side}_${kind}`)),
];
export const PHASE_CHOICES = ORDER.flatMap((key) => PHASE_TYPES.filter(({ k }) => k === key));

interface PhaseChoice {
  /** Place in the cycle, from 0. */
  index: number;
  key: string;
  /** Seconds. */
  time: number;
  /** What the time is made up of. */
  split?: string;
  pick: (key: string) => Markup;
  enterTime: Markup;
  close: Markup;
  /** None where the phase has to stay. */
  remove?: Markup;
}

export function phaseChoice({
  index,
  key,
  time,
  split,
  pick,
  enterTime,
  close,
  remove,
}: PhaseChoice): Markup {
  return html`<div class="point-popup-h"><b>P${index + 1} · 相位导向</b><button type="button" class="close-btn" aria-label="关闭"${close}>×</button></div>
    <div class="phase-choices">${PHASE_CHOICES.map(
      ({ k, n }) =>
        html`<button type="button" aria-pressed="${String(k === key)}"${pick(k)}>${spotPhaseArrowsFull({ key: k }, 26, 'currentColor')}${n}</button>`,
    )}</div>
    <label>相位时长<input type="number" min="5" max="180" value="${time}"${enterTime}><span class="unit">s</span></label>
    ${split && html`<p class="hint">${split}</p>`}
    <div class="dialog-foot">${remove && html`<button type="button" class="btn small danger"${remove}>删除该相位</button>`}
      <button type="button" class="btn small main"${close}>完成</button></div>`;
}
