/** A phase sequence as one bar: every phase as wide as it is long, and marked with the directions that it serves. */
import { phaseTime } from '../../core/engine/index.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Phase } from '../../core/model/line.ts';
import { type Headed, phaseServe } from '../../core/model/phase-serve.ts';
import { phaseType } from '../../core/model/phase-types.ts';
import { qvPhaseStdIconSVG } from '../../core/phases/phase-icon.ts';
import { phaseShort, spotPhaseLabel } from '../../core/phases/phase-names.ts';

type Named = Phase & { name?: string };

/** The shortest name that can't be mistaken beside the other phases of the junction. */
function nameOf({ k, name }: Named): string {
  if (name) return name.replace('通行', '');
  const { thru, left, dir } = phaseType(k);
  if (thru && dir) return `${dir}口`;
  return left && !dir ? '左' : phaseShort(k);
}

/** `tall`: with icons and full names, where the bar has a line to itself. */
export function phaseStrip(phases: readonly Named[], line: Headed, tall = false): Markup {
  return html`<span class="phase-strip${tall && ' tall'}">${phases.map((p) => {
    const seconds = Math.round(phaseTime(p));
    const serves = p.coord !== false ? phaseServe(p.k, line, p.coord).kind : 'none';
    const tip = `${spotPhaseLabel(p)} ${seconds}s${p.overlap ? ' · 搭接' : ''}`;
    return html`<span class="${serves !== 'none' && `coord ${serves}`}" style="flex-grow:${seconds}" title="${tip}">${
      tall ? html`${qvPhaseStdIconSVG(p, 20, 'currentColor')}${spotPhaseLabel(p)}` : nameOf(p)
    } <b>${seconds}${tall && 's'}</b></span>`;
  })}</span>`;
}
