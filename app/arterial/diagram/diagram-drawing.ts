/** The time-space diagram of an arterial as vector markup. Needs no page: colours and sizes come from the caller. */
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { drawBands, type WavesEnded } from './diagram-bands.ts';
import { drawBars, hasTwoBars } from './diagram-bars.ts';
import { axes, type DiagramStyle, grid, heading } from './diagram-frame.ts';
import { junctions } from './diagram-junctions.ts';
import { diagramLayout } from './diagram-layout.ts';

/**
 * The content has no svg element around it: the caller supplies one, using width and height as the
 * extent of the coordinates.
 */
interface Drawing {
  width: number;
  height: number;
  content: Markup;
}

/**
 * Has the shape of a real drawing, so callers needn't tell a message from a diagram.
 */
function hint(text: string, style: DiagramStyle): Drawing {
  return {
    width: 1100,
    height: 200,
    content: html`<text x="550" y="100" font-size="14" font-family="${style.font}" text-anchor="middle" fill="${style.inkFaint}">${text}</text>`,
  };
}

/** `id` tells apart the clip areas of several diagrams on one page. */
export function timeSpaceDrawing(
  line: Line,
  solution: Solution | null | undefined,
  id: string,
  style: DiagramStyle,
  height = 0,
  ended?: WavesEnded,
): Drawing {
  if (!solution?.ok || line.intersections.length < 2)
    return hint('请配置干线（≥2 个路口）后点击「最优计算」', style);
  // Rows are matched to junctions by index alone. After a junction is added or removed, the old
  // rows would put bars at the wrong places, so a differing count stops here.
  if (!Array.isArray(solution.rows) || solution.rows.length !== line.intersections.length)
    return hint('方案数据已过期，请点击「最优计算」重新计算', style);

  const l = diagramLayout(line, solution, height);
  // Decided once and handed to bands, bars and heading: the bands shift sideways to meet the split
  // bars, and the heading explains left and right.
  const twoBars = hasTwoBars(solution.rows);
  const bands = drawBands(l, line, solution, twoBars, style, ended);
  const clip = `tsdClip_${id}`;
  // Later markup covers earlier: faces, then bars, then labels. The bars need no clip area, since
  // signalBar already cuts them to the shown time.
  return {
    width: l.width,
    height: l.height,
    content: html`<rect width="${l.width}" height="${l.height}" fill="${style.ground}"/>
<clipPath id="${clip}"><rect x="${l.left - 16}" y="${l.top - 10}" width="${l.plotWidth + 30}" height="${l.plotHeight + 20}"/></clipPath>
<g font-family="${style.font}">${grid(l, style)}${axes(l, style)}${junctions(l, line, solution, style)}
<g clip-path="url(#${clip})">${bands.faces}</g>
${drawBars(l, solution.rows, twoBars)}
<g clip-path="url(#${clip})">${bands.labels}</g>
${heading(l, line, twoBars, style)}</g>`,
  };
}
