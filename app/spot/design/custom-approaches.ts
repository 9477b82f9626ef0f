/** Adding and turning the approaches of a custom junction on its protractor. */
import { dropUnfit } from '../../core/junction/phases-fit.ts';
import { byId } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { oncePerFrame } from '../../core/kit/time.ts';
import { page } from '../../core/work/page.ts';
import { CENTRE } from '../drawing/kerbs.ts';

/** Index of the approach that is being turned. */
let __spotDrag: number | null = null;

/** Direction and distance of a place in the window from the junction's centre. */
function polar(clientX: number, clientY: number): { angle: number; distance: number } {
  const toDrawing = byId<SVGSVGElement>('spotDiagram')!.getScreenCTM()!.inverse();
  const { x, y } = new DOMPoint(clientX, clientY).matrixTransform(toDrawing);
  const [dx, dy] = [x - CENTRE, CENTRE - y];
  return { angle: (Math.atan2(dx, dy) * 180) / Math.PI, distance: Math.hypot(dx, dy) };
}

/** To the nearest multiple of 5 within 0 to 355. */
export function snapAngle(angle: number): number {
  return (((Math.round(angle / 5) * 5) % 360) + 360) % 360;
}

const operations = {
  spotProtractorClick(clientX: number, clientY: number): void {
    if (qv.spotEnsure().type !== 'custom') return;
    const { angle, distance } = polar(clientX, clientY);
    if (distance >= 40 && distance <= 254) qv.spotAddCustomArm(snapAngle(angle));
  },

  /** Turns a custom approach with the pointer until the button is released. */
  spotBindCustomDrag(start: Event, index: number): void {
    start.preventDefault();
    __spotDrag = index;
    const redraw = oncePerFrame(() => __spotDrag !== null && page.__spotRes && qv.spotShow());
    const move = (e: MouseEvent): void => {
      const s = qv.spotEnsure();
      const arm = s.type === 'custom' ? s.carms?.[index] : null;
      if (!arm) {
        end();
        return;
      }
      const angle = snapAngle(polar(e.clientX, e.clientY).angle);
      if (angle === arm.ang) return;
      arm.ang = angle;
      redraw();
    };
    const end = (): void => {
      __spotDrag = null;
      removeEventListener('mousemove', move);
      removeEventListener('mouseup', release);
    };
    const release = (): void => {
      end();
      const note = dropUnfit(qv.spotEnsure());
      qv.spotShow();
      if (note) qv.showToast(note);
    };
    addEventListener('mousemove', move);
    addEventListener('mouseup', release);
  },
};
type CustomApproachOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CustomApproachOperations {}
}

export function install(): void {
  define(operations);
  expose('__spotDrag', () => __spotDrag);
}
