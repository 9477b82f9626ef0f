// What lies beside a packaged program for people to read: its first steps, and the licences of all that is passed on.
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { root } from './build.mjs';

const assets = join(root, 'assets');
const LICENCE = /^(licen[cs]e|copying|notice|third.?party)/i;
const RULE = '='.repeat(80);

/**
 * A package's own texts; of one that comes without, that in `assets/licences` with its name. Node's says nothing of
 * npm, which is not in its program.
 */
function licenceOf(folder) {
  const { name, version, license, repository } = JSON.parse(
    readFileSync(join(folder, 'package.json'), 'utf8'),
  );
  const source = (repository?.url ?? repository ?? '').replace(/^git(\+https)?:/, 'https:');
  const own = readdirSync(folder).filter((file) => LICENCE.test(file));
  const kept = join(assets, 'licences', `${name}.txt`);
  if (!own.length && !existsSync(kept)) throw new Error(`缺少 ${name} 的许可证，请把它的原文存为 ${kept}`);
  const texts = own.length ? own.map((file) => join(folder, file)) : [kept];
  return [
    `${RULE}\n${name} ${version}（${license}）\n${source}\n${RULE}`,
    ...texts.map((file) => readFileSync(file, 'utf8').trim()),
  ].join('\n\n');
}

/** Notepad of older Windows takes a text for Chinese and breaks its lines only with these. */
const forNotepad = (text) => `\ufeff${text.replace(/\r?\n/g, '\r\n')}`;

/** Of the packages in these folders; throws where one has none. */
export function licencesOf(folders) {
  const about = 'Quilvane 使用了下列开源软件。每一项先写名称、版本和源代码的地址，然后是许可证原文。';
  return `${[about, ...folders.map((folder) => licenceOf(resolve(root, folder))).sort()].join('\n\n\n')}\n`;
}

export function writePapers(folder, program, licences) {
  const steps = readFileSync(join(assets, 'first-steps', `${program}.txt`), 'utf8');
  writeFileSync(join(folder, '使用说明.txt'), forNotepad(steps));
  writeFileSync(join(folder, '开源许可.txt'), forNotepad(licences));
}
