/** Stays under the header for as long as work can't be stored, or a damaged work state waits to be saved to a file. */
import { offerFile } from '../core/kit/download.ts';
import { on } from '../core/kit/events.ts';
import { byId, html, put, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { debounce } from '../core/kit/time.ts';
import { heedAsides } from '../core/model/limits.ts';
import { icon } from './icons.ts';

let works = true;
let damaged = '';
/** Stored values that are left out of account, and how many of them are named. */
const aside = new Set<string>();
const NAMED = 3;

function draw(): void {
  let notice = byId('storageNotice');
  if (!notice) {
    if (works && !damaged && !aside.size) return;
    notice = document.createElement('div');
    notice.id = 'storageNotice';
    notice.setAttribute('role', 'alert');
    document.querySelector('.app-header')?.after(notice);
  }
  show(notice, !works || !!damaged || aside.size > 0);
  put(
    notice,
    html`${
      !works &&
      html`<p>${icon('alarm')}<span>无法保存：本机存储空间已满或不可用，关闭页面后改动会丢失。</span>
        <button type="button" class="btn"${on('click', 'exportConfig')}>导出配置</button></p>`
    }${
      damaged &&
      html`<p>${icon('alarm')}<span>上次保存的工作数据已损坏，无法读取；原文已在本机另存备份。</span>
        <button type="button" class="btn"${on('click', 'qvUnreadableSave')}>另存为文件</button>
        <button type="button" class="close-btn" aria-label="关闭"${on('click', 'qvUnreadable', '')}>×</button></p>`
    }${
      aside.size > 0 &&
      html`<p>${icon('alarm')}<span title="${[...aside].join('\n')}">数据中有超出可用范围的数值，未予采用：${[...aside].slice(0, NAMED).join('、')}${
        aside.size > NAMED && ` 等 ${aside.size} 处`
      }。请核对；修改该处之前，原值仍保留在数据中。</span>
        <button type="button" class="close-btn" aria-label="关闭"${on('click', 'qvAsidesSeen')}>×</button></p>`
    }`,
  );
  qv.qvRequestMapResize();
}

const operations = {
  /** Tells whether the work state can be stored. */
  qvStorageNotice(canStore: boolean): void {
    if (canStore === works) return;
    works = canStore;
    draw();
  },

  /** Offers the text of a work state that could not be read; no text ends the offer. */
  qvUnreadable(text: string): void {
    damaged = text;
    draw();
  },

  qvAsidesSeen(): void {
    aside.clear();
    draw();
  },

  qvUnreadableSave(): void {
    offerFile('无法读取的工作数据.json', new Blob([damaged], { type: 'application/json' }));
    qv.qvUnreadable('');
  },
};
type StorageNoticeOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends StorageNoticeOperations {}
}

const drawSoon = debounce(0, draw);

export function install(): void {
  define(operations);
  heedAsides((what) => {
    aside.add(what);
    drawSoon();
  });
}
