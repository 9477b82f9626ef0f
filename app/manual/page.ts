/** The manual as one page that needs no other file. */
import { html, type Markup, trusted } from '../core/kit/markup.ts';
import { QV_MANUAL_VERSION } from '../shell/help.ts';
import type { Block, Run, Runs } from './source.ts';

/**
 * A link wins over the look of a run: `to` is tested first, and the text is the bare number, such
 * as `5.6`, without its brackets.
 */
function run({ text, look, to }: Run): Markup {
  if (to) return html`<a href="#${to}">${text}</a>`;
  return look === 'label'
    ? html`<b class="ui">${text}</b>`
    : look === 'bold'
      ? html`<strong>${text}</strong>`
      : html`${text}`;
}
/** Labels that follow each other would look like one. */
const line = (runs: Runs): Markup =>
  html`${runs.map((part, i) => [part.look === 'label' && runs[i - 1]?.look === 'label' && '、', run(part)])}`;

function block(part: Block, pictureOf: (name: string) => string): Markup {
  switch (part.kind) {
    // The ids are what the links of `run` and of the contents point to: `## 5.6 Name` has the id
    // `5-6-Name`. They come ready from `readManual`, so both sides agree.
    case 'chapter':
      return html`<h1 id="${part.id}">${part.number}　${part.name}</h1>`;
    case 'section':
      return html`<h2 id="${part.id}">${part.number}　${part.name}</h2>`;
    case 'text':
      return html`<p>${line(part.runs)}</p>`;
    case 'tip':
      return html`<p class="tip">${line(part.runs)}</p>`;
    case 'steps':
      return html`<ol>${part.items.map((item) => html`<li>${line(item)}</li>`)}</ol>`;
    case 'list':
      return html`<ul>${part.items.map((item) => html`<li>${line(item)}</li>`)}</ul>`;
    case 'table':
      // `readManual` cut the prefix off the caption, so it is put back here. Head cells are plain
      // strings, while body cells are runs and may hold links and labels.
      return html`<div class="table"><table><caption>表：${part.caption}</caption><thead><tr>${part.head.map(
        (cell) => html`<th>${cell}</th>`,
      )}</tr></thead><tbody>${part.rows.map(
        (row) => html`<tr>${row.map((cell) => html`<td>${line(cell)}</td>`)}</tr>`,
      )}</tbody></table></div>`;
    case 'figure':
      return html`<figure><img src="${pictureOf(part.picture)}" alt="${part.caption}"><figcaption>图：${part.caption}</figcaption></figure>`;
  }
}

/**
 * Each chapter heading opens a new group, which takes the blocks up to the next one. Blocks before
 * the first heading are in no group and so don't appear in the text.
 */
function chaptersOf(blocks: readonly Block[]): Block[][] {
  const chapters: Block[][] = [];
  for (const part of blocks) {
    if (part.kind === 'chapter') chapters.push([]);
    chapters.at(-1)?.push(part);
  }
  return chapters;
}

/**
 * The script runs as soon as the parser reaches it, so it has to follow the pictures and the
 * elements `lb` and `lbi`, which it looks up only once. One box serves all pictures, taking the
 * address and the alt text of the one clicked.
 */
const LIGHTBOX = trusted(`<script>
      const box = document.getElementById('lb');
      const large = document.getElementById('lbi');
      for (const picture of document.querySelectorAll('figure img'))
        picture.addEventListener('click', () => {
          large.src = picture.src;
          large.alt = picture.alt;
          box.hidden = false;
        });
      const close = () => (box.hidden = true);
      box.addEventListener('click', close);
      addEventListener('keydown', ({ key }) => key === 'Escape' && close());
    </script>`);

/** `pictureOf` gives the address of a picture, `style` is the page's style sheet. */
export function manualPage(
  blocks: readonly Block[],
  pictureOf: (name: string) => string,
  style: string,
): string {
  // Only headings give a link; other blocks leave `false` in the list.
  const links = blocks.map(
    (part) =>
      (part.kind === 'chapter' || part.kind === 'section') &&
      html`<a class="${part.kind}" href="#${part.id}">${part.number}　${part.name}</a>\n`,
  );
  // The link to `2-快速上手` is written out by hand, so it works only while chapter 2 keeps its number
  // and name.
  return html`<!doctype html>
<html lang="zh-CN" translate="no">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <meta http-equiv="Cache-Control" content="no-cache, no-store, must-revalidate">
    <meta http-equiv="Pragma" content="no-cache">
    <meta http-equiv="Expires" content="0">
    <title>Quilvane 用户手册 · 正文</title>
    <link rel="icon" href="../icon.svg" type="image/svg+xml">
    <style>${trusted(style)}</style>
  </head>
  <body>
    <nav aria-label="目录">${links}</nav>
    <main>
      <div class="cover"><span class="badge">${QV_MANUAL_VERSION}</span><p class="title">Quilvane 用户手册</p><p>交通信号配时工作台</p></div>
      <p class="highlight">第一次使用，从 <a href="#2-快速上手">快速上手</a> 开始。界面上的文字写作 <b class="ui">保存方案</b>，点图片可以放大。</p>
      ${chaptersOf(blocks).map((chapter) => html`<article>${chapter.map((part) => html`${block(part, pictureOf)}\n`)}</article>\n`)}
    </main>
    <div id="lb" hidden><img id="lbi" alt=""></div>
    ${LIGHTBOX}
  </body>
</html>
`.text;
}
