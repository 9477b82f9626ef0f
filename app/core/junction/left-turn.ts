/** How the left turn of a lane is released, as a choice for the popups that edit lanes. */
import { html, type Markup } from '../kit/markup.ts';
import { segmented } from '../kit/segmented.ts';
import type { SpotLane } from '../model/spot.ts';

export type LeftMode = NonNullable<SpotLane['ltMode']>;

const MODES = [
  ['auto', '自适应'],
  ['custom', '自定义'],
] as const;
const RELEASES = [
  ['pro', 'pro 保护·左转单独放行'],
  ['perm', 'perm 许可·直行左转合放'],
] as const;

export const leftModeOf = ({ ltMode }: SpotLane): LeftMode =>
  ltMode === 'pro' || ltMode === 'perm' ? ltMode : 'auto';

/** The mode after a choice: 自定义 stands for a protected left turn, unless the lane has a mode of its own. */
export const chosenLeftMode = (lane: SpotLane, choice: LeftMode | 'custom'): LeftMode =>
  choice === 'custom' ? (lane.ltMode === 'perm' ? 'perm' : 'pro') : choice;

export function leftTurnChoices(mode: LeftMode, click: (choice: LeftMode | 'custom') => Markup): Markup {
  return html`${segmented(MODES, mode === 'auto' ? 'auto' : 'custom', click)}
    ${mode !== 'auto' && segmented(RELEASES, mode, click)}`;
}
