/** Makes both editions of the manual of its text and its pictures. */
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { manualPage } from '../../app/manual/page.ts';
import { readManual } from '../../app/manual/source.ts';
import { manualDocument } from '../../app/manual/word.ts';

/** Files that the manual's entry page needs. */
const ENTRY = ['index.html', 'entry.css', 'shots/login.jpg', 'shots/spot.jpg', 'shots/wizlane.jpg'];

/** `from` is the folder of the sources, `to` where the editions belong. */
export function writeManual(from: string, to: string): void {
  const text = join(from, 'text');
  const chapters = readdirSync(text).sort();
  const blocks = readManual(chapters.map((file) => readFileSync(join(text, file), 'utf8')).join('\n\n'));
  const picture = (name: string) => readFileSync(join(from, 'shots', `${name}.jpg`));
  const address = (name: string) => `data:image/jpeg;base64,${picture(name).toString('base64')}`;
  const style = readFileSync(join(from, 'page.css'), 'utf8');

  mkdirSync(join(to, 'shots'), { recursive: true });
  for (const file of ENTRY) copyFileSync(join(from, file), join(to, file));
  writeFileSync(join(to, 'manual.html'), manualPage(blocks, address, style));
  writeFileSync(join(to, 'manual_v3.29.docx'), manualDocument(blocks, picture));
}
