/** Small panels that open beside the clicked point of a drawing. */
import './popups.css';

const EDGE = 8;

/**
 * Puts a shown popup above a point of a junction drawing, centred on it, or below where there is no room above.
 * One that is too high for either stands beside the point, so that the point stays in sight.
 */
export function placeBesidePoint(
  popup: HTMLElement,
  drawing: SVGSVGElement | null,
  x: number,
  y: number,
  gap: number,
): void {
  const at = new DOMPoint(x, y).matrixTransform(drawing?.getScreenCTM() ?? undefined);
  const { offsetWidth: width, offsetHeight: height } = popup;
  const within = (from: number, size: number, room: number) =>
    Math.max(EDGE, Math.min(from, room - size - EDGE));
  let left = at.x - width / 2;
  let top = at.y - gap - height;
  popup.dataset.side = 'above';
  if (top < EDGE) {
    top = at.y + gap;
    popup.dataset.side = 'below';
    if (top + height > innerHeight - EDGE) {
      const right = at.x + 2 * gap;
      left = right + width <= innerWidth - EDGE ? right : at.x - 2 * gap - width;
    }
  }
  popup.style.left = `${within(left, width, innerWidth)}px`;
  popup.style.top = `${within(top, height, innerHeight)}px`;
}

/**
 * Closes a popup by a click outside it or by Escape. It hears both before the page does, so that the click that
 * opens a popup anew closes the old one first, and Escape leaves the dialog below alone.
 */
export function closeFromOutside(popup: () => HTMLElement | null, close: () => void): void {
  const shown = (): HTMLElement | null => {
    const el = popup();
    return el && !el.hidden ? el : null;
  };
  document.addEventListener(
    'click',
    (e) => {
      const el = shown();
      if (el && !e.composedPath().includes(el)) close();
    },
    true,
  );
  document.addEventListener(
    'keydown',
    (e) => {
      if (e.key !== 'Escape' || e.isComposing || !shown()) return;
      e.preventDefault();
      close();
    },
    true,
  );
}
