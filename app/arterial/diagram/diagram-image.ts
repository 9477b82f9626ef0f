/** Takes the time-space diagram on screen away as a picture. */
import { fileNamePart, offerFile } from '../../core/kit/download.ts';
import { byId } from '../../core/kit/markup.ts';
import { pngOf } from '../../core/kit/picture.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { isShown } from '../../core/kit/views.ts';
import { wholeDiagram } from './diagram.ts';

function shownDiagram(): SVGSVGElement | null {
  const ids = isShown(byId('cfgDiagram')) ? ['cfgDiagram', 'diagram'] : ['diagram'];
  // The one of 绿波监控 is only drawn while that tab is open.
  qv.renderDiagram();
  // A text alone says what is missing.
  return ids.map((id) => byId<SVGSVGElement>(id)).find((svg) => svg && svg.childElementCount > 1) ?? null;
}

const operations = {
  async exportImage(): Promise<void> {
    const shown = shownDiagram();
    if (!shown) {
      qv.showToast('暂无时距图可导出', 'error');
      return;
    }
    const diagram = wholeDiagram(shown);
    const { width, height } = diagram.viewBox.baseVal;
    const name = fileNamePart(qv.qvCurLine().name || '干线');
    offerFile(`干线绿波时距图_${name}.png`, await pngOf(diagram, width, height));
    qv.showToast('时距图已导出');
  },
};
type DiagramImageOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DiagramImageOperations {}
}

export function install(): void {
  define(operations);
}
