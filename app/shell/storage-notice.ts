/** Stays under the header for as long as work can't be stored, or a damaged work state waits to be saved to a file. */
import { offerFile } from '../core/kit/download.ts';
import { on } from '../core/kit/events.ts';
import { byId, html, put, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { icon } from './icons.ts';

let works = true;
let damaged = '';

function draw(): void {
  let notice = byId('storageNotice');
  if (!notice) {
    if (works && !damaged) return;
    notice = document.createElement('div');
    notice.id = 'storageNotice';
    notice.setAttribute('role', 'alert');
    document.querySelector('.app-header')?.after(notice);
  }
  show(notice, !works || !!damaged);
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

  qvUnreadableSave(): void {
    offerFile('无法读取的工作数据.json', new Blob([damaged], { type: 'application/json' }));
    qv.qvUnreadable('');
  },
};
type StorageNoticeOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends StorageNoticeOperations {}
}

export function install(): void {
  define(operations);
}
