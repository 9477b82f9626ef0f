/** Drawings as pictures for other programs. */

const base64 = (file: Blob): Promise<string> =>
  new Promise((done) => {
    const reader = new FileReader();
    reader.onload = () => done(String(reader.result));
    reader.readAsDataURL(file);
  });

/**
 * The page's own fonts that a drawing needs, as a style sheet: a picture is drawn without the page and knows only what it
 * carries. The page itself may not have loaded them yet.
 */
async function fontsFor(markup: string): Promise<string> {
  const families = new Set([...document.fonts].map(({ family }) => family).filter((f) => markup.includes(f)));
  const needed = await document.fonts.load(`1em ${[...families]}`, markup);
  const ranges = new Set(needed.map(({ unicodeRange }) => unicodeRange));
  const faces = [...document.styleSheets].flatMap((sheet) =>
    [...sheet.cssRules]
      .filter((rule) => rule instanceof CSSFontFaceRule)
      .filter((rule) => ranges.has(rule.style.getPropertyValue('unicode-range')))
      .map(async ({ cssText }) => {
        const address = /url\("?([^")]+)"?\)/.exec(cssText)?.[1];
        if (!address) return '';
        const file = await fetch(new URL(address, sheet.href ?? document.baseURI));
        return cssText.replace(address, await base64(await file.blob()));
      }),
  );
  return (await Promise.all(faces)).join('');
}

const SVG = 'http://www.w3.org/2000/svg';

/** A PNG on a white ground, `scale` pixels for each unit of the drawing. Changes the drawing: hand in a copy. */
export async function pngOf(drawing: SVGSVGElement, width: number, height: number, scale = 2): Promise<Blob> {
  drawing.setAttribute('xmlns', SVG);
  drawing.setAttribute('width', String(width));
  drawing.setAttribute('height', String(height));
  const markup = new XMLSerializer().serializeToString(drawing);
  const inside = markup.indexOf('>') + 1;
  const fonts = await fontsFor(markup).catch(() => '');
  const parts = [markup.slice(0, inside), '<style>', fonts, '</style>', markup.slice(inside)];
  const picture = new Image();
  picture.src = URL.createObjectURL(new Blob(parts, { type: 'image/svg+xml' }));
  await picture.decode().finally(() => URL.revokeObjectURL(picture.src));
  const canvas = document.createElement('canvas');
  canvas.width = width * scale;
  canvas.height = height * scale;
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = '#fff';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
  const png = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/png'));
  if (!png) throw new Error('the picture is too large');
  return png;
}
