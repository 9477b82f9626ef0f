/** The second step: the junction's name, where it belongs, who controls it, and its shape. */

import { knownPlaceOf, qvFmtLL } from '../../core/junction/positions.ts';
import { on, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { SpotShape } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { CONTROL_MODES } from '../entries/entry-facts.ts';
import { isForeign } from '../entries/own-entries.ts';
import { ARCH_PROVS, ARCH_TYPE_LABEL, archProvCore } from '../entries/regions.ts';
import { standingOf } from '../sync/catch-up.ts';
import { isSameJunction, isSamePlace } from '../sync/same-junction.ts';
import { editWizard, openWizard } from './open-wizard.ts';
import { hintLine, located, refusalOf } from './place-step.ts';
import { takeShape } from './shape.ts';
import type { ArchWizInfo, ArchWizState } from './wizard-state.ts';

/**
 * Asks for the junction's particulars and decides whether the wizard may go on to the lanes. Each
 * choice is written to the wizard as it is made. Going on checks the name first, then the place,
 * then whether an entry of that name exists already. If one does, a dialog asks, and the consent
 * is kept in `replaces` as that entry's id. Without such an entry, or with consent, archWizInfoGo
 * takes the shape and opens the third step.
 */
const NONE = '未分配';
const TAKEN = 'awTakenModal';

/** The choices, with the present one among them whatever it is. */
function select(
  id: string,
  key: keyof ArchWizInfo,
  chosen: string,
  options: readonly (readonly [string, string])[],
): Markup {
  // A value that the list lacks is added as an option of its own; otherwise the browser would show
  // the first option as if it had been chosen. With two groups on offer and a third one stored,
  // the list has three. An empty value adds nothing.
  const all =
    options.some(([option]) => option === chosen) || !chosen
      ? options
      : [...options, [chosen, chosen] as const];
  return html`<select id="${id}"${on('change', 'archWizInfoSet', key, value)}>${all.map(
    ([option, label]) =>
      html`<option value="${option}"${flag('selected', option === chosen)}>${label}</option>`,
  )}</select>`;
}
const plain = (options: readonly string[]): [string, string][] => options.map((option) => [option, option]);

/** The province as the list has it: long and short names are the same one. */
function provinceOption(prov: string): string {
  // The list's own spelling is returned, so that select finds it among its options. A province
  // without a match stays as it is, and an empty one becomes 未分配.
  return ARCH_PROVS.find((p) => archProvCore(p) === archProvCore(prov)) || prov || NONE;
}

/**
 * The name is passed on with each keystroke, the other fields when their change is complete. Enter
 * in the name field does the same as going on.
 */
export function infoStep(w: ArchWizState): Markup {
  const place = knownPlaceOf(located(w));
  return html`<div class="aw-info">
    <label for="awName">路口名称 <b class="text-bad">*</b></label>
    <div class="aw-name"><input type="text" id="awName" value="${w.name}" required placeholder="如：解放路与北京北路（必填）"${on('input', 'archWizNameInput', value)}${on('enterkey', 'archWizInfoNext')}>
      <button type="button" class="btn" title="按当前定位重新识别路名"${on('click', 'archWizRegeoNow')}>↻ 取路名</button>${hintLine(w, 'awGeoHint')}</div>
    <label for="awGroup">分　组</label>${select('awGroup', 'group', w.group, plain(['组织资源', '自定义分组']))}
    <label for="awLL">定　位</label><input type="text" id="awLL" readonly value="${place ? qvFmtLL(...place) : '未定位'}">
    <label for="awProv">所属省</label>${select('awProv', 'prov', provinceOption(w.prov), plain([...ARCH_PROVS, NONE]))}
    <label for="awCity">城　市</label><input type="text" id="awCity" value="${w.city}" placeholder="如：南昌市"${on('change', 'archWizInfoSet', 'city', value)}>
    <label for="awCtrl">控制方式</label>${select('awCtrl', 'ctrl', w.ctrl, plain(CONTROL_MODES))}
    <label for="awType">路口类型</label>${select('awType', 'type', w.type, Object.entries(ARCH_TYPE_LABEL))}
  </div>`;
}

/** The entry whose place the new junction would take: of several with its name, the one that lies there. */
function takenBy(w: ArchWizState): ArchiveEntry | undefined {
  // Only the entry's name is trimmed here, so the wizard's must have been trimmed before, as
  // archWizInfoNext does. Foreign entries don't count as taken.
  const named = state.spotLedger.filter((e) => e.name.trim() === w.name && !isForeign(e));
  const near = named.filter((e) => isSameJunction(e, w));
  // Where an arterial's junction bears the name, another one that lies elsewhere keeps its own entry.
  return near.find(knownPlaceOf) ?? near[0] ?? (standingOf(w).length ? undefined : named[0]);
}

const operations = {
  archWizInfoSet(key: keyof ArchWizInfo, text: string): void {
    // The shape is one of the select's own keys and is taken as it is; the other fields may hold
    // typed text and lose their outer spaces.
    editWizard((w) => Object.assign(w, { [key]: key === 'type' ? (text as SpotShape) : text.trim() }));
  },

  archWizInfoNext(): void {
    const w = openWizard();
    if (!w) return;
    w.name = w.name.trim();
    if (!w.name) {
      const field = byId<HTMLInputElement>('awName');
      // Marks the field as invalid for assistive technology too, since the toast alone isn't tied
      // to it.
      if (field) field.ariaInvalid = 'true';
      field?.focus();
      qv.showToast('请先填写「路口名称」（必填项）', 'error');
      return;
    }
    const refusal = refusalOf(w);
    if (refusal) {
      qv.showToast(refusal, 'error');
      return;
    }
    const junction = located(w);
    // An entry being edited would find itself under its own name, so only a new junction is
    // compared.
    const taken = w.editId ? undefined : takenBy(junction);
    // Consent holds for one entry only. If the user agreed to replace one and then changed the
    // name to that of another, the old consent is dropped and the question comes again; if the
    // name is unchanged, it isn't asked twice.
    if (w.replaces !== taken?.id) delete w.replaces;
    if (!taken || w.replaces) {
      qv.archWizInfoGo();
      return;
    }
    // The extra warning appears only if the entry of that name lies elsewhere, where replacing it
    // would take another junction's entry away.
    qv.qvModal(
      TAKEN,
      '已有同名路口档案',
      html`<p>路口档案中已有「${w.name}」。继续新建会用新的车道、流量和时段替换它。</p>${
        !isSamePlace(taken, junction) &&
        html`<p class="banner warn">它离这里很远，可能是另一个路口：替换后，原处的路口不再有档案。如需两个都保留，请修改名称。</p>`
      }
        <div class="dialog-foot"><button type="button" class="btn"${on('click', 'archWizTaken', null)}>返回修改名称</button>
        <button type="button" class="btn danger"${on('click', 'archWizTaken', taken.id)}>替换已有档案</button></div>`,
    );
  },

  /** The user agrees to replace the entry, or would rather change the name. */
  archWizTaken(id: string | null): void {
    qv.qvCloseModal(TAKEN);
    const w = openWizard();
    if (!w) return;
    // The dialog passes the entry's id for consent and null for going back, which selects the name
    // so that it can be typed over.
    if (id) {
      w.replaces = id;
      qv.archWizInfoGo();
    } else byId<HTMLInputElement>('awName')?.select();
  },

  archWizInfoGo(): void {
    const w = openWizard();
    if (!w) return;
    // Comes before the change of step, because the third step lists and draws the lanes from the
    // wizard's design.
    takeShape(w);
    qv.archWizStep(3);
  },
};
type InfoStepOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends InfoStepOperations {}
}

export function install(): void {
  define(operations);
}
