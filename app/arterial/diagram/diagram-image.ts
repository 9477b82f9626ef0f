/** Takes the time-space diagram on screen away as a picture. */
import { offerFile } from '../../core/kit/download.ts';
import { byId } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';

const SCALE = 2;

function shownDiagram(): SVGSVGElement | null {
  const ids = qv.configIsDetail() ? ['cfgDiagram', 'diagram'] : ['diagram'];
  // The one of 绿波监控 is only drawn while that tab is open.
  qv.renderDiagram();
  return ids.map((id) => byId<SVGSVGElement>(id)).find((svg) => svg?.childElementCount) ?? null;
}

function size(diagram: SVGSVGElement): { width: number; height: number } {
  const box = diagram.viewBox.baseVal;
  return { width: box?.width || 1100, height: box?.height || 520 };
}

const base64 = (file: Blob): Promise<string> =>
  new Promise((done) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.readAsDataURL(file);
  });

/** The page's own fonts as a style sheet: a picture is drawn without the page and knows only what it carries. */
async function fontsInUse(): Promise<string> {
  const loaded = new Set([...document.fonts].filter((f) => f.status === 'loaded').map((f) => f.family));
  const faces = [...document.styleSheets].flatMap((sheet) =>
    [...sheet.cssRules]
      .filter((rule) => rule instanceof CSSFontFaceRule)
      .filter((rule) => loaded.has(rule.style.getPropertyValue('font-family').replace(/["']/g, '')))
      .map(async ({ cssText }) => {
        const address = /url\("?([^")]+)"?\)/.exec(cssText)?.[1];
        if (!address) return '';
        const file = await fetch(new URL(address, sheet.href ?? document.baseURI));
        return cssText.replace(address, await base64(await file.blob()));
      }),
  );
  return (await Promise.all(faces)).join('');
}

const operations = {
  async exportImage(): Promise<void> {
    const diagram = shownDiagram();
    if (!diagram) {
      qv.showToast('暂无时距图可导出', 'error');
      return;
    }
    const { width, height } = size(diagram);
    const copy = diagram.cloneNode(true) as SVGSVGElement;
    copy.setAttribute('xmlns', 'http://www.w3.org/2000/svg');
    copy.setAttribute('width', String(width));
    copy.setAttribute('height', String(height));
    const style = document.createElementNS('http://www.w3.org/2000/svg', 'style');
    style.textContent = await fontsInUse().catch(() => '');
    copy.prepend(style);
    const picture = new Image();
    picture.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(copy))}`;
    try {
      await picture.decode();
    } catch {
      return;
    }
    const canvas = document.createElement('canvas');
    canvas.width = width * SCALE;
    canvas.height = height * SCALE;
    const pen = canvas.getContext('2d')!;
    pen.fillStyle = '#fff';
    pen.fillRect(0, 0, canvas.width, canvas.height);
    pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
    const png = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'));
    if (!png) return;
    offerFile('干线绿波时距图.png', png);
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
